// The turn in a room: the hero's phase, then the traps', then that of one enemy. Whatever takes its time gets
// a Done that hands the turn on.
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

  void Begin();                 // the hero has entered
  void Tapped(Entity& entity);  // by the player
  void End();                   // the board takes no more taps

  // What the hero may do
  bool isPlayerPhase() const { return isPlayerPhase_; }
  bool canWalk() const { return isPlayerPhase_ && isPlayerCanMove_; }
  const std::vector<CardObjectUnitDungeon*>& hittableEnemies() const { return hittableEnemies_; }
  bool canLeaveBy(const RoomExit& exit) const;
  std::size_t nextEnemy() const { return eiterator_; }  // in the turn order; past its end: the first
  void GlowCells();                                     // those that he can walk to, anew

  bool isDungeonPhase() const { return isDungeonPhase_; }  // the traps act

  void TakeFinds();                                // the prize or what else lies where the hero is
  void KillEnemy(CardObjectUnitDungeon& unit);     // it has fallen
  void MarkSummoned(CardObjectUnitDungeon& unit);  // who has come to the room meanwhile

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
  void CheckObjects();  // triggers and notes where he stands
  void SetGlow(const std::vector<CardCell*>& cells);

  // The traps', one after another
  void DungeonPhase();
  void NextTrap(std::size_t index);

  // That of one enemy, unless it passes
  void EnemyPhase(std::size_t passed = 0);
  void Approach(CardObjectUnitDungeon& enemy, CardCell& goal, std::size_t passed);
  void EnemyStep(CardObjectUnitDungeon& enemy, std::vector<CardCell*> way, int steps = 1);
  void StepBack(CardObjectUnitDungeon& enemy);
  void EnemyAttack(CardObjectUnitDungeon& enemy);
  void MarkNextEnemy();  // the first who can act
  void Mark(const CardObjectUnitDungeon& enemy);
  bool canAct(const CardObjectUnitDungeon& enemy) const;
  CardCell* nearerCell(const CardObjectUnitDungeon& enemy, int reach) const;  // to the hero, or none

  Room& room_;
  bool isPlayerPhase_ = false, isPlayerCanMove_ = false, isDungeonPhase_ = false;
  bool isFirstPhase_ = true;
  std::vector<CardObjectUnitDungeon*> hittableEnemies_;
  std::size_t eiterator_ = 0;  // whose turn it is among the enemies
  int element_ = -1;           // the latest right step in the order that the notes tell
  EnemyMarker* marker_ = nullptr;
};

}  // namespace battle
