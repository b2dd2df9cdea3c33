// Keeps pointer events from reaching objects that are covered, for example by a dialog.
#pragma once

#include "runtime/container.h"

namespace gui {

// While the listener exists, no pointer event of the object or of its children reaches the object's parents.
[[nodiscard]] runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object);

// Covers the whole stage and blocks the pointer. Placed directly below a dialog, it keeps pointer events from
// all objects below. The dialog still gets its events, but its parent doesn't.
class BlockerWidget : public runtime::Container {
 public:
  BlockerWidget();

  // Every point counts as a hit, even where nothing is drawn.
  DisplayObject* hit(runtime::Point point) override;
  bool covers(runtime::Point) const override { return true; }

 private:
  void blockSiblings();

  runtime::Listener blocksOwnEvents_, blocksSiblings_, reachedStage_, leftStage_;
};

}  // namespace gui
