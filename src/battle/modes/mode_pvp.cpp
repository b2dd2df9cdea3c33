#include "battle/modes/mode_pvp.h"

#include <nlohmann/json.hpp>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object.h"
#include "battle/cards/placement.h"
#include "battle/hud/gui.h"
#include "battle/hud/taps.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/modes/battle_results.h"
#include "battle/user.h"
#include "runtime/lists.h"
#include "runtime/prng.h"

namespace battle {

namespace {

constexpr double maxWaitingTime = 1000;  // milliseconds
// The server has about 90 s to acknowledge a move, since a connection may stall for half a minute more than
// once. After 100 s, the server skips the turn.
constexpr int maxSendingTryes = 89;

}  // namespace

ModePVP::ModePVP(Game& game)
    : ModeDuel(game), waitingTimer_(game.timers, maxWaitingTime, 1, [this] { WaitingTimerComplete(); }) {}

void ModePVP::Start() {
  ModeDuel::Start();
  AnnounceTurn();
}

void ModePVP::Clear() {
  waitingTimer_.reset();
  ModeDuel::Clear();
}

// Turns

void ModePVP::UseCard(Entity* entity, const Placement& enemy) {
  if (enemy.enemyCard) {
    PlaceFromHand(*enemy.enemyCard, *enemy.targetCell, playThatDraws(enemy.addedCard));
    return;
  }
  CardCell* cell = CheckCellAccessibility(entity);
  if (!cell) return;
  auto move = PlaceFromHand(*game.gui.myHub->currentSelected, *cell, {});
  move.extra = Diagnosis();
  isServerResponded_ = false;
  dataSendTryes_ = 0;
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_MyMove, move, acknowledgementCallback());
}

runtime::RecordPtr ModePVP::Diagnosis() const {
  std::string cells;
  for (const CardCell* cell : game.scene.cells) {
    cells += std::to_string(cell->id) + ":" + std::to_string(static_cast<int>(cell->x)) + "," +
             std::to_string(static_cast<int>(cell->y)) + ";";
  }
  const UITurnTime* clock = game.gui.turnTime;
  return runtime::share({{"cells", cells},
                         {"myHand", *game.user.hand},
                         {"mySkills", game.user.skills},
                         {"enemyHand", *game.enemy.hand},
                         {"enemySkills", game.enemy.skills},
                         {"prng", game.prng->toString()},
                         {"turnTime", clock ? clock->turnTimer.currentCount() : 0},
                         {"turnPhase", phase}});
}

void ModePVP::Pass() {
  if (isPassedOrSkipped_) return;
  isPassedOrSkipped_ = true;
  std::vector<const CardInfo*> deck;
  for (const auto& category : game.user.DECK) deck.insert(deck.end(), category.begin(), category.end());
  const int drawn = game.random.RandomIndex(deck.size());
  const auto pass = PassTurn(playThatDraws(drawn < 0 ? nullptr : deck[drawn]));
  // Continues even after a failure, because the server may have received the message anyway.
  const auto answered = [this](bool) {
    if (isEnded) return;
    turnsForPass = 0;
    NextTurn();
  };
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_PassMyTurn, pass,
                        game.lobby.MakeCallback<bool>(answered));
}

void ModePVP::Skip() {
  if (isEnded) return;
  isPassedOrSkipped_ = true;
  ModeDuel::Skip();
  game.gui.myHub->Block();
  // Continues even after a failure, because the server may have received the message anyway.
  const auto answered = [this, skipped = turn](bool) {
    if (isEnded || turn != skipped) return;  // the server may have skipped the turn already
    GiveTurnAway();
    NextTurn();
  };
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_SkipTurnOnTimeout,
                        game.lobby.MakeCallback<bool>(answered));
}

void ModePVP::NextTurn() {
  ModeDuel::NextTurn();
  if (!IsBattleEnded()) AnnounceTurn();
}

void ModePVP::ContinueBattle() {
  if (!std::exchange(isPassedOrSkipped_, false) &&
      !game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent)) {
    return;
  }
  ModeDuel::ContinueBattle();
}

// The opponent's moves

// Checks the opponent's move by the rules for the player's own moves.
bool ModePVP::CanPlay(const bridge::EnemyTurn& move, const CardObject& card, CardCell* cell) const {
  if (!cell || !card.canBePlaced) return false;
  const CardInfo& info = *card.cardInfo;
  const CardObject* target = cell->childCard;
  const bool endsTurn = info.id == CardInfo::ID_FIGHTER && extraPhases == 0;
  const bool admitsSide =
      info.allowedTeam < 0 || !target || (info.allowedTeam == 0) == (target->team == card.team);
  return endsTurn == move.enemy_turn_is_over && admitsSide &&
         battle::CheckCellAccessibility(card, target ? static_cast<Entity*>(cell->childCard) : cell);
}

