// Taps on what lies in a list that is dragged under the finger.
#pragma once

#include <functional>
#include <optional>

#include "runtime/signal.h"

namespace runtime {
class Container;
class DisplayObject;
}  // namespace runtime

namespace gui {

class Button;

// Listens as long as it lives, to a list or to a single button in one. A tap is let go where it was pressed:
// a drag that begins on a row only scrolls.
//   TapHandler taps{list, [this](DisplayObject& met) { ... }};
class TapHandler {
 public:
  TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject& met)> handler);

 private:
  std::optional<const Button*> pressed_;  // a button or something else; none: the press was for others
  runtime::Listener pointer_;
};

}  // namespace gui
