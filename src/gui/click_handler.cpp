#include "gui/click_handler.h"

#include "gui/gui.h"

namespace gui {

runtime::Listener addClickListener(const Gui& gui, runtime::DisplayObject& control,
                                   std::function<void(const runtime::PointerEvent&)> click) {
  return control.pointer().add([kind = gui.click, click = std::move(click)](runtime::PointerEvent& event) {
    if (event.kind != runtime::PointerEvent::press && event.kind != kind) return;
    event.stop();
    if (event.kind == kind) click(event);
  });
}

ClickHandler::ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler)
    : click_([&gui, &control, handler = std::move(handler)] { gui.ClickHandlerShim(&control, handler); }),
      listener_(addClickListener(gui, control, [click = click_](const runtime::PointerEvent&) { click(); })) {
}

}  // namespace gui
