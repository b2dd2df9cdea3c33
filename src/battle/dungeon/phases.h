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
  std::size_t nextEnemyIndex() const { return nextEnemyIndex_; }
  void GlowCells();  // highlights the cells that the hero can walk to

  bool isDungeonPhase() const { return isDungeonPhase_; }  // true while the traps act

  void TakeItems();  // picks up the items on the hero's cell, or takes the prize there
  void KillEnemy(CardObjectUnitDungeon& unit);     // handles the death of an enemy
  void MarkSummoned(CardObjectUnitDungeon& unit);  // marks an enemy that has just been added to the room

 private:
  // The hero's phase
  void BeginPlayerPhase();
  void Walk(CardCell& goal);
  void Step(std::vector<CardCell*> path);
  void CallStepHook();
  void Arrive(const std::vector<CardCell*>& remainingPath);
  bool isAtPrize() const;
  void PickUpItems(const CardCell* cell);
  void EndWalk();
  void Attack(CardObjectUnitDungeon& target);
  void EndAttack(bool wasSkill);
  void CalcHittableEnemies();
  void OpenExits();
  // Fires the triggers and shows the notes where the hero stands.
  void CheckTriggersAndNotes();
  void GlowOnly(const std::vector<CardCell*>& cells);  // highlights these cells and no others

  // The traps' phase, one trap after another
  void DungeonPhase();
  void RunTrapsFrom(std::size_t index);

  // The phase of one enemy
  void EnemyPhase();
  bool TryToAct(CardObjectUnitDungeon& enemy);
  bool TryToWalk(CardObjectUnitDungeon& enemy, const CardCell& goal);
  void EnemyStep(CardObjectUnitDungeon& enemy, std::vector<CardCell*> path, int stepNumber = 1);
  void EndEnemyStep(CardObjectUnitDungeon& enemy, const std::vector<CardCell*>& remainingPath,
                    int stepNumber);
  void StepBackAndAttack(CardObjectUnitDungeon& enemy);
  void EnemyAttack(CardObjectUnitDungeon& enemy);
  void MarkNextEnemy();  // marks the next enemy that can act
  void Mark(const CardObjectUnitDungeon& enemy);
  int lowestFreeNumber() const;
  bool canAct(const CardObjectUnitDungeon& enemy) const;
  // Returns the free cell nearest to the hero among those at most `reach` cells from the enemy. Returns
  // null if no such cell is nearer than the enemy's own.
  CardCell* nearerCell(const CardObjectUnitDungeon& enemy, int reach) const;
  void KillVampires();
  void EndFight();  // called when the last enemy has died

  Room& room_;
  bool isPlayerPhase_ = false, isPlayerCanMove_ = false, isDungeonPhase_ = false;
  bool isFirstPhase_ = true;
  std::vector<CardObjectUnitDungeon*> hittableEnemies_;
  std::size_t nextEnemyIndex_ = 0;
  EnemyMarker* marker_ = nullptr;  // null until an enemy has been marked
};

}  // namespace battle
