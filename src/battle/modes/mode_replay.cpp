#include "battle/modes/mode_replay.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/hud/gui.h"
#include "battle/hud/taps.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/sound_manager.h"
#include "runtime/text.h"

namespace battle {

void ModeReplay::Start() {
  ModeDuel::Start();
  const ReplayData& replay = game.replay;
  const bool isReplayOpen =
      ReportLine("Replay started, total turns: " + std::to_string(replay.log.size()) +
                 ", first turn: " + std::to_string(replay.firstTurn) + ", battle result: " + replay.result);
  if (!isReplayOpen) return;  // the lobby has closed it

  const bool hasMoves = !replay.log.empty();  // false if a player gave up before the first move
  if (hasMoves) return AnnounceTurn();
  isMoveInProgress_ = false;
  if (tools()) tools()->BlockPlay();
  ShowResult();
}

void ModeReplay::ContinueBattle() {
  ModeBase::ContinueBattle();
  isSupportUsed = false;
  if (tools()) {
    tools()->UnblockZoom();
    tools()->UnblockPlay();
  }
  const bool mustPlay = std::exchange(isAskedToPlay_, false);
  if (mustPlay) NextStep();
}

void ModeReplay::NextTurn() {
  ModeDuel::NextTurn();
  const bool hasMoreMoves = step_ < game.replay.log.size();
  if (hasMoreMoves) return AnnounceTurn();
  isMoveInProgress_ = false;
  const bool isReplayOpen =
      ReportLine("Replay ended on step " + std::to_string(step_) + " with result: " + game.replay.result);
  if (isReplayOpen) ShowResult();  // otherwise the lobby has closed it
}

// Logs a line, also in the lobby. Returns false if the lobby has closed the replay.
bool ModeReplay::ReportLine(const std::string& line) {
  game.application.log.write(line);
  return game.lobby.Send(&Lobby::Commands::LogToConsole, line);
}

bool ModeReplay::ReportStep(const ReplayData::Move& move, const std::string& detail) {
  return ReportLine("Replay step " + std::to_string(step_) + " by player_" + std::to_string(move.player) +
                    " at turn " + std::to_string(loggedTurn_) + ": " + detail);
}

// Moves

void ModeReplay::NextStep() {
  if (tools()) tools()->BlockPlay();
  if (!isAtRest()) {
    isAskedToPlay_ = true;
    return;
  }
  if (step_ >= game.replay.log.size()) return;
  const ReplayData::Move& move = game.replay.log[step_];
  ++step_;
  Play(move);
}

// Plays a logged move. If that is impossible, the replay stops there, and the Play button stays blocked.
void ModeReplay::Play(const ReplayData::Move& move) {
  CardObject* card = cardInHand(*game.gui.hub(move.player), move.cardID, move.cardIndex);
  const bool wasHandEmpty = move.event == "pass" && move.cardID.empty();
  const bool needsCard = move.event != "skip" && !wasHandEmpty;
  if (needsCard && !card) {
    (void)ReportStep(move, "can't find " + move.cardID + " in hand");
    return;
  }
  loggedTurn_ = move.turn;
  if (move.event == "turn") {
    PlayTurn(move, *card);
  } else if (move.event == "skip") {
    PlaySkip(move);
  } else {
    PlayPass(move, card);
  }
}

void ModeReplay::PlaySkip(const ReplayData::Move& move) {
  if (!ReportStep(move, /*sic*/ "skiped")) return;  // the lobby has closed the replay
  game.gui.LogSkippedTurn(move.player);
  EndTurnOf(move.player);
  NextTurn();
}

// `discarded` is null if the hand was empty. Such a hand doesn't draw a card either.
void ModeReplay::PlayPass(const ReplayData::Move& move, CardObject* discarded) {
  if (!ReportStep(move, "passed")) return;  // the lobby has closed the replay
  game.gui.LogPass(move.player);
  EndTurnOf(move.player);
  game.sounds.PlaySound("element_swing_2");
  const CardInfo* drawn = game.cards.find(move.fetchedCardID);  // null if the hand drew no card
  if (discarded) DiscardCard(*game.gui.hub(move.player), *discarded, thenDraw(drawn));
  turnsForPass = 0;  // counts the turns since the last pass
  NextTurn();
}

void ModeReplay::EndTurnOf(int team) {
  isMoveInProgress_ = true;
  game.taps.TurnOffCellsGlow();
  game.gui.myHub->Block();
  const bool wasPlayersTurn = team == 0;
  isPlayerTurn = !wasPlayersTurn;
  ++turn;
  phase = 1;
  extraPhases = 0;
}

void ModeReplay::PlayTurn(const ReplayData::Move& move, CardObject& card) {
  CardCell* cell = cellByID(move.cellID);
  const std::string cellName = "CardCell_" + std::to_string(move.cellID);
  const bool isPossible = ReplayCheckCellAccessibility(card, cell) != nullptr;
  if (!isPossible) {
    const bool isReplayOpen = ReportStep(move, "can't set " + move.cardID + " to " + cellName);
    if (isReplayOpen && cell && cell->childCard) {
      (void)ReportStep(move, cellName + " has child " + cell->childCard->cardInfo->name);
    }
    return;
  }
  if (!ReportStep(move, move.cardID + " to " + cellName)) return;  // the lobby has closed the replay
  card.Unblock();
  const int playedTurn = turn;
  const CardInfo* drawn = game.cards.find(move.fetchedCardID);  // null if the hand drew no card
  PlaceFromHand(card, *cell, thenDraw(drawn));
  const bool hasTurnEnded = turn != playedTurn;  // false if the same side plays another card
  if (hasTurnEnded) loggedTurn_ = move.turn + 1;
}

// Less strict than the rule for players: ignores the elements of cells and the markers "frozen" and "ghost".
CardCell* ModeReplay::ReplayCheckCellAccessibility(const CardObject& card, CardCell* cell) {
  if (!Fits(card, cell)) return nullptr;
  const CardInfo& info = *card.cardInfo;
  const int kind = info.id;
  const bool needsFreeCell = kind == CardInfo::ID_FIGHTER || kind == CardInfo::ID_DEBUFF;
  const bool canTargetAnyCard = info.name == "sp_red_smash";
  if (needsFreeCell || canTargetAnyCard) return cell;

  const CardObject& target = *cell->childCard;  // not null, since the card fits an occupied cell
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&target);
  const bool isProtected = target.HasAction(Action::ANTIMAGIC) || (unit && unit->isImmune);
  if (isProtected) return nullptr;

