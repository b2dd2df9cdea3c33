// Handles taps on the items of a list that can be dragged.
#pragma once

#include <functional>

#include "runtime/signal.h"

namespace runtime {
class Container;
class DisplayObject;
}  // namespace runtime

namespace gui {

class Button;

// Calls the handler for each tap on an item of the list, until this object is destroyed. The list may also be
// a single button. A drag that begins on an item only scrolls the list, and lifting the finger on a different
// button isn't a tap.
//   TapHandler taps{list, [this](DisplayObject& met) { ... }};
class TapHandler {
 public:
  TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject& met)> handler);

 private:
  bool wasPressed_ = false;                // since the last tap
  const Button* pressedButton_ = nullptr;  // null if something other than a button was pressed
  runtime::Listener pointer_;
};

}  // namespace gui
