// Input that waits until the stage delivers it.
#pragma once

#include <deque>
#include <optional>
#include <string>

#include "runtime/geometry.h"
#include "runtime/pointer.h"

namespace runtime {

// Each turn of the loop delivers at most one press or release, because code that checks the pointer once per
// turn would miss a quick tap. The next press or release waits for the next turn, with all input after it.
class InputQueue {
 public:
  // These functions are called by the window, and by tests.
  void press(Point position, int id = 0);  // 0 is the mouse; fingers are numbered from 1
  void move(Point position, int id = 0);
  void release(Point position, int id = 0);
  void leave();  // the mouse has left the window
  void wheel(double delta);
  void pressKey(int code, bool shift = false, bool control = false);
  void releaseKey(int code, bool shift = false, bool control = false);
  void type(const std::string& text);

 protected:
  struct Input {
    enum Kind { press, move, release, leave, wheel, keyDown, keyUp, text } kind;
    Point position = {};
    int id = 0;
    double delta = 0;
    KeyEvent key = {};
    std::string typed = {};

    bool isPressOrRelease() const { return kind == press || kind == release; }
  };
  // Removes the next input and returns it. Not set if no more can be delivered in this turn, which has
  // already delivered a press or release if `hadPressOrRelease` is true.
  std::optional<Input> takeNext(bool hadPressOrRelease);

 private:
  bool isOutdated(const Input& input) const;

  std::deque<Input> waiting_;
};

}  // namespace runtime
