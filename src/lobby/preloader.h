// What the player sees until the lobby is there.
#pragma once

#include "gui/gui.h"
#include "gui/symbol.h"
#include "gui/text_field.h"
#include "runtime/shape.h"

namespace lobby {

class PreloaderScreen : public gui::Symbol {
 public:
  explicit PreloaderScreen(gui::Gui& gui);
  ~PreloaderScreen() override;  // with its pictures

  void setLoadingProgress(double progress);                       // 0 to 1: light gathers on the title
  void say(std::string_view text) { lbl_notice_.setText(text); }  // why it takes long; "": nothing

 private:
  void animate(double seconds);
  void layout();

  struct Gear {
    runtime::DisplayObject& wheel;
    double teeth;  // a wheel with more of them turns more slowly; next to each other they turn opposite ways
  };
  const std::array<Gear, 3> gears_;
  runtime::DisplayObject &glow_, &logo_;
  gui::TextField& lbl_notice_ = child("lbl_notice");
  std::shared_ptr<runtime::Shape> progress_;  // none until there is something to tell
  runtime::Listener frame_, resized_;
};

}  // namespace lobby
