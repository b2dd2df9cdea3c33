#include "gui/display_priority_list.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "runtime/log.h"
#include "runtime/stage.h"

namespace gui {

void DisplayPriorityList::insert(Object& object, int zorder, double x, double y) {
  ASSERT(!has(object), "it is listed already");
  if (!std::isnan(x)) object.x = x;  // otherwise the object keeps its coordinate
  if (!std::isnan(y)) object.y = y;
  const int index = indexForNew(zorder);
  list_.insert(list_.begin() + index, {zorder, &object});
  container_->addChildAt(object, index);
}

void DisplayPriorityList::insertCentered(Object& object, int zorder) {
  const runtime::Stage* stage = container_->stage();
  ASSERT(stage, "the list isn't on the stage");
  insert(object, zorder, (stage->stageWidth() - object.width()) * 0.5,
         (stage->stageHeight() - object.height()) * 0.5);
}

void DisplayPriorityList::insertOrReorder(Object& object, int zorder) {
  if (has(object)) return changeOrder(object, zorder);
  insert(object, zorder);
}

void DisplayPriorityList::changeOrder(Object& object, int zorder) {
  const int oldIndex = indexOf(object);
  ASSERT(oldIndex >= 0, "it isn't listed");
  if (list_[oldIndex].zorder == zorder) return;

  list_.erase(list_.begin() + oldIndex);
  const int newIndex = indexForNew(zorder);
  container_->setChildIndex(object, newIndex);
  list_.insert(list_.begin() + newIndex, {zorder, &object});
}

void DisplayPriorityList::remove(Object& object) {
  ASSERT(container_->numChildren() == static_cast<int>(list_.size()), "somebody else has added a child");
  const int index = container_->childIndex(object);
  if (index < 0) throw std::invalid_argument("'" + object.name + "' isn't in the display list");
  list_.erase(list_.begin() + index);
  container_->removeChild(object);
}

void DisplayPriorityList::removeAtZOrder(int zorder) {
  while (Object* object = getAtZOrder(zorder)) remove(*object);
}

void DisplayPriorityList::clear() {
  list_.clear();
  container_->removeChildren();
}

int DisplayPriorityList::indexOf(const Object& object) const {
  const auto found = std::ranges::find(list_, &object, &Entry::object);
  return found == list_.end() ? -1 : static_cast<int>(found - list_.begin());
}

int DisplayPriorityList::getZOrder(const Object& object) const {
  const int index = indexOf(object);
  return index < 0 ? -1 : list_[index].zorder;
}

DisplayPriorityList::Object* DisplayPriorityList::getAtZOrder(int zorder) const {
  const auto found = std::ranges::find(list_, zorder, &Entry::zorder);
  return found == list_.end() ? nullptr : &container_->childAt(static_cast<int>(found - list_.begin()));
}

DisplayPriorityList::Object* DisplayPriorityList::hitTest(runtime::Point stagePoint) const {
  for (int i = static_cast<int>(list_.size()) - 1; i >= 0; --i) {
    Object& object = container_->childAt(i);
    if (object.visible && object.covers(object.globalToLocal(stagePoint))) return &object;
  }
  return nullptr;
}

std::vector<DisplayPriorityList::Object*> DisplayPriorityList::getForeigns() const {
  std::vector<Object*> foreigns;
  for (const auto& child : container_->children()) {
    if (!has(*child)) foreigns.push_back(child.get());
  }
  return foreigns;
}

void DisplayPriorityList::checkIntegrity() const {
  for (std::size_t i = 0; i < list_.size(); ++i) {
    if (container_->childIndex(*list_[i].object) != static_cast<int>(i)) {
      throw std::logic_error("Display list integrity is broken!");
    }
  }
}

// Returns the index for a new object, by binary search. If there are several objects of the same z-order, the
// new one may be placed below any of them. Callers that need a certain order use different z-orders.
int DisplayPriorityList::indexForNew(int zorder) const {
  if (list_.empty()) return 0;
  int first = 0, end = static_cast<int>(list_.size());  // searches from `first` to before `end`
  while (end - first > 1) {
    const int half = (end - first) / 2, middle = first + half;
    if (list_[middle].zorder == zorder) return middle;
    if (list_[middle].zorder < zorder) first = middle;
    if (list_[middle].zorder > zorder) end -= half;  // `middle`, or the one above it in an odd range
  }
  return list_[first].zorder < zorder ? first + 1 : first;
}

}  // namespace gui
