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
  const bool goesOn =
      WriteLine("Replay started, total turns: " + std::to_string(replay.log.size()) +
                ", first turn: " + std::to_string(replay.firstTurn) + ", battle result: " + replay.result);
  if (!goesOn) return;
  if (!replay.log.empty()) return AnnounceTurn();
  isMoveInProgress_ = false;  // a player gave up before the first move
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
  if (std::exchange(isAskedToPlay_, false)) NextStep();
}

void ModeReplay::NextTurn() {
  ModeDuel::NextTurn();
  if (step_ < game.replay.log.size()) return AnnounceTurn();
  isMoveInProgress_ = false;
  if (WriteLine("Replay ended on step " + std::to_string(step_) + " with result: " + game.replay.result)) {
    ShowResult();
  }
}

bool ModeReplay::WriteLine(const std::string& line) {
  game.application.log.write(line);
  return game.lobby.Send(&Lobby::Commands::LogToConsole, line);
}

bool ModeReplay::LogStep(const ReplayData::Move& move, const std::string& detail) {
  return WriteLine("Replay step " + std::to_string(step_) + " by player_" + std::to_string(move.player) +
                   " at turn " + std::to_string(turnIndex_) + ": " + detail);
}

// Moves

void ModeReplay::NextStep() {
  if (tools()) tools()->BlockPlay();
  if (!isAtRest()) {
    isAskedToPlay_ = true;
    return;
  }
  if (step_ < game.replay.log.size()) Play(game.replay.log[step_++]);
}

// Plays a logged move. If that is impossible, the replay stops there, and the Play button stays blocked.
void ModeReplay::Play(const ReplayData::Move& move) {
  UICardsHub& hand = *game.gui.hub(move.player);
  CardObject* card = cardInHand(hand, move.cardID, move.cardIndex);
  const bool isSkip = move.event == "skip";
  const bool isEmptyPass = move.event == "pass" && move.cardID.empty();  // the hand was empty
  if (!card && !isSkip && !isEmptyPass) return (void)LogStep(move, "can't find " + move.cardID + " in hand");
  turnIndex_ = move.turn;
  if (move.event == "turn") return PlayTurn(move, *card);

  if (!LogStep(move, isSkip ? "skiped" : "passed")) return;
  isMoveInProgress_ = true;
  extraPhases = 0;
  if (isSkip) {
    game.gui.LogSkippedTurn(move.player);
  } else {
    game.gui.LogPass(move.player);
  }
  game.taps.TurnOffCellsGlow();
  game.gui.myHub->Block();
  ++turn;
  phase = 1;
  isPlayerTurn = move.player != 0;
  if (!isSkip) {
    game.sounds.PlaySound("element_swing_2");
    if (card) DiscardCard(hand, *card, playThatDraws(game.cards.find(move.fetchedCardID)));
    turnsForPass = 0;
  }
  NextTurn();
}

void ModeReplay::PlayTurn(const ReplayData::Move& move, CardObject& card) {
  const auto& cells = game.scene.cells;
  const bool exists = move.cellID >= 0 && move.cellID < static_cast<int>(cells.size());
  CardCell* const named = exists ? cells[move.cellID] : nullptr;
  const std::string cellName = "CardCell_" + std::to_string(move.cellID);
  CardCell* cell = ReplayCheckCellAccessibility(card, named);
  if (!cell) {
    const bool goesOn = LogStep(move, "can't set " + move.cardID + " to " + cellName);
    if (goesOn && named && named->childCard) {
      (void)LogStep(move, cellName + " has child " + named->childCard->cardInfo->name);
    }
    return;
  }
  if (!LogStep(move, move.cardID + " to " + cellName)) return;
  card.Unblock();
  PlaceFromHand(card, *cell, playThatDraws(game.cards.find(move.fetchedCardID)));
  if (phase == 1) turnIndex_ = move.turn + 1;
}

// Less strict than the rule for players: ignores the elements of cells and the markers "frozen" and "ghost".
CardCell* ModeReplay::ReplayCheckCellAccessibility(const CardObject& card, CardCell* cell) {
  if (!Fits(card, cell)) return nullptr;
  const CardInfo& info = *card.cardInfo;
  if (info.id == CardInfo::ID_FIGHTER || info.id == CardInfo::ID_DEBUFF || info.name == "sp_red_smash") {
    return cell;
  }
  const CardObject& target = *cell->childCard;
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&target);
  if (target.HasAction(Action::ANTIMAGIC) || (unit && unit->isImmune)) return nullptr;
  const bool admits = info.id == CardInfo::ID_SPECIAL
                          ? info.targetID == target.cardInfo->id &&
                                !Action::Equal(info.name, target.specialName) &&
                                (card.team != 0 || info.allowedTeam < 0 || info.allowedTeam == target.team)
                          : info.element == target.cardInfo->element && card.team == target.team;
  return admits ? cell : nullptr;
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
    const char* fate;  // the text that follows the name of the player in the result
    const char* stop = "";
  };
  static constexpr Ending endings[] = {
      {"VICTORY", TextBank::REPLAY_WINS},
      {"RETREAT", TextBank::REPLAY_RETREAT},
      {"AFK", TextBank::REPLAY_AUTO_DEFEAT, "."},
      {"GONE", TextBank::REPLAY_GONE},
  };
  const std::string& result = game.replay.result;
  if (result == "NOT_STARTED") return game.Text(TextBank::REPLAY_NOT_STARTED);
  const std::string question = game.Text(TextBank::REPLAY_EXIT);
  for (const Ending& ending : endings) {
    if (result.find(ending.code) == std::string::npos) continue;
    const auto& player = game.replay.players[result.find("P1") == std::string::npos ? 1 : 0];
    return game.Text(TextBank::REPLAY_PLAYER) + runtime::toUpper(player.name) + game.Text(ending.fate) +
           ending.stop + question;
  }
  return game.Text(TextBank::BATTLE_RESULT_DRAW) + "." + question;
}

void ModeReplay::Exit() {
  game.ClearAll();
  game.lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Finish, true, nullptr);
}

}  // namespace battle
