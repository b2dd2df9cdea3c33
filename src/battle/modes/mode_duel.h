// What all duels share: the order of turns and phases, the turn banner and the unlocking of the hands.
#pragma once

#include "battle/modes/mode_base.h"

namespace battle {

class ModeDuel : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Start() override;
  void ContinueBattle() override;

 protected:
  // Plays a card, lets its hand draw another one as `play` specifies, advances phase and turn, and returns
  // the report for the lobby.
  bridge::LobbyConnection::Move PlaceFromHand(CardObject& card, CardCell& cell, const CardPlay& play);
  bridge::LobbyConnection::PassedTurn PassTurn(const CardPlay& play);
  void GiveTurnAway();  // called after a pass or a skipped turn
  void AnnounceTurn();
};

}  // namespace battle
