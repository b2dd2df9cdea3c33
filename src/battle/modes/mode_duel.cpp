#include "battle/modes/mode_duel.h"

#include "battle/cards/card_object.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_tools.h"

namespace battle {

void ModeDuel::Start() {
  ModeBase::Start();
  if (tools()) tools()->BlockPass();
}

void ModeDuel::AnnounceTurn() {
  Announce(heading(isPlayerTurn ? "your turn;ваш ход" : "enemy turn;ход противника"),
           isPlayerTurn ? white : red, heading("phase ;фаза ") + std::to_string(phase));
}

void ModeDuel::ContinueBattle() {
  ModeBase::ContinueBattle();
  game.gui.hub(isPlayerTurn ? 0 : 1)->Unlock(isSupportUsed || phase > 2);
  isSupportUsed = false;
  if (tools()) {
    tools()->UnlockEmotions();
    if (isPlayerTurn && turnsForPass >= Game::MAX_TURNS_FOR_PASS) tools()->UnblockPass();
  }
  game.gui.StartTurnTime();
}

// A support card keeps the turn and leaves units to play; a unit ends the turn unless phases are left over.
void ModeDuel::PlaceFromHand(CardObject& card, CardCell& cell, const Play& play) {
  if (tools()) tools()->BlockPass();
  Place(card, cell, play);
  game.gui.hub(card.team)->Block();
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
}

void ModeDuel::GiveTurnAway() {
  ++turn;
  phase = 1;
  isPlayerTurn = !isPlayerTurn;
}

}  // namespace battle
