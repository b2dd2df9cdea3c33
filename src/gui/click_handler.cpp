#include "gui/click_handler.h"

#include "gui/gui.h"

namespace gui {

runtime::Listener addClickListener(const Gui& gui, runtime::DisplayObject& control,
                                   std::function<void(const runtime::PointerEvent&)> click) {
  return control.pointer().add(
      [clickKind = gui.click, click = std::move(click)](runtime::PointerEvent& event) {
        const bool isClick = event.kind == clickKind;
        if (isClick || event.kind == runtime::PointerEvent::press) event.stop();
        if (isClick) click(event);
      });
}

ClickHandler::ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler)
    // `ClickHandlerShim` also plays the sound of a click.
    : click_([&gui, &control, handler = std::move(handler)] { gui.ClickHandlerShim(&control, handler); }),
      // The listener has a copy of `click_`, since a click may destroy this object.
      listener_(addClickListener(gui, control, [click = click_](const runtime::PointerEvent&) { click(); })) {
}

}  // namespace gui
