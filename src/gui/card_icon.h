// How views show a card of the player's collection.
#pragma once

#include <string>

#include "bridge/card_face.h"
#include "core/language.h"

namespace gui {

class Gui;

// The card's picture. Its size is the size of the card's frame, even if something extends beyond the frame.
class CardIcon : public bridge::CardFace {
 public:
  CardIcon(Gui& gui, bridge::CardLook look);
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;
};

// Returns a text such as "Lvl. 1". Levels are stored from 0, but shown from 1.
std::string CardLevelCaption(const core::Language& language, int level);

}  // namespace gui
