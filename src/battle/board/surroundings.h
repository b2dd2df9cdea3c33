// What lies behind and before the board: a picture, and particles that drift in two layers.
#pragma once

#include "runtime/container.h"

namespace battle {

class Game;

struct Surroundings {
  runtime::Container* background = nullptr;
  runtime::Container* ambient1 = nullptr;  // stays on the screen
  runtime::Container* ambient2 = nullptr;  // moves against the pan

  void Create(Game& game, runtime::Container& world);
  void Resize(const Game& game);
  void Follow(runtime::Point focus);  // of a board too long for one view
  void Pan(int panX, int panY, int width, int height);
};

}  // namespace battle
