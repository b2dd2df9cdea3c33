#include "runtime/container.h"

#include <algorithm>

#include "runtime/canvas.h"
#include "runtime/log.h"

namespace runtime {

Container::~Container() {
  for (const auto& child : children_) child->parent_ = nullptr;
}

void Container::addChild(std::shared_ptr<DisplayObject> child) {
  const int top = numChildren() - (child->parent_ == this);
  addChildAt(std::move(child), top);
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
  const auto added = *children_.insert(place, std::move(child));  // it may leave when it hears of the stage
  if (stage()) added->tellStage(true);
}

void Container::removeChild(DisplayObject& child) {
  const int index = childIndex(child);
  if (index < 0) return;
  const auto kept = std::move(children_[index]);
  children_.erase(children_.begin() + index);
  const bool onStage = stage();
  kept->parent_ = nullptr;
  if (onStage) kept->tellStage(false);
}

void Container::removeChildren() {
  while (!children_.empty()) removeChild(*children_.back());
}

void Container::replaceChild(DisplayObject& old, std::shared_ptr<DisplayObject> child) {
  const int index = childIndex(old);
  if (index < 0 || &old == child.get()) return;
  const auto kept = old.shared_from_this();
  addChildAt(std::move(child), index);
  removeChild(old);
}

void Container::swapChildren(DisplayObject& one, DisplayObject& other) {
  const int first = childIndex(one), second = childIndex(other);
  ASSERT(first >= 0 && second >= 0, "only children can be swapped");
  std::swap(children_[first], children_[second]);
}

void Container::setChildIndex(DisplayObject& child, int index) {
  const int old = childIndex(child);
  if (old < 0) return;
  const auto from = children_.begin() + old;
  const auto to = children_.begin() + std::clamp(index, 0, numChildren() - 1);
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
  const DisplayObject* above = &object;
  while (above && above != this) above = above->parent_;
  return above == this;
}

std::optional<Rectangle> Container::contentBounds(const Matrix& toSpace) const {
  std::optional<Rectangle> all;
  for (const auto& child : children_) {
    if (!child->visible) continue;
    const auto bounds = child->contentBounds(toSpace * child->matrix());
    if (bounds) all = all ? all->united(*bounds) : bounds;
  }
  return all;
}

void Container::draw(Canvas& canvas) const {
  for (const auto& child : children_) canvas.draw(*child);
}

// Whoever hears of the change may change the tree in turn.
void Container::tellStage(bool added) {
  DisplayObject::tellStage(added);
  const auto children = children_;
  for (const auto& child : children) {
    if (child->parent_ == this && (stage() != nullptr) == added) child->tellStage(added);
  }
}

}  // namespace runtime
