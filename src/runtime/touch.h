// Pointer and keys as the program sees them.
#pragma once

#include <vector>

#include "runtime/geometry.h"

namespace runtime {

enum class TouchPhase { hover, began, moved, stationary, ended };

struct Touch {
  int id = 0;
  TouchPhase phase = TouchPhase::hover;
  Point position, previous;  // in stage pixels
};

struct TouchEvent {
  std::vector<Touch> touches;  // may be empty

  const Touch* touch(TouchPhase phase) const;  // the first in that phase, or none
};

// Codes below 256 are ordinary keys ("1" is 49).
enum Key : int { keyBack = 0x1000016 };  // on a desktop the escape key

struct KeyEvent {
  int code = 0;
  void cancel() { canceled = true; }  // whoever would answer the key by default leaves it alone
  void stop() { stopped = true; }     // later listeners don't hear it
  bool canceled = false, stopped = false;
};

}  // namespace runtime
