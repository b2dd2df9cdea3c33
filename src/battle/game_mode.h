// Creates the controller of the battle's mode.
#pragma once

#include <memory>

namespace battle {

class Game;
class Mode;

// Creates the controller for Game::current. Returns null if this mode has none.
std::unique_ptr<Mode> CreateMode(Game& game);

}  // namespace battle
