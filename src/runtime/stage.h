// The root of the display tree, and where input arrives.
#pragma once

#include <deque>
#include <map>

#include "runtime/container.h"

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

  // The pointer. An event goes to the object that was met, then to all that hold it, the stage last; over and
  // out only to the objects that the pointer enters or leaves.
  Signal<PointerEvent&> pointerFilter;  // hears each event before its target and may stop it
  const std::map<int, Point>& touches() const { return touches_; }  // all that are pressed, by id
  double tapTolerance() const { return height_ / 50.0; }  // of a finger: so many pixels are no movement
  bool mayTap() const { return !pressed_.empty(); }       // if the pointer is lifted now
  DisplayObject* mouseactiveObject() const { return entered_.empty() ? nullptr : entered_.front(); }
  bool showsHand() const;
  // While somebody holds what this gives, nobody hears of the pointer. Keys still come.
  [[nodiscard]] std::shared_ptr<void> blockInput() const { return block_; }
  bool isInputBlocked() const { return block_.use_count() > 1; }

  Signal<KeyEvent&> keyDown, keyUp;
  Signal<const std::string&> typed;    // text, as the keyboard's layout has it
  std::weak_ptr<DisplayObject> focus;  // who waits for it
  std::string clipboard;               // what was copied, here or by other programs

  // The window
  Signal<> activated, deactivated;  // comes to the front; loses the focus or is minimised
  bool isActive() const { return active_; }
  bool fullScreen = false;     // may also change by the user's hand
  bool keepsScreenOn = false;  // the screen doesn't turn itself off

  // Input as it arrives from the window or from a test. It is delivered in the next turns of the loop, but
  // never a press and a release in the same one: what comes behind them waits too.
  void press(Point position, int id = 0);  // 0 is the mouse, fingers count from 1
  void move(Point position, int id = 0);
  void release(Point position, int id = 0);
  void leave();  // the mouse has left the window
  void wheel(double delta);
  void key(int code, bool down, bool shift = false, bool control = false);
  void type(const std::string& text);
  void setActive(bool active);  // at once
  bool deliverInput();          // true: somebody pressed the back key, and nobody has answered it

 private:
  struct Input {
    enum Kind { press, move, release, leave, wheel, keyDown, keyUp, text } kind;
    Point position = {};
    int id = 0;
    double delta = 0;
    KeyEvent key = {};
    std::string typed = {};
  };
  friend class DisplayObject;
  void deliver(const Input& input);
  void cutOff();  // the pointer, by another finger
  DisplayObject* tapped() const;
  void enter(DisplayObject* target);
  void dispatchPointer(PointerEvent::Kind kind, DisplayObject& target, double delta = 0,
                       bool isCutOff = false);
  void forget(DisplayObject& object);  // it leaves the stage

  Errors& errors_;
  int width_, height_;
  std::deque<Input> waiting_;
  Point position_;
  std::map<int, Point> touches_;
  std::optional<int> down_;  // the touch that is the pointer while it is pressed
  Point pressedAt_;
  std::vector<std::weak_ptr<DisplayObject>> pressed_;  // who heard of it, from the target up; none: it moved
  std::vector<DisplayObject*> entered_;  // from the object under the pointer up to the stage's child
  std::shared_ptr<void> block_;
  bool active_ = true;
};

}  // namespace runtime
