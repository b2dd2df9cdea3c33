#include "battle/dungeon/player_phase.h"

#include <algorithm>

#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/card_object_chest_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/ways.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double disabledPause = 1000;  // milliseconds

}  // namespace

// Lets the player act, unless the hero is disabled: then only the traps and an enemy act.
void PlayerPhase::Begin() {
  ModeDungeon& mode = room_.mode;
  DungeonHero& hero = *room_.playerUnit();
  if (mode.isEnded) return;
  if (!isFirstPhase_) ++mode.turn;  // turns count from 0 in each room
  isFirstPhase_ = false;

  hero.Phase();  // regenerates health
  AdvanceEffects();
  if (mode.isEnded) return;  // poison has killed the hero
  if (hero.isDisabled()) return room_.after(disabledPause, [this] { room_.dungeonPhase.Begin(); });

  isActive_ = true;
  canWalk_ = true;
  const bool isFightOver = room_.enemyUnitsList().empty();
  if (isFightOver) {
    room_.OpenExits();
  } else {
    room_.enemyPhase.MarkNextEnemy();
  }
  CalcHittableEnemies();
  GlowCells();
}

void PlayerPhase::AdvanceEffects() {
  room_.statuses.Step();  // may kill the hero, which disarms the skill
  room_.mode.skills.NextPhase();
}

void PlayerPhase::End() {
  isActive_ = false;
  GlowOnly(/*cells=*/{});
  room_.mode.ShowPrompt(false);
}

// Taps

void PlayerPhase::HandleTap(Entity& entity) {
  room_.mode.ShowPrompt(false);
  if (!isActive_) return;
  if (auto* exit = dynamic_cast<RoomExit*>(&entity)) {
    if (canLeaveBy(*exit)) room_.mode.LeaveRoom(*exit);
  } else if (auto* cell = dynamic_cast<CardCell*>(&entity)) {
    const bool canWalkThere = canWalk_ && cell->isGlowed();
    if (canWalkThere) Walk(*cell);
  } else if (auto* enemy = dynamic_cast<DungeonEnemy*>(&entity)) {
    const bool canBeHit = enemy->isAlive() && runtime::holds(hittableEnemies_, enemy);
    if (canBeHit) Attack(*enemy);
  } else if (auto* chest = dynamic_cast<CardObjectChestDungeon*>(&entity)) {
    chest->HandleTap(room_.playerUnit()->position());
  }
}

bool PlayerPhase::canLeaveBy(const RoomExit& exit) const {
  if (!isActive_ || !exit.isOpen()) return false;
  const bool isBesideHero = isWithinCells(1, exit.position(), room_.playerUnit()->position());
  return isBesideHero;
}

// Walking

// The hero's paths across free cells. While he uses the mage's teleport, they also cross other units.
static Ways waysOf(const DungeonHero& hero) {
  const auto isWalkable = [&hero](const CardCell& cell) {
    const bool isFree = cell.childCard == nullptr;
    return isFree || hero.isIgnoreCollision;
  };
  return {*hero.parentCell, isWalkable};
}

void PlayerPhase::GlowCells() {
  const DungeonHero* hero = room_.playerUnit();
  if (!hero || !hero->parentCell) return;  // no hero has entered yet, or he is dead
  if (!canWalk_) return;
  const std::vector<CardCell*> reachableCells = waysOf(*hero).cellsWithin(hero->speed);
  GlowOnly(reachableCells);
}

void PlayerPhase::GlowOnly(const std::vector<CardCell*>& cells) {
  for (CardCell* cell : room_.game.scene.unitCells) {
    const bool glows = runtime::holds(cells, cell);
    cell->Glow(glows);
  }
}

// Lets the hero walk to the cell that the player has tapped.
void PlayerPhase::Walk(CardCell& goal) {
  DungeonHero& hero = *room_.playerUnit();
  const std::vector<CardCell*> path = waysOf(hero).pathTo(goal);
  if (path.empty()) return;
  isActive_ = false;
  canWalk_ = false;
  hero.TakeCell(goal);  // occupies the goal at once, so that no other unit takes it
  GlowOnly(/*cells=*/{});

  const HeroSkill* skill = room_.mode.skills.armedSkill();
  const bool replacesWalk = skill && skill->walk;  // such as the mage's teleport
  if (replacesWalk) {
    const Done arrived = room_.callback([this] { Arrive(/*remainingPath=*/{}); });
    skill->walk(hero, path, arrived);
  } else {
    Step(path);
  }
}

// Moves the hero to the first cell of the path, and then calls Arrive.
void PlayerPhase::Step(std::vector<CardCell*> path) {
  const CardCell& nextCell = *runtime::takeFirst(path);
  const auto onArrival = [this, remainingPath = path] {
    room_.mode.skills.PlayerStepped();
    Arrive(remainingPath);
  };
  room_.playerUnit()->SetDestination(nextCell.x, nextCell.y, Movement::smooth, onArrival);
}

