// Makes the controller of each kind of battle.
#pragma once

#include <memory>

namespace battle {

class Game;
class Mode;

// Of the battle's mode, or none for a mode without one.
std::unique_ptr<Mode> CreateMode(Game& game);

}  // namespace battle
