// The display tree: everything that can be seen is an object in it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/color.h"
#include "runtime/pointer.h"
#include "runtime/signal.h"

namespace runtime {

class Canvas;
class Container;
class Stage;
struct Filter;

enum class BlendMode : unsigned char { inherit, normal, add, screen, multiply };

// Position and looks are plain fields. Nothing has to be notified of changes, because the renderer compares
// each frame with the last one.
class DisplayObject : public std::enable_shared_from_this<DisplayObject> {
 public:
  DisplayObject();
  DisplayObject(const DisplayObject&) = delete;
  virtual ~DisplayObject();

  // Transformation
  double x = 0, y = 0;
  double pivotX = 0, pivotY = 0;  // the point of the object that is placed at (x, y)
  double scaleX = 1, scaleY = 1;  // negative values mirror
  double rotation = 0;            // radians

  // Appearance of the whole subtree
  double alpha = 1;
  Color color;           // multiplies the colour of each pixel
  Color shine{0, 0, 0};  // added to the colour of each pixel after `color` was applied
  bool visible = true;
  BlendMode blendMode = BlendMode::inherit;
  std::vector<std::shared_ptr<Filter>> filters;  // applied in this order, before `color` and `shine`

  // Input
  bool touchable = true;    // false: the pointer hits what is behind the object; see also Container
  bool handCursor = false;  // the mouse pointer is a hand over this object
  // Hit-testing: returns the object that the pointer hits at a point of this object's space: this one, a
  // descendant, or null.
  virtual DisplayObject* hit(Point point);
  virtual bool covers(Point point) const;  // whether something is drawn at this point, touchable or not

  std::string name;

  // Signals. Each object creates them when they are first used, since most objects have no listeners.
  Signal<PointerEvent&>& pointer();  // pointer events of this object and of everything in it
  Signal<>& reachedStage();
  Signal<>& leftStage();

  Container* parent() const { return parent_; }
  virtual Stage* stage() const;  // null if the object isn't on the stage
  void removeFromParent();

  // Bounds. They include only visible children, but don't depend on the object's own `visible`.
  double width() const;  // in the parent's space
  double height() const;
  // Change one scale, so that an object that isn't rotated has this width or height in its parent.
  void setWidth(double width);
  void setHeight(double height);
  void setScale(double scale) { scaleX = scaleY = scale; }
  void setPosition(Point point) { x = point.x, y = point.y; }
  Point position() const { return {x, y}; }
  Rectangle getBounds(const DisplayObject* space) const;  // in the space of any object; null: in the root's
  Rectangle globalBounds() const { return getBounds(nullptr); }  // in the root's space, mostly the stage's
  virtual std::optional<Rectangle> contentBounds(const Matrix& toSpace) const = 0;

  virtual Matrix matrix() const;  // maps the object's own space to the parent's
  Matrix globalMatrix() const;    // maps it to the root's space, mostly the stage's
  Point localToGlobal(Point point) const { return globalMatrix() * point; }
  Point globalToLocal(Point point) const { return globalMatrix().inverted() * point; }

  virtual void draw(Canvas& canvas) const = 0;  // draws the object's content in its own space

 private:
  friend class Container;
  friend class PointerTracker;
  struct Signals;
  Signals& signals();
  enum class StageChange { reached, left };
  virtual void notifyStageChange(Stage& stage, StageChange change);  // Container also notifies its children

  Container* parent_ = nullptr;
  std::unique_ptr<Signals> signals_;
};

}  // namespace runtime
