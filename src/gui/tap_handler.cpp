/*
 * Turns the pointer events of a list into calls of a handler, by comparing each tap with the press
 * before it.
 */
#include "gui/tap_handler.h"

#include "gui/button.h"

namespace gui {

TapHandler::TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject&)> handler) {
  const auto handleEvent = [this, handler = std::move(handler)](const runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::press) {
      wasPressed_ = true;
      pressedButton_ = dynamic_cast<Button*>(event.target);
    }
    const bool isTap = event.kind == runtime::PointerEvent::tap && wasPressed_;
    if (!isTap) return;

    // Must be reset before the handler runs, which may destroy this object.
    wasPressed_ = false;
    // If the press wasn't on a button, the tap counts wherever it ends.
    const bool movedOffButton = pressedButton_ && pressedButton_ != event.target;
    if (!movedOffButton) handler(*event.target);  // may destroy this object
  };
  pointer_ = list.pointer().add(handleEvent);
}

}  // namespace gui
