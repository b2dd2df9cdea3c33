#include "gui/tap_handler.h"

#include "gui/button.h"

namespace gui {

TapHandler::TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject&)> handler)
    : pointer_(list.pointer().add([this, handler = std::move(handler)](const runtime::PointerEvent& event) {
        if (event.kind == runtime::PointerEvent::press) pressedButton_ = dynamic_cast<Button*>(event.target);
        if (event.kind != runtime::PointerEvent::tap || !pressedButton_) return;
        const Button* const button = *pressedButton_;
        pressedButton_.reset();
        const bool hasLeftButton = button && button != event.target;
        if (!hasLeftButton) handler(*event.target);  // may destroy this object
      })) {}

}  // namespace gui
