// Events of the pointer and the keys.
#pragma once

#include "runtime/geometry.h"

namespace runtime {

class DisplayObject;

// There is one pointer: the finger that touched the screen last, or otherwise the mouse.
struct PointerEvent {
  // A tap follows a release if the pointer hasn't moved since it was pressed.
  enum Kind { press, move, release, over, out, wheel, tap } kind;
  Point position;            // in stage pixels
  double delta = 0;          // rotation of the wheel; positive: up
  bool isDown = false;       // whether the pointer is pressed; still true for `release` and `tap`
  DisplayObject* target;     // the object that was hit; for `over` and `out` the one that is entered or left
  bool isTakenOver = false;  // true for a `release` sent because another finger has become the pointer

  void stop() { stopped = true; }  // later listeners don't get the event
  bool stopped = false;
};

struct KeyEvent {
  int code = 0;  // see runtime/keys.h
  bool shift = false, control = false;
  // Marks the key as handled. Otherwise a phone's back key closes the program.
  void cancel() { canceled = true; }
  void stop() { stopped = true; }  // later listeners don't get the event
  bool canceled = false, stopped = false;
};

}  // namespace runtime
