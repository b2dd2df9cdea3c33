#include "gui/click_handler.h"

#include "gui/gui.h"

namespace gui {

runtime::Listener addClickListener(const Gui& gui, runtime::DisplayObject& control,
                                   std::function<void(const runtime::PointerEvent&)> click) {
  const runtime::PointerEvent::Kind clickKind = gui.click;  // a press of the mouse, or a finger's tap
  const auto handleEvent = [clickKind, click = std::move(click)](runtime::PointerEvent& event) {
    const bool isClick = event.kind == clickKind;
    const bool isPress = event.kind == runtime::PointerEvent::press;
    if (isClick || isPress) event.stop();  // the control's parents don't receive it
    if (isClick) click(event);
  };
  return control.pointer().add(handleEvent);
}

ClickHandler::ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler) {
  click_ = [&gui, &control, handler = std::move(handler)] {
    gui.ClickHandlerShim(&control, handler);  // also plays a sound
  };
  // The listener has a copy of `click_`, since a click may destroy this object.
  const auto callClick = [click = click_](const runtime::PointerEvent& /*event*/) { click(); };
  listener_ = addClickListener(gui, control, callClick);
}

}  // namespace gui
