// A unit in the dungeon: the hero, an enemy, a boss, or an enemy that a boss has summoned.
#pragma once

#include <functional>

#include "battle/cards/unit_figure.h"
#include "battle/dungeon/dungeon.h"
#include "battle/dungeon/units/dungeon_unit_look.h"
#include "battle/effects.h"

namespace battle {

class Room;

class CardObjectUnitDungeon : public UnitFigure {
 public:
  CardObjectUnitDungeon(Game& game, Room& room, const CardInfo& card, const DungeonStat& stat, int typeID,
                        int team, CardCell& cell);

  Room& room;
  const DungeonStat& stat;  // the usual values of the unit's class, restored when a skill ends
  int typeID;               // a DungeonClass
  const bool isBoss;
  bool isHero() const { return team == 0; }
  bool isMelee() const { return typeID == knight || typeID == assassin; }
  bool isAlive() const { return health > 0; }

  // The unit's current values, which skills can change
  int health, maxHealth, power;
  int speed, range;  // in cells
  // Chances in percent. `evasion` only works against shots and spells, `uevasion` against all ordinary
  // attacks.
  int crit, block, evasion, uevasion = 0;
  // `regen` is healed in the hero's next phase, but only until his health reaches `regenCap` (0: no limit).
  // Both are shares of the hero's usual health.
  double regen = 0, regenCap = 0;
  double damageTakenReduce = 1, damageTakenMultiplier = 1;
  bool isIgnoreCollision = false;  // can walk through other units
  bool cantBeKilled = false;       // keeps its last point of health
  bool escaping = false;
  bool isHidden = false;                // true while the hero is hidden; enemies can't act then
  std::function<void()> deathCallback;  // called once, when the unit's health reaches 0
  EffectHandle negativeEffect;          // the effect that shows that a boss's skill is active
  // The turn in which a boss last used its skill, or in which the ifrit first attacked; -1 before that
  int skillSince = -1;
  enum { firstLife, rising, secondLife } phoenixLife = firstLife;  // this boss comes back to life once
  // True if the unit can't act, because of a status effect or because the hero is hidden from it.
  bool isDisabled() const;
  int stepsInPhase() const { return isResting_ ? 0 : speed; }  // how many steps it can take in this phase

  // Hits. First the result of a hit is drawn at random. The damage is subtracted after the hit's animation.
  struct Hit {
    int damage = 0;
    bool isCrit = false, isBlocked = false, isEvaded = false;
    bool isKilling = false;  // shown as a deadly hit
    bool isAvoided() const { return isBlocked || isEvaded; }
  };
  // Draws at random whether a skill's hit on this unit is critical, blocked or evaded, and computes the
  // damage.
  Hit RollHit(const CardObjectUnitDungeon& attacker, double multiplier = 1) const;
  void Take(const Hit& hit);  // shows its result and subtracts the damage
  // Plays the hit's animation, then takes the hit and calls `done`. Sets the end and the callbacks of `blow`.
  void ShowAndTake(const Hit& hit, EffectHandle (*play)(Game& game, Blow blow), Blow blow, const Done& done);
  void Damage(CardObjectUnitDungeon& attacker, const Done& done);  // an ordinary attack on this unit
  void EnemyAttack(const Done& done);                              // an ordinary attack on the hero
  void CountHitForBleeding();  // an assassin's third hit makes the hero bleed
  void IncreaseHP(int value);
  void DecreaseHP(int value);  // at 0, the unit dies unless it can't be killed

  // Called when a phase of this unit begins.
  void Phase();
  // Called after each step. An enemy knight who has been blocking all hits stops doing so.
  void Moved();

  // Appearance
  int index() const { return index_; }  // the number that an enemy shows; 0 if it shows none
  void ShowHitText(int damage, bool isCrit = false, bool isKilling = false);
  void ShowSaveText(bool blocked);  // shows that a hit was blocked, or else evaded
  void ShowPassText();
  void SetIndex(int index);               // shows an enemy's place in the turn order, from 1
  void SetWeaponEnchant(int numWeapons);  // shows how many weapons the hero has picked up
  void SwitchEnemyGlow(bool on);          // marks an enemy that the hero can hit
  void HighlightBorder(bool on);          // shows whether a skill is active
  void Hide(bool on);                     // hides the hero from all enemies

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override {}  // dungeon units have no corners

 private:
  void SetEnemysStrength();
  Hit RollOrdinaryHit(const CardObjectUnitDungeon& attacker) const;
  void Die();
  int blockChance() const { return isGuarding_ ? 100 : block; }
  void RaiseOrLowerGuard();
  void SetGuard(bool on);
  void CauseBleeding();
  void Regenerate();

  // Counters for the special behaviour of enemies. Knights block the third and fourth of five hits, rangers
  // can't walk in one of four phases, and every third hit of an assassin causes bleeding.
  int hitsTaken_ = 0, rangerPhases_ = 0, hitsDealt_ = 0;
  bool isGuarding_ = false, isResting_ = false;
  int index_ = 0;

  std::unique_ptr<DungeonUnitLook> look_;  // null while the unit isn't in the scene
  EffectHandle stealthEffect_;             // shown while the hero is hidden
};

CardObjectUnitDungeon* dungeonUnitOn(const CardCell& cell);

}  // namespace battle
