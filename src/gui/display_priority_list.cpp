/*
 * Keeps two parallel sequences, the entries in `list_` and the children of the container, so that
 * an index found in one can be used in the other. Whatever adds, moves or removes an object
 * changes both at the same index. The place of a new or moved object comes from a binary search
 * over the z-orders, which therefore must stay sorted from low to high. Lookups walk the list from
 * the bottom, while hit tests start at the top.
 */
#include "gui/display_priority_list.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "runtime/log.h"
#include "runtime/stage.h"

namespace gui {

void DisplayPriorityList::insert(Object& object, int zorder, double x, double y) {
  ASSERT(!has(object), "it is listed already");
  const bool isXSet = !std::isnan(x), isYSet = !std::isnan(y);  // otherwise the object keeps its coordinate
  if (isXSet) object.x = x;
  if (isYSet) object.y = y;
  const int index = indexForNew(zorder);
  // The index was computed before either sequence changed, and both use it, so entry and child end
  // up at the same place.
  list_.insert(list_.begin() + index, {zorder, &object});
  container_->addChildAt(object, index);
}

void DisplayPriorityList::insertCentered(Object& object, int zorder) {
  const runtime::Stage* stage = container_->stage();
  ASSERT(stage, "the list isn't on the stage");
  const double left = (stage->stageWidth() - object.width()) * 0.5;
  const double top = (stage->stageHeight() - object.height()) * 0.5;
  insert(object, zorder, left, top);
}

void DisplayPriorityList::insertOrReorder(Object& object, int zorder) {
  if (has(object)) {
    changeOrder(object, zorder);
  } else {
    insert(object, zorder);
  }
}

void DisplayPriorityList::changeOrder(Object& object, int zorder) {
  const int oldIndex = indexOf(object);
  ASSERT(oldIndex >= 0, "it isn't listed");
  // Without a change of z-order, the object also keeps its place among others of the same z-order.
  if (list_[oldIndex].zorder == zorder) return;

  // The entry has to go before the search, so that the index counts only the other objects. With
  // z-orders 10, 20 and 30, moving the first to 25 searches 20 and 30 and gives 1, its final
  // place.
  list_.erase(list_.begin() + oldIndex);
  const int newIndex = indexForNew(zorder);
  container_->setChildIndex(object, newIndex);
  list_.insert(list_.begin() + newIndex, {zorder, &object});
}

void DisplayPriorityList::remove(Object& object) {
  // The index below comes from the container but is used on `list_`, so a foreign child beneath
  // the object would make it erase the wrong entry.
  ASSERT(container_->numChildren() == static_cast<int>(list_.size()), "somebody else has added a child");
  const int index = container_->childIndex(object);  // the same as in `list_`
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

// Since `has` takes a negative result for "not listed", z-orders have to be 0 or more.
int DisplayPriorityList::getZOrder(const Object& object) const {
  const int index = indexOf(object);
  return index < 0 ? -1 : list_[index].zorder;
}

DisplayPriorityList::Object* DisplayPriorityList::getAtZOrder(int zorder) const {
  const int size = static_cast<int>(list_.size());
  for (int i = 0; i < size; ++i) {
    if (list_[i].zorder == zorder) return &container_->childAt(i);  // the children are in the same order
  }
  return nullptr;
}

DisplayPriorityList::Object* DisplayPriorityList::hitTest(runtime::Point stagePoint) const {
  const int topmost = static_cast<int>(list_.size()) - 1;
  // Goes from the top down, so the first hit is the object drawn above the others. Hidden objects
  // let the point through to those below.
  for (int i = topmost; i >= 0; --i) {
    Object& object = container_->childAt(i);
    if (!object.visible) continue;
    const runtime::Point pointInObject = object.globalToLocal(stagePoint);
    if (object.covers(pointInObject)) return &object;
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
  const int size = static_cast<int>(list_.size());
  for (int i = 0; i < size; ++i) {
    const bool isInPlace = container_->childIndex(*list_[i].object) == i;
    if (!isInPlace) throw std::logic_error("Display list integrity is broken!");
  }
}

// Returns the index for a new object, by binary search. If the search meets an object of the same z-order,
// the new one is placed below it.
int DisplayPriorityList::indexForNew(int zorder) const {
  // The code after the loop reads `list_[first]`, which needs at least one entry.
  if (list_.empty()) return 0;
  int first = 0;  // of the objects that are searched
  int count = static_cast<int>(list_.size());
  // Each round drops at least one object, until one is left to compare with. For 25 among 10, 20
  // and 30, it meets 20 and moves `first` to 1, then meets 30 and keeps the lower part. As 25 is
  // above 20, the result is 2.
  while (count > 1) {
    const int half = count / 2;
    const int middle = first + half;
    const int middleOrder = list_[middle].zorder;
    if (middleOrder == zorder) return middle;
    if (middleOrder < zorder) first = middle;  // continues in the upper part, otherwise in the lower one
    count -= half;
  }
  const bool isAboveFirst = zorder > list_[first].zorder;
  return isAboveFirst ? first + 1 : first;
}

}  // namespace gui
