// Creates the controller of the battle's mode.
#pragma once

#include <memory>

namespace battle {

class Game;
class Mode;

// For Game::current; null if the mode has no controller.
std::unique_ptr<Mode> CreateMode(Game& game);

}  // namespace battle
