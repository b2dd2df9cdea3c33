// A display object that holds others. The order of its children is the order of drawing.
#pragma once

#include <vector>

#include "runtime/display_object.h"

namespace runtime {

// Owns its children. Removing one destroys nothing that somebody still holds.
class Container : public DisplayObject {
 public:
  ~Container() override;

  // Makes a child on top and returns it: container.make<Image>(texture).x = 20;
  template <class Child, class... Arguments>
  Child& make(Arguments&&... arguments) {
    auto child = std::make_shared<Child>(std::forward<Arguments>(arguments)...);
    addChild(child);
    return *child;
  }

  // A child leaves its old parent; one that is added again rises to the top.
  void addChild(std::shared_ptr<DisplayObject> child);
  void addChild(DisplayObject& child) { addChild(child.shared_from_this()); }
  void addChildAt(std::shared_ptr<DisplayObject> child, int index);
  void addChildAt(DisplayObject& child, int index) { addChildAt(child.shared_from_this(), index); }
  void removeChild(DisplayObject& child);  // nothing for somebody else's child
  void removeChildren();
  void replaceChild(DisplayObject& old, std::shared_ptr<DisplayObject> child);
  void swapChildren(DisplayObject& one, DisplayObject& other);
  void setChildIndex(DisplayObject& child, int index);

  int numChildren() const { return static_cast<int>(children_.size()); }
  DisplayObject& childAt(int index) const { return *children_.at(index); }
  DisplayObject* childByName(const std::string& name) const;
  int childIndex(const DisplayObject& child) const;  // -1 for somebody else's child
  bool contains(const DisplayObject& object) const;  // itself and anything below
  const std::vector<std::shared_ptr<DisplayObject>>& children() const { return children_; }

  // Without it the container itself is met wherever a child would be; without `touchable` too, nothing is.
  bool touchableChildren = true;

  // Shows only this part, in the container's own space, with its corner at the container's place. It is also
  // what counts as the bounds, and what the pointer meets.
  std::optional<Rectangle> scrollRectangle;

  Matrix matrix() const override;
  std::optional<Rectangle> contentBounds(const Matrix& toSpace) const override;
  DisplayObject* hit(Point point) override;
  bool covers(Point point) const override;
  void draw(Canvas& canvas) const override;

 private:
  void notifyStageChange(Stage& stage, bool reached) override;
  std::vector<std::shared_ptr<DisplayObject>> children_;
};

}  // namespace runtime
