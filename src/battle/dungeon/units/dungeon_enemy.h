// An enemy in the dungeon, a boss, or an enemy that a boss has summoned. Each class has its habits: knights
// block some hits, rangers sometimes rest, and assassins flee while the hero bleeds.
#pragma once

#include <functional>

#include "battle/dungeon/bosses/boss_skills.h"
#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

class DungeonEnemy : public CardObjectUnitDungeon {
 public:
  DungeonEnemy(Game& game, Room& room, const CardInfo& card, const DungeonStat& stat, int enemyClass,
               CardCell& cell);

  const bool isBoss;
  bool isDisabled() const override;  // also while the hero is hidden

  // Turns
  void Phase();  // called when a phase of this enemy begins
  // How many steps it can take in this phase. Even with 0, it takes one if the hero is out of range.
  int stepsInPhase() const { return isResting_ ? 0 : speed; }
  void Moved();           // called after each step
  bool escaping = false;  // true while an assassin flees

  // Attacks
  void EnemyAttack(const Done& done);  // an ordinary attack on the hero
  void CountHitForBleeding();          // an assassin's third hit makes the hero bleed
  void Damage(CardObjectUnitDungeon& attacker, const Done& done) override;

  // Set by the skills of bosses
  bool cantBeKilled = false;            // keeps its last point of health
  std::function<void()> deathCallback;  // called once, when the enemy's health reaches 0
  BossMemory bossMemory;                // unused by other enemies

  // Appearance
  void SetIndex(int index);             // shows the enemy's place in the turn order, from 1
  int index() const { return index_; }  // 0 if it shows none
  void SwitchEnemyGlow(bool on);        // marks an enemy that the hero can hit
  void ShowPassText();

 private:
  void Entered() override;
  void SetStrength();
  int blockChance() const override { return isGuarding_ ? 100 : block; }
  void CountHitForGuard();
  void StopGuarding();
  void SetGuard(bool on);
  void CauseBleeding();
  void Die() override;

  // Knights block the third and fourth of five hits, rangers rest in one of four phases, and every third hit
  // of an assassin causes bleeding.
  int hitsTaken_ = 0, rangerPhases_ = 0, hitsDealt_ = 0;
  bool isGuarding_ = false, isResting_ = false;
  int index_ = 0;  // see `index`
};

DungeonEnemy* dungeonEnemyOn(const CardCell& cell);  // null if there is none

}  // namespace battle
