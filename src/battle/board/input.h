// The state of pointer and keys in the current frame.
#pragma once

#include <map>
#include <vector>

#include "battle/board/keys.h"
#include "battle/board/two_finger_tracker.h"
#include "runtime/stage.h"

namespace battle {

class Game;

class Input {
 public:
  explicit Input(Game& game) : game_(game) {}
  void enable();  // does nothing if already enabled
  void disable();
  // Called at the end of each frame. Resets what was pressed and released during the frame.
  void update();

  // The pointer: the mouse, or the finger that was put down last
  int mouseX = 0, mouseY = 0;  // in stage pixels
  bool mouseDown() const { return pointer_ == PointerState::down; }
  bool mouseUp() const { return pointer_ == PointerState::up; }
  bool mousePressed() const { return mousePressed_; }  // during the current frame
  bool mouseReleased() const { return mouseReleased_; }

  const std::map<int, runtime::Point>& touches() const;  // all fingers, and the mouse while it is pressed
  const runtime::Point* touch() const;                   // the first touch, or null
  TwoFingerTracker fingers;
  Keys keys;  // for developers only

 private:
  void touched(const runtime::PointerEvent& event);
  void press();
  void leave();

  // `outside`: the pointer was pressed in the battle, and has left it since then
  enum class PointerState { up, down, outside };

  Game& game_;
  PointerState pointer_ = PointerState::up;
  bool mousePressed_ = false, mouseReleased_ = false;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace battle
