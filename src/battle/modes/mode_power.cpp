#include "battle/modes/mode_power.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/gui.h"
#include "battle/hud/side_status.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_cards_hub.h"

namespace battle {

namespace {

// The number of cards that the player gets in the trial, and how many of them aren't in the first hand.
constexpr int cardsInTrial = 20, cardsInStock = 14;
constexpr double pauseAfterVictory = 1000;  // milliseconds
constexpr double zoom = 0.75;
constexpr double viewSpeed = 9;      // share of the remaining way per second
constexpr int arrivalDistance = 10;  // pixels

}  // namespace

runtime::Point ModePower::Fight::middle() const {
  return (playersCell->position() + enemysCell->position()) * 0.5;
}

void ModePower::Start() {
  isPlayerTurn = false;  // until the opening banner has gone
  ModeBase::Start();
  beatenCounter_ = game.gui.Add(game.make<UICounter>(game.screenWidth / 2.0, 0));
  PrepareFights();
  ShowCurrentFight();
  DisableViewControls();
  game.after(openingPause, [this] { Announce(game.Text(TextBank::MODE_TITAN_BATTLE)); });  // "attack!"
}

// Places each enemy opposite one of the player's cells. They are hidden until ShowCurrentFight shows them.
void ModePower::PrepareFights() {
  std::vector<CardCell*> playersCells, enemysCells;
  for (CardCell* cell : game.scene.unitCells) {
    cell->visible = cell->isCollidable = false;
    auto& cellsOfSide = cell->team == 0 ? playersCells : enemysCells;
    cellsOfSide.push_back(cell);
  }
  const auto& enemies = game.session.enemy_hand;
  const std::size_t count = std::min({playersCells.size(), enemysCells.size(), enemies.size()});
  for (std::size_t i = 0; i < count; ++i) {
    fights_.push_back({playersCells[i], enemysCells[i]});
    if (const CardInfo* info = game.cards.find(enemies[i]))
      PutOnBoard(*info, *enemysCells[i]).visible = false;
  }
}

// The view follows the current fight, so the player can't change it.
void ModePower::DisableViewControls() {
  game.scene.canFitView = game.scene.autoFitView = game.scene.canPan = game.scene.canZoom = false;
  StageResized();  // shows the first fight
}

void ModePower::Clear() {
  moveOfView_.remove();
  ModeBase::Clear();
}

void ModePower::StageResized() {
  game.scene.ZoomTo(zoom * game.screenScaleFactor, Pace::immediately);
  if (!areAllBeaten()) CentreView(currentFight().middle());
}

void ModePower::ShowCurrentFight() {
  if (areAllBeaten()) return;
  const auto& [playersCell, enemysCell] = currentFight();
  playersCell->visible = enemysCell->visible = true;
  playersCell->isCollidable = true;  // can be tapped
  if (enemysCell->childCard) enemysCell->childCard->visible = true;
}

// Turns

// Lets the player place the next unit. After the last card, the trial ends, always with a victory.
void ModePower::ContinueBattle() {
  const bool hasPlayedAllCards = cardsConsumed_ == cardsInTrial;
  if (hasPlayedAllCards) {
    // 1 to 21; the server reduces the reward in proportion to it
    const int progress = static_cast<int>(beatenEnemies_) + 1;
    const std::string text = game.Text(TextBank::BATTLE_VICTORY_POWER_TEXT) + std::to_string(beatenEnemies_) +
                             "/20" + game.Text(TextBank::BATTLE_VICTORY_POWER_TEXT_END);
    return Endgame(bridge::result::VICTORY, runtime::share({{"progress", progress}}), text);
  }
  isPlayerTurn = true;
  ModeBase::ContinueBattle();
  game.gui.myHub->Unlock();
  const CardCell* playableCell = areAllBeaten() ? nullptr : currentFight().playersCell;
  for (CardCell* cell : game.scene.cells) {
    cell->isCollidable = cell == playableCell;
    cell->Glow(cell->isCollidable);
  }
}

void ModePower::UseCard(Entity* tapped, const Placement&) {
  CardCell* cell = CheckCellAccessibility(tapped);
  if (!cell) return;
  UICardsHub& hand = *game.gui.myHub;
  auto* unit = dynamic_cast<CardObjectUnit*>(hand.currentSelected);
  if (!unit) return;  // developers can put other cards into the hand
  placedUnit_ = unit;
  const bool isStockLeft = cardsConsumed_ < cardsInStock;  // each card is replaced until the stock is empty
  const CardInfo* drawn = isStockLeft ? RandomUnit(/*team=*/0) : nullptr;  // null: no new card
  ++cardsConsumed_;
  Place(*unit, *cell, thenDraw(drawn));
  hand.Block();
  cell->isCollidable = false;  // can't be tapped until the next turn
}

void ModePower::NextTurn() {
  ModeBase::NextTurn();
  // The enemy wins ties, so the player's unit has won if it wasn't beaten itself.
  const bool isBeaten = !placedUnit_ || !placedUnit_->parentCell || placedUnit_->isAttacked;
  if (isBeaten) return ContinueBattle();  // the next unit faces the same enemy

  Retire(*placedUnit_);
  ++beatenEnemies_;
  beatenCounter_->Increase();
  if (areAllBeaten()) return ContinueBattle();
  ShowCurrentFight();
  const auto moveView = [this](double seconds) { MoveViewToCurrentFight(seconds); };  // then ContinueBattle
  game.after(pauseAfterVictory, [=, this] { moveOfView_ = game.application.stage.frame.add(moveView); });
}

// The unit stays in view, but takes no part in later fights.
void ModePower::Retire(CardObjectUnit& unit) {
  unit.Desaturate();
  unit.isCollidable = false;
  unit.isImmune = true;
  unit.setUpdatable(false);
  std::erase(game.scene.units, &unit);
}

// Camera

void ModePower::CentreView(runtime::Point point) {
  viewCentre_ = point;
  game.scene.FocusTo(static_cast<int>(point.x), static_cast<int>(point.y));
}

void ModePower::MoveViewToCurrentFight(double seconds) {
  const runtime::Point goal = currentFight().middle();
  const bool isThere = FMath::Dist(viewCentre_.x, viewCentre_.y, goal.x, goal.y) <= arrivalDistance;
  if (!isThere) {
    const double share = std::min(1.0, viewSpeed * seconds);
    return CentreView(viewCentre_ + (goal - viewCentre_) * share);
  }
  CentreView(goal);
  moveOfView_.remove();
  ContinueBattle();
}

}  // namespace battle
