#include "battle/modes/mode_base.h"

#include <algorithm>
#include <stdexcept>

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/effects.h"
#include "battle/hud/debug_procs.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/taps.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_next_turn_message.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/hud/window_turn_selection.h"
#include "battle/mode_traits.h"
#include "battle/modes/battle_results.h"
#include "battle/skills/skill.h"
#include "battle/skills/special.h"
#include "battle/user.h"

namespace battle {

ModeBase::ModeBase(Game& game) : game(game), resolution_(*this) {}
ModeBase::~ModeBase() = default;

// Life cycle

void ModeBase::CreateField() { LayCells(game); }

void ModeBase::Open() {
  const bool isLiveDuel = game.traits().has(ONLINE) && !game.inConnectEmulationMode;
  if (!isLiveDuel) opponentReady = true;
  if (!game.isDuel()) return Start();
  if (!opponentReady) return WaitForOpponent();
  TossCoin();
}

void ModeBase::TossCoin() {
  game.playerInput.isBlocked = true;
  game.gui.OpenWindow<WindowTurnSelection>(game.callback([this] {
    if (!isEnded) Start();
  }));
}

void ModeBase::WaitForOpponent() {
  WindowPlask::Settings box;
  box.titleType = "waiting";
  box.noHeader = true;
  box.descriptionText = game.Text(TextBank::OPPONENT_WAITING);
  box.isInfoPlask = true;
  box.isExitButton = true;
  box.buttonsBlockDelay = 4000;
  box.cancelCallback = [&game = game] {
    game.ClearAll();
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_Retreat);
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
  };
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

void ModeBase::Start() {
  nextTurnMssage_ = game.gui.Add(game.make<UINextTurnMessage>());
  isStarted = true;
  game.playerInput.isBlocked = false;
  if (tools()) tools()->UnblockButtons();
}

void ModeBase::Clear() {
  resolution_.Clear();
  EFFECTS_COUNTERS.clear();
  CARDS_TO_DESTROY.clear();
  waiting_.clear();
  arrivals_.remove();
  left_.remove();
}

bool ModeBase::isAtRest() const { return isEnded || (!isMoveInProgress_ && !resolution_.isRunning()); }

WindowTools* ModeBase::tools() const { return game.gui.GetWindow<WindowTools>(); }

// Placing cards

CardCell* ModeBase::CheckCellAccessibility(Entity* entity) const {
  const UICardsHub* hand = game.gui.myHub;
  if (hand && hand->isBlocked) hand = game.gui.enemyHub;
  const CardObject* card = hand ? hand->currentSelected : nullptr;
  return card && card->canBePlaced ? battle::CheckCellAccessibility(*card, entity) : nullptr;
}

void ModeBase::Place(CardObject& card, CardCell& cell, const CardPlay& play) {
  isMoveInProgress_ = true;
  game.taps.TurnOffCellsGlow();
  AddCardToLog(card);
  card.Use(&cell, play);
}

CardObjectUnit& ModeBase::PutOnBoard(const CardInfo& info, CardCell& cell) {
  auto* unit = game.make<CardObjectUnit>(info, cell.x, cell.y, cell.team);
  unit->TakeCell(cell);
  game.scene.Add(unit, game.scene.unitsContainer);
  unit->SetupInCell({.silent = true, .calcImmediately = false});
  return *unit;
}

const CardInfo* ModeBase::RandomUnit(int team) const {
  const auto& units = game.side(team).DECK[CardInfo::ID_FIGHTER];
  const int index = game.random.RandomIndex(units.size());
  return index < 0 ? nullptr : units[index];
}

// Adds a card to its side's log, which only shows the cards of that side's latest turn.
void ModeBase::AddCardToLog(CardObject& card) {
  if (phase == 1) card.team == 0 ? game.gui.ClearPlayerLog() : game.gui.ClearEnemyLog();
  game.gui.Log(card);
}

// Spells and specials are drawn over units and weapons.
void ModeBase::RebuildHubs() {
  for (UICardsHub* hand : {game.gui.myHub, game.gui.enemyHub}) {
    if (!hand) continue;
    hand->PullOutCards();
    for (const bool above : {false, true}) {
      for (CardObject* card : hand->list) {
        const int kind = card->cardInfo->id;
        if ((kind == CardInfo::ID_DEBUFF || kind == CardInfo::ID_SPECIAL) == above) hand->PullInCard(card);
      }
    }
  }
}

void ModeBase::UpdateCells() {
  for (CardCell* cell : game.scene.unitCells) cell->UpdateState();
}

void ModeBase::ShowStage(DebugProcs::Stage stage) {
  if (game.gui.debugProcs) game.gui.debugProcs->Switch(stage);
}

// Turns

void ModeBase::Announce(const std::string& text, runtime::Rgb color, const std::string& phaseText,
                        double milliseconds) {
  isMoveInProgress_ = true;
  nextTurnMssage_->Show(text, phaseText, color, milliseconds, game.callback([this] {
    if (!isEnded) ContinueBattle();
  }));
}

void ModeBase::NextTurn() {
  ShowStage(DebugProcs::numStages);
  UpdateCells();
}

void ModeBase::ContinueBattle() {
  ++turnsTotal;
  isMoveInProgress_ = false;
  if (isPlayerTurn && game.gui.myAvatar) game.gui.myAvatar->ActivateGlow();
}

void ModeBase::Pass() {
  isMoveInProgress_ = true;
  extraPhases = 0;
  game.gui.LogPass(0);
  game.taps.TurnOffCellsGlow();
}

void ModeBase::Skip() {
  isMoveInProgress_ = true;
  extraPhases = 0;
  game.gui.LogSkippedTurn(0);
  if (tools()) tools()->BlockPass();
  game.taps.TurnOffCellsGlow();
}

void ModeBase::EndCalcs() {
  ShowStage(DebugProcs::resolved);
  if (isMoveInProgress_ && !isEnded) NextTurn();
}

void ModeBase::CheckComparingResults(CardObjectUnit*) {
  if (game.traits().has(RESOLVES_AFTER_DEFEAT)) StartCalcs();
}

// Rules of individual cards

void ModeBase::GiveSkill(CardObjectUnit& unit) { SkillsData::Get(unit); }

void ModeBase::EndSkill(CardObject& card) {
  if (!resolution_.isSaved(*card.skill)) card.skill->Clear();
}

void ModeBase::UseSpecial(CardObject& card, CardObject& target, const Done& done) {
  ISpecial* special = specialOf(card.cardInfo->word());
  if (!special) throw std::runtime_error("there is no rule " + card.cardInfo->word());
  special(card, target, done);
}

void ModeBase::KeepAlive(std::shared_ptr<Skill> skill) { formerSkills_.push_back(std::move(skill)); }

// Events from the lobby

void ModeBase::ServerNotify(const bridge::Event& event) {
  const bool isMove =
      std::holds_alternative<bridge::EnemyTurn>(event) || std::holds_alternative<bridge::EnemySkip>(event);
  const bool isEnd = std::holds_alternative<bridge::Endgame>(event);
  if ((isMove && !isAtRest()) || ((isMove || isEnd) && !waiting_.empty())) {
    waiting_.push_back(event);
    if (!arrivals_) arrivals_ = game.application.poll.add([this] { HandleWaiting(); });
  } else {
    Handle(event);
  }
}

void ModeBase::HandleWaiting() {
  if (!isAtRest()) return;
  const bridge::Event event = waiting_.front();
  waiting_.pop_front();
  if (waiting_.empty()) arrivals_.remove();
  Handle(event);
}

void ModeBase::Handle(const bridge::Event& event) {
  if (const auto* move = std::get_if<bridge::EnemyTurn>(&event)) {
    if (!isEnded) EnemyMove(*move);
  } else if (const auto* skip = std::get_if<bridge::EnemySkip>(&event)) {
    if (!isEnded) EnemySkip(*skip);
  } else if (const auto* end = std::get_if<bridge::Endgame>(&event)) {
    Endgame(end->type);
  } else if (const auto* chat = std::get_if<bridge::Chat>(&event)) {
    if (game.gui.messages[1]) game.gui.messages[1]->Show(chat->smile_id);
  } else if (const auto* error = std::get_if<bridge::GameplayError>(&event)) {
    const std::string line = " -------- ServerNotify error_type=" + error->type;
    game.application.log.write(line);
    (void)game.lobby.Send(&Lobby::Commands::LogToConsole, line);
  } else {
    opponentReady = true;
    auto* box = game.gui.GetWindow<WindowPlask>();
    if (!box || box->settings.titleType != "waiting") return;
    game.gui.CloseWindow(box);
    TossCoin();
  }
}

CardObject* ModeBase::cardInHand(const UICardsHub& hand, const std::string& id, int index) const {
  const auto card = std::find_if(hand.list.rbegin(), hand.list.rend(), [&](const CardObject* card) {
    return card->cardInfo->name == id && card->inHubID == index;
  });
  return card == hand.list.rend() ? nullptr : *card;
}

void ModeBase::DiscardCard(UICardsHub& hand, CardObject& card, const CardPlay& play) {
  hand.RemoveCard(&card, play.canGetCardFromDeck, play.addedCardID);
  game.scene.Remove(&card);
}

CardPlay ModeBase::playThatDraws(const CardInfo* card) {
  return {.addedCardID = card ? card->name : "", .canGetCardFromDeck = card != nullptr};
}

// The end of the battle

ModeBase::Field ModeBase::CountField() const {
  Field field;
  for (const CardCell* cell : game.scene.unitCells) {
    const CardObject* card = cell->childCard;
    if (card && card->visible && !card->isDestroyed) {
      ++field.units[card->team];
    } else {
      ++field.free;
    }
  }
  return field;
}

int ModeBase::healthOf(int team) const { return game.side(team).health.value_or(0); }

void ModeBase::EndByComparing(int mine, int theirs, runtime::RecordPtr extra, const std::string& text) {
  const bool isTie = mine == theirs && text.empty();
  Endgame(mine > theirs ? bridge::result::VICTORY : bridge::result::DEFEAT, std::move(extra),
          isTie ? game.Text(TextBank::BATTLE_TIE_IS_LOST_TEXT) : text);
}

void ModeBase::CloseQuestions() {
  if (tools()) tools()->BlockAll();
  for (WindowPlask* box : game.gui.GetWindows<WindowPlask>()) {
    if (!box->settings.isInfoPlask || box->settings.titleType == "waiting") game.gui.CloseWindow(box);
  }
}

void ModeBase::Endgame(const std::string& type, runtime::RecordPtr extra, const std::string& text) {
  if (isEnded) return;
  ShowStage(DebugProcs::resolved);
  game.gui.CloseWindow<WindowCardDescription>();
  game.gui.CloseWindow<WindowCardLogDescription>();
  CloseQuestions();
  isEnded = true;
  battleResult = type;
  const auto complete =
      AlsoCallOnLeaving([this, victory = resultOf(type).victory, extra] { CompleteEndgame(victory, extra); });
  const auto show = [this, type, complete, text] { ShowResult(type, complete, text); };
  // Delays the result, so that the player sees the last hit and the health bar's reaction.
  constexpr double answer = 700;  // milliseconds
  isAnyoneBeaten() ? game.after(answer, show) : show();
}

void ModeBase::ShowResult(const std::string& type, std::function<void()> complete, const std::string& text) {
  const BattleResult& result = resultOf(type);
  const bool isFull = result.fullFieldText && CountField().free == 0;
  WindowPlask::Settings box;
  box.titleType = type;
  box.titleText = game.Text(result.title);
  box.descriptionText = text.empty() ? game.Text(isFull ? result.fullFieldText : result.text) : text;
  box.isInfoPlask = true;
  box.useAutoclosing = true;
  box.cancelCallback = std::move(complete);
  const auto* window = game.gui.OpenWindow<WindowPlask>(std::move(box));
  if (type == bridge::result::VICTORY) EffectFireworks(game, *window->backdrop);
}

std::function<void()> ModeBase::AlsoCallOnLeaving(std::function<void()> complete) {
  left_ = game.application.stage.deactivated.add(complete);
  return complete;
}

void ModeBase::CompleteEndgame(bool victory, runtime::RecordPtr extra) {
  if (game.isDestroyed()) return;
  game.ClearAll();
  CloseInLobby(victory, std::move(extra));
}

void ModeBase::CloseInLobby(bool victory, runtime::RecordPtr extra) {
  game.lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Finish, victory, std::move(extra));
}

}  // namespace battle
