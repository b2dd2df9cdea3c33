// A display object that contains others, drawn in the order of the list.
#pragma once

#include <vector>

#include "runtime/display_object.h"

namespace runtime {

// Owns its children. A removed child is only destroyed if nobody else holds it.
class Container : public DisplayObject {
 public:
  ~Container() override;

  // Creates a child above all others and returns it: container.make<Image>(texture).x = 20;
  template <class Child, class... Arguments>
  Child& make(Arguments&&... arguments) {
    auto child = std::make_shared<Child>(std::forward<Arguments>(arguments)...);
    addChild(child);
    return *child;
  }

  // Adds the child above all others, after removing it from its previous parent.
  void addChild(std::shared_ptr<DisplayObject> child);
  void addChild(DisplayObject& child) { addChild(child.shared_from_this()); }
  void addChildAt(std::shared_ptr<DisplayObject> child, int index);
  void addChildAt(DisplayObject& child, int index) { addChildAt(child.shared_from_this(), index); }
  void removeChild(DisplayObject& child);  // ignores objects that aren't its children
  void removeChildren();
  // Puts `child` in the place of `old`, which is removed.
  void replaceChild(DisplayObject& old, std::shared_ptr<DisplayObject> child);
  void swapChildren(DisplayObject& one, DisplayObject& other);
  void setChildIndex(DisplayObject& child, int index);  // 0 is behind all other children

  int numChildren() const { return static_cast<int>(children_.size()); }
  DisplayObject& childAt(int index) const { return *children_.at(index); }
  DisplayObject* childByName(const std::string& name) const;  // null if there is none
  int childIndex(const DisplayObject& child) const;           // -1 if it isn't a child
  bool contains(const DisplayObject& object) const;  // true for the container itself and all its descendants
  const std::vector<std::shared_ptr<DisplayObject>>& children() const { return children_; }

  // False: touches on a child hit the container itself instead. If `touchable` is false, too, nothing is hit.
  bool touchableChildren = true;

  // Clips the container to this part of its own space, and scrolls it so that the part's top left corner is
  // at the container's position. Bounds and hit-testing are limited to the part, too.
  std::optional<Rectangle> scrollRectangle;

  Matrix matrix() const override;
  std::optional<Rectangle> contentBounds(const Matrix& toSpace) const override;
  DisplayObject* hit(Point point) override;
  bool covers(Point point) const override;
  void draw(Canvas& canvas) const override;

 private:
  void notifyStageChange(Stage& stage, StageChange change) override;
  std::vector<std::shared_ptr<DisplayObject>> children_;
};

}  // namespace runtime
