// A card of the player's collection, as a picture.
#pragma once

#include "bridge/card_face.h"

namespace gui {

class Gui;

// The icon's size is the size of the card's frame, even if something extends beyond the frame.
class CardIcon : public bridge::CardFace {
 public:
  CardIcon(Gui& gui, bridge::CardLook look);
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
};

}  // namespace gui
