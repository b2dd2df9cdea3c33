// Handles taps on the items of a list that can be dragged.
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

// Listens to a list, or to a single button in one, until it is destroyed. A tap ends where it began: a drag
// that begins on a row only scrolls.
//   TapHandler taps{list, [this](DisplayObject& met) { ... }};
class TapHandler {
 public:
  TapHandler(runtime::Container& list, std::function<void(runtime::DisplayObject& met)> handler);

 private:
  std::optional<const Button*> pressed_;  // the pressed button; null: something else; not set: no press
  runtime::Listener pointer_;
};

}  // namespace gui
