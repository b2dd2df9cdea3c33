// The root of the display tree, and where input arrives.
#pragma once

#include <deque>

#include "runtime/container.h"
#include "runtime/signal.h"
#include "runtime/touch.h"

namespace runtime {

// Measured in pixels, origin at the top left, never scaled.
class Stage : public Container {
 public:
  Stage(Errors& errors, int width, int height);

  Stage* stage() const override { return const_cast<Stage*>(this); }
  int stageWidth() const { return width_; }
  int stageHeight() const { return height_; }
  void resize(int width, int height);  // a minimised window's size 0 is ignored
  Rgb clearColor = 0;

  Signal<> resized;
  Signal<double> frame;  // seconds since the last one
  Signal<const TouchEvent&> touched;
  Signal<> pointerLeft;  // the window
  Signal<KeyEvent&> keyDown, keyUp;

  // Input as it arrives from the window or from a test. It is delivered in the next turns of the loop, but of
  // a touch never a press and a release in the same one: what comes behind them waits too.
  void press(Point position, int id = 0);
  void move(Point position, int id = 0);
  void release(Point position, int id = 0);
  void leave();
  void key(int code, bool down);
  void deliverInput();

 private:
  struct Input {
    enum Kind { press, move, release, leave, keyDown, keyUp } kind;
    Point position;
    int code;  // of the touch or the key
  };
  void change(const Input& input);
  void tellTouches();

  int width_, height_;
  std::deque<Input> waiting_;
  std::vector<Touch> touches_;  // those that are down or hover
  std::vector<int> changed_;    // since the last touch event
};

}  // namespace runtime
