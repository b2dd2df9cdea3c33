#include "gui/tap_handler.h"

#include <utility>

#include "gui/button.h"

namespace gui {

TapHandler::TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject&)> handler)
    : pointer_(list.pointer().add([this, handler = std::move(handler)](const runtime::PointerEvent& event) {
        if (event.kind == runtime::PointerEvent::press) pressed_ = dynamic_cast<Button*>(event.target);
        if (event.kind != runtime::PointerEvent::tap) return;
        const auto pressed = std::exchange(pressed_, std::nullopt);
        const bool hasLeftButton = pressed && *pressed && *pressed != event.target;
        if (pressed && !hasLeftButton) handler(*event.target);  // may destroy this object
      })) {}

}  // namespace gui
