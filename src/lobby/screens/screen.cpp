#include "lobby/screens/screen.h"

#include "gui/gui.h"
#include "gui/tools.h"
#include "runtime/lists.h"
#include "runtime/record.h"
#include "runtime/text.h"

namespace lobby {

static constexpr char backgroundName[] = "wg_room";  // the child with the picture of a room

// Resizes the picture of a room behind the controls. It extends from the top panel to the lowest row of
// buttons.
static void fillRoom(Symbol& wg_room, double screenHeight) {
  constexpr double topPanelHeight = 84, buttonsHeight = 92;
  const double roomHeight = screenHeight - topPanelHeight - buttonsHeight;
  wg_room.y = topPanelHeight;

  runtime::DisplayObject& view = wg_room.displayObject("wg_view");
  SetHeightProportionally(view, roomHeight);
  constexpr double centerX = 640;  // screens are 1280 wide
  view.x = centerX - view.width() / 2;

  runtime::DisplayObject& bottomEdge = wg_room.displayObject("wg_edge");  // a strip that covers the edge
  bottomEdge.y = roomHeight - bottomEdge.height() / 2;
}

// Reads the layout's attributes `center` and `bottom`, which layoutControls uses.
Screen::Screen(Gui& gui, const std::string& layout) : Symbol(gui, layout) {
  const std::string center = gui.layouts.attribute(layout, "center");  // such as "0.57"; can be ""
  relative_center_ = runtime::toNumber(std::string_view(center));      // 0 for "": nothing is centred

  // The names of the children at the bottom, such as "btn_back wg_stock"; can be ""
  const std::string names = gui.layouts.attribute(layout, "bottom");
  for (const std::string& name : runtime::split(names, " ")) {
    if (!name.empty()) at_bottom_.push_back(&displayObject(name));
  }

  // The middle is calculated only once, so that hiding or adding children later doesn't move the others.
  center_in_layout_ = contentCenter();
}

// Returns the vertical middle of the children that layoutControls moves together.
double Screen::contentCenter() const {
  runtime::Rectangle content;
  for (const auto& child : children()) {
    const bool isBackground = child->name == backgroundName;
    const bool isAtBottom = runtime::holds(at_bottom_, child.get());
    if (isBackground || isAtBottom) continue;
    content = content.united(child->getBounds(this));
  }
  return content.center().y;
}

void Screen::layoutControls(double height) {
  double newShift = 0;  // how far the content is moved from its place in the layout
  const bool isCentered = relative_center_ > 0;
  if (isCentered) {
    const double newCenter = relative_center_ * height;
    newShift = newCenter - center_in_layout_;
  }

  for (const auto& child : children()) {
    if (child->name == backgroundName) {
      fillRoom(dynamic_cast<Symbol&>(*child), height);
    } else if (runtime::holds(at_bottom_, child.get())) {
      MoveByBottom(*child, height - bottomOffset);
    } else {
      child->y += newShift - current_shift_;  // the previous call has already moved it by `current_shift_`
    }
  }
  current_shift_ = newShift;
}

}  // namespace lobby
