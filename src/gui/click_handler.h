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

// Calls back for each click on the control. A mouse clicks when its button is pressed. A finger may be about
// to swipe, so it clicks when it is lifted, if it has stayed on the control. The control's parents don't
// receive these events.
[[nodiscard]] runtime::Listener addClickListener(const Gui& gui, runtime::DisplayObject& control,
                                                 std::function<void(const runtime::PointerEvent&)> click);

// Calls the handler for each click on the control, until this object is destroyed.
class ClickHandler {
 public:
  ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler);

  // Calls the handler as if the control had been clicked. The handler may destroy this object.
  void operator()() const {
    const auto click = click_;  // a copy, which still exists if this object is destroyed
    click();
  }

 private:
  std::function<void()> click_;
  runtime::Listener listener_;
};

}  // namespace gui
