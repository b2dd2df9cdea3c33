// A small card of the log: one that was played, or the sign of a pass or a skipped turn.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/cards/card_look.h"

namespace battle {

// The face of a card away from the board, with its side's upgrades
CardFace& addFace(Game& game, runtime::Container& parent, const CardInfo& info, int team, bool isSkilled);

class UICardLoged : public UIButton {
 public:
  UICardLoged(Game& game, const CardInfo* cardInfo, double x, double y, int team, bool isSkilled,
              bool isSkipped);

  const CardInfo* const cardInfo;  // none for a pass or a skipped turn
  const int team;
  const bool isSkilled, isSkipped;

  void Added() override;
  void Pressed() override;  // shows it large
};

}  // namespace battle
