#include "sensible_player.h"

#include <algorithm>
#include <cmath>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/treasure.h"

namespace crawl {

using namespace battle;

namespace {

constexpr int unreachable = 1000;                     // more steps than any way has
constexpr double itemValue = 0.2, trapDamage = 0.05;  // shares of the hero's health
constexpr double worstOutlook = -1e9;

// The skills of each class, by their slot
enum KnightSkill { knightBlock, knightCleave, knightSurvival, knightCharge };
enum MageSkill { mageFrostRain, mageHypothermia, mageTeleport, mageIceBlast };
enum RangerSkill { rangerRicochet, rangerStealth, rangerStunShot, rangerPierce };
enum AssassinSkill { assassinFocus, assassinEvasion, assassinVampirism, assassinAnnihilation };

const std::vector<CardCell*>& cellsOf(const Player& player) { return player.hero().game.scene.unitCells; }

}  // namespace

// The room

// Called before each move. In a new room, counts the steps from each cell to each other.
void SensiblePlayer::measureNewRoom() {
  const int currentRoom = player_.mode().roomIndex();
  if (room_ == currentRoom) return;
  room_ = currentRoom;
  turns_ = 0;
  const auto& cells = cellsOf(player_);
  const std::vector<int> noWays(cells.size(), unreachable);
  steps_.assign(cells.size(), noWays);
  for (const CardCell* start : cells) measureStepsFrom(*start);
}

// A breadth-first search: the loop also visits the cells that it adds.
void SensiblePlayer::measureStepsFrom(const CardCell& start) {
  std::vector<int>& stepsTo = steps_[start.id];
  stepsTo[start.id] = 0;
  std::vector<const CardCell*> reachedCells{&start};
  for (std::size_t i = 0; i < reachedCells.size(); ++i) {
    const CardCell& cell = *reachedCells[i];
    for (const CardCell* neighbour : cell.connections) {
      if (!neighbour) continue;
      const bool isReachedAlready = stepsTo[neighbour->id] < unreachable;
      if (isReachedAlready) continue;
      stepsTo[neighbour->id] = stepsTo[cell.id] + 1;
      reachedCells.push_back(neighbour);
    }
  }
}

bool SensiblePlayer::isWithinRange(int range, int from, int to) const {
  const auto& cells = cellsOf(player_);
  return isWithinCells(range, cells[from]->position(), cells[to]->position());
}

// Whether there are spikes or a saw on the cell
bool SensiblePlayer::hasTrapOn(int cell) const {
  const CardCell* place = cellsOf(player_)[cell];
  for (const DungeonTrap* trap : player_.room().traps()) {
    if (trap->isMelee() && player_.room().cells.at(trap->position()) == place) return true;
  }
  return false;
}

// Looking ahead

bool SensiblePlayer::Fight::hasEnemyOn(int cell) const {
  return std::ranges::find(enemies, cell, &Enemy::cell) != enemies.end();
}

SensiblePlayer::Fight SensiblePlayer::currentFight() const {
  const Room& room = player_.room();
  Fight fight{.heroCell = player_.hero().parentCellID(),
              .nextEnemy = room.enemyPhase.nextEnemyIndex(),
              .enemies = {}};
  for (const DungeonEnemy* enemy : room.enemyUnitsList()) fight.enemies.push_back(stateOf(*enemy));
  return fight;
}

SensiblePlayer::Enemy SensiblePlayer::stateOf(const DungeonEnemy& enemy) const {
  const DungeonHero& hero = player_.hero();
  StatusEffects& statuses = player_.mode().room()->statuses;
  int disabledTurns = hero.isHidden() ? 1 : 0;  // enemies can't act while the hero is hidden
  for (const Status status : {Status::freeze, Status::stun, Status::roots}) {
    const StatusEffect* effect = statuses.find(status, enemy);
    if (effect) disabledTurns = std::max(disabledTurns, effect->life);
  }

  // A critical hit does twice the damage. Blades can be blocked, and shots evaded.
  const int defencePercent = enemy.isMelee() ? hero.block : hero.evasion;
  const double avoidedShare = 0.01 * defencePercent;
  const double averageDamage = enemy.power * (1 + 0.01 * enemy.crit) * (1 - avoidedShare);
  return {.cell = enemy.parentCellID(),
          .range = enemy.range,
          .speed = std::max(1, enemy.speed),
          .health = double(enemy.health),
          .damage = averageDamage,
          .isShooter = enemy.typeID == mage || enemy.typeID == ranger,
          .disabledTurns = disabledTurns};
}

// A breadth-first search: the loop also visits the cells that it adds.
std::vector<int> SensiblePlayer::cellsToWalkTo(const Fight& fight) const {
  const int speed = player_.hero().stat.speed;
  std::vector<int> cells{fight.heroCell};
  for (std::size_t i = 0; i < cells.size(); ++i) {
    const int cell = cells[i];
    const bool isEndOfWalk = steps(fight.heroCell, cell) >= speed;
    if (isEndOfWalk) continue;
    for (const CardCell* neighbour : cellsOf(player_)[cell]->connections) {
      if (!neighbour || fight.hasEnemyOn(neighbour->id)) continue;
      const bool isFoundAlready = std::ranges::find(cells, neighbour->id) != cells.end();
      if (!isFoundAlready) cells.push_back(neighbour->id);
    }
  }
  return cells;
}

bool SensiblePlayer::canHeroHit(const Fight& fight, const Enemy& enemy) const {
  return isWithinRange(player_.hero().stat.range, fight.heroCell, enemy.cell);
}

double SensiblePlayer::hit(Fight& fight, std::size_t target) const {
  const DungeonHero& hero = player_.hero();
  Enemy& enemy = fight.enemies[target];
  const double averageDamage = hero.power * (1 + 0.01 * hero.crit);  // a critical hit does twice the damage
  const double damage = std::min(enemy.health, averageDamage);
  enemy.health -= damage;
  double gain = valueOfDamage_ * damage;
  const bool isDead = enemy.health < 1;
  if (isDead) {
    gain += enemy.damage / 2;
    fight.enemies.erase(fight.enemies.begin() + std::ptrdiff_t(target));
    if (target < fight.nextEnemy) --fight.nextEnemy;  // the others have moved up in the turn order
  }
  return gain;
}

// Predicts what the next enemy does: it walks towards the hero until he is within its range, and then hits
// him.
double SensiblePlayer::letEnemyAct(Fight& fight) const {
  if (fight.enemies.empty()) return 0;
  const bool isPastTheEnd = fight.nextEnemy >= fight.enemies.size();
  if (isPastTheEnd) fight.nextEnemy = 0;
  Enemy& enemy = fight.enemies[fight.nextEnemy];
  if (enemy.disabledTurns > 0) {  // it keeps its turn, so no other enemy acts
    for (Enemy& other : fight.enemies) --other.disabledTurns;
    return 0;
  }

  ++fight.nextEnemy;
  const auto canHit = [&] { return isWithinRange(enemy.range, enemy.cell, fight.heroCell); };
  for (int step = 0; step < enemy.speed && !canHit(); ++step) {
    enemy.cell = cellNearerToHero(fight, enemy.cell);
  }
  return canHit() ? enemy.damage : 0;
}

// Returns the free neighbour that is nearest to the hero, or the same cell if no neighbour is nearer.
int SensiblePlayer::cellNearerToHero(const Fight& fight, int cell) const {
  int nearestCell = cell;
  for (const CardCell* neighbour : cellsOf(player_)[cell]->connections) {
    if (!neighbour) continue;
    const int id = neighbour->id;
    const bool isFree = id != fight.heroCell && !fight.hasEnemyOn(id);
    const bool isNearer = steps(id, fight.heroCell) < steps(nearestCell, fight.heroCell);
    if (isFree && isNearer) nearestCell = id;
  }
  return nearestCell;
}

// Tries all moves of the next turns, and returns the outlook after the best ones.
double SensiblePlayer::outlook(const Fight& fight, int turns) const {
  if (fight.enemies.empty()) return 0;
  if (turns == 0) {  // the hero should at least get nearer to an enemy
    int stepsToNearest = unreachable;
    for (const Enemy& enemy : fight.enemies) {
      stepsToNearest = std::min(stepsToNearest, steps(fight.heroCell, enemy.cell));
    }
    return -0.2 * valueOfDamage_ * player_.hero().power * stepsToNearest;
  }

  double best = worstOutlook;
  for (const int cell : cellsToWalkTo(fight)) {
    Fight afterWalk = fight;
    afterWalk.heroCell = cell;
    bool canHitAny = false;
    for (std::size_t target = 0; target < fight.enemies.size(); ++target) {
      if (!canHeroHit(afterWalk, fight.enemies[target])) continue;
      canHitAny = true;
      Fight afterHit = afterWalk;
      const double gain = hit(afterHit, target);
      best = std::max(best, outlookAfterMove(afterHit, gain, turns));
    }
    if (!canHitAny) best = std::max(best, outlookAfterMove(afterWalk, /*gain=*/0, turns));
  }
  return best;
}

// `gain` is what the hero has gained by his move, which is the first one of these turns.
double SensiblePlayer::outlookAfterMove(Fight& fight, double gain, int turns) const {
  const double damageToHero = letEnemyAct(fight);
  return gain - damageToHero + outlook(fight, turns - 1);
}

// Skills

// What matters for the choice of a skill
struct SensiblePlayer::Situation {
  bool isBossRoom;
  bool isEmergency;   // true if the hero fights the boss or has lost most of his health
  bool isAffordable;  // true in emergencies, or if there are more charges than the boss will need
  double lostHealth;  // share of the hero's full health
  int enemies, enemiesBesideHero, enemiesInRange;
  // The enemy that acts next
  bool isNextAble, isNextShooter, isNextNear;
};

SensiblePlayer::Situation SensiblePlayer::situationOf(const Fight& fight, int skill) const {
  constexpr int chargesForBoss = 6;
  const DungeonHero& hero = player_.hero();
  Situation now{};
  now.isBossRoom = player_.room().kind == Room::bossRoom;
  now.lostHealth = 1 - double(hero.health) / hero.maxHealth;
  now.isEmergency = now.isBossRoom || now.lostHealth > 0.6;
  now.isAffordable = now.isEmergency || player_.mode().skills.skillsCharges()[skill] > chargesForBoss;
  now.enemies = int(fight.enemies.size());
  if (fight.enemies.empty()) return now;

  for (const Enemy& enemy : fight.enemies) {
    if (isWithinRange(1, fight.heroCell, enemy.cell)) ++now.enemiesBesideHero;
    if (isWithinRange(hero.range, fight.heroCell, enemy.cell)) ++now.enemiesInRange;
  }
  const bool isPastTheEnd = fight.nextEnemy >= fight.enemies.size();
  const Enemy& next = fight.enemies[isPastTheEnd ? 0 : fight.nextEnemy];
  now.isNextAble = next.disabledTurns == 0;
  now.isNextShooter = next.isShooter;
  now.isNextNear = steps(fight.heroCell, next.cell) <= 1 + next.speed;  // so it will reach the hero
  return now;
}

bool SensiblePlayer::isWorthItsCharge(int skill, const Fight& fight) const {
  const DungeonHero& hero = player_.hero();
  const Situation now = situationOf(fight, skill);
  if (hero.typeID == knight && skill == knightSurvival) return now.lostHealth > 0.25;
  if (now.enemies == 0) return false;  // all other skills are for fights

  const bool canHit = now.enemiesInRange > 0;
  const bool canHitSeveral = now.enemiesInRange > 1;
  const bool isAlone = now.enemiesBesideHero == 0;
  if (hero.typeID == knight) {
    const bool willBeHit = now.isNextAble && !now.isNextShooter && now.isNextNear;
    if (skill == knightBlock) return willBeHit && now.isAffordable;
    if (skill == knightCleave) return now.enemiesBesideHero > 1;
    if (skill == knightCharge) return now.isEmergency && isAlone;
  }
  if (hero.typeID == mage) {
    if (skill == mageFrostRain) return canHit && (now.isAffordable || canHitSeveral);
    if (skill == mageHypothermia) return now.isNextAble && now.isEmergency && !isAlone;
    if (skill == mageTeleport) return now.isEmergency && player_.room().playerPhase.canWalk();
    if (skill == mageIceBlast) return canHit && (now.isEmergency || now.enemies > 2);
  }
  if (hero.typeID == ranger) {
    const bool canStayHidden = now.isNextAble || hero.isHidden();
    if (skill == rangerRicochet) return canHit && (now.isAffordable || canHitSeveral);
    if (skill == rangerStealth) return canStayHidden && isAlone && now.isEmergency;
    if (skill == rangerStunShot) return now.isNextAble && canHit && now.isEmergency;
    if (skill == rangerPierce) return canHit && now.isEmergency;
  }
  if (hero.typeID == assassin) {
    if (skill == assassinFocus) return canHit && now.isAffordable;
    if (skill == assassinEvasion) return now.isNextAble && now.isNextShooter && now.isEmergency;
    if (skill == assassinVampirism) return canHit && now.lostHealth > 0.3;
    if (skill == assassinAnnihilation) return canHit && now.isBossRoom;
  }
  return false;
}

// Looks for the best skill that is worth its charge, even if a different one is armed. Returns null if there
// is none, or if it is armed already.
const Offer* SensiblePlayer::skillToArm(const std::vector<Offer>& offers, const Fight& fight) const {
  for (int skill = 3; skill >= 0; --skill) {  // the rarest skill first
    if (!isWorthItsCharge(skill, fight)) continue;
    const bool isArmedAlready = skill == player_.mode().skills.armedSlot();
    if (isArmedAlready) return nullptr;
    for (const Offer& offer : offers) {
      if (offer.kind == Offer::skill && offer.number == skill) return &offer;
    }
  }
  return nullptr;
}

// Choosing

Offer SensiblePlayer::choose(const std::vector<Offer>& offers) {
  measureNewRoom();
  ++turns_;
  const Fight fight = currentFight();

  // One move in 50 is random, so that the hero doesn't walk back and forth forever.
  const bool isRandomMove = random_() % 50 == 0;
  if (isRandomMove) return offers[random_() % offers.size()];
  const Offer* skill = skillToArm(offers, fight);
  if (skill) return *skill;
  if (fight.enemies.empty()) return explore(offers);

  // A hit is worth the damage that it saves the hero, because killed enemies stop attacking. The longer a
  // fight takes, the more a hit is worth.
  double damageOfAll = 0;
  for (const Enemy& enemy : fight.enemies) damageOfAll += enemy.damage;
  const double averageDamage = damageOfAll / double(fight.enemies.size());
  const double impatience = 1 + turns_ / 100.0;
  valueOfDamage_ = averageDamage / player_.hero().power * impatience;
  return chooseInFight(offers, fight);
}

// Returns the attack or walk with the best outlook.
Offer SensiblePlayer::chooseInFight(const std::vector<Offer>& offers, const Fight& fight) const {
  int turnsAhead = 1;  // fewer turns for more enemies, since there are more moves to try
  if (fight.enemies.size() == 2) turnsAhead = 2;
  if (fight.enemies.size() == 1) turnsAhead = 3;

  const Offer* bestOffer = nullptr;
  double bestValue = worstOutlook;
  for (const Offer& offer : offers) {
    double value = 0;
    Fight afterMove = fight;
    if (offer.kind == Offer::enemy) {
      value = hit(afterMove, std::size_t(offer.number));
    } else if (offer.kind == Offer::cell) {
      afterMove.heroCell = offer.number;
      value = valueOfCell(offer.number);
      value += hitBestTarget(afterMove);  // the hero may attack after a walk
    } else {
      continue;
    }
    value -= letEnemyAct(afterMove);
    value += outlook(afterMove, turnsAhead);
    if (value <= bestValue) continue;
    bestValue = value;
    bestOffer = &offer;
  }
  return bestOffer ? *bestOffer : offers.front();
}

double SensiblePlayer::valueOfCell(int cell) const {
  const Room& room = player_.room();
  const DungeonHero& hero = player_.hero();
  double value = 0;
  for (const EffectDungeonConsumable* item : room.consumables.items()) {
    const bool isHere = room.cells.at(item->position())->id == cell;
    if (!isHere) continue;
    const double fullValue = itemValue * hero.maxHealth;
    const double lostHealth = hero.maxHealth - hero.health;
    value += item->isHeal ? std::min(lostHealth, fullValue) : fullValue;
  }
  if (hasTrapOn(cell)) value -= trapDamage * hero.maxHealth;
  return value;
}

double SensiblePlayer::hitBestTarget(Fight& fight) const {
  const Fight beforeHit = fight;
  double bestGain = 0;
  for (std::size_t target = 0; target < beforeHit.enemies.size(); ++target) {
    const int targetCell = beforeHit.enemies[target].cell;
    const bool isInRange = isWithinRange(player_.hero().range, beforeHit.heroCell, targetCell);
    if (!isInRange) continue;
    Fight afterHit = beforeHit;
    const double gain = hit(afterHit, target);
    if (gain <= bestGain) continue;
    bestGain = gain;
    fight = afterHit;
  }
  return bestGain;
}

// Exploring a room without enemies

// Moves towards the nearest goal: an item if there is one, else a chest, the prize or an exit, in this order.
Offer SensiblePlayer::explore(const std::vector<Offer>& offers) const {
  std::vector<const CardCell*> goals = cellsWithGoals();
  if (goals.empty()) {
    for (const Offer& offer : offers) {
      if (offer.kind == Offer::exit) return offer;
    }
    goals = cellsBesideExits();
  }

  const std::vector<int> costs = costsOfWaysTo(goals);
  const Offer* bestOffer = nullptr;
  int lowestCost = unreachable;
  for (const Offer& offer : offers) {
    if (offer.kind != Offer::cell) continue;
    const int cost = costs[offer.number] + costOfStepOnto(offer.number);
    if (cost >= lowestCost) continue;
    lowestCost = cost;
    bestOffer = &offer;
  }
  return bestOffer ? *bestOffer : offers.front();
}

// Returns the cells with items, else those around the chests, else the cell with the prize. The list is empty
// if nothing is left.
std::vector<const CardCell*> SensiblePlayer::cellsWithGoals() const {
  const Room& room = player_.room();
  std::vector<const CardCell*> cells;
  for (const EffectDungeonConsumable* item : room.consumables.items())
    cells.push_back(room.cells.at(item->position()));
  if (!cells.empty()) return cells;

  const bool hasRiddle = !room.riddle.notes().empty();
  if (!hasRiddle) {  // riddles are skipped
    for (const DungeonTreasure* chest : room.treasures()) {
      if (chest->isOpen()) continue;
      for (const CardCell* cell : room.cells.within(1, chest->position())) cells.push_back(cell);
    }
  }
  if (cells.empty() && room.prizeCell()) cells.push_back(room.prizeCell());
  return cells;
}

std::vector<const CardCell*> SensiblePlayer::cellsBesideExits() const {
  const Room& room = player_.room();
  std::vector<const CardCell*> cells;
  for (const RoomExit* exit : room.exits()) {
    for (const CardCell* cell : room.cells.within(1, exit->position())) cells.push_back(cell);
  }
  return cells;
}

// Returns the cost of the way from each cell to the nearest goal, by the cell's id.
std::vector<int> SensiblePlayer::costsOfWaysTo(const std::vector<const CardCell*>& goals) const {
  std::vector<int> costs(steps_.size(), unreachable);
  for (const CardCell* goal : goals) costs[goal->id] = 0;

  // Goes backwards from the goals. A cell is visited again whenever a cheaper way has been found.
  std::vector<const CardCell*> reachedCells = goals;
  for (std::size_t i = 0; i < reachedCells.size(); ++i) {
    const CardCell& cell = *reachedCells[i];
    const int cost = costs[cell.id] + costOfStepOnto(cell.id);
    for (const CardCell* neighbour : cell.connections) {
      if (!neighbour || cost >= costs[neighbour->id]) continue;
      costs[neighbour->id] = cost;
      reachedCells.push_back(neighbour);
    }
  }
  return costs;
}

int SensiblePlayer::costOfStepOnto(int cell) const {
  constexpr int detour = 4;  // the hero walks up to four steps more to avoid a trap
  return hasTrapOn(cell) ? 1 + detour : 1;
}

}  // namespace crawl
