#include "gui/card_icon.h"

#include "gui/gui.h"

namespace gui {

CardIcon::CardIcon(Gui& gui, bridge::CardLook look)
    : CardFace(std::move(look), [&gui](const std::string& name) { return gui.picture(name); }) {}

std::optional<runtime::Rectangle> CardIcon::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({-size / 2, -size / 2, size, size});
}

}  // namespace gui
