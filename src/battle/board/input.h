// The pointer and the keys as the battle sees them in one frame.
#pragma once

#include <array>
#include <vector>

#include "runtime/stage.h"

namespace battle {

class Game;

class Input {
 public:
  explicit Input(Game& game) : game_(game) {}
  void enable();  // enabling twice does nothing
  void disable();
  void update();  // at the end of each frame: forgets what was pressed and released in it

  int mouseX = 0, mouseY = 0;  // stage pixels
  bool mouseDown = false, mouseUp = true;
  bool mousePressed = false, mouseReleased = false;  // since the end of the last frame

  // Keys, for developers only
  bool check(int code) const;
  bool pressed(int code) const;  // since the end of the last frame; a negative code asks for any key
  bool released(int code) const;

 private:
  void touched(const runtime::PointerEvent& event);

  Game& game_;
  std::array<bool, 256> down_{};
  std::vector<int> pressed_, released_;
  std::vector<runtime::Listener> listeners_;
};

// Turns a pointer that is held into a drag of the board.
class PlayerInput {
 public:
  explicit PlayerInput(Game& game) : game_(game) {}
  void Update(double seconds);

  bool isBlocked = false;  // the player may not act
  bool isDrag = false;
  bool isTouched = false;  // a press on the interface is under way: the board neither pans nor takes a card
  runtime::Point MOUSE_DELTA;  // previous minus current position

 private:
  Game& game_;
  runtime::Point previous_;
  double clickDelay_ = 0;
};

}  // namespace battle
