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

namespace {

constexpr const char* waitingBox = "waiting";  // WindowPlask::Settings::titleType of the box

}  // namespace

ModeBase::ModeBase(Game& game) : game(game), resolution_(*this) {}
ModeBase::~ModeBase() = default;

// Life cycle

void ModeBase::CreateField() { LayCells(game); }

void ModeBase::Open() {
  const bool isLiveDuel = game.traits().has(ONLINE) && !game.inConnectEmulationMode;
  if (!isLiveDuel) opponentReady = true;

  if (!game.isDuel()) {
    Start();
  } else if (opponentReady) {
    TossCoinAndStart();
  } else {
    WaitForOpponent();
  }
}

void ModeBase::TossCoinAndStart() {
  game.playerInput.isBlocked = true;
  game.gui.OpenWindow<WindowTurnSelection>(game.callback([this] {
    if (!isEnded) Start();
  }));
}

// Shows a box with a button to leave. OpponentIsReady closes it.
void ModeBase::WaitForOpponent() {
  WindowPlask::Settings box;
  box.titleType = waitingBox;
  box.noHeader = true;
  box.descriptionText = game.Text(TextBank::OPPONENT_WAITING);
  box.isInfoPlask = true;
  box.isExitButton = true;
  box.buttonsBlockDelay = 4000;
  box.cancelCallback = [&game = game] {  // the player leaves the duel
    game.ClearAll();
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_Retreat);
    game.lobby.SendAfterTeardown(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
  };
  game.gui.OpenWindow<WindowPlask>(std::move(box));
}

void ModeBase::Start() {
  turnBanner_ = game.gui.Add(game.make<UINextTurnMessage>());
  isStarted = true;
  game.playerInput.isBlocked = false;
  if (tools()) tools()->UnblockButtons();
}

void ModeBase::Clear() {
  resolution_.Clear();
  EFFECTS_COUNTERS.clear();
  CARDS_TO_DESTROY.clear();
  queue_.clear();
  queueHandler_.remove();
  completionOnLeaving_.remove();
}

bool ModeBase::isAtRest() const { return isEnded || (!isMoveInProgress_ && !resolution_.isRunning()); }

WindowTools* ModeBase::tools() const { return game.gui.GetWindow<WindowTools>(); }

// Placing cards

CardCell* ModeBase::CheckCellAccessibility(Entity* entity) const {
  const UICardsHub* hand = game.gui.myHub;
  // The player's hand is blocked while the opponent plays.
  if (hand && hand->isBlocked) hand = game.gui.enemyHub;
  const CardObject* selected = hand ? hand->currentSelected : nullptr;
  if (!selected || !selected->canBePlaced) return nullptr;
  return battle::CheckCellAccessibility(*selected, entity);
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
  const bool isFirstOfTurn = phase == 1;
  if (isFirstOfTurn && card.isPlayers()) game.gui.ClearPlayerLog();
  if (isFirstOfTurn && !card.isPlayers()) game.gui.ClearEnemyLog();
  game.gui.Log(card);
}

