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
  constexpr double topPanelHeight = 84, buttonsHeight = 92, centerX = 640;
  const double roomHeight = screenHeight - topPanelHeight - buttonsHeight;
  wg_room.y = topPanelHeight;
  runtime::DisplayObject& view = wg_room.displayObject("wg_view");
  SetHeightProportionally(view, roomHeight);
  view.x = centerX - view.width() / 2;
  runtime::DisplayObject& bottomEdge = wg_room.displayObject("wg_edge");
  bottomEdge.y = roomHeight - bottomEdge.height() / 2;
}

Screen::Screen(Gui& gui, const std::string& layout)
    : Symbol(gui, layout),
      relative_center_(runtime::toNumber(std::string_view(gui.layouts.attribute(layout, "center")))) {
  for (const std::string& name : runtime::split(gui.layouts.attribute(layout, "bottom"), " ")) {
    if (!name.empty()) at_bottom_.push_back(&displayObject(name));
  }
  // layoutControls moves the middle of the content to `relative_center_`. The middle is calculated only once,
  // so that hiding or adding children later doesn't move the others.
  runtime::Rectangle content;
  for (const auto& child : children()) {
    const bool isBackground = child->name == backgroundName;  // fills the screen, so it isn't moved
    const bool isContent = !isBackground && !runtime::holds(at_bottom_, child.get());
    if (isContent) content = content.united(child->getBounds(this));
  }
  center_in_layout_ = content.center().y;
}

void Screen::layoutControls(double height) {
  // How far the content is moved from its place in the layout, to put its middle at this part of the height
  const bool isCentered = relative_center_ > 0;
  const double newShift = isCentered ? relative_center_ * height - center_in_layout_ : 0;
  for (const auto& child : children()) {
    if (child->name == backgroundName) {
      fillRoom(dynamic_cast<Symbol&>(*child), height);
    } else if (runtime::holds(at_bottom_, child.get())) {
      MoveByBottom(*child, height - bottomOffset);
    } else {
      child->y += newShift - current_shift_;
    }
  }
  current_shift_ = newShift;
}

}  // namespace lobby
