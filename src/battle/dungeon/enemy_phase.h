// The phase after the traps', in which one enemy attacks or walks. Enemies act in turn: the next one in the
// next phase. A marker shows the player which one that will probably be.
#pragma once

#include <cstddef>
#include <vector>

namespace battle {

class CardCell;
class DungeonEnemy;
class EnemyMarker;
class Room;

class EnemyPhase {
 public:
  explicit EnemyPhase(Room& room) : room_(room) {}

  void Begin();

  // The index in Room::enemyUnitsList of the enemy that acts next. If it is past the end, the first enemy
  // acts next.
  std::size_t nextEnemyIndex() const { return nextEnemyIndex_; }
  void MarkNextEnemy();                    // marks the next enemy that can act
  void MarkSummoned(DungeonEnemy& enemy);  // marks an enemy that has just been added to the room
  void KillEnemy(DungeonEnemy& enemy);     // handles the death of an enemy, in any phase

 private:
  bool TryToAct(DungeonEnemy& enemy);
  bool TryToWalk(DungeonEnemy& enemy, const std::vector<CardCell*>& path);
  void EnemyStep(DungeonEnemy& enemy, std::vector<CardCell*> path, int stepNumber = 1);
  void EndEnemyStep(DungeonEnemy& enemy, const std::vector<CardCell*>& remainingPath, int stepNumber);
  void StepBackAndAttack(DungeonEnemy& enemy);
  void EnemyAttack(DungeonEnemy& enemy);
  bool canAct(const DungeonEnemy& enemy) const;
  // Returns the path to the hero. If it is blocked, returns a single cell that is nearer to the hero, among
  // those at most `reach` cells from the enemy. Returns an empty path if there is no such cell either.
  std::vector<CardCell*> wayToHero(const DungeonEnemy& enemy, int reach) const;
  CardCell* nearerCell(const DungeonEnemy& enemy, int reach) const;
  void Mark(const DungeonEnemy& enemy);
  int lowestFreeNumber() const;
  void KillVampires();

  Room& room_;
  std::size_t nextEnemyIndex_ = 0;
  EnemyMarker* marker_ = nullptr;  // null until an enemy has been marked
};

}  // namespace battle
