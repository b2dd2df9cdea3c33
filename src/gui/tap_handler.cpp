#include "gui/tap_handler.h"

#include <cmath>
#include <utility>

#include "runtime/container.h"

namespace gui {

TapHandler::TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject&)> handler)
    : handler_(std::move(handler)), pointer_(list.pointer().add([this](const runtime::PointerEvent& event) {
        constexpr double unsteadiness = 12;  // of a finger, in pixels
        const runtime::Point way = event.position - place_;
        if (event.kind == runtime::PointerEvent::press) {
          pressed_ = event.target->weak_from_this();
          place_ = event.position;
        } else if (std::hypot(way.x, way.y) > unsteadiness) {
          pressed_.reset();
        } else if (event.kind == runtime::PointerEvent::release) {
          const auto pressed = std::exchange(pressed_, {}).lock();
          if (pressed.get() != event.target) return;
          const auto handler = handler_;  // which may end this object
          handler(*pressed);
        }
      })) {}

}  // namespace gui
