#include "battle/modes/mode_tutorial.h"

#include <algorithm>
#include <stdexcept>

#include "battle/board/input.h"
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

}  // namespace

void ModeTutorial::Start() {
  isPlayerTurn = isStarted = true;
  isMoveInProgress_ = false;
  game.playerInput.isBlocked = true;
  game.scene.FitToView();
  game.scene.FocusTo(0, 0);
  game.scene.canPan = game.scene.canZoom = false;
  game.gui.myHub->Block();
  frames_ = game.application.stage.frame.add([this](double) { Update(); });
  (void)game.lobby.Send(
      &Lobby::Commands::Tutorial_RegisterNextStepHandler,
      game.lobby.MakeCallback<bridge::FirstDuelStep>([this](auto step) { NextStep(step); }));
}

void ModeTutorial::Clear() {
  frames_.remove();
  ModeBase::Clear();
}

void ModeTutorial::StageResized() {
  game.scene.FitToView();
  game.scene.FocusTo(0, 0);
  SendArrow(true);  // also updates the position of an arrow that isn't shown yet
}

// The player's moves

void ModeTutorial::UseCard(Entity* entity, const Placement&) {
  auto* cell = dynamic_cast<CardCell*>(entity);
  if (const auto* unit = dynamic_cast<CardObjectUnit*>(entity);
      unit && unit->team == 0 && !unit->weaponPower) {
    cell = unit->parentCell;
  }
  UICardsHub& hand = *game.gui.myHub;
  CardObject* card = hand.currentSelected;
  if (!card || !Fits(*card, cell)) return;
  Place(*card, *cell, {.canGetCardFromDeck = false});
  hand.Block();
  cell->isCollidable = false;
  HideArrow();
}

void ModeTutorial::NextTurn() {
  ModeBase::NextTurn();
  isMoveInProgress_ = false;
}

// Steps

void ModeTutorial::NextStep(bridge::FirstDuelStep step) {
  tutorialStep = step;
  isReported_ = false;
  UICardsHub& hand = *game.gui.myHub;
  for (CardObject* card : hand.list) card->canShowDescription = card->inHubID == 0 && step < placeImp;

  switch (step) {
    case over:
      return CompleteEndgame();
    case sides:
      hand.Block();
      game.gui.enemyHub->Block();
      for (CardCell* cell : game.scene.cells) cell->isCollidable = false;
      break;
    case turns:
      hand.Block();
      PointAt(*hand.list.at(0));
      break;
    case readCard:
      Unlock("c_yellow_imp");
      break;
    case corners:
      PointAt(unitCell(0));
      break;
    case placeImp:
      if (auto* window = game.gui.GetWindow<WindowCardDescription>()) window->Close();
      MakeTappable(unitCell(0));
      Unlock("c_yellow_imp");
      break;
    case pirateComes:
      pirate_ = EnemyPlays("c_red_pirate", unitCell(1));
      break;
    case spells:
      Unlock("d_yellow_spark");
      PointAt(*game.scene.supportCells.at(0));
      break;
    case castSpark:
      MakeTappable(*game.scene.supportCells.at(0));
      Unlock("d_yellow_spark");
      break;
    case pirateFalls:
      PointAt(unitCell(1));
      break;
    case placeSecondImp:
      MakeTappable(unitCell(1));
      Unlock("c_yellow_imp");
      break;
    case duelistComes:
      EnemyPlays("c_red_duelist", unitCell(2));
      PointAt(unitCell(1));
      break;
    case armImp:  // marks the first unit as armed, so that the weapon only fits the second
      if (auto* armed = dynamic_cast<CardObjectUnit*>(unitCell(0).childCard)) {
        armed->weaponPower = 1;
        armed->weaponName = "weapon";
        armed->canShowHint = false;
      }
      MakeTappable(unitCell(1));
      Unlock("w_yellow_catpaw");
      break;
    case deathcall:
      EnemyPlays("sp_yellow_deathcall", unitCell(1));
      break;
    default:
      break;
  }
}

CardCell& ModeTutorial::unitCell(int index) const { return *game.scene.unitCells.at(index); }

void ModeTutorial::MakeTappable(CardCell& cell) { cell.isCollidable = true; }

void ModeTutorial::Unlock(const std::string& cardID) {
  UICardsHub& hand = *game.gui.myHub;
  CardObject& card = cardNamed(hand, cardID);
  hand.Block();
  hand.Unlock(false, card.inHubID);
  hand.SelectCard(&card);
}

CardObjectUnit* ModeTutorial::EnemyPlays(const std::string& cardID, CardCell& cell) {
  CardObject& card = cardNamed(*game.gui.enemyHub, cardID);
  card.Unblock();
  Place(card, cell, {.canGetCardFromDeck = false});
  return dynamic_cast<CardObjectUnit*>(&card);
}

CardObject& ModeTutorial::cardNamed(const UICardsHub& hand, const std::string& id) {
  const auto card = std::find_if(hand.list.begin(), hand.list.end(),
                                 [&](const CardObject* card) { return card->cardInfo->name == id; });
  if (card == hand.list.end()) throw std::runtime_error("the tutorial lacks " + id);
  return **card;
}

void ModeTutorial::PointAt(Entity& object) {
  object_ = &object;
  SendArrow(false);
}

void ModeTutorial::SendArrow(bool onlyAfterResize) {
  if (!object_ || !object_->parent()) return;
  runtime::Point place = object_->position();
  if (const auto* card = dynamic_cast<CardObject*>(object_); card && card->parentHub) {
    place = card->parentHub->slot(card->inHubID);  // the card may still be moving there
  }
  place = object_->parent()->localToGlobal(place);
  (void)game.lobby.Send(&Lobby::Commands::Tutorial_SetArrow, place.x, place.y, onlyAfterResize);
}

// Moves the arrow out of view, since it must not cover the effect of the card.
void ModeTutorial::HideArrow() {
  constexpr double leftOfStage = -1000;
  (void)game.lobby.Send(&Lobby::Commands::Tutorial_SetArrow, leftOfStage, 0, true);
}

// Reports

void ModeTutorial::Update() {
  const auto isOn = game.lobby.Ask(&Lobby::Commands::sound_on);
  if (!isOn) return;
  if (*isOn != game.isSoundsOn()) game.setSoundsOn(*isOn);
  if (isReported_ || !IsActionDone()) return;
  isReported_ = true;
  const bool isPlacement = tutorialStep == placeImp || tutorialStep == placeSecondImp;
  const auto report = [this] {
    (void)game.lobby.Send(&Lobby::Commands::Tutorial_NotifyLobbyThatActionIsComplete);
  };
  if (isPlacement) {
    game.after(timeToLook, report);
  } else {
    report();
  }
}

bool ModeTutorial::IsActionDone() const {
  const auto& units = game.scene.units;
  switch (tutorialStep) {
    case readCard: {
      const auto* window = game.gui.GetWindow<WindowCardDescription>();
      return window && window->openingComplete;
    }
    case placeImp:
      return unitCell(0).childCard != nullptr;
    case castSpark:
      return units.size() == 1 && isAtRest();
    case pirateFalls:
      return pirate_ && pirate_->isDestroyed;
    case placeSecondImp:
      return unitCell(1).childCard != nullptr;
    case duelistComes:
      return unitCell(2).childCard != nullptr && isAtRest();
    case armImp:
      return units.size() == 2 && !unitCell(2).childCard;
    default:
      return false;
  }
}

}  // namespace battle
