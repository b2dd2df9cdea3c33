// The hero's phase: the player lets the hero walk, and attack an enemy. Once all enemies are dead, the hero
// can leave the room. Then the traps act (DungeonPhase), and after them one enemy (EnemyPhase).
#pragma once

#include <vector>

namespace battle {

class CardCell;
class DungeonEnemy;
class Entity;
class Room;
class RoomExit;

class PlayerPhase {
 public:
  explicit PlayerPhase(Room& room) : room_(room) {}

  void Begin();
  void End();  // from now on, taps are ignored

  // Whether the player may act or walk. Both are false while the hero walks or attacks, and while traps and
  // enemies act.
  bool isActive() const { return isActive_; }
  bool canWalk() const { return isActive_ && canWalk_; }
  const std::vector<DungeonEnemy*>& hittableEnemies() const { return hittableEnemies_; }
  bool canLeaveBy(const RoomExit& exit) const;
  void HandleTap(Entity& entity);

  void GlowCells();       // highlights the cells that the hero can walk to
  void TakeItems();       // picks up the items on the hero's cell, or takes the prize there
  void AdvanceEffects();  // advances the status effects, such as poison, and the armed skill by a phase

  void EnemyDied(DungeonEnemy& enemy);
  void EndFight();  // called when the last enemy has died

 private:
  void Walk(CardCell& goal);
  void Step(std::vector<CardCell*> path);
  void Arrive(const std::vector<CardCell*>& remainingPath);
  void EndWalk();
  bool isAtPrize() const;
  void Attack(DungeonEnemy& target);
  void EndAttack(bool wasSkill);
  void CalcHittableEnemies();
  void GlowOnly(const std::vector<CardCell*>& cells);  // highlights these cells and no others

  Room& room_;
  bool isActive_ = false;
  bool canWalk_ = false;  // false once the hero has walked in this phase
  bool isFirstPhase_ = true;
  std::vector<DungeonEnemy*> hittableEnemies_;
};

}  // namespace battle
