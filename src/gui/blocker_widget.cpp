#include "gui/blocker_widget.h"

#include <limits>

namespace gui {

static constexpr int beforeAllOthers = std::numeric_limits<int>::max();  // priority of a listener

runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object) {
  return object.pointer().add([](runtime::PointerEvent& event) { event.stop(); }, beforeAllOthers);
}

BlockerWidget::BlockerWidget()
    : ownEvents_(InjectMouseEventsBlocking(*this)),
      reachedStage_(reachedStage().add([this] { blockSiblings(); })),
      leftStage_(leftStage().add([this] { siblingsEvents_.remove(); })) {}

// Keeps the events of siblings above this widget, such as a dialog, from the parent's other listeners.
void BlockerWidget::blockSiblings() {
  siblingsEvents_ = parent()->pointer().add(
      [this](runtime::PointerEvent& event) {
        const DisplayObject* sibling = event.target;  // or the sibling that contains the target
        while (sibling && sibling->parent() != parent()) sibling = sibling->parent();
        if (!sibling) return;
        const bool isBelow = parent()->childIndex(*sibling) < parent()->childIndex(*this);
        if (!isBelow) event.stop();
      },
      beforeAllOthers);
}

runtime::DisplayObject* BlockerWidget::hit(runtime::Point point) {
  DisplayObject* const child = Container::hit(point);
  return child ? child : this;
}

}  // namespace gui
