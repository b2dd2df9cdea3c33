// Handles clicks on controls.
#pragma once

#include <functional>

#include "runtime/signal.h"

namespace runtime {
class DisplayObject;
struct PointerEvent;
}  // namespace runtime

namespace gui {

class Gui;

// A mouse clicks when its button is pressed. A finger may be about to swipe, so it clicks when it is lifted,
// if it has stayed on the control. These events aren't passed on.
[[nodiscard]] runtime::Listener addClickListener(const Gui& gui, runtime::DisplayObject& control,
                                                 std::function<void(const runtime::PointerEvent&)> click);

// Listens until it is destroyed.
class ClickHandler {
 public:
  ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler);

  void operator()() const {  // as if the control had been clicked; that may destroy this handler
    const auto click = click_;
    click();
  }

 private:
  std::function<void()> click_;
  runtime::Listener listener_;
};

}  // namespace gui
