#include "battle/modes/mode_base.h"

#include <stdexcept>

#include "battle/board/player_input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/hud/debug_procs.h"
#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/target_marks.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_next_turn_message.h"
#include "battle/hud/window_card_description.h"
#include "battle/hud/window_tools.h"
#include "battle/mode_traits.h"
#include "battle/modes/battle_results.h"
#include "battle/skills/skill.h"
#include "battle/skills/special.h"
#include "battle/user.h"

namespace battle {

namespace {

// Draws the hand's spells and specials over its units and weapons.
void drawSpellsAboveUnits(UICardsHub& hand) {
  std::vector<CardObject*> upperCards, lowerCards;
  for (CardObject* card : hand.list()) {
    const CardInfo::Kind kind = card->cardInfo->kind;
    const bool isUpper = kind == CardInfo::ID_DEBUFF || kind == CardInfo::ID_SPECIAL;
    if (isUpper) {
      upperCards.push_back(card);
    } else {
      lowerCards.push_back(card);
    }
  }

  hand.PullOutCards();  // hides all cards
  // Each card is shown above those that are already shown.
  for (CardObject* card : lowerCards) hand.PullInCard(card);
  for (CardObject* card : upperCards) hand.PullInCard(card);
}

}  // namespace

ModeBase::ModeBase(Game& game) : game(game), resolution_(*this) {}
ModeBase::~ModeBase() = default;

// Life cycle

void ModeBase::CreateField() { LayCells(game); }

// Called when the board is complete. Duels begin with a coin toss instead.
void ModeBase::Open() {
  opponentReady = true;
  Start();
}

// Only does what all modes share. They then begin the first turn.
void ModeBase::Start() {
  auto* banner = game.make<UINextTurnMessage>();
  turnBanner_ = game.gui.Add(banner);
  isStarted = true;
  game.playerInput.isBlocked = false;
  if (toolBar()) toolBar()->UnblockButtons();
}

// Called at the teardown. Nothing continues the battle any more.
void ModeBase::Clear() {
  resolution_.Clear();
  EFFECTS_COUNTERS.clear();
  CARDS_TO_DESTROY.clear();
  completionOnLeaving_.remove();
}

// Whether nothing happens until somebody makes a move.
bool ModeBase::isAtRest() const {
  if (isEnded) return true;
  return !isMoveInProgress_ && !resolution_.isRunning();
}

// Returns null in modes without a tool bar.
WindowTools* ModeBase::toolBar() const { return game.gui.GetWindow<WindowTools>(); }

// Placing cards

CardCell* ModeBase::CheckCellAccessibility(Entity* entity) const {
  const UICardsHub* hand = game.gui.myHub();
  const bool isOpponentPlaying = hand && hand->isBlocked();
  if (isOpponentPlaying) hand = game.gui.enemyHub();
  if (!hand) return nullptr;  // this mode is played without cards

  const CardObject* selected = hand->currentSelected();
  if (!selected || !selected->canBePlaced) return nullptr;
  return battle::CheckCellAccessibility(*selected, entity);
}

// Plays a card from a hand. `play` contains options, such as whether the hand draws another card.
void ModeBase::Place(CardObject& card, CardCell& cell, const CardPlay& play) {
  isMoveInProgress_ = true;
  TurnOffCellsGlow(game);
  AddCardToLog(card);
  card.Use(&cell, play);
}

// For playing or discarding a card: the hand then draws `card`, or nothing if it is null.
CardPlay ModeBase::thenDraw(const CardInfo* card) {
  if (!card) return {.canGetCardFromDeck = false};
  return {.addedCardID = card->name, .canGetCardFromDeck = true};
}

// Adds a card to its side's log, which only shows the cards of that side's latest turn.
void ModeBase::AddCardToLog(CardObject& card) {
  const bool isFirstOfTurn = phase == 1;
  if (isFirstOfTurn) {
    if (card.isPlayers()) {
      game.gui.turnLog.ClearPlayerLog();
    } else {
      game.gui.turnLog.ClearEnemyLog();
    }
  }
  game.gui.turnLog.Add(card);
}

// Called when the cards in the hands have changed. Sorts the order in which they are drawn.
void ModeBase::RebuildHubs() {
  for (UICardsHub* hand : {game.gui.myHub(), game.gui.enemyHub()}) {
    if (hand) drawSpellsAboveUnits(*hand);
  }
}

void ModeBase::UpdateCells() {
  for (CardCell* cell : game.scene.unitCells) cell->UpdateState();
}

void ModeBase::ShowStageToDevelopers(DebugProcs::Stage stage) {
  if (game.gui.debugProcs()) game.gui.debugProcs()->Switch(stage);
}

// Turns

void ModeBase::Announce(const std::string& text, runtime::Rgb color, const std::string& phaseText,
                        double milliseconds) {
  isMoveInProgress_ = true;  // until ContinueBattle
  const auto onBannerGone = [this] {
    if (!isEnded) ContinueBattle();
  };
  turnBanner_->Show(text, phaseText, color, milliseconds, game.callback(onBannerGone));
}

// Only does what all modes share. They then announce the next turn, or end the battle.
void ModeBase::NextTurn() {
  constexpr auto noStage = DebugProcs::numStages;
  ShowStageToDevelopers(noStage);
  UpdateCells();
}

void ModeBase::ContinueBattle() {
  ++turnsTotal;
  isMoveInProgress_ = false;
  if (isPlayerTurn && game.gui.myAvatar()) game.gui.myAvatar()->ActivateGlow();  // marks the player's turn
}

// Called when the player passes. Only does what all modes share. They then begin the next turn.
void ModeBase::Pass() {
  isMoveInProgress_ = true;  // passing counts as a move, which lasts until the next turn's banner has gone
  extraPhases = 0;           // those that the player hasn't used are lost
  game.gui.turnLog.AddPass(/*team=*/0);
  TurnOffCellsGlow(game);
}

// Called when the player's time is up. Only does what all modes share.
void ModeBase::Skip() {
  isMoveInProgress_ = true;  // until the next turn banner has ended
  extraPhases = 0;           // those that the player hasn't used are lost
  game.gui.turnLog.AddSkippedTurn(/*team=*/0);
  if (toolBar()) toolBar()->BlockPass();
  TurnOffCellsGlow(game);
}

// Called when the skills have acted and the units have fought.
void ModeBase::EndCalcs() {
  ShowStageToDevelopers(DebugProcs::resolved);
  if (isMoveInProgress_ && !isEnded) NextTurn();
}

// Called when a unit has been beaten. In most modes, the remaining units fight again.
void ModeBase::CheckComparingResults(CardObjectUnit*) {
  const bool mustFightAgain = game.traits().has(RESOLVES_AFTER_DEFEAT);
  if (mustFightAgain) StartCalcs();
}

// Rules of individual cards

void ModeBase::GiveSkill(CardObjectUnit& unit) { SkillsData::Get(unit); }

// Called when a card with a skill has been removed from a hand or from the board.
void ModeBase::EndSkill(CardObject& card) {
  // Some skills have saved a part of their effect for the end of the resolution. They end after that.
  const bool willActLater = resolution_.isSaved(*card.skill);
  if (!willActLater) card.skill->Clear();
}

// Lets a special card, such as "sp_red_smash", affect its target. Calls `done` when the effect is over.
void ModeBase::UseSpecial(CardObject& card, CardObject& target, const Done& done) {
  const std::string word = card.cardInfo->word();  // such as "smash"
  ISpecial* affect = specialOf(word);
  if (!affect) throw std::runtime_error("there is no rule " + word);
  affect(card, target, done);
}

void ModeBase::KeepAlive(std::shared_ptr<Skill> skill) { formerSkills_.push_back(std::move(skill)); }

// Events from the lobby

void ModeBase::ServerNotify(const bridge::Event& event) {
  if (const auto* end = std::get_if<bridge::Endgame>(&event)) {
    Endgame(end->type);
  } else if (const auto* chat = std::get_if<bridge::Chat>(&event)) {
    UIMessage* enemysBubble = game.gui.side(1).message;
    if (enemysBubble) enemysBubble->Show(chat->smileId);
  } else if (const auto* error = std::get_if<bridge::GameplayError>(&event)) {
    LogError(*error);
  }
}

// Logs an error that the lobby has reported, also in the lobby's console.
void ModeBase::LogError(const bridge::GameplayError& error) {
  const std::string line = " -------- ServerNotify error_type=" + error.type;
  game.application.log.write(line);
  (void)game.lobby.Send(&Lobby::Commands::LogToConsole, line);
}

// The end of the battle

int ModeBase::playersHealth() const { return game.side(0).health().value_or(0); }
int ModeBase::enemysHealth() const { return game.side(1).health().value_or(0); }

void ModeBase::EndByComparing(int playersScore, int enemysScore, runtime::RecordPtr extra,
                              const std::string& text) {
  const bool hasPlayerWon = playersScore > enemysScore;
  const bool isTie = playersScore == enemysScore;  // which is a defeat
  std::string textOfResult = text;
  if (isTie && text.empty()) textOfResult = game.Text(TextBank::BATTLE_TIE_IS_LOST_TEXT);
  Endgame(hasPlayerWon ? bridge::result::VICTORY : bridge::result::DEFEAT, std::move(extra), textOfResult);
}

// Ends the battle with this result, such as "victory". `extra` is more data for the lobby.
void ModeBase::Endgame(const std::string& type, runtime::RecordPtr extra, const std::string& text) {
  if (isEnded) return;
  ShowStageToDevelopers(DebugProcs::resolved);
  game.gui.CloseWindow<WindowCardDescription>();
  game.gui.CloseWindow<WindowCardLogDescription>();
  CloseQuestions(game);
  isEnded = true;
  battleResult = type;

  // Called when the result box closes, or when the game goes to the background before that.
  const bool isVictory = resultOf(type).victory;
  const auto complete = [this, isVictory, extra] { CompleteEndgame(isVictory, extra); };
  AlsoCallWhenAppIsLeft(complete);
  const auto showResult = [this, type, complete, text] { OpenResultBox(game, type, text, complete); };
  if (isAnyoneBeaten()) {
    // Lets the player see the last hit and the health bar's reaction first.
    constexpr double pauseAfterLastHit = 700;  // milliseconds
    game.after(pauseAfterLastHit, showResult);
  } else {
    showResult();
  }
}

void ModeBase::AlsoCallWhenAppIsLeft(std::function<void()> complete) {
  // `complete` may be called twice: when the player leaves the app, and when the box closes. CompleteEndgame
  // ignores the second call.
  completionOnLeaving_ = game.application.stage.deactivated.add(std::move(complete));  // until the teardown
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
