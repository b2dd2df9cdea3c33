// Keeps the pointer from what lies beneath.
#pragma once

#include "runtime/container.h"

namespace gui {

// Whatever happens to the object or to what lies in it ends there, as long as the listener lasts.
[[nodiscard]] runtime::Listener InjectMouseEventsBlocking(runtime::DisplayObject& object);

// Events of its own children end at it; those of siblings that lie above it end at their common parent, once
// the siblings themselves have had them.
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
