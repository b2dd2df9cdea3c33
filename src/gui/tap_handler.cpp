#include "gui/tap_handler.h"

#include "gui/button.h"

namespace gui {

TapHandler::TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject&)> handler)
    : pointer_(list.pointer().add([this, handler = std::move(handler)](const runtime::PointerEvent& event) {
        if (event.kind == runtime::PointerEvent::press) {
          wasPressed_ = true;
          pressedButton_ = dynamic_cast<Button*>(event.target);
        }
        if (event.kind != runtime::PointerEvent::tap || !wasPressed_) return;
        wasPressed_ = false;
        const bool movedOffButton = pressedButton_ && pressedButton_ != event.target;
        if (!movedOffButton) handler(*event.target);  // may destroy this object
      })) {}

}  // namespace gui
