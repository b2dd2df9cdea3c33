// Pointer and keys as the program sees them.
#pragma once

#include "runtime/geometry.h"

namespace runtime {

class DisplayObject;

// There is one pointer: the finger that went down last, or else the mouse.
struct PointerEvent {
  // A tap follows the release of a pointer that has rested where it was pressed.
  enum Kind { press, move, release, over, out, wheel, tap } kind;
  Point position;         // in stage pixels
  double delta = 0;       // of the wheel: above 0 when it turns up
  bool isDown = false;    // the pointer is pressed, or was until this release
  DisplayObject* target;  // the object that was met; of over and out the one that hears them
  bool isCutOff = false;  // a release: another finger is the pointer now, and this one has done nothing

  void stop() { stopped = true; }  // no later listener hears it
  bool stopped = false;
};

struct KeyEvent {
  int code = 0;  // see runtime/keys.h
  bool shift = false, control = false;
  void cancel() { canceled = true; }  // it has been answered: a phone's back key doesn't leave the program
  void stop() { stopped = true; }     // later listeners don't hear it
  bool canceled = false, stopped = false;
};

}  // namespace runtime
