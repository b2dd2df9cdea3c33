// The root of the display tree.
#pragma once

#include <map>

#include "runtime/container.h"
#include "runtime/input_queue.h"
#include "runtime/pointer_tracker.h"

namespace runtime {

// What the game sees of its window: it shows objects by adding them to the stage, and gets input by signals.
// The stage's unit is the pixel, its origin the top left corner. It is never scaled.
class Stage : public Container, public InputQueue {
 public:
  Stage(Errors& errors, int width, int height);

  // Objects may change the stage that they are on, even in functions that don't change the objects
  // themselves.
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
  const PointerTracker& pointerTracker() const { return pointerTracker_; }  // knows what is under the pointer
  // Positions of all fingers on the screen, and of the mouse while its button is pressed, by id.
  const std::map<int, Point>& touches() const { return touches_; }
  double tapTolerance() const { return height_ / 50.0; }  // pixels that the pointer may move during a tap
  // No pointer events are sent while the caller holds the returned object. Keys still work.
  [[nodiscard]] std::shared_ptr<void> blockInput() const { return block_; }
  bool isInputBlocked() const { return block_.use_count() > 1; }  // the stage itself is the first user

  // The keyboard
  Signal<KeyEvent&> keyDown, keyUp;
  Signal<const std::string&> typed;    // typed text, in the keyboard's layout
  std::weak_ptr<DisplayObject> focus;  // the object that gets typed text
  std::string clipboard;               // the text that was copied last, in this or another program

  // The window
  Signal<> activated, deactivated;  // when the window gets the focus; when it loses the focus or is minimised
  bool isActive() const { return isActive_; }
  void setActive(bool active);  // called by the window
  bool fullScreen = false;      // may also be changed by the user
  bool keepsScreenOn = false;   // keeps the device from turning its screen off

  // For the loop: delivers input in each turn, see InputQueue. Returns true if the back key was pressed and
  // no listener has handled it.
  bool deliverInput();

  // For objects that have just left the stage: takes the pointer and the focus away from them.
  void forget(DisplayObject& object);
  Errors& errors() const { return errors_; }  // logs exceptions of listeners

 private:
  void deliverPointer(const Input& input);
  void updateTouches(const Input& input);

  Errors& errors_;
  int width_, height_;
  std::map<int, Point> touches_;
  PointerTracker pointerTracker_;
  std::shared_ptr<void> block_;
  bool isActive_ = true;
};

}  // namespace runtime
