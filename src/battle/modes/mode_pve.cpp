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
constexpr std::array allLoyaltyCards{"c_red_robo", "c_blue_miner", "c_green_hulk", "c_yellow_historian"};

bool isPossibleMove(const Placement& move) {
  const CardObject* card = move.enemyCard;
  if (!card || !Fits(*card, move.targetCell)) return false;
  const CardObject* target = move.targetCell->childCard;
  return !target || !Repels(*target, *card);
}

}  // namespace

ModePVE::ModePVE(Game& game, bool posesAsPlayer)
    : ModeDuel(game),
      imitatesPvp_(posesAsPlayer),
      aiTurnTimerController_(game.timers, game.session.turn_timeout * 1000.0 + timerControllerDelay,
                             /*repeatCount=*/1, [this] { AiTimeOver(); }) {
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

void ModePVE::UseCard(Entity* tapped, const Placement& enemysMove) {
  if (isEnded) return;
  if (tapped) return PlayPlayersCard(*tapped);
  PlayEnemysCard(enemysMove);
}

void ModePVE::PlayPlayersCard(Entity& tapped) {
  CardCell* cell = CheckCellAccessibility(&tapped);
  if (!cell) return;
  CardObject& card = *game.gui.myHub->currentSelected;
  AddToDuelRecord(*card.cardInfo);
  PlaceAndReport(card, *cell);
}

void ModePVE::PlayEnemysCard(const Placement& move) {
  if (!isPossibleMove(move)) return game.ai.StupidMove();  // plays any unit on any suitable cell instead
  aiTurnTimerController_.reset();
  PlaceAndReport(*move.enemyCard, *move.targetCell);
}

void ModePVE::AddToDuelRecord(const CardInfo& playedCard) {
  if (playedCard.id == CardInfo::ID_SPECIAL) special_cards.push_back(playedCard.name);
  if (runtime::holds(allLoyaltyCards, playedCard.name)) loyalty_cards.push_back(playedCard.name);
}

void ModePVE::PlaceAndReport(CardObject& card, CardCell& cell) {
  const auto move = PlaceFromHand(card, cell);
  if (imitatesPvp_) (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_MyMove, move, noAnswer);
}

void ModePVE::Pass() {
  const auto report = DiscardAndSwitchSide();
  turnsForPass = 0;  // passing is allowed again after MAX_TURNS_FOR_PASS own turns
  if (imitatesPvp_ &&
      !game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_PassMyTurn, report, noAnswer)) {
    return;  // the lobby has ended the battle
  }
  NextTurn();  // announces the enemy's turn, or ends the battle
}

void ModePVE::Skip() {
  if (isEnded) return;
  ModeDuel::Skip();  // doesn't begin the other side's turn yet
  if (imitatesPvp_ && !game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_SkipTurnOnTimeout, noAnswer)) {
    return;  // the lobby has ended the battle
  }
  ++skippedTurnsByPlayer_;
  game.gui.myHub->Block();
  SwitchActiveSide();
  NextTurn();  // announces the enemy's turn, or ends the battle
}

void ModePVE::NextTurn() {
  ModeDuel::NextTurn();
  if (EndIfDecided()) return;
  game.ai.canSandEmote = true;  // lets a bot answer the next emote
  AnnounceTurn();
}

void ModePVE::ContinueBattle() {
  ModeDuel::ContinueBattle();
  if (isPlayerTurn) return;
  if (imitatesPvp_) aiTurnTimerController_.start();
  game.ai.StartSolve();
}

void ModePVE::EmoteSent(int emote) {
  if (imitatesPvp_) game.ai.AnswerToEmote(emote);
}

// The end of the battle

// Ends the battle if its result is certain. A tie, with equal health or with equal numbers of units on a full
// board, is a defeat for the player. Only the record for the lobby contains "draw" as its result.
bool ModePVE::EndIfDecided() {
  const UnitCells cells = CountUnitCells();
  const bool isFull = cells.areFull();
  const bool hasSkippedTooOften = skippedTurnsByPlayer_ > skippedTurnsMax;
  if (!isFull && !isAnyoneBeaten() && !hasSkippedTooOften) return false;

  const int playersScore = isFull ? cells.taken[0] : playersHealth();
  const int enemysScore = isFull ? cells.taken[1] : enemysHealth();
  if (hasSkippedTooOften) {
    EndForSkippedTurns(/*hasBetterScore=*/playersScore > enemysScore);
    return true;
  }
  const bool isTie = playersScore == enemysScore;
  const char* result = isTie ? "draw" : playersScore > enemysScore ? "victory" : "defeat";
  const std::string text = isFull && isTie ? game.Text(TextBank::BATTLE_EVEN_FULL_FIELD_TEXT) : "";
  EndByComparing(playersScore, enemysScore, ResultRecord(result), text);
  return true;
}

// Against a bot, this is always a defeat, as in a duel between players.
void ModePVE::EndForSkippedTurns(bool hasBetterScore) {
  const bool isVictory = hasBetterScore && !imitatesPvp_;
  const char* text = isVictory ? TextBank::BATTLE_TIMEOUTS_VICTORY_TEXT : TextBank::BATTLE_AUTO_DEFEAT;
  Endgame(isVictory ? bridge::result::VICTORY : bridge::result::DEFEAT, ResultRecord("skip_turn_limit"),
          game.Text(text));
}

void ModePVE::AiTimeOver() { Endgame(bridge::result::ENEMY_RETREAT, ResultRecord("boss_retreat")); }

void ModePVE::GiveUp() { Endgame(bridge::result::VICTORY, DuelRecord("skip_turn_limit")); }

runtime::RecordPtr ModePVE::ResultRecord(const std::string& result) const {
  return imitatesPvp_ ? DuelRecord(result) : nullptr;
}

runtime::RecordPtr ModePVE::DuelRecord(const std::string& result) const {
  return runtime::share(
      {{"special_cards", special_cards}, {"loyalty_cards", loyalty_cards}, {"result", result}});
}

}  // namespace battle
