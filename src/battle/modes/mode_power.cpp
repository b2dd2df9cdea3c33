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
constexpr double walkSpeed = 9;  // share of the remaining way per second
constexpr int arrival = 10;      // pixels

}  // namespace

runtime::Point ModePower::Pair::middle() const { return (player->position() + enemy->position()) * 0.5; }

void ModePower::Start() {
  isPlayerTurn = false;
  ModeBase::Start();
  counter_ = game.gui.Add(game.make<UICounter>(game.screenWidth / 2.0, 0));

  std::vector<CardCell*> cells[2];
  for (CardCell* cell : game.scene.unitCells) {
    cell->visible = cell->isCollidable = false;
    cells[cell->team].push_back(cell);
  }
  const auto& enemies = game.session.enemy_hand;
  for (std::size_t i = 0; i < std::min({cells[0].size(), cells[1].size(), enemies.size()}); ++i) {
    pairs_.push_back({cells[0][i], cells[1][i]});
    if (const CardInfo* info = game.cards.find(enemies[i])) PutOnBoard(*info, *cells[1][i]).visible = false;
  }
  OpenPair();
  game.scene.canFitView = game.scene.autoFitView = game.scene.canPan = game.scene.canZoom = false;
  StageResized();
  game.after(openingPause, [this] { Announce(game.Text(TextBank::MODE_TITAN_BATTLE)); });
}

void ModePower::Clear() {
  walk_.remove();
  ModeBase::Clear();
}

void ModePower::StageResized() {
  game.scene.ZoomTo(zoom * game.screenScaleFactor, Pace::immediately);
  if (current_ < pairs_.size()) LookAt(pairs_[current_].middle());
}

void ModePower::OpenPair() {
  if (current_ >= pairs_.size()) return;
  const Pair& pair = pairs_[current_];
  pair.player->visible = pair.player->isCollidable = pair.enemy->visible = true;
  if (pair.enemy->childCard) pair.enemy->childCard->visible = true;
}

// Turns

void ModePower::ContinueBattle() {
  if (cardsConsumed_ == cardsInTrial) {
    const int beaten = static_cast<int>(current_);
    const std::string text = game.Text(TextBank::BATTLE_VICTORY_POWER_TEXT) + std::to_string(beaten) + "/20" +
                             game.Text(TextBank::BATTLE_VICTORY_POWER_TEXT_END);
    return Endgame(bridge::result::VICTORY, runtime::share({{"progress", beaten + 1}}), text);
  }
  isPlayerTurn = true;
  ModeBase::ContinueBattle();
  game.gui.myHub->Unlock();
  for (CardCell* cell : game.scene.cells) {
    cell->isCollidable = current_ < pairs_.size() && cell == pairs_[current_].player;
    cell->Glow(cell->isCollidable);
  }
}

void ModePower::UseCard(Entity* entity, const Placement&) {
  CardCell* cell = CheckCellAccessibility(entity);
  if (!cell) return;
  UICardsHub& hand = *game.gui.myHub;
  auto* unit = dynamic_cast<CardObjectUnit*>(hand.currentSelected);
  if (!unit) return;  // developers can put other cards into the hand
  lastCard_ = unit;
  const CardInfo* drawn = cardsConsumed_ < cardsInStock ? RandomUnit(0) : nullptr;
  ++cardsConsumed_;
  Place(*lastCard_, *cell, playThatDraws(drawn));
  hand.Block();
  cell->isCollidable = false;
}

void ModePower::NextTurn() {
  ModeBase::NextTurn();
  if (!lastCard_ || !lastCard_->parentCell || lastCard_->isAttacked)
    return ContinueBattle();  // the unit was beaten, so the next one faces the same enemy

  Retire(*lastCard_);
  ++current_;
  counter_->Increase();
  if (current_ >= pairs_.size()) return ContinueBattle();
  OpenPair();
  game.after(pauseAfterVictory, [this] {
    walk_ = game.application.stage.frame.add([this](double seconds) { WalkOn(seconds); });
  });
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

void ModePower::LookAt(runtime::Point point) {
  focus_ = point;
  game.scene.FocusTo(static_cast<int>(point.x), static_cast<int>(point.y));
}

void ModePower::WalkOn(double seconds) {
  const runtime::Point goal = pairs_[current_].middle();
  if (FMath::Dist(focus_.x, focus_.y, goal.x, goal.y) > arrival) {
    return LookAt(focus_ + (goal - focus_) * std::min(1.0, walkSpeed * seconds));
  }
  LookAt(goal);
  walk_.remove();
  ContinueBattle();
}

}  // namespace battle
