#include "runtime/container.h"

#include <algorithm>
#include <ranges>

#include "runtime/canvas.h"

namespace runtime {

Container::~Container() {
  for (const auto& child : children_) child->parent_ = nullptr;  // some may be kept by other code
}

void Container::addChild(std::shared_ptr<DisplayObject> child) {
  const bool isAlreadyHere = child->parent_ == this;  // then it only moves to the top
  const int topIndex = isAlreadyHere ? numChildren() - 1 : numChildren();
  addChildAt(std::move(child), topIndex);
}

void Container::addChildAt(std::shared_ptr<DisplayObject> child, int index) {
  if (child->parent_ == this) {
    setChildIndex(*child, index);
    return;
  }
  const auto* childAsContainer = dynamic_cast<const Container*>(child.get());
  const bool isInsideChild = childAsContainer && childAsContainer->contains(*this);
  ASSERT(!isInsideChild, "an object can't be put into itself");

  child->removeFromParent();
  child->parent_ = this;
  const int validIndex = std::clamp(index, 0, numChildren());
  children_.insert(children_.begin() + validIndex, child);
  // `child` keeps it alive, because a listener may remove it while it is notified.
  if (Stage* stage = this->stage()) child->notifyStageChange(*stage, StageChange::reached);
}

void Container::removeChild(DisplayObject& child) {
  const int index = childIndex(child);
  if (index < 0) return;
  const auto keepsAlive = std::move(children_[index]);  // until the child has been notified
  children_.erase(children_.begin() + index);
  child.parent_ = nullptr;
  if (Stage* stage = this->stage()) child.notifyStageChange(*stage, StageChange::left);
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
  const int first = childIndex(one);
  const int second = childIndex(other);
  ASSERT(first >= 0 && second >= 0, "only children can be swapped");
  std::swap(children_[first], children_[second]);
}

void Container::setChildIndex(DisplayObject& child, int index) {
  const int oldIndex = childIndex(child);
  if (oldIndex < 0) return;
  const int newIndex = std::clamp(index, 0, numChildren() - 1);
  const auto from = children_.begin() + oldIndex;
  const auto to = children_.begin() + newIndex;
  // The children between the two places move by one place in the other direction.
  if (from < to) {
    std::rotate(from, from + 1, to + 1);
  } else {
    std::rotate(to, from, from + 1);
  }
}

DisplayObject* Container::childByName(const std::string& name) const {
  for (const auto& child : children_) {
    if (child->name == name) return child.get();
  }
  return nullptr;
}

int Container::childIndex(const DisplayObject& child) const {
  if (child.parent_ != this) return -1;
  int index = 0;
  while (children_[index].get() != &child) ++index;
  return index;
}

bool Container::contains(const DisplayObject& object) const {
  const DisplayObject* ancestor = &object;
  while (ancestor && ancestor != this) ancestor = ancestor->parent_;
  return ancestor == this;  // otherwise it is null, because the root has no parent
}

// Maps the container's own space to the parent's.
Matrix Container::matrix() const {
  const Matrix matrix = DisplayObject::matrix();
  if (!scrollRectangle) return matrix;
  const Matrix scrolling{1, 0, 0, 1, -scrollRectangle->x, -scrollRectangle->y};  // moves its corner to (0, 0)
  return matrix * scrolling;
}

// The scroll rectangle, or else the bounds of all visible children together. Not set if there are neither.
std::optional<Rectangle> Container::contentBounds(const Matrix& toSpace) const {
  if (scrollRectangle) return toSpace.boundsOf(*scrollRectangle);
  std::optional<Rectangle> all;
  for (const auto& child : children_) {
    if (!child->visible) continue;
    const auto bounds = child->contentBounds(toSpace * child->matrix());
    if (!bounds) continue;
    if (all) {
      all = all->united(*bounds);
    } else {
      all = bounds;
    }
  }
  return all;
}

// False for objects with scale 0, which no point can hit
static bool isInvertible(const Matrix& matrix) { return matrix.a * matrix.d != matrix.b * matrix.c; }

// Returns what the pointer hits at this point of the container's own space: the topmost child there, or a
// descendant of it.
DisplayObject* Container::hit(Point point) {
  if (!touchable && !touchableChildren) return nullptr;
  if (scrollRectangle && !scrollRectangle->contains(point)) return nullptr;
  for (const auto& child : std::views::reverse(children_)) {  // from the topmost to the lowest
    if (!child->visible) continue;
    const Matrix matrix = child->matrix();
    if (!isInvertible(matrix)) continue;
    const Point pointInChild = matrix.inverted() * point;
    DisplayObject* const target = child->hit(pointInChild);
    if (!target) continue;
    return touchableChildren ? target : this;  // the container itself is only hit in place of its children
  }
  return nullptr;
}

// Whether a visible child draws something at this point.
bool Container::covers(Point point) const {
  if (scrollRectangle && !scrollRectangle->contains(point)) return false;
  for (const auto& child : children_) {
    if (!child->visible) continue;
    const Matrix matrix = child->matrix();
    if (!isInvertible(matrix)) continue;
    const Point pointInChild = matrix.inverted() * point;
    if (child->covers(pointInChild)) return true;
  }
  return false;
}

// Draws the children, from the lowest to the topmost.
void Container::draw(Canvas& canvas) const {
  if (scrollRectangle) canvas.clip(*scrollRectangle);
  for (const auto& child : children_) {
    // Skips children that are scrolled out of view. Those with filters may be drawn outside their bounds.
    const bool mayBeSkipped = scrollRectangle && child->filters.empty();
    if (mayBeSkipped) {
      const auto bounds = child->contentBounds(child->matrix());
      const bool isInView = bounds && bounds->intersects(*scrollRectangle);
      if (!isInView) continue;
    }
    canvas.draw(*child);
  }
}

// Called when the container has reached or left the stage. Notifies its own listeners, and then its children.
void Container::notifyStageChange(Stage& stage, StageChange change) {
  DisplayObject::notifyStageChange(stage, change);
  const auto children = children_;  // a copy, because listeners may change the list
  for (const auto& child : children) {
    if (child->parent_ != this) continue;  // a listener has removed it
    // If a listener has reversed the change, the children have already been notified of that.
    const StageChange latestChange = this->stage() ? StageChange::reached : StageChange::left;
    if (latestChange == change) child->notifyStageChange(stage, change);
  }
}

}  // namespace runtime
