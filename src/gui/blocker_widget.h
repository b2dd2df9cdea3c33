// Keeps pointer events from objects that are covered.
#pragma once

#include "runtime/container.h"

namespace gui {

// While the listener exists, no pointer event of the object or of its children reaches the object's parents.
[[nodiscard]] runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object);

// A shade that covers everything. Put it below a dialog, and nothing beneath gets pointer events any more.
// The dialog still gets its own, but they stop at the parent that it shares with the shade.
class BlockerWidget : public runtime::Container {
 public:
  BlockerWidget();

  // The pointer hits it everywhere.
  DisplayObject* hit(runtime::Point point) override;
  bool covers(runtime::Point) const override { return true; }

 private:
  void blockSiblings();

  runtime::Listener own_, siblings_, reached_, left_;
};

}  // namespace gui
