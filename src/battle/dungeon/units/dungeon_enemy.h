// An enemy in the dungeon, a boss, or an enemy that a boss has summoned. Each class has its habits: knights
// block some hits, rangers often stay where they are, and assassins flee when the hero bleeds.
#pragma once

#include <functional>

#include "battle/dungeon/units/card_object_unit_dungeon.h"

namespace battle {

class DungeonEnemy : public CardObjectUnitDungeon {
 public:
  DungeonEnemy(Game& game, Room& room, const CardInfo& card, const DungeonStat& stat, int enemyClass,
               CardCell& cell);

  const bool isBoss;
  bool isDisabled() const override;  // also while the hero is hidden

  // Turns
  void Phase();                                                // called when a phase of this enemy begins
  int stepsInPhase() const { return isResting_ ? 0 : speed; }  // how many steps it can take in this phase
  void Moved();                                                // called after each step
  bool escaping = false;                                       // true while an assassin flees

  // Attacks
  void EnemyAttack(const Done& done);  // an ordinary attack on the hero
  void CountHitForBleeding();          // an assassin's third hit makes the hero bleed
  void Damage(CardObjectUnitDungeon& attacker, const Done& done) override;

  // Set by the skills of bosses
  bool cantBeKilled = false;            // keeps its last point of health
  std::function<void()> deathCallback;  // called once, when the enemy's health reaches 0
  EffectHandle negativeEffect;          // the effect that shows that the skill is active
  // The turn in which a boss last used its skill, or in which the ifrit first attacked; -1 before that
  int skillSince = -1;
  enum { firstLife, rising, secondLife } phoenixLife = firstLife;  // this boss comes back to life once

  // Appearance
  void SetIndex(int index);             // shows the enemy's place in the turn order, from 1
  int index() const { return index_; }  // 0 if it shows none
  void SwitchEnemyGlow(bool on);        // marks an enemy that the hero can hit
  void ShowPassText();

 private:
  void Entered() override;
  void SetStrength();
  int blockChance() const override { return isGuarding_ ? 100 : block; }
  void RaiseOrLowerGuard();
  void SetGuard(bool on);
  void CauseBleeding();
  void Die() override;

  // Knights block the third and fourth of five hits, rangers can't walk in one of four phases, and every
  // third hit of an assassin causes bleeding.
  int hitsTaken_ = 0, rangerPhases_ = 0, hitsDealt_ = 0;
  bool isGuarding_ = false, isResting_ = false;
  int index_ = 0;
};

DungeonEnemy* dungeonEnemyOn(const CardCell& cell);  // null if there is none

}  // namespace battle
