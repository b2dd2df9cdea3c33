// Everything that the lobby shows, in layers.
#pragma once

#include <limits>
#include <memory>
#include <vector>

#include "runtime/container.h"

namespace gui {

// Higher layers are drawn above lower ones.
struct LAYER {
  static constexpr int GUI_BACKGROUND = 8000;
  static constexpr int GUI = 10000;  // screens
  static constexpr int GUI_TOPBAR = 10050;
  static constexpr int GUI_OVERLAY = 10100;
  static constexpr int GUI_HOVER = 10200;
  static constexpr int GUI_MODAL_DIALOG_TINT = 19999;
  static constexpr int GUI_MODAL_DIALOG = 20000;
  static constexpr int GUI_TOOLTIP = 30000;
  static constexpr int GUI_CHAT = 35000;
  static constexpr int GUI_POPUP = 40000;
  static constexpr int GUI_TUTORIAL = 50000;
  static constexpr int GUI_DEVCONSOLE = 100000;
};

// Keeps the children of a container ordered by z-order: higher ones are drawn above. Don't add children to
// the container in any other way. Give two objects different z-orders if it matters which is above.
class DisplayPriorityList {
 public:
  using Object = runtime::DisplayObject;
  static constexpr double unset = std::numeric_limits<double>::quiet_NaN();

  explicit DisplayPriorityList(std::shared_ptr<runtime::Container> container)
      : container_(std::move(container)) {}

  // Adds the object to the container. Without coordinates, it keeps its position.
  void insert(Object& object, int zorder, double x = unset, double y = unset);
  void insertCentered(Object& object, int zorder);  // centres the object on the stage
  void insertOrReorder(Object& object, int zorder);
  void changeOrder(Object& object, int zorder);  // moves an object of this list to a different z-order
  void remove(Object& object);                   // throws if it isn't listed
  void removeAtZOrder(int zorder);
  void clear();

  bool has(const Object& object) const { return getZOrder(object) >= 0; }
  int getZOrder(const Object& object) const;         // -1 if it isn't listed
  Object* getAtZOrder(int zorder) const;             // the lowest object with this z-order, or null
  Object* hitTest(runtime::Point stagePoint) const;  // the topmost visible object at this point
  std::vector<Object*> getForeigns() const;          // children of the container that aren't in this list
  void checkIntegrity() const;  // throws if an object isn't at its place among the container's children
  runtime::Container& container() const { return *container_; }

 private:
  struct Entry {
    int zorder;
    const Object* object;
  };
  int indexForNew(int zorder) const;
  int indexOf(const Object& object) const;  // -1 if it isn't listed

  std::shared_ptr<runtime::Container> container_;
  std::vector<Entry> list_;  // in the order of the container's children
};

}  // namespace gui
