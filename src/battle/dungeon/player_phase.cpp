#include <algorithm>

#include "battle/cards/card_cell.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/dungeon_trap.h"
#include "battle/dungeon/rooms/notes.h"
#include "battle/dungeon/rooms/room_exit.h"
#include "battle/dungeon/rooms/treasure.h"
#include "battle/dungeon/units/enemy_marker.h"
#include "battle/dungeon/ways.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr double disabledPause = 1000;  // milliseconds
constexpr std::array cellElements{"ele_fire", "ele_water", "ele_earth", "ele_air"};

}  // namespace

void Phases::Begin() {
  CheckTriggersAndNotes();
  BeginPlayerPhase();
}

void Phases::End() {
  isPlayerPhase_ = false;
  GlowOnly({});
  room_.mode.ShowPrompt(false);
}

void Phases::BeginPlayerPhase() {
  ModeDungeon& mode = room_.mode;
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  if (mode.isEnded) return;
  isDungeonPhase_ = false;
  if (!isFirstPhase_) ++mode.turn;
  isFirstPhase_ = false;

  hero.Phase();
  mode.skills.PlayerPhase();  // also advances status effects, such as poison
  if (mode.isEnded) return;   // poison has killed the hero
  if (hero.isDisabled()) return room_.after(disabledPause, [this] { DungeonPhase(); });

  isPlayerPhase_ = true;
  isPlayerCanMove_ = true;
  if (room_.enemyUnitsList.empty()) {
    OpenExits();
  } else {
    MarkNextEnemy();
  }
  CalcHittableEnemies();
  GlowCells();
}

// Taps

void Phases::HandleTap(Entity& entity) {
  room_.mode.ShowPrompt(false);
  if (!isPlayerPhase_) return;
  if (auto* exit = dynamic_cast<RoomExit*>(&entity)) {
    if (canLeaveBy(*exit)) room_.mode.LeaveRoom(*exit);
  } else if (auto* cell = dynamic_cast<CardCell*>(&entity)) {
    if (isPlayerCanMove_ && cell->isGlowed()) Walk(*cell);
  } else if (auto* unit = dynamic_cast<CardObjectUnitDungeon*>(&entity)) {
    if (unit->isAlive() && runtime::holds(hittableEnemies_, unit)) Attack(*unit);
  } else if (auto* chest = dynamic_cast<CardObjectChestDungeon*>(&entity)) {
    const bool isBesideHero = isWithinCells(1, chest->position(), room_.playerUnit->position());
    if (isBesideHero) room_.game.scene.Remove(chest);  // such a chest is empty and just disappears
  }
}

bool Phases::canLeaveBy(const RoomExit& exit) const {
  return isPlayerPhase_ && exit.isOpen() && isWithinCells(1, exit.position(), room_.playerUnit->position());
}

void Phases::OpenExits() {
  if (room_.kind != Room::ordinaryRoom) return;  // in the other rooms, the run ends at the prize
  for (RoomExit* exit : room_.exits) exit->Open();
}

// Walking

static Ways waysOf(const CardObjectUnitDungeon& hero) {
  const auto isWalkable = [&](const CardCell& cell) { return !cell.childCard || hero.isIgnoreCollision; };
  return {*hero.parentCell, isWalkable};
}

void Phases::GlowCells() {
  const CardObjectUnitDungeon* hero = room_.playerUnit;
  if (isPlayerCanMove_ && hero && hero->parentCell) GlowOnly(waysOf(*hero).cellsWithin(hero->speed));
}

void Phases::GlowOnly(const std::vector<CardCell*>& cells) {
  for (CardCell* cell : room_.game.scene.unitCells) cell->Glow(runtime::holds(cells, cell));
}

void Phases::Walk(CardCell& goal) {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  const std::vector<CardCell*> path = waysOf(hero).pathTo(goal);
  if (path.empty()) return;
  isPlayerPhase_ = false;
  isPlayerCanMove_ = false;
  hero.TakeCell(goal);  // occupies the goal at once, so that no other unit takes it
  GlowOnly({});

  const HeroSkill* skill = room_.mode.skills.armedSkill();
  if (skill && skill->walk) {
    const Done arrived = room_.callback([this] { Arrive(/*remainingPath=*/{}); });
    skill->walk(hero, path, arrived);
  } else {
    Step(path);
  }
}

void Phases::Step(std::vector<CardCell*> path) {
  const CardCell& nextCell = *runtime::takeFirst(path);
  auto arrived = [this, remainingPath = std::move(path)] {
    const auto hook = std::exchange(room_.mode.skills.stepHook, nullptr);
    if (hook) hook();
    Arrive(remainingPath);
  };
  room_.playerUnit->SetDestination(nextCell.x, nextCell.y, Movement::smooth, std::move(arrived));
}

