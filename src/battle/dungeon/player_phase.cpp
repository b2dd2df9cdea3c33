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
  CheckObjects();
  PlayerPhase();
}

void Phases::End() {
  isPlayerPhase_ = false;
  SetGlow({});
  room_.mode.ShowPrompt(false);
}

void Phases::PlayerPhase() {
  ModeDungeon& mode = room_.mode;
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  if (mode.isEnded) return;
  isDungeonPhase_ = false;
  if (!std::exchange(isFirstPhase_, false)) ++mode.turn;
  hero.Phase();
  mode.skills.PlayerPhase();
  if (mode.isEnded) return;  // poison has killed the hero
  if (hero.isDisabled()) return room_.after(disabledPause, [this] { DungeonPhase(); });

  isPlayerPhase_ = isPlayerCanMove_ = true;
  room_.enemyUnitsList.empty() ? OpenExits() : MarkNextEnemy();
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
    if (isWithin(1, chest->position(), room_.playerUnit->position())) room_.game.scene.Remove(chest);
  }
}

bool Phases::canLeaveBy(const RoomExit& exit) const {
  return isPlayerPhase_ && exit.isOpen() && isWithin(1, exit.position(), room_.playerUnit->position());
}

void Phases::OpenExits() {
  if (room_.kind != Room::ordinary) return;
  for (RoomExit* exit : room_.exits) exit->Open();
}

// Walking

static Ways waysOf(const CardObjectUnitDungeon& hero) {
  return {*hero.parentCell, [&](const CardCell& cell) { return !cell.childCard || hero.isIgnoreCollision; }};
}

void Phases::GlowCells() {
  const CardObjectUnitDungeon* hero = room_.playerUnit;
  if (isPlayerCanMove_ && hero && hero->parentCell) SetGlow(waysOf(*hero).cellsWithin(hero->speed));
}

void Phases::SetGlow(const std::vector<CardCell*>& cells) {
  for (CardCell* cell : room_.game.scene.unitCells) cell->Glow(runtime::holds(cells, cell));
}

void Phases::Walk(CardCell& goal) {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  const std::vector<CardCell*> way = waysOf(hero).pathTo(goal);
  if (way.empty()) return;
  isPlayerPhase_ = isPlayerCanMove_ = false;
  hero.TakeCell(goal);  // occupies the goal at once, so that no other unit takes it
  SetGlow({});
  const HeroSkill* skill = room_.mode.skills.armedSkill();
  if (skill && skill->walk) return skill->walk(hero, way, room_.callback([this] { Arrive({}); }));
  Step(way);
}

void Phases::Step(std::vector<CardCell*> way) {
  const CardCell& next = *runtime::takeFirst(way);
  room_.playerUnit->SetDestination(next.x, next.y, Movement::smooth, [this, rest = std::move(way)] {
    if (const auto hook = std::exchange(room_.mode.skills.stepHook, nullptr)) hook();
    Arrive(rest);
  });
}

// Items on the cell are only picked up after the next step or the next phase has begun.
void Phases::Arrive(const std::vector<CardCell*>& rest) {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  if (room_.mode.isEnded) return;
  const CardCell* cell = room_.cellAt(hero.position());
  if (isAtPrize()) return room_.mode.TakePrize();
  const int turn = room_.mode.turn;  // saved, because EndWalk may begin the next turn
  rest.empty() ? EndWalk() : Step(rest);
  PickUp(cell);
  const auto traps = room_.traps;
  for (DungeonTrap* trap : traps) {
    if (trap->isMelee) trap->Hit(trap->position(), turn);
  }
}

bool Phases::isAtPrize() const {
  const CardCell* cell = room_.cellAt(room_.playerUnit->position());
  const bool isGuarded = room_.kind == Room::boss && !room_.enemyUnitsList.empty();
  return cell && cell == room_.prizeCell && !isGuarded;
}

void Phases::PickUp(const CardCell* cell) {
  const auto pickUps = room_.consumables;
  for (EffectDungeonConsumable* pickUp : pickUps) {
    if (room_.cellAt(pickUp->position()) == cell) pickUp->Take();
  }
}

void Phases::TakeItems() {
  if (isAtPrize()) return room_.mode.TakePrize();
  PickUp(room_.cellAt(room_.playerUnit->position()));
}

void Phases::EndWalk() {
  StepOnElement(*room_.playerUnit->parentCell);
  CalcHittableEnemies();
  if (hittableEnemies_.empty()) {
    DungeonPhase();
  } else {
    isPlayerPhase_ = true;
    room_.mode.ShowPrompt(true);
  }
  CheckObjects();
}

void Phases::CheckObjects() {
  if (room_.mode.isEnded) return;
  for (const auto& trigger : room_.triggers) trigger->Check();
  for (const auto& key : room_.keys) key->Check();
}

// The hero must end his walks on cells with elements, in the order that the notes show. A walk to any other
// cell resets his progress.
void Phases::StepOnElement(CardCell& cell) {
  const auto startAnew = [&] {
    for (CardCell* other : room_.game.scene.unitCells) other->GlowElement(false);
    element_ = -1;
  };
  if (cell.element.empty()) return startAnew();
  element_ = (element_ + 1) % static_cast<int>(cellElements.size());
  const auto& order = room_.dungeonKey;
  const bool isRight =
      element_ < static_cast<int>(order.size()) && cell.element == cellElements[order[element_]];
  room_.roomTreasureBlocked = !isRight;
  if (isRight) return cell.GlowElement(true);
  for (const auto& key : room_.keys) key->Execute();
  startAnew();
}

// Attacks

void Phases::CalcHittableEnemies() {
  const CardObjectUnitDungeon& hero = *room_.playerUnit;
  hittableEnemies_.clear();
  for (CardObjectUnitDungeon* enemy : room_.enemyUnitsList) {
    const bool isNear = isWithin(hero.range, hero.position(), enemy->position());
    if (isNear) hittableEnemies_.push_back(enemy);
    enemy->SwitchEnemyGlow(isNear);
  }
}

void Phases::Attack(CardObjectUnitDungeon& target) {
  CardObjectUnitDungeon& hero = *room_.playerUnit;
  const HeroSkill* skill = room_.mode.skills.armedSkill();
  const bool isSkilled = skill && skill->attack;
  isPlayerPhase_ = false;
  const Done done = room_.callback([this, isSkilled] {
    if (room_.mode.isEnded) return;
    if (room_.enemyUnitsList.empty()) {
      isPlayerPhase_ = true;
      return GlowCells();
    }
    SetGlow({});
    isSkilled ? EnemyPhase() : DungeonPhase();
  });
  isSkilled ? skill->attack(hero, target, done) : target.Damage(hero, done);
}

}  // namespace battle
