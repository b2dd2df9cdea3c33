// What all duels share: the coin toss, the order of turns and phases, and the unlocking of the hands.
#pragma once

#include "battle/cards/card_object.h"
#include "battle/modes/mode_base.h"

namespace battle {

class ModeDuel : public ModeBase {
 public:
  using ModeBase::ModeBase;

  void Open() override;  // tosses a coin, then calls Start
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

  // Returns null if the hand doesn't have this card at this index.
  CardObject* cardInHand(const UICardsHub& hand, const std::string& id, int index) const;
  CardCell* cellByID(int id) const;  // null if the map has no such cell
  // Removes a card that wasn't played. `play` says which card the hand draws in its place.
  void DiscardCard(UICardsHub& hand, CardObject& card, const CardPlay& play);

 private:
  bool hasPlayerFirstTurn() const;  // without a server, each call draws a new answer
  void AdvancePhase(const CardInfo& playedCard);
};

}  // namespace battle
