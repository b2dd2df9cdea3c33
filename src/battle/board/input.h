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

// The positions of two fingers, now and in the previous frame. Not used yet, because the board is zoomed by
// buttons.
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
  void update();  // called at the end of each frame: forgets what was pressed and released in it

  const std::map<int, runtime::Point>& touches() const;  // all fingers, and the mouse while it is pressed
  const runtime::Point* touch() const;                   // the first touch, or null
  int mouseX = 0, mouseY = 0;                            // in stage pixels
  bool mouseDown = false, mouseUp = true;
  bool mousePressed = false, mouseReleased = false;  // since the end of the last frame
  TwoFingerTracker fingers;

  // Keys, for developers only
  bool check(int code) const;
  bool pressed(int code) const;  // since the end of the last frame; a negative code stands for any key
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
  bool any(const std::string& group, bool (Input::*holds)(int code) const) const;

  Game& game_;
  bool isOurs_ = false;  // the current press began in the battle
  std::array<bool, 256> down_{};
  std::vector<int> pressed_, released_;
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

  bool isBlocked = false;  // the player may not act
  bool isDrag = false;
  bool isTap = false;          // the current press can still become a tap
  bool isTouched = false;      // the player is touching the HUD: the board neither pans nor takes a card
  runtime::Point MOUSE_DELTA;  // previous minus current position

 private:
  Game& game_;
  bool hasMoved(runtime::Point place) const;
  bool isPinch() const;  // true if any finger has moved since the press began

  runtime::Point previous_, start_;
  std::map<int, runtime::Point> touches_;  // positions when the press began
  double held_ = 0;
};

}  // namespace battle
