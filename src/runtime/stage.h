// The root of the display tree. Receives all input.
#pragma once

#include <deque>
#include <map>

#include "runtime/container.h"

namespace runtime {

// Its unit is the pixel, its origin the top left corner. It is never scaled.
class Stage : public Container {
 public:
  Stage(Errors& errors, int width, int height);

  Stage* stage() const override { return const_cast<Stage*>(this); }
  int stageWidth() const { return width_; }
  int stageHeight() const { return height_; }
  void resize(int width, int height);  // ignores the size 0 of a minimised window
  Rgb clearColor = 0;

  Signal<> resized;
  Signal<double> frame;  // dispatched in each turn, with the seconds since the last turn

  // The pointer. An event is sent to the object that was hit, then to its parents up to the stage. `over` and
  // `out` are only sent to the objects that the pointer enters or leaves.
  Signal<PointerEvent&> pointerFilter;  // gets each event before its target does, and may stop it
  // Positions of all fingers on the screen, and of the mouse while its button is pressed, by id.
  const std::map<int, Point>& touches() const { return touches_; }
  double tapTolerance() const { return height_ / 50.0; }   // pixels that the pointer may move during a tap
  bool mayTap() const { return !tapCandidates_.empty(); }  // whether releasing the pointer now is a tap
  DisplayObject* mouseactiveObject() const { return hovered_.empty() ? nullptr : hovered_.front(); }
  bool showsHand() const;
  // No pointer events are sent while the caller holds the returned object. Keys still work.
  [[nodiscard]] std::shared_ptr<void> blockInput() const { return block_; }
  bool isInputBlocked() const { return block_.use_count() > 1; }

  Signal<KeyEvent&> keyDown, keyUp;
  Signal<const std::string&> typed;    // typed text, in the keyboard's layout
  std::weak_ptr<DisplayObject> focus;  // the object that gets typed text
  std::string clipboard;               // the text that was copied last, in this or another program

  // The window
  Signal<> activated, deactivated;  // when the window gets the focus; when it loses the focus or is minimised
  bool isActive() const { return isActive_; }
  bool fullScreen = false;     // may also be changed by the user
  bool keepsScreenOn = false;  // keeps the device from turning its screen off

  // Adds input from the window or from a test, which is delivered in the next turns of the loop. Each turn
  // delivers at most one press or release. The next press or release waits for the next turn, with all input
  // after it.
  void press(Point position, int id = 0);  // 0 is the mouse; fingers are numbered from 1
  void move(Point position, int id = 0);
  void release(Point position, int id = 0);
  void leave();  // the mouse has left the window
  void wheel(double delta);
  void pressKey(int code, bool shift = false, bool control = false);
  void releaseKey(int code, bool shift = false, bool control = false);
  void type(const std::string& text);
  void setActive(bool active);  // immediately, not in the next turn
  bool deliverInput();          // returns true if the back key was pressed and no listener has handled it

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
  void deliverPointer(const Input& input);
  void updateTouches(const Input& input);
  void movePointerAndDispatch(PointerEvent::Kind kind, Point position, double delta = 0);
  DisplayObject& objectUnderPointer() { return hovered_.empty() ? *this : *hovered_.front(); }
  void endPreviousPress();
  DisplayObject* tappedObject() const;
  void setHovered(DisplayObject* target);
  void dispatchPointer(PointerEvent::Kind kind, DisplayObject& target, double delta = 0,
                       bool isTakenOver = false);
  void movePointerOutOf(DisplayObject& object);  // also called when the object leaves the stage

  Errors& errors_;
  int width_, height_;
  std::deque<Input> waitingInput_;
  Point pointerPosition_;
  std::map<int, Point> touches_;
  std::optional<int> pressedPointer_;  // id of the finger or mouse that is the pointer while it is pressed
  Point pressedAt_;
  // What a release would tap: the pressed object and its ancestors. Empty once the pointer has moved.
  std::vector<std::weak_ptr<DisplayObject>> tapCandidates_;
  std::vector<DisplayObject*> hovered_;  // objects under the pointer, from the innermost to the stage's child
  std::shared_ptr<void> block_;
  bool isActive_ = true;
};

}  // namespace runtime
