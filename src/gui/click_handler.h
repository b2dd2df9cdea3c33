// What a press of a control does.
#pragma once

#include <functional>

#include "runtime/signal.h"

namespace runtime {
class DisplayObject;
}

namespace gui {

class Gui;

// Listens as long as it lives. A press counts as a click at once, and nobody else hears it.
class ClickHandler {
 public:
  ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler);

  void operator()() const {  // as if the control had been pressed; that may end this handler
    const auto click = click_;
    click();
  }

 private:
  std::function<void()> click_;
  runtime::Listener listener_;
};

}  // namespace gui
