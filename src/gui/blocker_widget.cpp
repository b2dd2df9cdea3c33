#include "gui/blocker_widget.h"

#include <limits>

namespace gui {

static constexpr int beforeAllOthers = std::numeric_limits<int>::max();  // priority of a listener

runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object) {
  return object.pointer().add([](runtime::PointerEvent& event) { event.stop(); }, beforeAllOthers);
}

// Keeps its own pointer events from the parent and, while it is on the stage, those of siblings above it.
BlockerWidget::BlockerWidget()
    : blocksOwnEvents_(InjectMouseEventsBlocking(*this)),
      reachedStage_(reachedStage().add([this] { blockSiblings(); })),
      leftStage_(leftStage().add([this] { blocksSiblings_.remove(); })) {}

// Keeps the events of siblings above this widget, such as a dialog, from the parent's other listeners.
void BlockerWidget::blockSiblings() {
  blocksSiblings_ = parent()->pointer().add(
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
