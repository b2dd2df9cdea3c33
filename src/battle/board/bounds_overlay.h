// Shows developers the bounds of all entities in the scene.
#pragma once

#include "runtime/container.h"
#include "runtime/image.h"

namespace battle {

class Game;

class BoundsOverlay : public runtime::Container {
 public:
  BoundsOverlay();
  void Update(const Game& game);  // redraws the outlines from time to time

 private:
  void Outline(const runtime::Rectangle& bounds);

  const runtime::TexturePtr redPixel_;
  int framesToWait_ = 0;
};

}  // namespace battle
