#include "lobby/screens/screen.h"

#include "gui/gui.h"
#include "gui/placement.h"
#include "runtime/lists.h"
#include "runtime/record.h"
#include "runtime/text.h"

namespace lobby {

static constexpr char background_name[] = "wg_room";  // the child with the picture of a room

// Resizes the picture of a room behind the controls. It extends from the top panel to the lowest row of
// buttons.
static void fillRoom(Symbol& wg_room, double screen_height) {
  constexpr double top_panel_height = 84, buttons_height = 92;
  const double room_height = screen_height - top_panel_height - buttons_height;
  wg_room.y = top_panel_height;

  runtime::DisplayObject& view = wg_room.displayObject("wg_view");
  SetHeightProportionally(view, room_height);
  constexpr double center_x = 640;  // screens are 1280 wide
  view.x = center_x - view.width() / 2;

  runtime::DisplayObject& bottom_edge = wg_room.displayObject("wg_edge");  // a strip that covers the edge
  bottom_edge.y = room_height - bottom_edge.height() / 2;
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
    const bool is_background = child->name == background_name;
    const bool is_at_bottom = runtime::holds(at_bottom_, child.get());
    if (is_background || is_at_bottom) continue;
    content = content.united(child->getBounds(this));
  }
  return content.center().y;
}

void Screen::layoutControls(double height) {
  double new_shift = 0;  // how far the content is moved from its place in the layout
  const bool is_centered = relative_center_ > 0;
  if (is_centered) {
    const double new_center = relative_center_ * height;
    new_shift = new_center - center_in_layout_;
  }

  for (const auto& child : children()) {
    if (child->name == background_name) {
      fillRoom(dynamic_cast<Symbol&>(*child), height);
    } else if (runtime::holds(at_bottom_, child.get())) {
      MoveByBottom(*child, height - bottom_offset);
    } else {
      child->y += new_shift - current_shift_;  // the previous call has already moved it by `current_shift_`
    }
  }
  current_shift_ = new_shift;
}

}  // namespace lobby
