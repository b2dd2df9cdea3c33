// Everyone who fights in the dungeon: the hero, the enemies of a room, its boss and those that he summons.
#pragma once

#include <functional>

#include "battle/cards/unit_figure.h"
#include "battle/dungeon/dungeon.h"
#include "battle/effects.h"

namespace battle {

class Room;

class CardObjectUnitDungeon : public UnitFigure {
 public:
  CardObjectUnitDungeon(Game& game, Room& room, const CardInfo& card, const DungeonStat& stat, int typeID,
                        int team, CardCell& cell);

  Room& room;
  const DungeonStat& stat;  // of its class; figures changed by skills return to these
  int typeID;               // a DungeonClass
  bool isMelee;
  const bool isBoss;
  bool isAlive() const { return health > 0; }

  // Figures. Skills change them.
  int health, maxHealth, power;
  int speed, range;                        // in cells
  int crit, block, evasion, uevasion = 0;  // percent; uevasion also evades melee hits
  // Shares of the hero's usual health: healed in the next phase, but only up to `regenCap` (0: no limit)
  double regen = 0, regenCap = 0;
  double damageTakenReduce = 1, damageTakenMultiplier = 1;
  bool isIgnoreCollision = false;  // can walk through other units
  bool cantBeKilled = false;       // keeps its last point of health
  bool escaping = false;
  bool isHidden = false;                // only the hero; meanwhile enemies can't act
  std::function<void()> deathCallback;  // called once
  EffectUse negativeEffect;             // a boss: shows that his skill is active
  int skillSince = -1;                  // a boss: the turn in which his skill last acted; -1: it hasn't yet
  bool isDisabled() const;              // by a status effect, or because the hero is hidden
  int stride() const { return isResting_ ? 0 : speed; }  // how many steps it can take in this phase

  // Hits. A hit is rolled first, and applied once it has been shown.
  struct Hit {
    int damage = 0;
    bool isCrit = false, isBlocked = false, isEvaded = false;
    bool isKilling = false;  // shown as a deadly hit
    bool isSaved() const { return isBlocked || isEvaded; }
  };
  // Rolls a skill's hit on this unit.
  Hit RollHit(const CardObjectUnitDungeon& attacker, double multiplier = 1) const;
  void Take(const Hit& hit);  // shows its result and subtracts the damage
  void ShowAndTake(const Hit& hit, EffectUse (*show)(Game& game, Blow blow), Blow blow, const Done& done);
  void Damage(CardObjectUnitDungeon& attacker, const Done& done);  // an ordinary attack on this unit
  void EnemyAttack(const Done& done);                              // an ordinary attack on the hero
  void IncreaseHP(int value);
  void DecreaseHP(int value);

  // Its turn
  void Phase();  // begins its phase
  void Moved();  // called after each step; lowers its guard

  // Looks
  void ShowHitText(int damage, bool isCrit = false, bool isKilling = false);
  void ShowSaveText(bool blocked);
  void ShowPassText();
  void SetIndex(int index);          // an enemy's place in the turn order, from 1
  void SetWeaponEnchant(int value);  // the hero's number of weapons
  void SwitchEnemyGlow(bool on);     // shows whether the hero can hit it
  void HighlightBorder(bool on);     // shows whether a skill is active
  void Hide(bool on);                // hides the hero from his enemies

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override {}  // dungeon units have no corners

 private:
  void Die();
  int blocks() const { return isGuarding_ ? 100 : block; }
  void RaiseGuard(bool on);
  void ShowHealth();

  // What enemies do by class: knights block the third and fourth of five hits, rangers can't walk in one of
  // four phases, and every third hit of an assassin causes bleeding.
  int hitsTaken_ = 0, phases_ = 0, hitsDealt_ = 0;
  bool isGuarding_ = false, isResting_ = false;

  struct Look;
  std::shared_ptr<Look> look_;
  EffectUse ghost_;
};

CardObjectUnitDungeon* dungeonUnitOn(const CardCell& cell);

}  // namespace battle
