// Tracks the pointer of a stage, and sends its events to the objects under it.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "runtime/log.h"
#include "runtime/pointer.h"

namespace runtime {

class Stage;

// The pointer is the finger or mouse that was pressed last, until it is released. While nothing is pressed,
// the mouse is the pointer. Fingers are numbered from 1; the mouse has the id 0.
class PointerTracker {
 public:
  PointerTracker(Stage& stage, Errors& errors) : stage_(stage), errors_(errors) {}

  bool mayTap() const { return !tapCandidates_.empty(); }  // whether releasing the pointer now is a tap
  DisplayObject* mouseactiveObject() const;                // the innermost object under the pointer, or null
  bool showsHand() const;                                  // whether the mouse pointer is a hand

  // Called by the stage for each input. Input of fingers that aren't the pointer has no effect.
  void press(Point position, int id);
  void move(Point position, int id);
  void release(Point position, int id);
  void turnWheel(double delta);
  void leaveWindow();  // only the mouse can do that
  // Called while input is blocked. Then the pointer is over no object, and its release is ignored.
  void cancelPress();

  // Sends `out` if the pointer is over the object. Also called when the object leaves the stage.
  void moveOutOf(DisplayObject& object);

 private:
  using Objects = std::vector<std::shared_ptr<DisplayObject>>;
  void moveTo(Point position);
  void endPreviousPress();
  void tap();
  DisplayObject* tappedObject() const;
  void setHovered(DisplayObject* target);
  Objects withAncestors(DisplayObject* object) const;
  DisplayObject& objectUnderPointer() const;
  PointerEvent newEvent(PointerEvent::Kind kind, DisplayObject& target) const;
  Objects send(PointerEvent event);
  void sendOnlyToTarget(PointerEvent event);
  void callListeners(DisplayObject& object, PointerEvent& event);

  Stage& stage_;
  Errors& errors_;
  Point position_;
  std::optional<int> pressedId_;  // id of the pressed finger or mouse; not set while nothing is pressed
  Point pressedAt_;
  // What a release can tap: the pressed object and its ancestors. Empty once the pointer has moved.
  std::vector<std::weak_ptr<DisplayObject>> tapCandidates_;
  std::vector<DisplayObject*> hovered_;  // objects under the pointer, from the innermost to the stage's child
};

}  // namespace runtime
