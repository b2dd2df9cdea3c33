#include "battle/dungeon/enemy_phase.h"

#include "battle/cards/card_cell.h"
#include "battle/dungeon/bosses/boss_skills.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/units/enemy_marker.h"
#include "battle/dungeon/ways.h"
#include "battle/game.h"
#include "runtime/lists.h"

namespace battle {

namespace {

int pixelsBetween(const runtime::DisplayObject& one, const runtime::DisplayObject& other) {
  return FMath::Dist(one.x, one.y, other.x, other.y);
}

bool isFree(const CardCell& cell) { return !cell.childCard; }

// The enemy's paths across free cells, which may also end on the hero's cell
Ways enemyWays(const DungeonEnemy& enemy, const DungeonHero& hero) {
  return {*enemy.parentCell, isFree, /*goalOnly=*/hero.parentCell};
}

bool isHeroInRange(const DungeonEnemy& enemy, const DungeonHero& hero) {
  return isWithinCells(enemy.range, enemy.position(), hero.position());
}

// Returns null if the list is empty.
CardCell* farthestFrom(const DungeonHero& hero, const std::vector<CardCell*>& cells) {
  CardCell* farthestCell = nullptr;
  int longestDistance = -1;
  for (CardCell* cell : cells) {
    const int distance = pixelsBetween(*cell, hero);
    if (distance <= longestDistance) continue;
    farthestCell = cell;
    longestDistance = distance;
  }
  return farthestCell;
}

}  // namespace

// Lets one enemy act, after which the hero's next phase begins. An enemy that can neither attack nor walk
// passes, and the next one acts in its place.
void EnemyPhase::Begin() {
  if (room_.mode.isEnded) return;
  const std::vector<DungeonEnemy*>& enemies = room_.enemyUnitsList();
  for (std::size_t passedEnemies = 0; passedEnemies < enemies.size(); ++passedEnemies) {
    const bool isPastTheEnd = nextEnemyIndex_ >= enemies.size();
    if (isPastTheEnd) nextEnemyIndex_ = 0;
    DungeonEnemy& enemy = *enemies[nextEnemyIndex_];
    if (enemy.isDisabled()) break;  // it keeps its turn, so no other enemy acts until it can

    ++nextEnemyIndex_;
    enemy.Phase();
    const bool isActing = TryToAct(enemy);
    if (isActing) return;  // the player's phase begins when the enemy has finished
  }
  room_.playerPhase.Begin();  // since no enemy can act
}

// Lets the enemy attack or walk. Returns false if it can do neither.
bool EnemyPhase::TryToAct(DungeonEnemy& enemy) {
  const DungeonHero& hero = *room_.playerUnit();
  if (enemy.escaping) {  // an assassin flees while the hero is bleeding
    const auto nearbyCells = room_.cells.freeWithin(enemy.stepsInPhase(), enemy.position());
    const CardCell* refuge = farthestFrom(hero, nearbyCells);
    if (refuge) return TryToWalk(enemy, enemyWays(enemy, hero).pathTo(*refuge));
  }
  if (!isHeroInRange(enemy, hero)) return TryToWalk(enemy, wayToHero(enemy, /*reach=*/1));

  const bool isShooter = enemy.typeID == mage || enemy.typeID == ranger;
  const int range = enemy.range * Game::MORV_SIZE;                // in pixels
  const bool isHeroTooNear = pixelsBetween(enemy, hero) < range;  // shooters keep their distance
  const bool canStepBack = enemy.stepsInPhase() > 0;
  if (isShooter && isHeroTooNear && canStepBack) {
    StepBackAndAttack(enemy);
  } else {
    EnemyAttack(enemy);
  }
  return true;
}

// Lets the enemy walk along the path. Returns false if the path is empty.
bool EnemyPhase::TryToWalk(DungeonEnemy& enemy, const std::vector<CardCell*>& path) {
  if (path.empty()) return false;
  EnemyStep(enemy, path);
  return true;
}

// Moves the enemy to the first cell of the path, and then calls EndEnemyStep. Steps count from 1.
void EnemyPhase::EnemyStep(DungeonEnemy& enemy, std::vector<CardCell*> path, int stepNumber) {
  if (marker_) marker_->visible = false;
  CardCell& nextCell = *runtime::takeFirst(path);
  enemy.TakeCell(nextCell);  // occupies it before the enemy arrives
  const auto onArrival = [this, &enemy, stepNumber, remainingPath = path] {
    EndEnemyStep(enemy, remainingPath, stepNumber);
  };
  enemy.SetDestination(nextCell.x, nextCell.y, Movement::smooth, onArrival);
}

// Lets the enemy attack if the hero is within range by now. Otherwise, it walks on if it has steps left.
void EnemyPhase::EndEnemyStep(DungeonEnemy& enemy, const std::vector<CardCell*>& remainingPath,
                              int stepNumber) {
  if (room_.mode.isEnded) return;
  enemy.Moved();
  if (isHeroInRange(enemy, *room_.playerUnit())) return EnemyAttack(enemy);

  const bool hasStepsLeft = stepNumber < enemy.stepsInPhase();
  if (hasStepsLeft && !remainingPath.empty()) {
    EnemyStep(enemy, remainingPath, stepNumber + 1);
  } else {
    room_.playerPhase.Begin();
  }
}

// Moves to a random neighbouring cell that isn't beside the hero, and then attacks if the hero is still
// within range. If there is no such cell, the enemy attacks at once.
void EnemyPhase::StepBackAndAttack(DungeonEnemy& enemy) {
  const runtime::Point heroPosition = room_.playerUnit()->position();
  std::vector<CardCell*> cells;
  for (CardCell* cell : enemy.parentCell->connections) {
    if (!cell || !isFree(*cell)) continue;
    const bool isBesideHero = isWithinCells(1, cell->position(), heroPosition);
    if (!isBesideHero) cells.push_back(cell);
  }
  if (cells.empty()) return EnemyAttack(enemy);

  const int index = room_.game.random.RandomIndex(cells.size());
  EnemyStep(enemy, /*path=*/{cells[index]});  // EndEnemyStep then lets the enemy attack
}

// Lets the enemy attack the hero. After that, the player's phase begins.
void EnemyPhase::EnemyAttack(DungeonEnemy& enemy) {
  const Done attacked = room_.callback([this] { room_.playerPhase.Begin(); });
  if (enemy.isBoss) {
    BossAttack(enemy, attacked);
  } else {
    enemy.EnemyAttack(attacked);
  }
}

std::vector<CardCell*> EnemyPhase::wayToHero(const DungeonEnemy& enemy, int reach) const {
  const DungeonHero& hero = *room_.playerUnit();
  const std::vector<CardCell*> path = enemyWays(enemy, hero).pathTo(*hero.parentCell);
  if (!path.empty()) return path;
  CardCell* cell = nearerCell(enemy, reach);
  if (!cell) return {};
  return {cell};
}

// Returns the free cell nearest to the hero among those at most `reach` cells from the enemy. Returns null if
// no such cell is nearer than the enemy's own.
CardCell* EnemyPhase::nearerCell(const DungeonEnemy& enemy, int reach) const {
  const DungeonHero& hero = *room_.playerUnit();
  CardCell* nearestCell = nullptr;
  int shortestDistance = pixelsBetween(enemy, hero);  // cells that are no nearer than the enemy don't count
  for (CardCell* cell : room_.cells.freeWithin(reach, enemy.position())) {
    const int distance = pixelsBetween(*cell, hero);
    if (distance >= shortestDistance) continue;
    nearestCell = cell;
    shortestDistance = distance;
  }
  return nearestCell;
}

// The mark of the next enemy

// Marks the enemy that will probably act after the hero. This is only a forecast: Begin chooses again,
// and only then advances `nextEnemyIndex_`.
void EnemyPhase::MarkNextEnemy() {
  const std::vector<DungeonEnemy*>& enemies = room_.enemyUnitsList();
  const bool isPastTheEnd = nextEnemyIndex_ >= enemies.size();
  const std::size_t first = isPastTheEnd ? 0 : nextEnemyIndex_;
  for (std::size_t i = 0; i < enemies.size(); ++i) {
    const std::size_t index = (first + i) % enemies.size();  // after the last enemy, the first one follows
    DungeonEnemy& enemy = *enemies[index];
    if (canAct(enemy)) return Mark(enemy);
    enemy.ShowPassText();  // it can't act, so the next one probably will
  }
}

// Whether the enemy could attack or approach the hero if it were its turn. The forecast looks as far as the
// enemy can walk in one phase, even though TryToAct only moves a blocked enemy to a neighbouring cell.
bool EnemyPhase::canAct(const DungeonEnemy& enemy) const {
  if (isHeroInRange(enemy, *room_.playerUnit())) return true;
  const std::vector<CardCell*> way = wayToHero(enemy, /*reach=*/enemy.stepsInPhase());
  return !way.empty();
}

// Lets the arrows of the marker point at this enemy.
void EnemyPhase::Mark(const DungeonEnemy& enemy) {
  if (!marker_) marker_ = &AddMarker(room_.game);
  marker_->setPosition(enemy.position());
  marker_->visible = !enemy.isBoss;  // a boss needs no marker
}

void EnemyPhase::MarkSummoned(DungeonEnemy& enemy) {
  const int number = lowestFreeNumber();
  enemy.SetIndex(number);
  Mark(enemy);
}

// Each enemy shows a number. Returns the lowest one, from 1, that no enemy shows.
int EnemyPhase::lowestFreeNumber() const {
  std::vector<int> takenNumbers;
  for (const DungeonEnemy* enemy : room_.enemyUnitsList()) takenNumbers.push_back(enemy->index());
  int number = 1;
  while (runtime::holds(takenNumbers, number)) ++number;
  return number;
}

// Deaths

void EnemyPhase::KillEnemy(DungeonEnemy& enemy) {
  const std::vector<DungeonEnemy*>& enemies = room_.enemyUnitsList();
  const bool isInRoom = runtime::holds(enemies, &enemy);
  if (!isInRoom) return;
  room_.RemoveFromList(enemy);
  room_.playerPhase.EnemyDied(enemy);
  room_.mode.DropReward(enemy);
  enemy.LeaveCell();

  const bool isQueen = enemy.cardInfo->name == "c_yellow_queen";
  if (isQueen && !enemies.empty()) return KillVampires();  // she has summoned all others in the room
  if (room_.mode.isEnded) return;                          // the run is over, since the hero is dead, too
  if (enemies.empty()) {
    if (marker_) marker_->visible = false;
    return room_.playerPhase.EndFight();
  }

  int number = 1;
  for (DungeonEnemy* survivor : enemies) {
    survivor->SetIndex(number);  // shows its new place in the turn order
    ++number;
  }
  MarkNextEnemy();
}

// The queen's vampires die with her, the last one first. KillEnemy is called for each of them, and ends the
// fight after the last.
void EnemyPhase::KillVampires() {
  std::vector<DungeonEnemy*> vampires = room_.enemyUnitsList();  // a copy, because the dead leave the list
  while (!vampires.empty()) {
    DungeonEnemy* vampire = vampires.back();
    vampires.pop_back();
    vampire->DecreaseHP(vampire->health);
  }
}

}  // namespace battle
