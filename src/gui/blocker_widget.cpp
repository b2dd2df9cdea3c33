#include "gui/blocker_widget.h"

#include <limits>

namespace gui {

static constexpr int first = std::numeric_limits<int>::max();

runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object) {
  return object.pointer().add([](runtime::PointerEvent& event) { event.stop(); }, first);
}

BlockerWidget::BlockerWidget()
    : own_(InjectMouseEventsBlocking(*this)),
      reached_(reachedStage().add([this] { blockSiblings(); })),
      left_(leftStage().add([this] { siblings_.remove(); })) {}

void BlockerWidget::blockSiblings() {
  siblings_ = parent()->pointer().add(
      [this](runtime::PointerEvent& event) {
        const DisplayObject* sibling = event.target;
        while (sibling && sibling->parent() != parent()) sibling = sibling->parent();
        if (sibling && parent()->childIndex(*sibling) >= parent()->childIndex(*this)) event.stop();
      },
      first);
}

runtime::DisplayObject* BlockerWidget::hit(runtime::Point point) {
  DisplayObject* const child = Container::hit(point);
  return child ? child : this;
}

}  // namespace gui
