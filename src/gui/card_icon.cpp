#include "gui/card_icon.h"

#include "gui/gui.h"

namespace gui {

CardIcon::CardIcon(Gui& gui, bridge::CardLook look)
    : CardFace(std::move(look), /*find=*/[&gui](const std::string& name) { return gui.picture(name); }) {}

// The box of the card's frame. The icon's position is the centre of the frame.
std::optional<runtime::Rectangle> CardIcon::contentBounds(const runtime::Matrix& toSpace) const {
  return toSpace.boundsOf({-size / 2, -size / 2, size, size});
}

std::string CardLevelCaption(const core::Language& language, int level) {
  return language.tr("ур. %1", "Lvl. %1", {level + 1});
}

}  // namespace gui
