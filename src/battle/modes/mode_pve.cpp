#include "battle/modes/mode_pve.h"

#include <nlohmann/json.hpp>

#include "battle/ai/ai.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/cards/placement.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "runtime/lists.h"

namespace battle {

namespace {

// Null, since duels against bots don't wait for the lobby's answer.
const Lobby::Commands::AnswerCallback noAnswer;
constexpr int skippedTurnsMax = 2;
// The computer may exceed the time limit of a turn by this many milliseconds.
constexpr double timerControllerDelay = 3000;
constexpr std::array loyaltyCards{"c_red_robo", "c_blue_miner", "c_green_hulk", "c_yellow_historian"};

}  // namespace

ModePVE::ModePVE(Game& game, bool posesAsPlayer)
    : ModeDuel(game),
      posesAsPlayer_(posesAsPlayer),
      aiTurnTimerController_(game.timers, game.session.turn_timeout * 1000.0 + timerControllerDelay, 1,
                             [this] { AiTimeOver(); }) {
  game.ai.isFakePlayer = posesAsPlayer;
}

void ModePVE::Start() {
  ModeDuel::Start();
  UpdateCells();
  game.ai.Init();
  AnnounceTurn();
}

void ModePVE::Clear() {
  aiTurnTimerController_.reset();
  game.ai.Clear();
  ModeDuel::Clear();
}

// Turns

void ModePVE::UseCard(Entity* entity, const Placement& enemy) {
  if (isEnded) return;
  CardObject* card = enemy.enemyCard;
  CardCell* cell = enemy.targetCell;
  if (!entity) {
    if (!card || !Fits(*card, cell) || (cell->childCard && Repels(*cell->childCard, *card))) {
      return game.ai.StupidMove();
    }
    aiTurnTimerController_.reset();
  } else {
    cell = CheckCellAccessibility(entity);
    if (!cell) return;
    card = game.gui.myHub->currentSelected;
    const std::string& id = card->cardInfo->name;
    if (card->cardInfo->id == CardInfo::ID_SPECIAL) special_cards.push_back(id);
    if (runtime::holds(loyaltyCards, id)) {
      loyalty_cards.push_back(id);
    }
  }

  const auto move = PlaceFromHand(*card, *cell, {});
  if (posesAsPlayer_) (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_MyMove, move, noAnswer);
}

void ModePVE::Pass() {
  const auto pass = PassTurn({});
  turnsForPass = 0;
  if (posesAsPlayer_ &&
      !game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_PassMyTurn, pass, noAnswer)) {
    return;
  }
  NextTurn();
}

void ModePVE::Skip() {
  if (isEnded) return;
  ModeDuel::Skip();
  if (posesAsPlayer_ &&
      !game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_SkipTurnOnTimeout, noAnswer)) {
    return;
  }
  ++skippedTurnsByPlayer_;
  game.gui.myHub->Block();
  GiveTurnAway();
  NextTurn();
}

void ModePVE::NextTurn() {
  ModeDuel::NextTurn();
  if (EndIfDecided()) return;
  game.ai.canSandEmote = true;
  AnnounceTurn();
}

void ModePVE::ContinueBattle() {
  ModeDuel::ContinueBattle();
  if (isPlayerTurn) return;
  if (posesAsPlayer_) aiTurnTimerController_.start();
  game.ai.StartSolve();
}

void ModePVE::EmoteSent(int emote) {
  if (posesAsPlayer_) game.ai.AnswerToEmote(emote);
}

// The end of the battle

// Ends the battle if its result is certain. A tie, with equal health or with equal numbers of units on a full
// board, is a defeat for the player. Only the record for the lobby contains "draw" as its result.
bool ModePVE::EndIfDecided() {
  const Field field = CountField();
  const bool isFull = field.free == 0;
  const bool skippedTooOften = skippedTurnsByPlayer_ > skippedTurnsMax;
  if (!isFull && !isAnyoneBeaten() && !skippedTooOften) return false;

  int mine = isFull ? field.units[0] : healthOf(0), theirs = isFull ? field.units[1] : healthOf(1);
  std::string result = mine == theirs ? "draw" : mine > theirs ? "victory" : "defeat";
  const char* reason = isFull && mine == theirs ? TextBank::BATTLE_EVEN_FULL_FIELD_TEXT : nullptr;
  if (skippedTooOften) {
    result = "skip_turn_limit";
    if (posesAsPlayer_) mine = 0, theirs = 1;
    reason = mine > theirs ? TextBank::BATTLE_TIMEOUTS_VICTORY_TEXT : TextBank::BATTLE_AUTO_DEFEAT;
  }
  EndByComparing(mine, theirs, ResultRecord(result), reason ? game.Text(reason) : "");
  return true;
}

void ModePVE::AiTimeOver() { Endgame(bridge::result::ENEMY_RETREAT, ResultRecord("boss_retreat")); }

void ModePVE::GiveUp() { Endgame(bridge::result::VICTORY, Tally("skip_turn_limit")); }

runtime::RecordPtr ModePVE::ResultRecord(const std::string& result) const {
  return posesAsPlayer_ ? Tally(result) : nullptr;
}

runtime::RecordPtr ModePVE::Tally(const std::string& result) const {
  return runtime::share(
      {{"special_cards", special_cards}, {"loyalty_cards", loyalty_cards}, {"result", result}});
}

}  // namespace battle
