#include "gui/blocker_widget.h"

#include <limits>

#include "gui/display_tree.h"

namespace gui {

static constexpr int beforeAllOthers = std::numeric_limits<int>::max();  // priority of a listener

runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object) {
  const auto stopEvent = [](runtime::PointerEvent& event) { event.stop(); };
  return object.pointer().add(stopEvent, beforeAllOthers);
}

// Blocks the widget's own pointer events and, while it is on the stage, those of the siblings above it.
BlockerWidget::BlockerWidget() {
  blocksOwnEvents_ = InjectMouseEventsBlocking(*this);
  reachedStage_ = reachedStage().add([this] { blockSiblings(); });
  leftStage_ = leftStage().add([this] { blocksSiblings_.remove(); });
}

// Called when the widget is added to the stage. From then on, pointer events of siblings above this widget,
// such as a dialog, aren't passed on to the parent's listeners.
void BlockerWidget::blockSiblings() {
  const auto stopUnlessFromBelow = [this](runtime::PointerEvent& event) {
    runtime::Container& parent = *this->parent();
    const DisplayObject* child = DeepScanForParentsChild(*event.target, parent);  // contains the target
    if (!child) return;  // the event is the parent's own

    const bool isBelow = parent.childIndex(*child) < parent.childIndex(*this);
    if (!isBelow) event.stop();
  };
  blocksSiblings_ = parent()->pointer().add(stopUnlessFromBelow, beforeAllOthers);
}

// Returns the hit child or, at all other points, this widget. So nothing below it is hit.
runtime::DisplayObject* BlockerWidget::hit(runtime::Point point) {
  DisplayObject* const child = Container::hit(point);
  return child ? child : this;
}

}  // namespace gui
