#include "battle/modes/mode_duel.h"

#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_tools.h"
#include "battle/sound_manager.h"

namespace battle {

void ModeDuel::Start() {
  ModeBase::Start();
  if (tools()) tools()->BlockPass();
}

void ModeDuel::AnnounceTurn() {
  Announce(game.Text(isPlayerTurn ? TextBank::BATTLE_TURN_SWITCH_MY : TextBank::BATTLE_TURN_SWITCH_ENEMY),
           isPlayerTurn ? white : red, game.Text(TextBank::BATTLE_TURN_PHASE) + std::to_string(phase));
}

void ModeDuel::ContinueBattle() {
  ModeBase::ContinueBattle();
  game.gui.hub(isPlayerTurn ? 0 : 1)->Unlock(isSupportUsed || phase > 2);
  isSupportUsed = false;
  if (tools()) {
    if (phase == 1) tools()->UnlockEmotions();  // one emote is allowed per turn
    if (isPlayerTurn && turnsForPass >= Game::MAX_TURNS_FOR_PASS) tools()->UnblockPass();
  }
  game.gui.StartTurnTime(game.callback([this] {
    if (isPlayerTurn && !isEnded) Skip();
  }));
}

// After a support card, the same side continues, but may only play units. A unit ends the turn unless extra
// phases are left.
bridge::LobbyConnection::Move ModeDuel::PlaceFromHand(CardObject& card, CardCell& cell,
                                                      const CardPlay& play) {
  if (tools()) tools()->BlockPass();
  UICardsHub& hand = *game.gui.hub(card.team);
  bridge::LobbyConnection::Move report;
  report.cardID = card.cardInfo->name;
  report.cardIndex = static_cast<unsigned>(card.inHubID);
  report.cellID = cell.id;
  Place(card, cell, play);
  hand.Block();
  RebuildHubs();
  if (card.team != 0) card.Unblock();

  if (card.cardInfo->id != CardInfo::ID_FIGHTER) {
    ++phase;
  } else if (extraPhases > 0) {
    --extraPhases;
    ++phase;
  } else {
    if (isPlayerTurn) ++turnsForPass;
    phase = 1;
    isPlayerTurn = !isPlayerTurn;
    ++turn;
  }
  game.gui.StopTurnTime();

  report.turn = static_cast<unsigned>(turn);
  report.myHealth = static_cast<unsigned>(healthOf(0));
  report.enemyHealth = static_cast<unsigned>(healthOf(1));
  report.turnIsOver = isPlayerTurn == (card.team != 0);
  report.drawnCardID = hand.lastAdded;
  return report;
}

bridge::LobbyConnection::PassedTurn ModeDuel::PassTurn(const CardPlay& play) {
  ModeBase::Pass();
  if (tools()) tools()->BlockPass();
  game.sounds.PlaySound("element_swing_2");
  UICardsHub& hand = *game.gui.myHub;
  hand.Block();
  game.gui.StopTurnTime();
  GiveTurnAway();

  bridge::LobbyConnection::PassedTurn report;
  report.turn = static_cast<unsigned>(turn);
  report.turnIsOver = true;
  if (CardObject* card = hand.currentSelected) {
    report.cardID = card->cardInfo->name;
    report.cardIndex = static_cast<unsigned>(card->inHubID);
    DiscardCard(hand, *card, play);
    report.drawnCardID = hand.lastAdded;
  }
  return report;
}

void ModeDuel::GiveTurnAway() {
  ++turn;
  phase = 1;
  isPlayerTurn = !isPlayerTurn;
}

}  // namespace battle
