// The state of pointer and keys in the current frame.
#pragma once

#include <array>
#include <map>
#include <string>
#include <utility>
#include <vector>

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

  // Keys, for developers only. A negative code stands for any key.

  bool check(int code) const;    // whether the key is held down
  bool pressed(int code) const;  // during the current frame
  bool released(int code) const;
  // Named groups of keys. The overloads below return true if any key of the group matches.
  void define(const std::string& name, std::vector<int> keys) { groups_[name] = std::move(keys); }
  const std::vector<int>& keys(const std::string& name) { return groups_[name]; }
  bool check(const std::string& group) const { return any(group, &Input::check); }
  bool pressed(const std::string& group) const { return any(group, &Input::pressed); }
  bool released(const std::string& group) const { return any(group, &Input::released); }
  void clear();  // resets the state of all keys

 private:
  void touched(const runtime::PointerEvent& event);
  void forgetPointerState();
  void setKeyDown(int code, bool isDown);
  // Whether `check`, `pressed` or `released` is true for any key of the group
  bool any(const std::string& group, bool (Input::*query)(int code) const) const;

  Game& game_;
  bool isPressFromBattle_ = false;       // the pointer is pressed, and the press began in the battle
  std::array<bool, 256> isKeyDown_{};    // by key code
  std::vector<int> pressed_, released_;  // codes of the keys that changed during the current frame
  std::map<std::string, std::vector<int>> groups_;
  std::vector<runtime::Listener> listeners_;
};

// Distinguishes taps from drags of the board and from long presses.
class PlayerInput {
 public:
  explicit PlayerInput(Game& game) : game_(game) {}
  void BeginPress(runtime::Point place);
  bool EndPress(runtime::Point place);  // returns whether it was a tap
  void Update(double seconds);

  bool isBlocked = false;  // the board can't be panned
  bool isDrag = false;
  bool isTap = false;  // the current press can still become a tap
  // True while the player is touching the HUD. The board can't be panned then, and no card is played.
  bool isTouched = false;
  runtime::Point MOUSE_DELTA;  // the pointer's previous position minus its current one

 private:
  Game& game_;
  bool hasMovedSincePress(runtime::Point place) const;
  bool hasAnyFingerMovedSincePress() const;

  runtime::Point pressStart_;
  runtime::Point previousPosition_;                    // in the previous frame
  std::map<int, runtime::Point> touchesAtPressStart_;  // by finger
  double heldSeconds_ = 0;
};

}  // namespace battle