void Phases::Arrive(const std::vector<CardCell*>& remainingPath) {
  if (room_.mode.isEnded) return;
  if (isAtPrize()) return room_.mode.TakePrize();
  const CardCell* arrivalCell = room_.cellAt(room_.playerUnit->position());
  const int arrivalTurn = room_.mode.turn;
  if (remainingPath.empty()) {
    EndWalk();  // before the hits below, because it may extend spikes, which then hurt the hero at once
  } else {
    Step(remainingPath);
  }

  PickUpItems(arrivalCell);
  // Spikes and saws hit a hero who has stepped near them, but only once a turn. The hit counts for the turn
  // in which the hero has arrived, even if EndWalk has already begun the next one.
  for (DungeonTrap* trap : room_.traps) {
    if (!trap->isMelee) continue;
    trap->HitIfInReach(arrivalTurn);
    trap->LetNextTrapAct();  // without waiting until this saw has stopped
  }
}

bool Phases::isAtPrize() const {
  const CardCell* cell = room_.cellAt(room_.playerUnit->position());
  const bool isGuarded = room_.kind == Room::bossRoom && !room_.enemyUnitsList.empty();
  return cell && cell == room_.prizeCell && !isGuarded;
}

void Phases::PickUpItems(const CardCell* cell) {
  const auto items = room_.consumables;  // a copy, because `Take` changes the list
  for (EffectDungeonConsumable* item : items) {
    if (room_.cellAt(item->position()) == cell) item->Take();
  }
}

void Phases::TakeItems() {
  if (isAtPrize()) return room_.mode.TakePrize();
  PickUpItems(room_.cellAt(room_.playerUnit->position()));
}

void Phases::EndWalk() {
  StepOnElement(*room_.playerUnit->parentCell);
  CalcHittableEnemies();
  if (hittableEnemies_.empty()) {
    DungeonPhase();
  } else {
    isPlayerPhase_ = true;
    room_.mode.ShowPrompt(true);  // the hero may still attack
  }
  CheckTriggersAndNotes();  // opens chests and shows notes, which needn't wait for the traps
}

void Phases::CheckTriggersAndNotes() {
  if (room_.mode.isEnded) return;
  for (const auto& trigger : room_.triggers) trigger->Check();
  for (const auto& note : room_.notes) note->Check();
}

// The hero's walks should end on the four elements in the order that the notes show. A wrong element blocks
// the chests. The next right one unblocks them; the order needn't be completed for this.
void Phases::StepOnElement(CardCell& cell) {
  if (cell.element.empty()) return ResetElements();  // the order has to be started again
  const std::vector<int>& order = room_.dungeonKey;
  const bool hasNextElement = nextElementIndex_ < order.size();  // false if the room has no order
  const bool isRightElement = hasNextElement && cell.element == cellElements[order[nextElementIndex_]];
  room_.roomTreasureBlocked = !isRightElement;
  if (!isRightElement) {
    for (const auto& note : room_.notes) note->Execute();  // activates the note's traps
    return ResetElements();
  }
  cell.GlowElement(true);
  ++nextElementIndex_;
  if (nextElementIndex_ == cellElements.size()) nextElementIndex_ = 0;  // the order begins again
}

void Phases::ResetElements() {
  for (CardCell* cell : room_.game.scene.unitCells) cell->GlowElement(false);
  nextElementIndex_ = 0;
}

// Attacks

void Phases::CalcHittableEnemies() {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  hittableEnemies_.clear();
  for (CardObjectUnitDungeon* enemy : room_.enemyUnitsList) {
    const bool isInRange = isWithinCells(hero.range, hero.position(), enemy->position());
    if (isInRange) hittableEnemies_.push_back(enemy);
    enemy->SwitchEnemyGlow(isInRange);
  }
}

void Phases::Attack(CardObjectUnitDungeon& target) {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  const HeroSkill* skill = room_.mode.skills.armedSkill();
  const bool isSkill = skill && skill->attack;
  isPlayerPhase_ = false;
  const Done attacked = room_.callback([this, isSkill] { EndAttack(isSkill); });
  if (isSkill) {
    skill->attack(hero, target, attacked);
  } else {
    target.Damage(hero, attacked);
  }
}

void Phases::EndAttack(bool wasSkill) {
  if (room_.mode.isEnded) return;
  if (room_.enemyUnitsList.empty()) {  // the hero may walk on in the same phase
    isPlayerPhase_ = true;
    return GlowCells();
  }
  GlowOnly({});
  if (wasSkill) {
    EnemyPhase();  // traps don't act after a skill
  } else {
    DungeonPhase();
  }
}

}  // namespace battle
