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

// The enemy's paths across free cells, which may also end on the hero's cell
Ways enemyWays(const CardObjectUnitDungeon& enemy, const CardObjectUnitDungeon& hero) {
  return {*enemy.parentCell, isFree, /*goalOnly=*/hero.parentCell};
}

// Returns null if the list is empty.
CardCell* farthestFrom(const CardObjectUnitDungeon& hero, const std::vector<CardCell*>& cells) {
  const auto farthest =
      std::ranges::max_element(cells, {}, [&](const CardCell* cell) { return distance(*cell, hero); });
  return farthest == cells.end() ? nullptr : *farthest;
}

}  // namespace

// The traps

void Phases::DungeonPhase() {
  isPlayerPhase_ = false;
  room_.mode.ShowPrompt(false);
  isDungeonPhase_ = !room_.traps.empty();
  RunTrapsFrom(0);
}

void Phases::RunTrapsFrom(std::size_t index) {
  if (room_.mode.isEnded) return;
  if (index >= room_.traps.size()) return EnemyPhase();
  room_.traps[index]->UpdateState(room_.callback([this, index] { RunTrapsFrom(index + 1); }));
}

// Lets one enemy act, after which the hero's next phase begins. An enemy that can neither attack nor walk
// passes, and the next one acts in its place.
void Phases::EnemyPhase() {
  if (room_.mode.isEnded) return;
  isDungeonPhase_ = false;
  const auto& enemies = room_.enemyUnitsList;
  for (std::size_t passedEnemies = 0; passedEnemies < enemies.size(); ++passedEnemies) {
    if (nextEnemyIndex_ >= enemies.size()) nextEnemyIndex_ = 0;
    CardObjectUnitDungeon& enemy = *enemies[nextEnemyIndex_];
    if (enemy.isDisabled()) break;  // it keeps its turn, so no other enemy acts until it can
    ++nextEnemyIndex_;
    enemy.Phase();           // counts its phases, because rangers can't walk in every fourth
    if (Act(enemy)) return;  // begins the player's phase when the enemy has finished
  }
  BeginPlayerPhase();  // since no enemy can act
}

// Returns false if the enemy can neither attack nor walk.
bool Phases::Act(CardObjectUnitDungeon& enemy) {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  if (enemy.escaping) {  // an assassin, while the hero is bleeding
    const auto reachable = room_.freeCellsWithin(enemy.stepsInPhase(), enemy.position());
    if (CardCell* refuge = farthestFrom(hero, reachable)) return WalkTowards(enemy, *refuge);
  }
  const int range = enemy.range * Game::MORV_SIZE;  // pixels, like the distance
  const int heroDistance = distance(enemy, hero);
  if (heroDistance > range) return WalkTowards(enemy, *hero.parentCell);

  const bool isShooter = enemy.typeID == mage || enemy.typeID == ranger;
  if (isShooter && heroDistance < range && enemy.stepsInPhase() > 0) {
    StepBackAndAttack(enemy);  // shooters keep their distance
  } else {
    EnemyAttack(enemy);
  }
  return true;
}

// Returns false if the enemy can't walk.
bool Phases::WalkTowards(CardObjectUnitDungeon& enemy, const CardCell& goal) {
  std::vector<CardCell*> path = enemyWays(enemy, *room_.playerUnit).pathTo(goal);
  if (path.empty() && !enemy.escaping) {  // the way is blocked, but the enemy may still come nearer
    if (CardCell* cell = nearerCell(enemy, /*reach=*/1)) path = {cell};
  }
  if (path.empty()) return false;
  EnemyStep(enemy, std::move(path));
  return true;
}

void Phases::EnemyStep(CardObjectUnitDungeon& enemy, std::vector<CardCell*> path, int stepNumber) {
  if (marker_) marker_->visible = false;
  CardCell& nextCell = *runtime::takeFirst(path);
  enemy.TakeCell(nextCell);
  auto arrived = [this, &enemy, stepNumber, remainingPath = std::move(path)] {
    EndEnemyStep(enemy, remainingPath, stepNumber);
  };
  enemy.SetDestination(nextCell.x, nextCell.y, Movement::smooth, std::move(arrived));
}

void Phases::EndEnemyStep(CardObjectUnitDungeon& enemy, const std::vector<CardCell*>& remainingPath,
                          int stepNumber) {
  if (room_.mode.isEnded) return;
  enemy.Moved();
  if (isWithinCells(enemy.range, enemy.position(), room_.playerUnit->position())) return EnemyAttack(enemy);
  const bool canWalkOn = stepNumber < enemy.stepsInPhase() && !remainingPath.empty();
  if (canWalkOn) return EnemyStep(enemy, remainingPath, stepNumber + 1);
  BeginPlayerPhase();
}

