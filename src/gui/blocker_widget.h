// Keeps pointer events from objects that are covered.
#pragma once

#include "runtime/container.h"

namespace gui {

// While the listener exists, no pointer event of the object or of its children reaches the object's parents.
[[nodiscard]] runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object);

// A shade that covers everything. Placed directly below a dialog, it blocks pointer events for all objects
// beneath. The dialog still gets its events, but the parent that it shares with the shade doesn't.
class BlockerWidget : public runtime::Container {
 public:
  BlockerWidget();

  // Every point counts as a hit, even where nothing is drawn.
  DisplayObject* hit(runtime::Point point) override;
  bool covers(runtime::Point) const override { return true; }

 private:
  void blockSiblings();

  runtime::Listener own_, siblings_, reached_, left_;
};

}  // namespace gui
