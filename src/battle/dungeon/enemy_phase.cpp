#include <algorithm>
#include <ranges>

#include "battle/cards/card_cell.h"
#include "battle/dungeon/bosses/boss_skills.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/units/enemy_marker.h"
#include "battle/dungeon/ways.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

namespace {

int distance(const runtime::DisplayObject& one, const runtime::DisplayObject& other) {
  return FMath::Dist(one.x, one.y, other.x, other.y);
}

bool isFree(const CardCell& cell) { return !cell.childCard; }

}  // namespace

// The traps

void Phases::DungeonPhase() {
  isPlayerPhase_ = false;
  room_.mode.ShowPrompt(false);
  isDungeonPhase_ = !room_.traps.empty();
  NextTrap(0);
}

void Phases::NextTrap(std::size_t index) {
  if (room_.mode.isEnded) return;
  if (index >= room_.traps.size()) return EnemyPhase();
  room_.traps[index]->UpdateState(room_.callback([this, index] { NextTrap(index + 1); }));
}

// The phase of one enemy. If it is disabled, no other enemy acts in its place.

void Phases::EnemyPhase(std::size_t passed) {
  if (room_.mode.isEnded) return;
  const auto& enemies = room_.enemyUnitsList;
  isDungeonPhase_ = false;
  if (passed >= enemies.size()) return PlayerPhase();  // no enemy is left, or none can act
  if (eiterator_ >= enemies.size()) eiterator_ = 0;
  CardObjectUnitDungeon &enemy = *enemies[eiterator_], &hero = *room_.playerUnit;
  if (enemy.isDisabled()) return PlayerPhase();

  enemy.Phase();
  if (enemy.escaping) {
    const auto cells = room_.freeCellsWithin(enemy.stepsInPhase(), enemy.position());
    const auto farthest =
        std::ranges::max_element(cells, {}, [&](const CardCell* cell) { return distance(*cell, hero); });
    if (farthest != cells.end()) return Approach(enemy, **farthest, passed);
  }
  const bool isShooter = enemy.typeID == mage || enemy.typeID == ranger;
  if (!isWithin(enemy.range, enemy.position(), hero.position())) {
    Approach(enemy, *hero.parentCell, passed);
  } else if (isShooter && enemy.stepsInPhase() > 0 && distance(enemy, hero) < enemy.range * Game::MORV_SIZE) {
    StepBack(enemy);
  } else {
    EnemyAttack(enemy);
  }
}

void Phases::Approach(CardObjectUnitDungeon& enemy, CardCell& goal, std::size_t passed) {
  auto way = Ways(*enemy.parentCell, isFree, room_.playerUnit->parentCell).pathTo(goal);
  if (way.empty() && !enemy.escaping) {
    if (CardCell* cell = nearerCell(enemy, 1)) way = {cell};
  }
  if (!way.empty()) return EnemyStep(enemy, std::move(way));
  ++eiterator_;
  EnemyPhase(passed + 1);
}

void Phases::EnemyStep(CardObjectUnitDungeon& enemy, std::vector<CardCell*> way, int steps) {
  if (marker_) marker_->visible = false;
  CardCell& next = *runtime::takeFirst(way);
  enemy.TakeCell(next);
  enemy.SetDestination(next.x, next.y, Movement::smooth, [this, &enemy, steps, rest = std::move(way)] {
    if (room_.mode.isEnded) return;
    const bool isNear = isWithin(enemy.range, enemy.position(), room_.playerUnit->position());
    enemy.Moved();
    if (!isNear && steps < enemy.stepsInPhase() && !rest.empty()) return EnemyStep(enemy, rest, steps + 1);
    if (isNear) return EnemyAttack(enemy);
    ++eiterator_;
    PlayerPhase();
  });
}

void Phases::StepBack(CardObjectUnitDungeon& enemy) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : enemy.parentCell->connections) {
    if (cell && isFree(*cell) && !isWithin(1, cell->position(), room_.playerUnit->position()))
      cells.push_back(cell);
  }
  if (cells.empty()) return EnemyAttack(enemy);
  EnemyStep(enemy, {cells[room_.game.random.RandomIndex(cells.size())]});
}

void Phases::EnemyAttack(CardObjectUnitDungeon& enemy) {
  ++eiterator_;
  const Done done = room_.callback([this] { PlayerPhase(); });
  enemy.isBoss ? BossAttack(enemy, done) : enemy.EnemyAttack(done);
}

CardCell* Phases::nearerCell(const CardObjectUnitDungeon& enemy, int reach) const {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  const auto cells = room_.freeCellsWithin(reach, enemy.position());
  const auto nearest =
      std::ranges::min_element(cells, {}, [&](const CardCell* cell) { return distance(*cell, hero); });
  return nearest != cells.end() && distance(**nearest, hero) < distance(enemy, hero) ? *nearest : nullptr;
}

// The marker is a forecast: it shows which enemy will probably act next.

bool Phases::canAct(const CardObjectUnitDungeon& enemy) const {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  return isWithin(enemy.range, enemy.position(), hero.position()) ||
         !Ways(*enemy.parentCell, isFree, hero.parentCell).pathTo(*hero.parentCell).empty() ||
         nearerCell(enemy, enemy.stepsInPhase());
}

void Phases::MarkNextEnemy() {
  const auto& enemies = room_.enemyUnitsList;
  for (std::size_t i = 0; i < enemies.size(); ++i) {
    CardObjectUnitDungeon& enemy = *enemies[(std::min(eiterator_, enemies.size()) + i) % enemies.size()];
    if (canAct(enemy)) return Mark(enemy);
    enemy.ShowPassText();
  }
}

void Phases::Mark(const CardObjectUnitDungeon& enemy) {
  if (!marker_) marker_ = &AddMarker(room_.game);
  marker_->setPosition(enemy.position());
  marker_->visible = !enemy.isBoss;  // a boss needs no marker
}

void Phases::MarkSummoned(CardObjectUnitDungeon& unit) {
  const auto& enemies = room_.enemyUnitsList;
  int lowestFree = 1;
  while (std::ranges::find(enemies, lowestFree, &CardObjectUnitDungeon::index) != enemies.end()) ++lowestFree;
  unit.SetIndex(lowestFree);
  Mark(unit);
}

void Phases::KillEnemy(CardObjectUnitDungeon& unit) {
  ModeDungeon& mode = room_.mode;
  auto& enemies = room_.enemyUnitsList;
  const auto place = std::ranges::find(enemies, &unit);
  if (place == enemies.end()) return;
  enemies.erase(place);
  std::erase(hittableEnemies_, &unit);
  mode.DropReward(unit);
  unit.LeaveCell();
  if (unit.cardInfo->name == "c_yellow_queen") {  // the queen's vampires die with her
    const auto summoned = enemies;
    for (CardObjectUnitDungeon* vampire : std::views::reverse(summoned)) vampire->DecreaseHP(vampire->health);
    if (!summoned.empty() && enemies.empty()) return;  // the last vampire's death has opened the exits
  }
  if (mode.isEnded) return;  // the run is over, since the hero is dead, too
  if (!enemies.empty()) {
    for (std::size_t i = 0; i < enemies.size(); ++i) enemies[i]->SetIndex(static_cast<int>(i) + 1);
    return MarkNextEnemy();
  }
  if (marker_) marker_->visible = false;
  OpenExits();
  isPlayerCanMove_ = true;
  // If a status effect has killed the enemy, StatusEffects::Step is still running. PlayerPhase would call it
  // a second time.
  if (room_.statuses.isStepping()) return;
  room_.playerUnit->Phase();
  mode.skills.PlayerPhase();
}

}  // namespace battle
