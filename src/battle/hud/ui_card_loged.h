// The entries of a side's log, which are small buttons in the shape of a card.
#pragma once

#include "battle/board/ui_button.h"
#include "battle/card_info.h"

namespace battle {

class CardObject;

class LogEntry : public UIButton {
 public:
  const int team;

  void Added() override;

 protected:
  LogEntry(Game& game, int team);
};

// A logged card, which has been played. A tap opens a large view of it.
class UICardLoged : public LogEntry {
 public:
  UICardLoged(Game& game, const CardObject& card);

  const CardInfo* const cardInfo;
  const bool isSkilled;
  const Corners values;  // those that the card had in the hand

  void Added() override;
  void Pressed() override;
};

// The symbol of a pass or a skipped turn. A tap explains it.
class UITurnSymbol : public LogEntry {
 public:
  UITurnSymbol(Game& game, int team, bool isSkipped);

  const bool isSkipped;  // the side's time ran out; otherwise it has passed

  void Added() override;
  void Pressed() override;
};

}  // namespace battle
