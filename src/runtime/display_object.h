// The display tree: everything that can be seen is an object in it.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "runtime/color.h"
#include "runtime/geometry.h"

namespace runtime {

class Canvas;
class Container;
class Stage;
struct Filter;

enum class BlendMode : unsigned char { inherit, normal, add, screen };

// Position and looks are plain fields: the renderer compares what it would draw with what it drew last,
// so nothing has to be told about a change.
class DisplayObject : public std::enable_shared_from_this<DisplayObject> {
 public:
  DisplayObject() = default;
  DisplayObject(const DisplayObject&) = delete;
  virtual ~DisplayObject() = default;

  // Place
  double x = 0, y = 0;
  double pivotX = 0, pivotY = 0;  // the object's own point that lies at (x, y)
  double scaleX = 1, scaleY = 1;  // negative ones mirror
  double rotation = 0;            // radians

  // Looks; alpha and colour multiply down the tree
  double alpha = 1;
  Color color;
  bool visible = true;
  BlendMode blendMode = BlendMode::inherit;
  std::shared_ptr<Filter> filter;  // draws the subtree through a shader

  bool touchable = true;
  std::string name;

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

  Matrix matrix() const;  // own space to the parent's
  Matrix globalMatrix() const;
  Point localToGlobal(Point point) const { return globalMatrix() * point; }
  Point globalToLocal(Point point) const { return globalMatrix().inverted() * point; }

  virtual void draw(Canvas& canvas) const = 0;  // of its own content, in its own space

 protected:
  virtual void addedToStage() {}
  virtual void removedFromStage() {}

 private:
  friend class Container;
  friend class Stage;
  virtual void tellStage(bool added);

  Container* parent_ = nullptr;
};

}  // namespace runtime
