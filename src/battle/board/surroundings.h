// What surrounds the board: the picture behind it, and two layers of drifting particles in front of it.
#pragma once

#include "runtime/container.h"
#include "runtime/image.h"

namespace battle {

class Game;

class Surroundings {
 public:
  void CreateBackground(const Game& game, runtime::Container& parent);
  void CreateParticles(Game& game, runtime::Container& world);

  void Resize(const Game& game);      // fits the picture to the screen's size
  void Follow(runtime::Point focus);  // for boards that can't be panned: centres the particles on `focus`
  // Called in each frame if the board can be panned. `panX` and `panY` are the position of the board's origin
  // on the screen, which has this width and height.
  void Pan(int panX, int panY, int width, int height);

 private:
  runtime::Container* background_ = nullptr;
  runtime::Image* picture_ = nullptr;  // in the background; null in modes that draw the ground themselves
  runtime::Container* fixedLayer_ = nullptr;  // stays in place on the screen when the board is panned
  runtime::Container* nearLayer_ = nullptr;   // moves against the board, as if it were closer to the player
};

}  // namespace battle