// Changes the drawing order of the cards in both hands: spells and specials are drawn over units and weapons.
void ModeBase::RebuildHubs() {
  const auto isDrawnAbove = [](const CardObject* card) {
    return card->cardInfo->id == CardInfo::ID_DEBUFF || card->cardInfo->id == CardInfo::ID_SPECIAL;
  };
  for (UICardsHub* hand : {game.gui.myHub, game.gui.enemyHub}) {
    if (!hand) continue;
    hand->PullOutCards();  // hides them all; they stay in `list`
    for (CardObject* card : hand->list) {
      if (!isDrawnAbove(card)) hand->PullInCard(card);  // shows it above those that are already shown
    }
    for (CardObject* card : hand->list) {
      if (isDrawnAbove(card)) hand->PullInCard(card);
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
  const auto onBannerGone = [this] {
    if (!isEnded) ContinueBattle();
  };
  turnBanner_->Show(text, phaseText, color, milliseconds, game.callback(onBannerGone));
}

void ModeBase::NextTurn() {
  constexpr auto noStage = DebugProcs::numStages;
  ShowStage(noStage);
  UpdateCells();
}

void ModeBase::ContinueBattle() {
  ++turnsTotal;
  isMoveInProgress_ = false;
  if (isPlayerTurn && game.gui.myAvatar) game.gui.myAvatar->ActivateGlow();
}

// Only does what all modes share. They then begin the next turn, whose banner resets isMoveInProgress_.
void ModeBase::Pass() {
  isMoveInProgress_ = true;
  extraPhases = 0;
  game.gui.LogPass(/*team=*/0);
  game.taps.TurnOffCellsGlow();
}

void ModeBase::Skip() {
  isMoveInProgress_ = true;
  extraPhases = 0;
  game.gui.LogSkippedTurn(/*team=*/0);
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
  ISpecial* rule = specialOf(card.cardInfo->word());
  if (!rule) throw std::runtime_error("there is no rule " + card.cardInfo->word());
  rule(card, target, done);
}

void ModeBase::KeepAlive(std::shared_ptr<Skill> skill) { formerSkills_.push_back(std::move(skill)); }

// Events from the lobby

void ModeBase::ServerNotify(const bridge::Event& event) {
  const bool isMove =
      std::holds_alternative<bridge::EnemyTurn>(event) || std::holds_alternative<bridge::EnemySkip>(event);
  const bool isEnd = std::holds_alternative<bridge::Endgame>(event);
  const bool mustWaitForBoard = isMove && !isAtRest();
  const bool mustWaitForMoves = (isMove || isEnd) && !queue_.empty();
  if (mustWaitForBoard || mustWaitForMoves) {
    Queue(event);
  } else {
    Handle(event);
  }
}

void ModeBase::Queue(const bridge::Event& event) {
  queue_.push_back(event);
  if (!queueHandler_) queueHandler_ = game.application.poll.add([this] { HandleNextInQueue(); });
}

void ModeBase::HandleNextInQueue() {
  if (!isAtRest()) return;
  const bridge::Event event = queue_.front();
  queue_.pop_front();
  if (queue_.empty()) queueHandler_.remove();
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
    UIMessage* enemysBubble = game.gui.messages[1];
    if (enemysBubble) enemysBubble->Show(chat->smile_id);
  } else if (const auto* error = std::get_if<bridge::GameplayError>(&event)) {
    const std::string line = " -------- ServerNotify error_type=" + error->type;
    game.application.log.write(line);
    (void)game.lobby.Send(&Lobby::Commands::LogToConsole, line);
  } else if (std::holds_alternative<bridge::OpponentBootstrapped>(event)) {
    OpponentIsReady();
  }
}

void ModeBase::OpponentIsReady() {
  opponentReady = true;
  auto* box = game.gui.GetWindow<WindowPlask>();
  const bool isWaiting = box && box->settings.titleType == waitingBox;
  if (!isWaiting) return;
  game.gui.CloseWindow(box);
  TossCoinAndStart();
}

CardObject* ModeBase::cardInHand(const UICardsHub& hand, const std::string& id, int index) const {
  const auto isWanted = [&](const CardObject* card) {
    return card->cardInfo->name == id && card->inHubID == index;
  };
  const auto card = std::ranges::find_if(hand.list, isWanted);
  return card == hand.list.end() ? nullptr : *card;
}

CardCell* ModeBase::cellByID(int id) const {
  const auto& cells = game.scene.cells;
  const bool exists = id >= 0 && id < static_cast<int>(cells.size());
  return exists ? cells[id] : nullptr;
}

void ModeBase::DiscardCard(UICardsHub& hand, CardObject& card, const CardPlay& play) {
  hand.RemoveCard(&card, play.canGetCardFromDeck, play.addedCardID);
  game.scene.Remove(&card);
}

CardPlay ModeBase::thenDraw(const CardInfo* card) {
  return {.addedCardID = card ? card->name : "", .canGetCardFromDeck = card != nullptr};
}

// The end of the battle

ModeBase::UnitCells ModeBase::CountUnitCells() const {
  UnitCells count;
  for (const CardCell* cell : game.scene.unitCells) {
    const CardObject* card = cell->childCard;
    const bool isTaken = card && card->visible && !card->isDestroyed;
    if (isTaken) {
      ++count.taken[card->team];
    } else {
      ++count.free;
    }
  }
  return count;
}

int ModeBase::playersHealth() const { return game.side(0).health.value_or(0); }
int ModeBase::enemysHealth() const { return game.side(1).health.value_or(0); }

void ModeBase::EndByComparing(int playersScore, int enemysScore, runtime::RecordPtr extra,
                              const std::string& text) {
  const char* result = playersScore > enemysScore ? bridge::result::VICTORY : bridge::result::DEFEAT;
  const bool mustExplainTie = playersScore == enemysScore && text.empty();
  Endgame(result, std::move(extra), mustExplainTie ? game.Text(TextBank::BATTLE_TIE_IS_LOST_TEXT) : text);
}

void ModeBase::CloseQuestions() {
  if (tools()) tools()->BlockAll();
  for (WindowPlask* box : game.gui.GetWindows<WindowPlask>()) {
    const bool isQuestion = !box->settings.isInfoPlask;  // has buttons for "yes" and "no"
    const bool offersToLeave = box->settings.titleType == waitingBox;
    if (isQuestion || offersToLeave) game.gui.CloseWindow(box);
  }
}

void ModeBase::Endgame(const std::string& type, runtime::RecordPtr extra, const std::string& text) {
  if (isEnded) return;
  ShowStage(DebugProcs::resolved);  // only seen by developers
  game.gui.CloseWindow<WindowCardDescription>();
  game.gui.CloseWindow<WindowCardLogDescription>();
  CloseQuestions();
  isEnded = true;
  battleResult = type;
  const bool isVictory = resultOf(type).victory;
  // Called when the result box closes, or when the game goes to the background before that.
  const auto complete =
      AlsoCallWhenAppIsLeft([this, isVictory, extra] { CompleteEndgame(isVictory, extra); });
  const auto showResult = [this, type, complete, text] { ShowResult(type, complete, text); };
  if (isAnyoneBeaten()) {
    // Lets the player see the last hit and the health bar's reaction first.
    constexpr double pauseAfterLastHit = 700;  // milliseconds
    game.after(pauseAfterLastHit, showResult);
  } else {
    showResult();
  }
}

void ModeBase::ShowResult(const std::string& type, std::function<void()> complete, const std::string& text) {
  const BattleResult& result = resultOf(type);
  const bool usesFullFieldText = result.fullFieldText && CountUnitCells().areFull();
  const char* defaultText = usesFullFieldText ? result.fullFieldText : result.text;
  WindowPlask::Settings box;
  box.titleType = type;
  box.titleText = game.Text(result.title);
  box.descriptionText = text.empty() ? game.Text(defaultText) : text;
  box.isInfoPlask = true;
  box.useAutoclosing = true;
  box.cancelCallback = std::move(complete);
  const auto* window = game.gui.OpenWindow<WindowPlask>(std::move(box));
  if (type == bridge::result::VICTORY) EffectFireworks(game, *window->backdrop);
}

std::function<void()> ModeBase::AlsoCallWhenAppIsLeft(std::function<void()> complete) {
  completionOnLeaving_ = game.application.stage.deactivated.add(complete);
  return complete;
}

void ModeBase::CompleteEndgame(bool victory, runtime::RecordPtr extra) {
  if (game.isDestroyed()) return;  // completed already
  game.ClearAll();
  CloseInLobby(victory, std::move(extra));
}

void ModeBase::CloseInLobby(bool victory, runtime::RecordPtr extra) {
  game.lobby.SendAfterTeardown(&Lobby::Commands::LocalSession_Finish, victory, std::move(extra));
}

}  // namespace battle
