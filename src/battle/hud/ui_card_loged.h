// A small card in the log: a played card, or the symbol of a pass or a skipped turn.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/cards/card_look.h"

namespace battle {

// Adds the picture of a card that isn't on the board, with the upgrades of its side.
CardFace& addFace(Game& game, runtime::Container& parent, const CardInfo& info, int team, bool isSkilled);

class UICardLoged : public UIButton {
 public:
  UICardLoged(Game& game, const CardInfo* cardInfo, double x, double y, int team, bool isSkilled,
              bool isSkipped);

  const CardInfo* const cardInfo;  // null for a pass or a skipped turn
  const int team;
  const bool isSkilled, isSkipped;

  void Added() override;
  void Pressed() override;  // opens a large view of the card, or explains the symbol

 private:
  void AddSymbol();
  void ShowDescription();
  void ExplainSymbol();
};

}  // namespace battle
