// What all duels share: the order of turns and phases, the turn banner and the unlocking of the hands.
#pragma once

#include "battle/cards/card_object.h"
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
  bridge::LobbyConnection::Move PlaceFromHand(CardObject& card, CardCell& cell, const CardPlay& play = {});
  // Passes the player's turn. Discards the selected card, and replaces it as `play` specifies.
  bridge::LobbyConnection::PassedTurn DiscardAndSwitchSide(const CardPlay& play = {});
  void SwitchActiveSide();  // NextTurn then announces the other side's turn
  void AnnounceTurn();

 private:
  void AdvancePhase(const CardInfo& playedCard);
};

}  // namespace battle
