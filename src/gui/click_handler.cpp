#include "gui/click_handler.h"

#include "gui/gui.h"

namespace gui {

ClickHandler::ClickHandler(Gui& gui, runtime::DisplayObject& control, std::function<void()> handler)
    : click_([&gui, &control, handler = std::move(handler)] { gui.ClickHandlerShim(&control, handler); }),
      listener_(control.pointer().add([click = click_](runtime::PointerEvent& event) {
        if (event.kind != runtime::PointerEvent::press) return;
        event.stop();
        click();
      })) {}

}  // namespace gui
