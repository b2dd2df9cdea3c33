#include "runtime/container.h"

#include <algorithm>
#include <ranges>

#include "runtime/canvas.h"

namespace runtime {

Container::~Container() {
  for (const auto& child : children_) child->parent_ = nullptr;
}

void Container::addChild(std::shared_ptr<DisplayObject> child) {
  const bool isAlreadyHere = child->parent_ == this;
  const int topIndex = isAlreadyHere ? numChildren() - 1 : numChildren();
  addChildAt(std::move(child), topIndex);
}

void Container::addChildAt(std::shared_ptr<DisplayObject> child, int index) {
  if (child->parent_ == this) {
    setChildIndex(*child, index);
    return;
  }
  const auto* container = dynamic_cast<const Container*>(child.get());
  ASSERT(!container || !container->contains(*this), "an object can't be put into itself");
  child->removeFromParent();
  child->parent_ = this;
  const auto place = children_.begin() + std::clamp(index, 0, numChildren());
  // A copy of the pointer, because a listener may remove the child while it is notified.
  const auto added = *children_.insert(place, std::move(child));
  if (Stage* stage = this->stage()) added->notifyStageChange(*stage, StageChange::reached);
}

void Container::removeChild(DisplayObject& child) {
  const int index = childIndex(child);
  if (index < 0) return;
  const auto removed = std::move(children_[index]);  // keeps the child alive until it has been notified
  children_.erase(children_.begin() + index);
  Stage* const stage = this->stage();
  removed->parent_ = nullptr;
  if (stage) removed->notifyStageChange(*stage, StageChange::left);
}

void Container::removeChildren() {
  while (!children_.empty()) removeChild(*children_.back());
}

void Container::replaceChild(DisplayObject& old, std::shared_ptr<DisplayObject> child) {
  const int index = childIndex(old);
  if (index < 0 || &old == child.get()) return;
  const auto keepsAlive = old.shared_from_this();  // listeners may remove it while the new child is added
  addChildAt(std::move(child), index);
  removeChild(old);
}

void Container::swapChildren(DisplayObject& one, DisplayObject& other) {
  const int first = childIndex(one), second = childIndex(other);
  ASSERT(first >= 0 && second >= 0, "only children can be swapped");
  std::swap(children_[first], children_[second]);
}

void Container::setChildIndex(DisplayObject& child, int index) {
  const int oldIndex = childIndex(child);
  if (oldIndex < 0) return;
  const auto from = children_.begin() + oldIndex;
  const auto to = children_.begin() + std::clamp(index, 0, numChildren() - 1);
  // The children between the two places move by one place in the other direction.
  if (from < to) {
    std::rotate(from, from + 1, to + 1);
  } else {
    std::rotate(to, from, from + 1);
  }
}

DisplayObject* Container::childByName(const std::string& name) const {
  const auto found = std::find_if(children_.begin(), children_.end(),
                                  [&](const auto& child) { return child->name == name; });
  return found == children_.end() ? nullptr : found->get();
}

int Container::childIndex(const DisplayObject& child) const {
  if (child.parent_ != this) return -1;
  const auto found = std::find_if(children_.begin(), children_.end(),
                                  [&](const auto& other) { return other.get() == &child; });
  return static_cast<int>(found - children_.begin());
}

bool Container::contains(const DisplayObject& object) const {
  const DisplayObject* ancestor = &object;
  while (ancestor && ancestor != this) ancestor = ancestor->parent_;
  return ancestor == this;
}

Matrix Container::matrix() const {
  const Matrix matrix = DisplayObject::matrix();
  return scrollRectangle ? matrix * Matrix{1, 0, 0, 1, -scrollRectangle->x, -scrollRectangle->y} : matrix;
}

std::optional<Rectangle> Container::contentBounds(const Matrix& toSpace) const {
  if (scrollRectangle) return toSpace.boundsOf(*scrollRectangle);
  std::optional<Rectangle> all;
  for (const auto& child : children_) {
    if (!child->visible) continue;
    const auto bounds = child->contentBounds(toSpace * child->matrix());
    if (!bounds) continue;
    all = all ? all->united(*bounds) : *bounds;
  }
  return all;
}

// False for scale 0
static bool isInvertible(const Matrix& matrix) { return matrix.a * matrix.d != matrix.b * matrix.c; }

DisplayObject* Container::hit(Point point) {
  if (!touchable && !touchableChildren) return nullptr;
  if (scrollRectangle && !scrollRectangle->contains(point)) return nullptr;
  for (const auto& child : std::views::reverse(children_)) {  // from the topmost to the lowest
    if (!child->visible) continue;
    const Matrix matrix = child->matrix();
    if (!isInvertible(matrix)) continue;
    DisplayObject* const target = child->hit(matrix.inverted() * point);
    if (!target) continue;
    return touchableChildren ? target : this;  // the container itself is only hit in place of its children
  }
  return nullptr;
}

bool Container::covers(Point point) const {
  if (scrollRectangle && !scrollRectangle->contains(point)) return false;
  return std::ranges::any_of(children_, [&](const auto& child) {
    const Matrix matrix = child->matrix();
    return child->visible && isInvertible(matrix) && child->covers(matrix.inverted() * point);
  });
}

void Container::draw(Canvas& canvas) const {
  if (scrollRectangle) canvas.clip(*scrollRectangle);
  for (const auto& child : children_) {
    // Skips children that are scrolled out of view. Those with filters may be drawn outside their bounds.
    if (scrollRectangle && child->filters.empty()) {
      const auto bounds = child->contentBounds(child->matrix());
      const bool isInView = bounds && bounds->intersects(*scrollRectangle);
      if (!isInView) continue;
    }
    canvas.draw(*child);
  }
}

// The listeners may change the tree. So this loops over a copy of the list, and checks each child again.
void Container::notifyStageChange(Stage& stage, StageChange change) {
  DisplayObject::notifyStageChange(stage, change);
  const auto children = children_;
  for (const auto& child : children) {
    if (child->parent_ != this) continue;
    // If a listener has reversed the change, the children have already been notified of that.
    const StageChange latestChange = this->stage() ? StageChange::reached : StageChange::left;
    if (latestChange == change) child->notifyStageChange(stage, change);
  }
}

}  // namespace runtime