// Moves to a random neighbouring cell that isn't beside the hero, and then attacks if the hero is still
// within range. If there is no such cell, the enemy attacks at once.
void Phases::StepBackAndAttack(CardObjectUnitDungeon& enemy) {
  const auto isBesideHero = [&](const CardCell& cell) {
    return isWithinCells(1, cell.position(), room_.playerUnit->position());
  };
  std::vector<CardCell*> cells;
  for (CardCell* cell : enemy.parentCell->connections) {
    if (cell && isFree(*cell) && !isBesideHero(*cell)) cells.push_back(cell);
  }
  if (cells.empty()) return EnemyAttack(enemy);
  EnemyStep(enemy, {cells[room_.game.random.RandomIndex(cells.size())]});
}

void Phases::EnemyAttack(CardObjectUnitDungeon& enemy) {
  const Done attacked = room_.callback([this] { BeginPlayerPhase(); });
  if (enemy.isBoss) {
    BossAttack(enemy, attacked);
  } else {
    enemy.EnemyAttack(attacked);
  }
}

CardCell* Phases::nearerCell(const CardObjectUnitDungeon& enemy, int reach) const {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  const auto cells = room_.freeCellsWithin(reach, enemy.position());
  const auto nearest =
      std::ranges::min_element(cells, {}, [&](const CardCell* cell) { return distance(*cell, hero); });
  if (nearest == cells.end()) return nullptr;
  return distance(**nearest, hero) < distance(enemy, hero) ? *nearest : nullptr;
}

bool Phases::canAct(const CardObjectUnitDungeon& enemy) const {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  if (isWithinCells(enemy.range, enemy.position(), hero.position())) return true;
  const bool canReachHero = !enemyWays(enemy, hero).pathTo(*hero.parentCell).empty();
  return canReachHero || nearerCell(enemy, enemy.stepsInPhase()) != nullptr;
}

// Marks the enemy that will probably act after the hero. This is only a forecast: EnemyPhase chooses again,
// and only then advances `nextEnemyIndex_`.
void Phases::MarkNextEnemy() {
  const auto& enemies = room_.enemyUnitsList;
  const std::size_t first = nextEnemyIndex_ < enemies.size() ? nextEnemyIndex_ : 0;
  for (std::size_t i = 0; i < enemies.size(); ++i) {
    CardObjectUnitDungeon& enemy = *enemies[(first + i) % enemies.size()];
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
  const auto isTaken = [&](int number) {
    return std::ranges::find(enemies, number, &CardObjectUnitDungeon::index) != enemies.end();
  };
  int number = 1;
  while (isTaken(number)) ++number;
  unit.SetIndex(number);
  Mark(unit);
}

void Phases::KillEnemy(CardObjectUnitDungeon& unit) {
  auto& enemies = room_.enemyUnitsList;
  const auto place = std::ranges::find(enemies, &unit);
  if (place == enemies.end()) return;
  enemies.erase(place);
  std::erase(hittableEnemies_, &unit);
  room_.mode.DropReward(unit);
  unit.LeaveCell();
  const bool isQueen = unit.cardInfo->name == "c_yellow_queen";
  if (isQueen && !enemies.empty()) return KillVampires();  // she has summoned all others in the room
  if (room_.mode.isEnded) return;                          // the run is over, since the hero is dead, too
  if (enemies.empty()) return EndFight();
  for (std::size_t i = 0; i < enemies.size(); ++i) enemies[i]->SetIndex(static_cast<int>(i) + 1);
  MarkNextEnemy();
}

// The queen's vampires die with her. KillEnemy is called for each of them, and ends the fight after the last.
void Phases::KillVampires() {
  const auto vampires = room_.enemyUnitsList;  // a copy, because the dead leave the list
  for (CardObjectUnitDungeon* vampire : std::views::reverse(vampires)) vampire->DecreaseHP(vampire->health);
}

void Phases::EndFight() {
  if (marker_) marker_->visible = false;
  OpenExits();
  isPlayerCanMove_ = true;
  // All status effects advance at once, as at the start of the hero's phase. If one of them, such as poison,
  // has killed the enemy, they are already advancing.
  if (room_.statuses.isStepping()) return;
  room_.playerUnit->Phase();        // regenerates health
  room_.mode.skills.PlayerPhase();  // advances status effects and the armed skill
}

}  // namespace battle
