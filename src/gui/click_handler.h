// What a click of a control does.
#pragma once

#include <functional>

#include "runtime/signal.h"

namespace runtime {
class DisplayObject;
struct PointerEvent;
}  // namespace runtime

namespace gui {

class Gui;

// A press of the mouse is a click at once. A finger clicks as it is lifted, if it has stayed on the control:
// it may be about to swipe. Nobody else hears of either.
[[nodiscard]] runtime::Listener addClickListener(const Gui& gui, runtime::DisplayObject& control,
                                                 std::function<void(const runtime::PointerEvent&)> click);

// Listens as long as it lives.
class ClickHandler {
 public:
  ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler);

  void operator()() const {  // as if the control had been clicked; that may end this handler
    const auto click = click_;
    click();
  }

 private:
  std::function<void()> click_;
  runtime::Listener listener_;
};

}  // namespace gui
