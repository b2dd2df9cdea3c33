#include "battle/modes/mode_tutorial.h"

#include <stdexcept>

#include "battle/board/player_input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/placement.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_card_description.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double timeToLook = 1000;  // milliseconds between a placement and its report

// Indexes of the unit cells. The second imp takes the pirate's cell when the pirate has fallen.
constexpr int firstImpsCell = 0, piratesCell = 1, secondImpsCell = 1, duelistsCell = 2;

}  // namespace

ModeTutorial::ModeTutorial(Game& game) : ModeBase(game), arrow_(game.lobby) {}

// Called when the board is complete. The first step begins when the lobby calls NextStep.
void ModeTutorial::Start() {
  isPlayerTurn = true;
  isStarted = true;
  isMoveInProgress_ = false;
  game.playerInput.isBlocked = true;
  game.scene.FitToView();
  game.scene.FocusTo(0, 0);
  game.scene.canPan = false;
  game.scene.canZoom = false;
  game.gui.myHub()->Block();
  frameListener_ = game.application.stage.frame.add([this](double /*seconds*/) { Update(); });

  const auto onNextStep = [this](bridge::FirstDuelStep step) { NextStep(step); };
  (void)game.lobby.Send(&Lobby::Commands::Tutorial_RegisterNextStepHandler,
                        game.lobby.MakeCallback<bridge::FirstDuelStep>(onNextStep));
}

// Called at the teardown.
void ModeTutorial::Clear() {
  frameListener_.remove();
  ModeBase::Clear();
}

// Called when the size of the screen has changed.
void ModeTutorial::StageResized() {
  game.scene.FitToView();
  game.scene.FocusTo(0, 0);
  arrow_.StageResized();
}

// The player's moves

// Called when the player has tapped something on the board. Plays the selected card there if that is
// possible.
void ModeTutorial::UseCard(Entity& tapped) {
  auto* cell = dynamic_cast<CardCell*>(&tapped);
  const auto* unit = dynamic_cast<CardObjectUnit*>(&tapped);
  const bool canBeArmed = unit && unit->isPlayers() && unit->equipment.weaponPower() == 0;
  if (canBeArmed) cell = unit->parentCell;  // for the weapon

  UICardsHub& hand = *game.gui.myHub();
  CardObject* card = hand.currentSelected();
  if (!card || !Fits(*card, cell)) return;  // nothing fits if `cell` is null
  Place(*card, *cell, {.canGetCardFromDeck = false});
  hand.Block();
  cell->isCollidable = false;  // can't be tapped until a later step allows it
  arrow_.Hide();               // it must not cover the effect of the card
}

// Called after each move, when the board is resolved.
void ModeTutorial::NextTurn() {
  ModeBase::NextTurn();
  isMoveInProgress_ = false;  // at once, since the tutorial has no turn banner
}

// Steps

void ModeTutorial::NextStep(bridge::FirstDuelStep step) {
  tutorialStep_ = step;
  isActionReported_ = false;
  UICardsHub& hand = *game.gui.myHub();
  const bool mayReadFirstCard = step < placeImp;  // the player is asked to read it before
  for (CardObject* card : hand.list()) {
    const bool isFirst = card->inHubID == 0;
    card->canShowDescription = isFirst && mayReadFirstCard;
  }

  switch (step) {
    case over:
      return CompleteEndgame();
    case sides:
      hand.Block();
      game.gui.enemyHub()->Block();
      for (CardCell* cell : game.scene.cells) cell->isCollidable = false;
      break;
    case turns:
      hand.Block();
      arrow_.PointAt(*hand.list().at(0));
      break;
    case readCard:
      SelectOnly("c_yellow_imp");
      break;
    case corners:
      arrow_.PointAt(unitCell(firstImpsCell));
      break;
    case placeImp:
      CloseCardDescription();
      MakeTappable(unitCell(firstImpsCell));
      SelectOnly("c_yellow_imp");
      break;
    case pirateComes:
      pirate_ = EnemyPlays("c_red_pirate", unitCell(piratesCell));
      break;
    case spells:
      SelectOnly("d_yellow_spark");
      arrow_.PointAt(*game.scene.supportCells.at(0));
      break;
    case castSpark:
      MakeTappable(*game.scene.supportCells.at(0));
      SelectOnly("d_yellow_spark");
      break;
    case pirateFalls:
      arrow_.PointAt(unitCell(piratesCell));
      break;
    case placeSecondImp:
      MakeTappable(unitCell(secondImpsCell));
      SelectOnly("c_yellow_imp");
      break;
    case duelistComes:
      EnemyPlays("c_red_duelist", unitCell(duelistsCell));
      arrow_.PointAt(unitCell(secondImpsCell));
      break;
    case armImp:
      MarkFirstImpAsArmed();  // so that only the second one can take the weapon
      MakeTappable(unitCell(secondImpsCell));
      SelectOnly("w_yellow_catpaw");
      break;
    case deathcall:
      EnemyPlays("sp_yellow_deathcall", unitCell(secondImpsCell));
      break;
    default:
      break;
  }
}