// Called when the hero has reached a cell of the path. First the walk continues, or it ends and the traps
// move. Then items on the cell take effect. Last, the blades near it hit the hero, even those that have only
// just been extended.
void PlayerPhase::Arrive(const std::vector<CardCell*>& remainingPath) {
  if (room_.mode.isEnded) return;
  if (isAtPrize()) return room_.mode.TakePrize();  // ends the run
  const CardCell* arrivalCell = room_.cells.at(room_.playerUnit()->position());
  const int arrivalTurn = room_.mode.turn;  // the next turn begins in EndWalk if no trap or enemy can act
  if (remainingPath.empty()) {
    EndWalk();
  } else {
    Step(remainingPath);
  }

  room_.consumables.TakeAllOn(arrivalCell);
  for (DungeonTrap* trap : room_.traps()) {
    trap->HeroHasStepped(arrivalTurn);
    trap->LetNextTrapAct();  // after a walk, the traps don't wait for a moving saw
  }
}

// Whether the hero can take the prize now
bool PlayerPhase::isAtPrize() const {
  const CardCell* cell = room_.cells.at(room_.playerUnit()->position());
  const bool isOnPrizeCell = cell && cell == room_.prizeCell();
  const bool isGuarded = room_.kind == Room::bossRoom && !room_.enemyUnitsList().empty();
  return isOnPrizeCell && !isGuarded;
}

void PlayerPhase::TakeItems() {
  if (isAtPrize()) return room_.mode.TakePrize();
  const CardCell* heroCell = room_.cells.at(room_.playerUnit()->position());
  room_.consumables.TakeAllOn(heroCell);
}

// Called when the hero has reached the end of his path. He may still attack; if no enemy is within range, the
// traps' phase begins.
void PlayerPhase::EndWalk() {
  room_.riddle.EndWalkOn(*room_.playerUnit()->parentCell);
  CalcHittableEnemies();
  const bool canAttack = !hittableEnemies_.empty();
  if (canAttack) {
    isActive_ = true;
    room_.mode.ShowPrompt(true);  // "ATTACK"
  } else {
    room_.dungeonPhase.Begin();
  }
  room_.CheckTriggersAndNotes();  // opens chests and shows notes, which needn't wait for the traps
}

// Attacks

// Finds the enemies within the hero's range, and marks them for the player.
void PlayerPhase::CalcHittableEnemies() {
  const DungeonHero& hero = *room_.playerUnit();
  hittableEnemies_.clear();
  for (DungeonEnemy* enemy : room_.enemyUnitsList()) {
    const bool isInRange = isWithinCells(hero.range, hero.position(), enemy->position());
    if (isInRange) hittableEnemies_.push_back(enemy);
    enemy->SwitchEnemyGlow(isInRange);
  }
}

// Lets the hero attack the enemy that the player has tapped.
void PlayerPhase::Attack(DungeonEnemy& target) {
  DungeonHero& hero = *room_.playerUnit();
  const HeroSkill* skill = room_.mode.skills.armedSkill();
  const bool replacesAttack = skill && skill->attack;  // such as the knight's cleave
  isActive_ = false;
  const Done attacked = room_.callback([this, replacesAttack] { EndAttack(/*wasSkill=*/replacesAttack); });
  if (replacesAttack) {
    skill->attack(hero, target, attacked);
  } else {
    target.Damage(hero, attacked);
  }
}

// Called when the hero's attack has ended, or the skill that has replaced it.
void PlayerPhase::EndAttack(bool wasSkill) {
  if (room_.mode.isEnded) return;
  const bool isFightOver = room_.enemyUnitsList().empty();
  if (isFightOver) {  // the hero may walk on in the same phase
    isActive_ = true;
    return GlowCells();
  }

  End();
  if (wasSkill) {
    room_.enemyPhase.Begin();  // traps don't act after a skill
  } else {
    room_.dungeonPhase.Begin();
  }
}

// The end of a fight

void PlayerPhase::EnemyDied(DungeonEnemy& enemy) { std::erase(hittableEnemies_, &enemy); }

// Lets the hero walk on and leave. All status effects advance at once, as at the start of the hero's phase.
// The armed skill takes a last charge and is disarmed, since it would take one for each further step.
void PlayerPhase::EndFight() {
  room_.OpenExits();
  canWalk_ = true;

  DungeonSkillsManager& skills = room_.mode.skills;
  // If a status effect such as poison has killed the enemy, they are advancing already.
  if (room_.statuses.isStepping()) return skills.SpendCharge();
  room_.playerUnit()->Phase();  // regenerates health
  AdvanceEffects();             // also takes the charge
  skills.Disarm();
}

}  // namespace battle
