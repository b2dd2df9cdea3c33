// The loading screen, which `Client` shows from the program's start until the lobby is ready.
#pragma once

#include <array>
#include <memory>
#include <string_view>

#include "gui/gui.h"
#include "gui/symbol.h"
#include "gui/text_field.h"
#include "runtime/shape.h"

namespace lobby {

class PreloaderScreen : public gui::Symbol {
 public:
  explicit PreloaderScreen(gui::Gui& gui);
  ~PreloaderScreen() override;  // also frees its pictures

  void setLoadingProgress(double progress);  // 0 to 1, shown as light that gathers on the title
  void say(std::string_view text) { lbl_notice_.setText(text); }  // shows the reason for a delay; "" hides it

 private:
  void animate(double seconds);
  void layout();

  struct Gear {
    runtime::DisplayObject& wheel;
    int teeth;  // negative for wheels that turn anticlockwise
  };
  const std::array<Gear, 3> gears_;  // each turns the next one
  runtime::DisplayObject &glow_, &logo_;
  gui::TextField& lbl_notice_ = child("lbl_notice");
  std::shared_ptr<runtime::Shape> light_;  // shows the progress; null until there is some
  runtime::Listener frame_, resized_;
};

}  // namespace lobby
