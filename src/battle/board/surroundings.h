// The picture behind the board, and two layers of drifting particles in front of it.
#pragma once

#include "runtime/container.h"

namespace battle {

class Game;

struct Surroundings {
  runtime::Container* background = nullptr;
  runtime::Container* ambient1 = nullptr;  // fixed on the screen
  runtime::Container* ambient2 = nullptr;  // moves in the opposite direction when the board is panned

  void Create(Game& game, runtime::Container& world);
  void Resize(const Game& game);
  void Follow(runtime::Point focus);  // for boards that can't be panned: centres the particles on `focus`
  // Called in each frame if the board can be panned. `panX` and `panY` are the position of the board's origin
  // on the screen, which has this width and height.
  void Pan(int panX, int panY, int width, int height);
};

}  // namespace battle
