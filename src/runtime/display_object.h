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

// Position and looks are plain fields: the renderer compares what it would draw with what it drew last,
// so nothing has to be told about a change.
class DisplayObject : public std::enable_shared_from_this<DisplayObject> {
 public:
  DisplayObject();
  DisplayObject(const DisplayObject&) = delete;
  virtual ~DisplayObject();

  // Place
  double x = 0, y = 0;
  double pivotX = 0, pivotY = 0;  // the object's own point that lies at (x, y)
  double scaleX = 1, scaleY = 1;  // negative ones mirror
  double rotation = 0;            // radians

  // Looks, of the whole subtree
  double alpha = 1;
  Color color;           // multiplies each pixel
  Color shine{0, 0, 0};  // is added then
  bool visible = true;
  BlendMode blendMode = BlendMode::inherit;
  std::vector<std::shared_ptr<Filter>> filters;  // one after another, before the colours above

  // Input
  bool touchable = true;    // otherwise the pointer meets what lies beneath; see also Container
  bool handCursor = false;  // the mouse looks like a hand over it
  virtual DisplayObject* hit(Point point);  // whom the pointer meets there, in this object's space; or none
  virtual bool covers(Point point) const;   // whether it is seen there, touchable or not

  std::string name;

  // Signals, made when first asked for, so that plain pictures stay small
  Signal<PointerEvent&>& pointer();  // what happens to this object and to all in it
  Signal<>& reachedStage();
  Signal<>& leftStage();

  Container* parent() const { return parent_; }
  virtual Stage* stage() const;  // none while off it
  void removeFromParent();

  // Bounds: the union of the visible children; the object's own `visible` doesn't matter to them.
  double width() const;  // in the parent's space
  double height() const;
  void setWidth(double width);  // by scaling
  void setHeight(double height);
  void setScale(double scale) { scaleX = scaleY = scale; }
  void setPosition(Point point) { x = point.x, y = point.y; }
  Point position() const { return {x, y}; }
  Rectangle getBounds(const DisplayObject* space) const;  // in any object's space; none: the root's
  virtual std::optional<Rectangle> contentBounds(const Matrix& toSpace) const = 0;

  virtual Matrix matrix() const;  // own space to the parent's
  Matrix globalMatrix() const;
  Point localToGlobal(Point point) const { return globalMatrix() * point; }
  Point globalToLocal(Point point) const { return globalMatrix().inverted() * point; }

  virtual void draw(Canvas& canvas) const = 0;  // of its own content, in its own space

 private:
  friend class Container;
  friend class Stage;
  struct Signals;
  Signals& signals();
  virtual void notifyStageChange(Stage& stage, bool reached);

  Container* parent_ = nullptr;
  std::unique_ptr<Signals> signals_;
};

}  // namespace runtime
