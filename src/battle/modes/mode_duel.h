// What every duel shares: the order of turns and phases, the banner and the opening of the hands.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeDuel : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void ContinueBattle() override;

 protected:
  // Either plays or gives up a card, lets its hand draw what `play` says, moves phase and turn on, and gives
  // what the lobby may hear of it.
  bridge::LobbyConnection::Move PlaceFromHand(CardObject& card, CardCell& cell, const CardPlay& play);
  bridge::LobbyConnection::PassedTurn PassTurn(const CardPlay& play);
  void GiveTurnAway();  // after a pass or a skipped turn
  void AnnounceTurn();
};

}  // namespace battle
