// Keeps the pointer from what lies beneath.
#pragma once

#include "runtime/container.h"

namespace gui {

// While the listener lasts, no pointer event of the object or of its children reaches the object's parents.
[[nodiscard]] runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object);

// A shade: put it below a dialog, and nothing beneath both gets the pointer any more. It covers everything.
// The dialog above it still hears its own events, but they end at the parent that both share.
class BlockerWidget : public runtime::Container {
 public:
  BlockerWidget();

  // Everywhere
  DisplayObject* hit(runtime::Point point) override;
  bool covers(runtime::Point) const override { return true; }

 private:
  void blockSiblings();

  runtime::Listener own_, siblings_, reached_, left_;
};

}  // namespace gui
