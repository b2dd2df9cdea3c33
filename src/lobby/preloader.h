// What the player sees until the lobby is there.
#pragma once

#include "gui/gui.h"
#include "gui/symbol.h"

namespace lobby {

class PreloaderScreen : public gui::Symbol {
 public:
  explicit PreloaderScreen(gui::Gui& gui);

 private:
  void animate(double seconds);
  void layout();

  struct Gear {
    runtime::DisplayObject& wheel;
    double teeth;  // a wheel with more of them turns more slowly; next to each other they turn opposite ways
  };
  const std::array<Gear, 3> gears_;
  runtime::DisplayObject &glow_, &logo_;
  runtime::Listener frame_, resized_;
};

}  // namespace lobby
