/*
 * Looks up an event's touches by phase, in list order.
 */
#include "runtime/touch.h"

#include <algorithm>

namespace runtime {

const Touch* TouchEvent::touch(TouchPhase phase) const {
  const auto found =
      std::find_if(touches.begin(), touches.end(), [&](const Touch& touch) { return touch.phase == phase; });
  // Points into `touches`, so it mustn't be kept after that list changes or is destroyed.
  return found == touches.end() ? nullptr : &*found;
}

}  // namespace runtime