void ModeTutorial::CloseCardDescription() {
  auto* window = game.gui.GetWindow<WindowCardDescription>();
  if (window) window->Close();
}

// Makes the first imp look armed to the rules, so that the player can only give the weapon to the second one.
void ModeTutorial::MarkFirstImpAsArmed() {
  auto* firstImp = unitOn(&unitCell(firstImpsCell));
  if (!firstImp) return;
  firstImp->equipment.PretendToBeArmed();
  firstImp->canShowHint = false;  // which would mention the weapon
}

CardCell& ModeTutorial::unitCell(int index) const { return *game.scene.unitCells.at(index); }

void ModeTutorial::MakeTappable(CardCell& cell) { cell.isCollidable = true; }

void ModeTutorial::SelectOnly(const std::string& cardID) {
  UICardsHub& hand = *game.gui.myHub();
  CardObject& card = cardNamed(hand, cardID);
  hand.Block();
  hand.UnlockOne(card.inHubID);
  hand.SelectCard(&card);
}

// Plays a card of the enemy's hand. Returns null if it isn't a unit.
CardObjectUnit* ModeTutorial::EnemyPlays(const std::string& cardID, CardCell& cell) {
  CardObject& card = cardNamed(*game.gui.enemyHub(), cardID);
  card.Unblock();
  Place(card, cell, {.canGetCardFromDeck = false});
  return dynamic_cast<CardObjectUnit*>(&card);
}

CardObject& ModeTutorial::cardNamed(const UICardsHub& hand, const std::string& id) {
  for (CardObject* card : hand.list()) {
    if (card->cardInfo->name == id) return *card;
  }
  throw std::runtime_error("the tutorial lacks " + id);
}

// Reports

// Called in each frame.
void ModeTutorial::Update() {
  const bool isBattleOpen = FollowSoundSwitch();
  if (isBattleOpen && !isActionReported_ && IsActionDone()) ReportAction();
}

// The tutorial has no tool bar with a switch for the sound, so it follows the lobby's setting. Returns false
// if the battle has ended.
bool ModeTutorial::FollowSoundSwitch() {
  const std::optional<bool> isSoundOn = game.lobby.Ask(&Lobby::Commands::sound_on);
  if (!isSoundOn) return false;
  const bool hasChanged = *isSoundOn != game.isSoundsOn();
  if (hasChanged) game.setSoundsOn(*isSoundOn);
  return true;
}

// Tells the lobby that the step's action has been completed. The lobby then begins the next step.
void ModeTutorial::ReportAction() {
  isActionReported_ = true;
  const auto report = [this] {
    (void)game.lobby.Send(&Lobby::Commands::Tutorial_NotifyLobbyThatActionIsComplete);
  };
  const bool isPlacement = tutorialStep_ == placeImp || tutorialStep_ == placeSecondImp;
  if (isPlacement) {
    game.after(timeToLook, report);  // the player first looks at the placed unit
  } else {
    report();
  }
}

// Whether this step's action, of the player or of the enemy, has been completed.
bool ModeTutorial::IsActionDone() const {
  const auto& units = game.scene.units;
  switch (tutorialStep_) {
    case readCard: {
      const auto* window = game.gui.GetWindow<WindowCardDescription>();
      return window && window->openingComplete;
    }
    case placeImp:
      return unitCell(firstImpsCell).childCard != nullptr;
    case castSpark:  // the imp has beaten the weakened pirate
      return units.size() == 1 && isAtRest();
    case pirateFalls:
      return pirate_ && pirate_->isDestroyed;
    case placeSecondImp:
      return unitCell(secondImpsCell).childCard != nullptr;
    case duelistComes:
      return unitCell(duelistsCell).childCard != nullptr && isAtRest();
    case armImp:  // the armed imp has beaten the duelist
      return units.size() == 2 && !unitCell(duelistsCell).childCard;
    default:
      return false;
  }
}

}  // namespace battle
