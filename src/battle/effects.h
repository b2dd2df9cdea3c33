// All visual effects of a battle. A rule that has to wait for an effect passes a Done. It is called at the
// effect's decisive moment, such as an impact, even if nothing is drawn.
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

// A handle for one use of a pooled effect. `end` only ends this use: it does nothing if the effect has
// already ended, even if its object is being reused by then.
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

// Destruction of a card. `element` is "fire", "water", "earth" or "air". The ball follows its card until the
// card is removed.
EffectUse EffectCardDestroy(Game& game, const std::string& element, Point at, Done done = {});
EffectUse EffectElementBall(const std::string& element, CardObject& card);

// Changes of a unit's corner values. EffectParamsChange calls `done` after a little over a second.
enum class CornerChange { rise, drop };
EffectUse EffectParamsChange(CardObject& cardOwner, CornerChange change, Done done = {});
EffectUse EffectCornerBuff(Game& game, Point at, CornerChange change);
EffectUse EffectDebuff(Game& game, Point at);
EffectUse EffectParamsVampiric(CardObject& owner, CardObject& target, Done done = {});
EffectUse EffectGlobalBuffChange(Game& game, runtime::Container& layer, Point at);

// Hits and shots
EffectUse EffectCompareHit(Game& game, Point at);
struct Blow {
  Point start = {}, end = {};
  std::string element = {};  // the element of a spell; ignored for other attacks
  bool isCrit = false;
  double speedMult = 1;
  runtime::Rgb glow = 0;  // the colour of an arrow's glow; 0 for no glow
  // Only one of these two callbacks is set. It is called at the impact. For a melee hit, `callback` is called
  // later, when the blade has been drawn back.
  Done saveCallback{};  // for a blocked or evaded hit, which is shown without a burst
  Done callback{};
};
EffectUse EffectDungeonSpellAtttack(Game& game, Blow blow);
EffectUse EffectDungeonBowAtttack(Game& game, Blow blow);
EffectUse EffectDungeonMeleeHit(Game& game, Blow blow);  // for attacks on a neighbouring cell
// Calls `onStep` with the arrow's position at each step of its flight.
EffectUse EffectDungeonTrapArrow(Game& game, Point start, Point end, std::function<void(Point at)> onStep,
                                 Done done);
EffectUse EffectTitanBeam(CardObject& owner, CardObject& target, Done done = {});
EffectUse EffectRocket(CardObject& owner, CardObjectUnit& target, Done done = {});

// The result of a hit, shown as rising text
enum class HitResult { hit, block, miss, crit, kill, pass };
EffectUse EffectHitResultDungeon(CardObject& unit, HitResult result, int damage = 0);
EffectUse EffectDungeonHeal(Game& game, Point at);

// Dungeon skills. The callbacks `move`, `change` and `rise` are called when the light is brightest.
EffectUse EffectDungeonCleave(Game& game, Point at, Done done = {});
EffectUse EffectDungeonInstantKillHit(Game& game, Point at, Done done = {});
EffectUse EffectDungeoStunshotCharge(Game& game, Point at, Done done);
EffectUse EffectDungeonIceBlast(Game& game, Point at, Done blast, Done done);
EffectUse EffectDungeonFrostRain(Game& game, Point at, Point cell);  // lasts until `EffectUse::end`
EffectUse EffectDungeonTeleport(CardObject& owner, Done move);
EffectUse EffectDungeonTransformation(Game& game, Point at, Done change);
EffectUse EffectDungeonRessurection(UnitFigure& boss, Done rise);
EffectUse EffectDungeonIceNova(Game& game, Point at);
EffectUse EffectDungeonStealedSkillCharge(CardObject& target, Point at, int element, double delay = 0);
EffectUse EffectDungeonRedFlash(Game& game, Point at);
EffectUse EffectDungeonAngelFlash(Game& game, Point at);

// The arrow flies on past its target. `onStep` is called with the arrow's position after every 50 units of
// its flight.
EffectUse EffectDungeonBowPierce(Game& game, Point start, Point target, std::function<void(Point at)> onStep,
                                 Done done);

// Lasting effects on a unit of the dungeon. They stay until `EffectUse::end` is called or the unit is
// defeated.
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
EffectUse EffectDungeonBossSparks(UnitFigure& owner);  // shown while the boss's skill is active

// Links, weapons, markers and spells
EffectUse EffectAssistChain(CardObjectUnit& cardOwner, CardObjectUnit& cardAssissted, Done done = {});
EffectUse EffectWeaponEquip(Game& game, Point at, Done done = {});
EffectUse EffectWeaponRemove(Game& game, Point at, Done done = {});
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

// Lasting effects on a unit. The skill that starts such an effect also ends it, unless the unit is removed
// first.
EffectUse EffectCardRitual(CardObject& owner, Done done = {});
EffectUse EffectCardTargeted(CardObject& owner, CardObjectUnit& target);
EffectUse EffectTemporaryFreezing(CardObjectUnit& owner, int count);
// Reduces the number that a ritual, targeting or freezing effect shows. A ritual is complete at 0.
void DecreaseCount(const EffectUse& counter);
EffectUse EffectEnergyShield(CardObjectUnit& owner);  // lasts until the unit has no hit points left
EffectUse EffectSoughtElement(CardObjectUnit& owner, const std::string& element);
EffectUse EffectFacelessCopying(CardObjectUnit& copy, Done done = {});  // the copy fades in

// Arrows around a face-down card that the titan targets
EffectUse EffectTitanSelection(CardObjectUnit& owner);
void SetVisibility(const EffectUse& titanSelection, bool visible);
EffectUse EffectMine(Game& game, Point at);  // the mine's sign, drawn above the explosion

// Rewards, which fly to the screen corner of the side `team`
EffectUse EffectGoldCoin(Game& game, Point at, int num, int team);
EffectUse EffectDiamond(Game& game, Point at, int team);
EffectUse EffectCatalizator(Game& game, Point at, int team);
EffectUse EffectScroll(Game& game, Point at, int team);
EffectUse EffectDungeonSkillCharge(const CardObject& hero, Point at);  // flies to the hero
EffectUse EffectFireworks(Game& game, runtime::Container& layer);      // around the layer's origin

EffectUse EffectChestDungeon(Game& game, Point at);  // the glint on a chest; lasts until it is ended

// Starts the particle emitter with this preset name. Its particles move with the layer.
EffectUse EmitParticles(Game& game, const std::string& preset, runtime::Container& layer, Point at = {});

}  // namespace battle