  if (kind == CardInfo::ID_WEAPON) {
    const bool canBeArmed = info.element == target.cardInfo->element && card.team == target.team;
    return canBeArmed ? cell : nullptr;
  }
  const int targetKind = target.cardInfo->id;
  const bool isRightKind = targetKind == info.targetID;
  // The restriction to one side (`allowedTeam`, below 0: none) only applies to the player's cards.
  const bool isRightSide = !card.isPlayers() || info.allowedTeam < 0 || info.allowedTeam == target.team;
  const bool hasSameMarker = Action::Equal(info.name, target.specialName);
  return isRightKind && isRightSide && !hasSameMarker ? cell : nullptr;
}

// The end of the replay

void ModeReplay::ShowResult() {
  WindowPlask::Settings box;
  box.titleType = bridge::result::DRAW;
  box.titleText = game.Text(TextBank::REPLAY_RESULT);
  box.descriptionText = resultText();
  box.confirmCallback = [this] { Exit(); };
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

std::string ModeReplay::resultText() const {
  struct Ending {
    const char* code;
    const char* text;  // follows the player's name
    const char* punctuation = "";
  };
  static constexpr Ending endings[] = {
      {"VICTORY", TextBank::REPLAY_WINS},
      {"RETREAT", TextBank::REPLAY_RETREAT},
      {"AFK", TextBank::REPLAY_AUTO_DEFEAT, "."},
      {"GONE", TextBank::REPLAY_GONE},
  };
  const std::string& result = game.replay.result;  // such as "P1_VICTORY", "P2_RETREAT" or "DRAW"
  if (result == "NOT_STARTED") return game.Text(TextBank::REPLAY_NOT_STARTED);
  const auto contains = [&](const char* part) { return result.find(part) != std::string::npos; };
  const std::string exitQuestion = game.Text(TextBank::REPLAY_EXIT);
  for (const Ending& ending : endings) {
    if (!contains(ending.code)) continue;
    const auto& player = game.replay.players[contains("P1") ? 0 : 1];
    return game.Text(TextBank::REPLAY_PLAYER) + runtime::toUpper(player.name) + game.Text(ending.text) +
           ending.punctuation + exitQuestion;
  }
  return game.Text(TextBank::BATTLE_RESULT_DRAW) + "." + exitQuestion;
}

void ModeReplay::Exit() {
  game.ClearAll();
  game.lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Finish, /*victory=*/true, /*extra=*/nullptr);
}

}  // namespace battle
