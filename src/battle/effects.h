// Everything that bursts, glows and flies in a battle. Effects change no rule: who must wait for one passes a
// Done, which runs at the moment that the effect is known for, drawn or not.
#pragma once

#include <functional>
#include <string>

#include "battle/done.h"
#include "runtime/color.h"
#include "runtime/geometry.h"

namespace runtime {
class Container;
}

namespace battle {

class CardObject;
class CardObjectUnit;
class Game;
class IRecycle;
class UnitFigure;

// One use of a pooled effect. Ending it does nothing once the effect has ended by itself, even if somebody
// else uses the same object by then.
class EffectUse {
 public:
  EffectUse() = default;
  explicit EffectUse(IRecycle& effect);

  void end();
  bool running() const;
  IRecycle* get() const { return running() ? effect_ : nullptr; }

 private:
  IRecycle* effect_ = nullptr;
  unsigned use_ = 0;
};

using runtime::Point;

// Destruction. Elements are "fire", "water", "earth" and "air". The ball rides on its card to the end.
EffectUse EffectCardDestroy(Game& game, const std::string& element, Point at, Done done = {});
EffectUse EffectElementBall(const std::string& element, CardObject& card);

// Corners. A change calls back after a little over a second.
EffectUse EffectParamsChange(CardObject& cardOwner, bool isPositive, Done done = {});
EffectUse EffectCornerBuff(Game& game, Point at, bool isPositive);
EffectUse EffectDebuff(Game& game, Point at);
EffectUse EffectParamsVampiric(CardObject& owner, CardObject& target, Done done = {});
EffectUse EffectGlobalBuffChange(Game& game, runtime::Container& layer, Point at);

// Hits and shots
EffectUse EffectCompareHit(Game& game, Point at);
struct Blow {
  Point start = {}, end = {};
  std::string element = {};  // of a spell
  bool isCrit = false;
  double speedMult = 1;
  runtime::Rgb glow = 0;  // of an arrow; 0: none
  // One of the two, at the impact; for a blow that lands hand to hand, when the arm is back
  Done saveCallback{};  // the hit is blocked: nothing bursts
  Done callback{};
};
EffectUse EffectDungeonSpellAtttack(Game& game, Blow blow);
EffectUse EffectDungeonBowAtttack(Game& game, Blow blow);
EffectUse EffectDungeonMeleeHit(Game& game, Blow blow);  // from one cell to the next
// Tells at each step of its flight where it is.
EffectUse EffectDungeonTrapArrow(Game& game, Point start, Point end, std::function<void(Point at)> onStep,
                                 Done done);
EffectUse EffectTitanBeam(CardObject& owner, CardObject& target, Done done = {});
EffectUse EffectRocket(CardObject& owner, CardObjectUnit& target, Done done = {});

// What became of a hit, in rising letters
enum class HitResult { hit, block, miss, crit, kill, pass };
EffectUse EffectHitResultDungeon(CardObject& unit, HitResult result, int damage = 0);
EffectUse EffectDungeonHeal(Game& game, Point at);

// Skills of the dungeon. `move`, `change` and `rise` run at the peak of the light.
EffectUse EffectDungeonCleave(Game& game, Point at, Done done = {});
EffectUse EffectDungeonInstantKillHit(Game& game, Point at, Done done = {});
EffectUse EffectDungeoStunshotCharge(Game& game, Point at, Done done);
EffectUse EffectDungeonIceBlast(Game& game, Point at, Done blast, Done done);
EffectUse EffectDungeonFrostRain(Game& game, Point at, Point cell);  // until somebody ends it
EffectUse EffectDungeonTeleport(CardObject& owner, Done move);
EffectUse EffectDungeonTransformation(Game& game, Point at, Done change);
EffectUse EffectDungeonRessurection(UnitFigure& boss, Done rise);
EffectUse EffectDungeonIceNova(Game& game, Point at);
EffectUse EffectDungeonStealedSkillCharge(CardObject& target, Point at, int element, double delay = 0);
EffectUse EffectDungeonRedFlash(Game& game, Point at);
EffectUse EffectDungeonAngelFlash(Game& game, Point at);

// Flies on beyond its target, and tells after every 50 units where it is.
EffectUse EffectDungeonBowPierce(Game& game, Point start, Point target, std::function<void(Point at)> onStep,
                                 Done done);

// What lasts on a unit of the dungeon, until somebody ends it or the unit falls
EffectUse EffectDungeonStealth(UnitFigure& owner);
EffectUse EffectDungeonHypothermia(UnitFigure& owner);
EffectUse EffectDungeonAngelHypothermia(UnitFigure& owner);
EffectUse EffectDungeonUltimateEvasion(UnitFigure& owner, Done fallen = {});
EffectUse EffectDungeonPierceAura(UnitFigure& owner);
EffectUse EffectDungeonInstantKillAura(UnitFigure& owner);
EffectUse EffectDungeonBleeding(UnitFigure& owner);
EffectUse EffectDungeonPoisoning(UnitFigure& owner);
EffectUse EffectDungeonBurning(UnitFigure& owner);
EffectUse EffectDungeonFreeze(UnitFigure& owner);
EffectUse EffectDungeonStun(UnitFigure& owner);
EffectUse EffectDungeonRootsStun(UnitFigure& owner);
EffectUse EffectDungeonDebuffFear(UnitFigure& owner);
EffectUse EffectDungeonBerserking(UnitFigure& owner);
EffectUse EffectDungeonBossSparks(UnitFigure& owner);  // his skill is at work

// Links, weapons, markers and spells
EffectUse EffectAssistChain(CardObjectUnit& cardOwner, CardObjectUnit& cardAssissted, Done done = {});
EffectUse EffectWeaponEquip(Game& game, Point at, bool isReverse, Done done = {});
EffectUse EffectSpellSetup(CardObject& card, Point at, Done done = {});
EffectUse EffectSpecialActivated(CardObject& target, Done done = {});
EffectUse EffectFrozen(CardObjectUnit& target, Done done);
EffectUse EffectGhost(CardObjectUnit& owner);
EffectUse EffectAntimagicFlash(Game& game, Point at);
EffectUse EffectCloning(CardObject& master, Done done = {});
EffectUse EffectCloning(CardObject& master, runtime::Rgb imageColor, Done done = {});

// Skills
EffectUse EffectSkillT1(CardObject& owner, Done done = {});
EffectUse EffectOgreRage(CardObject& owner, Done done = {});
EffectUse EffectMinotaurConterstrike(CardObject& owner, CardObject& target);
EffectUse EffectCardReturn(CardObject& owner, Done done = {});

// What lasts on a unit. Its rule lies in a skill, which ends the picture unless the unit leaves first.
EffectUse EffectCardRitual(CardObject& owner, Done done = {});
EffectUse EffectCardTargeted(CardObject& owner, CardObjectUnit& target);
EffectUse EffectTemporaryFreezing(CardObjectUnit& owner, int count);
void DecreaseCount(const EffectUse& counter);         // of these three; at 0 the ritual is complete
EffectUse EffectEnergyShield(CardObjectUnit& owner);  // until its last life is gone
EffectUse EffectSoughtElement(CardObjectUnit& owner, const std::string& element);
EffectUse EffectFacelessCopying(CardObjectUnit& copy, Done done = {});  // the copy takes shape

// The titan's covered targets
EffectUse EffectTitanSelection(CardObjectUnit& owner);
void SetVisibility(const EffectUse& titanSelection, bool visible);
EffectUse EffectMine(Game& game, Point at);  // its sign, above beam and fire

// Rewards; they fly to the corner of the side
EffectUse EffectGoldCoin(Game& game, Point at, int num, int team);
EffectUse EffectDiamond(Game& game, Point at, int team);
EffectUse EffectCatalizator(Game& game, Point at, int team);
EffectUse EffectScroll(Game& game, Point at, int team);
EffectUse EffectDungeonSkillCharge(const CardObject& hero, Point at);  // flies to him
EffectUse EffectFireworks(Game& game, runtime::Container& layer);      // around its origin

EffectUse EffectChestDungeon(Game& game, Point at);  // the glint of a treasure, until it is ended

// An emitter of the preset table, by its name. The layer decides what it moves with.
EffectUse EmitParticles(Game& game, const std::string& preset, runtime::Container& layer, Point at = {});

}  // namespace battle