// Plays the opponent's move. The server can't check moves, since it has no board. If the move is impossible
// here, this is reported to the server.
void ModePVP::EnemyMove(const bridge::EnemyTurn& move) {
  const int side = mover();
  UICardsHub& hand = *game.gui.hub(side);
  const CardInfo* fetched = game.cards.find(move.fetched_card_id);
  const bool isPass = move.card_id.empty() || move.card_id == "null";
  CardObject* card = isPass ? cardInHand(hand, move.pass_card_id, move.pass_card_index)
                            : cardInHand(hand, move.card_id, move.card_index);
  const auto& cells = game.scene.cells;
  const bool isOnMap = !isPass && move.cell_id >= 0 && move.cell_id < static_cast<int>(cells.size());
  CardCell* cell = isOnMap ? cells[move.cell_id] : nullptr;
  const bool isDrawn = !fetched || runtime::holds(game.side(side).DECK[fetched->id], fetched);
  const bool isPossible = isPass ? card || move.pass_card_id.empty() : card && CanPlay(move, *card, cell);
  if (!isPossible || !isDrawn) {
    game.application.log.write("The opponent's move can't be played: " + move.card_id + " to cell " +
                               std::to_string(move.cell_id));
    // A regular end never leaves both sides 2 health, so these values report an impossible move.
    constexpr int standing = 2;
    return AskForVerdict(standing, standing);
  }
  if (!isPass) return UseCard(nullptr, {cell, card, fetched});

  isMoveInProgress_ = true;
  game.gui.LogPass(side);
  game.gui.StopTurnTime();
  hand.Block();
  turn = move.turn_index;
  phase = 1;
  isPlayerTurn = side != 0;
  extraPhases = 0;
  if (card) DiscardCard(hand, *card, playThatDraws(fetched));
  NextTurn();
}

// After a long absence, the server also reports the player's own skipped turns. Those that have already been
// skipped here are ignored. Skips that are read from a log have no turn number, and always count.
void ModePVP::EnemySkip(const bridge::EnemySkip& skip) {
  if (skip.turn_index != 0 && skip.turn_index <= turn) return;
  const int side = isPlayerTurn ? 0 : 1;
  isMoveInProgress_ = true;
  game.gui.LogSkippedTurn(side);
  game.gui.StopTurnTime();
  ++turn;
  phase = 1;
  game.gui.hub(side)->Block();
  if (side == 0 && tools()) {
    tools()->BlockPass();
    game.taps.TurnOffCellsGlow();
  }
  isPlayerTurn = side != 0;
  extraPhases = 0;
  NextTurn();
}

// Waiting until the server has acknowledged a move

bridge::LobbyConnection::AnswerCallback ModePVP::acknowledgementCallback() {
  return game.lobby.MakeCallback<bool>([this](bool success) { isServerResponded_ = success; });
}

void ModePVP::StartCalcs() {
  if (isServerResponded_) {
    ModeDuel::StartCalcs();
  } else {
    waitingTimer_.start();
  }
}

void ModePVP::WaitingTimerComplete() {
  waitingTimer_.reset();
  if (isServerResponded_) return StartCalcs();
  if (dataSendTryes_ < maxSendingTryes) {
    ++dataSendTryes_;
    waitingTimer_.start();
    return;
  }
  game.gui.CloseWindow<WindowCardDescription>();
  game.gui.CloseWindow<WindowCardLogDescription>();
  battleResult = bridge::result::LOST_CONNECTION;
  const BattleResult& result = resultOf(battleResult);
  WindowPlask::Settings box;
  box.titleType = battleResult;
  box.titleText = game.Text(result.title);
  box.descriptionText = game.Text(result.text);
  box.isInfoPlask = true;
  box.useAutoclosing = true;
  box.cancelCallback = AlsoCallOnLeaving([this] { CompleteEndgame(); });
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

// The end of the battle

bool ModePVP::IsBattleEnded() {
  const Field field = CountField();
  int mine = healthOf(0), theirs = healthOf(1);
  if (field.free == 0) {
    mine = field.units[0] >= field.units[1];
    theirs = field.units[1] >= field.units[0];
  } else if (!isAnyoneBeaten()) {
    return false;
  }
  AskForVerdict(mine, theirs);
  return true;
}

void ModePVP::AskForVerdict(int mine, int theirs) {
  isMoveInProgress_ = false;
  (void)game.lobby.Send(&Lobby::Commands::MultiplayerPvPSession_CheckEndgameState,
                        static_cast<unsigned>(mine), static_cast<unsigned>(theirs),
                        acknowledgementCallback());
}

void ModePVP::CloseInLobby(bool, runtime::RecordPtr) {
  game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
}

}  // namespace battle
