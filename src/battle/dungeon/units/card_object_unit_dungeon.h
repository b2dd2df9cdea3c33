// Everybody who fights in the dungeon: the hero, the enemies of a room, its boss and whom he summons.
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
  const DungeonStat& stat;  // of its class; skills return to these figures
  int typeID;               // a DungeonClass
  bool isMelee;
  const bool isBoss;
  bool isAlive() const { return health > 0; }

  // Figures. Skills change them.
  int health, maxHealth, power;
  int speed, range;                        // in cells
  int crit, block, evasion, uevasion = 0;  // percent; the last one also evades blows
  double regen = 0, regenCap = 0;  // shares of the hero's health: of the next phase, and where it ends
  double damageTakenReduce = 1, damageTakenMultiplier = 1;
  bool isIgnoreCollision = false;  // his ways lead through others
  bool cantBeKilled = false;       // keeps its last point of health
  bool escaping = false;
  bool isHidden = false;                                 // the hero: no enemy acts
  std::function<void()> deathCallback;                   // once
  EffectUse negativeEffect;                              // a boss: what shows that his skill is under way
  int skillSince = -1;                                   // and the turn when it last was
  bool isDisabled() const;                               // by a status effect, or by a hidden hero
  int stride() const { return isResting_ ? 0 : speed; }  // the steps of this phase

  // Blows. A hit is drawn first and applied once it has been shown.
  struct Hit {
    int damage = 0;
    bool isCrit = false, isBlocked = false, isEvaded = false;
    bool isKilling = false;  // shown as a deadly blow
    bool isSaved() const { return isBlocked || isEvaded; }
  };
  Hit RollHit(const CardObjectUnitDungeon& attacker, double multiplier = 1) const;  // of a skill
  void Take(const Hit& hit);  // shows what became of it, and what it costs
  void ShowAndTake(const Hit& hit, EffectUse (*show)(Game& game, Blow blow), Blow blow, const Done& done);
  void Damage(CardObjectUnitDungeon& attacker, const Done& done);  // an ordinary blow, from its swing on
  void EnemyAttack(const Done& done);                              // on the hero
  void IncreaseHP(int value);
  void DecreaseHP(int value);

  // Its turn
  void Phase();  // begins
  void Moved();  // one step

  // Looks
  void ShowHitText(int damage, bool isCrit = false, bool isKilling = false);
  void ShowSaveText(bool blocked);
  void ShowPassText();
  void SetIndex(int index);          // an enemy's place in the turn order, from 1
  void SetWeaponEnchant(int value);  // the hero's
  void SwitchEnemyGlow(bool on);     // the hero can hit it
  void HighlightBorder(bool on);     // a skill is at work
  void Hide(bool on);                // the hero, from his enemies

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 protected:
  void CreateParams() override {}  // no corners

 private:
  void Die();
  int blocks() const { return isGuarding_ ? 100 : block; }
  void RaiseGuard(bool on);
  void ShowHealth();

  // Habits of the enemies' classes: every third and fourth blow is blocked, every fourth phase rests, every
  // third blow bleeds.
  int hitsTaken_ = 0, phases_ = 0, hitsDealt_ = 0;
  bool isGuarding_ = false, isResting_ = false;

  struct Look;
  std::shared_ptr<Look> look_;
  EffectUse ghost_;
};

CardObjectUnitDungeon* dungeonUnitOn(const CardCell& cell);

}  // namespace battle
