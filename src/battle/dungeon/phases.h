// Controls the turns in a room: the hero acts first, then the traps, then one enemy. An action that takes
// time gets a callback, a Done, which starts the next phase.
#pragma once

#include <cstddef>
#include <vector>

#include "battle/done.h"

namespace battle {

class CardCell;
class CardObjectUnitDungeon;
class EnemyMarker;
class Entity;
class RoomExit;
class Room;

class Phases {
 public:
  explicit Phases(Room& room) : room_(room) {}

  void Begin();                    // called when the hero has entered
  void HandleTap(Entity& entity);  // handles a tap of the player
  void End();                      // from now on, taps are ignored

  // What the hero may do
  bool isPlayerPhase() const { return isPlayerPhase_; }
  bool canWalk() const { return isPlayerPhase_ && isPlayerCanMove_; }
  const std::vector<CardObjectUnitDungeon*>& hittableEnemies() const { return hittableEnemies_; }
  bool canLeaveBy(const RoomExit& exit) const;
  // The index in Room::enemyUnitsList of the enemy that acts next. If it is past the end, the first enemy
  // acts next.
  std::size_t nextEnemy() const { return eiterator_; }
  void GlowCells();  // highlights the cells that the hero can walk to

  bool isDungeonPhase() const { return isDungeonPhase_; }  // true while the traps act

  void TakeItems();  // picks up the items on the hero's cell, or takes the prize there
  void KillEnemy(CardObjectUnitDungeon& unit);     // handles the death of an enemy
  void MarkSummoned(CardObjectUnitDungeon& unit);  // marks an enemy that has just been added to the room

 private:
  // The hero's phase
  void PlayerPhase();
  void Walk(CardCell& goal);
  void Step(std::vector<CardCell*> way);
  void Arrive(const std::vector<CardCell*>& rest);
  bool isAtPrize() const;
  void PickUp(const CardCell* cell);
  void EndWalk();
  void StepOnElement(CardCell& cell);
  void Attack(CardObjectUnitDungeon& target);
  void CalcHittableEnemies();
  void OpenExits();
  void CheckObjects();  // fires triggers and shows notes where the hero stands
  void SetGlow(const std::vector<CardCell*>& cells);

  // The traps' phase, one trap after another
  void DungeonPhase();
  void NextTrap(std::size_t index);

  // The phase of one enemy. If it can neither attack nor come nearer, it passes and the next one acts.
  // `passed` counts the enemies that have passed.
  void EnemyPhase(std::size_t passed = 0);
  void Approach(CardObjectUnitDungeon& enemy, CardCell& goal, std::size_t passed);
  void EnemyStep(CardObjectUnitDungeon& enemy, std::vector<CardCell*> way, int steps = 1);
  void StepBack(CardObjectUnitDungeon& enemy);
  void EnemyAttack(CardObjectUnitDungeon& enemy);
  void MarkNextEnemy();  // marks the next enemy that can act
  void Mark(const CardObjectUnitDungeon& enemy);
  bool canAct(const CardObjectUnitDungeon& enemy) const;
  // Returns a free cell that is nearer to the hero, or null.
  CardCell* nearerCell(const CardObjectUnitDungeon& enemy, int reach) const;

  Room& room_;
  bool isPlayerPhase_ = false, isPlayerCanMove_ = false, isDungeonPhase_ = false;
  bool isFirstPhase_ = true;
  std::vector<CardObjectUnitDungeon*> hittableEnemies_;
  // The index in Room::enemyUnitsList of the enemy that acts next.
  std::size_t eiterator_ = 0;
  // The index in Room::dungeonKey of the last element that the hero has visited in the right order; -1 if
  // there is none.
  int element_ = -1;
  EnemyMarker* marker_ = nullptr;
};

}  // namespace battle
