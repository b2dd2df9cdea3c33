// The state of pointer and keys in the current frame.
#pragma once

#include <array>
#include <map>
#include <vector>

#include "battle/board/keys.h"
#include "runtime/stage.h"

namespace battle {

class Game;

// The positions of two fingers, now and in the previous frame. Not used yet: buttons zoom the board.
class TwoFingerTracker {
 public:
  void Update(const std::map<int, runtime::Point>& touches);

  bool isZooming = false;
  std::array<runtime::Point, 2> current{}, previous{};
  runtime::Point vector() const { return current[0] - current[1]; }
  runtime::Point previousVector() const { return previous[0] - previous[1]; }

 private:
  bool isTracking_ = false;
};

class Input {
 public:
  explicit Input(Game& game) : game_(game) {}
  void enable();  // does nothing if already enabled
  void disable();
  // Called at the end of each frame. Resets what was pressed and released during the frame.
  void update();

  const std::map<int, runtime::Point>& touches() const;  // all fingers, and the mouse while it is pressed
  const runtime::Point* touch() const;                   // the first touch, or null
  int mouseX = 0, mouseY = 0;                            // in stage pixels
  bool mouseDown = false, mouseUp = true;
  bool mousePressed = false, mouseReleased = false;  // during the current frame
  TwoFingerTracker fingers;
  Keys keys;  // for developers only

 private:
  void touched(const runtime::PointerEvent& event);
  void forgetPointerState();

  Game& game_;
  bool isPressFromBattle_ = false;  // the pointer is pressed, and the press began in the battle
  std::vector<runtime::Listener> listeners_;
};

}  // namespace battle
