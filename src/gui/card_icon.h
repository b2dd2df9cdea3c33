// A card of the player's collection, as a picture.
#pragma once

#include "bridge/card_face.h"

namespace gui {

class Gui;

// Its size is that of the frame, even if something extends beyond it.
class CardIcon : public bridge::CardFace {
 public:
  CardIcon(Gui& gui, bridge::CardLook look);
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
};

}  // namespace gui
