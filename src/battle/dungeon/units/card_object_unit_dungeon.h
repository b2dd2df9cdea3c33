// A unit in the dungeon: its values, and the hits that it takes. The base of the hero and his enemies.
#pragma once

#include <memory>

#include "battle/cards/unit_figure.h"
#include "battle/dungeon/dungeon.h"
#include "battle/dungeon/units/dungeon_unit_look.h"
#include "battle/effects.h"

namespace battle {

class Room;

class CardObjectUnitDungeon : public UnitFigure {
 public:
  Room& room;
  const DungeonStat& stat;  // the usual values of the unit's class, restored when a skill ends
  int typeID;               // a DungeonClass
  bool isMelee() const { return typeID == knight || typeID == assassin; }
  bool isAlive() const { return health > 0; }
  virtual bool isDisabled() const;  // true if the unit can't act, for example because of a status effect

  // The unit's current values, which skills can change
  int health, maxHealth, power;
  int speed, range;  // in cells
  // Chances in percent. `evasion` only works against shots and spells, `uevasion` against all ordinary
  // attacks.
  int crit, block, evasion, uevasion = 0;
  // Factors of the damage that ordinary attacks do to this unit. The first one is below 1 while a boss's
  // skill protects it, the second one above 1 while the hero is beside a boss's fire.
  double damageTakenReduce = 1, damageTakenMultiplier = 1;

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
  virtual void Damage(CardObjectUnitDungeon& attacker, const Done& done);  // an ordinary attack on this unit
  void IncreaseHP(int value);
  void DecreaseHP(int value);

  // Appearance
  void ShowHitText(int damage, bool isCrit = false, bool isKilling = false);
  void ShowSaveText(bool blocked);  // shows that a hit was blocked, or else evaded
  void HighlightBorder(bool on);    // shows whether a skill is active

  void Removed() override;
  void Update(double seconds) override;

 protected:
  CardObjectUnitDungeon(Game& game, Room& room, const CardInfo& card, const DungeonStat& stat, int typeID,
                        int team, CardCell& cell);
  void Entered() override;
  void CreateParams() override {}  // dungeon units have no corners
  virtual int blockChance() const { return block; }
  virtual void Die();  // called when the unit has lost all its health

  std::unique_ptr<DungeonUnitLook> look_;  // null while the unit isn't in the scene

 private:
  Hit RollOrdinaryHit(const CardObjectUnitDungeon& attacker) const;
  Hit Strike(double multiplier) const;
  void Defend(Hit& hit, const CardObjectUnitDungeon& attacker, int draw, int leastEvasion) const;
};

}  // namespace battle
