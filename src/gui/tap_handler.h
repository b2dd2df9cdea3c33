// Taps on what lies in a list that is dragged under the finger.
#pragma once

#include <functional>
#include <memory>

#include "runtime/geometry.h"
#include "runtime/signal.h"

namespace runtime {
class Container;
class DisplayObject;
}  // namespace runtime

namespace gui {

// Listens as long as it lives, to a list or to a single button in one. A tap is let go where it was pressed:
// a drag that begins on a row only scrolls.
//   TapHandler taps{list, [this](DisplayObject& met) { ... }};
class TapHandler {
 public:
  TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject& met)> handler);

 private:
  std::function<void(runtime::DisplayObject&)> handler_;
  std::weak_ptr<runtime::DisplayObject> pressed_;
  runtime::Point place_;  // in stage pixels
  runtime::Listener pointer_;
};

}  // namespace gui
