// The pointer and the keys as the battle sees them in one frame.
#pragma once

#include <array>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "runtime/stage.h"

namespace battle {

class Game;

// Where two fingers are, and where they were a frame before. The board zooms by buttons, so nobody reads it
// yet.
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
  void enable();  // enabling twice does nothing
  void disable();
  void update();  // at the end of each frame: forgets what was pressed and released in it

  const std::map<int, runtime::Point>& touches() const;  // the pressed mouse and all fingers
  const runtime::Point* touch() const;                   // the first of them; none
  int mouseX = 0, mouseY = 0;                            // stage pixels
  bool mouseDown = false, mouseUp = true;
  bool mousePressed = false, mouseReleased = false;  // since the end of the last frame
  TwoFingerTracker fingers;

  // Keys, for developers only
  bool check(int code) const;
  bool pressed(int code) const;  // since the end of the last frame; a negative code asks for any key
  bool released(int code) const;
  // Named groups of keys; each of the above holds for any key of a group.
  void define(const std::string& name, std::vector<int> keys) { groups_[name] = std::move(keys); }
  const std::vector<int>& keys(const std::string& name) { return groups_[name]; }
  bool check(const std::string& group) const { return any(group, &Input::check); }
  bool pressed(const std::string& group) const { return any(group, &Input::pressed); }
  bool released(const std::string& group) const { return any(group, &Input::released); }
  void clear();  // forgets what is down and what has changed

 private:
  void touched(const runtime::PointerEvent& event);
  bool any(const std::string& group, bool (Input::*holds)(int code) const) const;

  Game& game_;
  bool isOurs_ = false;  // the press has begun in the battle
  std::array<bool, 256> down_{};
  std::vector<int> pressed_, released_;
  std::map<std::string, std::vector<int>> groups_;
  std::vector<runtime::Listener> listeners_;
};

// Tells taps from drags of the board and from resting fingers.
class PlayerInput {
 public:
  explicit PlayerInput(Game& game) : game_(game) {}
  void BeginPress(runtime::Point place);
  bool EndPress(runtime::Point place);  // whether it was a tap
  void Update(double seconds);

  bool isBlocked = false;  // the player may not act
  bool isDrag = false;
  bool isTap = false;      // the finger may still be lifted for a tap
  bool isTouched = false;  // a press on the interface is under way: the board neither pans nor takes a card
  runtime::Point MOUSE_DELTA;  // previous minus current position

 private:
  Game& game_;
  bool hasMoved(runtime::Point place) const;
  bool isPinch() const;  // one of the fingers has moved, though another one may rest

  runtime::Point previous_, start_;
  std::map<int, runtime::Point> touches_;  // as the press found them
  double held_ = 0;
};

}  // namespace battle
