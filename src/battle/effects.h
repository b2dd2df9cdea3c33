// All visual effects of a battle. A rule that has to wait for an effect passes a Done. It is called at the
// effect's decisive moment, such as an impact, even if nothing is drawn.
#pragma once

#include <functional>
#include <string>

#include "battle/done.h"
#include "battle/effect_handle.h"
#include "runtime/color.h"
#include "runtime/geometry.h"

namespace runtime {
class Container;
}

namespace battle {

class CardObject;
class CardObjectUnit;
class Game;
class UnitFigure;

using runtime::Point;

// Destruction of a card. `element` is "fire", "water", "earth" or "air". EffectCardDestroy shows a burst.
// EffectElementBall shows a ball that follows the card until the card is removed.
EffectHandle EffectCardDestroy(Game& game, const std::string& element, Point at, Done done = {});
EffectHandle EffectElementBall(const std::string& element, CardObject& card);

// Changes of a unit's corner values. EffectParamsChange calls `done` after a little over a second.
enum class CornerChange { rise, drop };
EffectHandle EffectParamsChange(CardObject& cardOwner, CornerChange change, Done done = {});
EffectHandle EffectCornerBuff(Game& game, Point at, CornerChange change);
EffectHandle EffectDebuff(Game& game, Point at);
EffectHandle EffectParamsVampiric(CardObject& owner, CardObject& target, Done done = {});
EffectHandle EffectGlobalBuffChange(Game& game, runtime::Container& layer, Point at);

// Hits and shots
EffectHandle EffectCompareHit(Game& game, Point at);
struct Blow {
  Point start = {}, end = {};
  std::string element = {};  // the element of a spell; ignored for other attacks
  bool isCrit = false;
  double speedMult = 1;
  runtime::Rgb glow = 0;  // the colour of an arrow's glow; 0 for no glow
  // Only one of these two callbacks is set. It is called at the impact. For a melee hit, `callback` is called
  // later, when the blade has been drawn back.
  Done callback{};
  Done saveCallback{};  // for a blocked or evaded hit, which is shown without a burst
  void showAsAvoided(Done done) { saveCallback = std::move(done); }
  bool isAvoided() const { return bool{saveCallback}; }
  const Done& done() const { return isAvoided() ? saveCallback : callback; }  // the one that is set
};
EffectHandle EffectDungeonSpellAtttack(Game& game, Blow blow);
EffectHandle EffectDungeonBowAtttack(Game& game, Blow blow);
EffectHandle EffectDungeonMeleeHit(Game& game, Blow blow);  // for attacks on a neighbouring cell
// Calls `onStep` with the arrow's position at each step of its flight.
EffectHandle EffectDungeonTrapArrow(Game& game, Point start, Point end, std::function<void(Point at)> onStep,
                                    Done done);
EffectHandle EffectTitanBeam(CardObject& owner, CardObject& target, Done done = {});
EffectHandle EffectRocket(CardObject& owner, CardObjectUnit& target, Done done = {});

// The result of a hit, shown as rising text
enum class HitResult { hit, block, miss, crit, kill, pass };
EffectHandle EffectHitResultDungeon(CardObject& unit, HitResult result, int damage = 0);
EffectHandle EffectDungeonHeal(Game& game, Point at);

// Dungeon skills. The callbacks `move`, `change` and `rise` are called when the light is brightest.
EffectHandle EffectDungeonCleave(Game& game, Point at, Done done = {});
EffectHandle EffectDungeonInstantKillHit(Game& game, Point at, Done done = {});
EffectHandle EffectDungeoStunshotCharge(Game& game, Point at, Done done);
EffectHandle EffectDungeonIceBlast(Game& game, Point at, Done onBurst, Done done);
EffectHandle EffectDungeonFrostRain(Game& game, Point at, Point cell);  // lasts until `EffectHandle::end`
EffectHandle EffectDungeonTeleport(CardObject& owner, Done move);
EffectHandle EffectDungeonTransformation(Game& game, Point at, Done change);
EffectHandle EffectDungeonRessurection(UnitFigure& boss, Done rise);
EffectHandle EffectDungeonIceNova(Game& game, Point at);
EffectHandle EffectDungeonStealedSkillCharge(CardObject& target, Point at, int element, double delay = 0);
EffectHandle EffectDungeonRedFlash(Game& game, Point at);
EffectHandle EffectDungeonAngelFlash(Game& game, Point at);

// The arrow flies on past its target. `onStep` is called with the arrow's position after every 50 units of
// its flight.
EffectHandle EffectDungeonBowPierce(Game& game, Point start, Point target,
                                    std::function<void(Point at)> onStep, Done done);

// Lasting effects on a unit of the dungeon. They stay until `EffectHandle::end` is called or the unit is
// defeated.
EffectHandle EffectDungeonStealth(UnitFigure& owner);
EffectHandle EffectDungeonHypothermia(UnitFigure& owner);
EffectHandle EffectDungeonAngelHypothermia(UnitFigure& owner);
EffectHandle EffectDungeonUltimateEvasion(UnitFigure& owner, Done onOwnerGone = {});
EffectHandle EffectDungeonPierceAura(UnitFigure& owner);
EffectHandle EffectDungeonInstantKillAura(UnitFigure& owner);
EffectHandle EffectDungeonBleeding(UnitFigure& owner);
EffectHandle EffectDungeonPoisoning(UnitFigure& owner);
EffectHandle EffectDungeonBurning(UnitFigure& owner);
EffectHandle EffectDungeonFreeze(UnitFigure& owner);
EffectHandle EffectDungeonStun(UnitFigure& owner);
EffectHandle EffectDungeonRootsStun(UnitFigure& owner);
EffectHandle EffectDungeonDebuffFear(UnitFigure& owner);
EffectHandle EffectDungeonBerserking(UnitFigure& owner);
EffectHandle EffectDungeonBossSparks(UnitFigure& owner);  // shown while the boss's skill is active

// Links, weapons, markers and spells

// The half of a link that belongs to `cardOwner`. It closes, and then stays until it is ended. `done` is also
// called if the unit is removed before that.
EffectHandle EffectAssistChain(CardObjectUnit& cardOwner, CardObjectUnit& cardAssissted, Done done = {});
EffectHandle EffectWeaponEquip(Game& game, Point at, Done done = {});
EffectHandle EffectWeaponRemove(Game& game, Point at, Done done = {});
EffectHandle EffectSpellSetup(CardObject& card, Point at, Done done = {});
EffectHandle EffectSpecialActivated(CardObject& target, Done done = {});
EffectHandle EffectFrozen(CardObjectUnit& target, Done done);
EffectHandle EffectGhost(CardObjectUnit& owner);
EffectHandle EffectAntimagicFlash(Game& game, Point at);
EffectHandle EffectCloning(CardObject& master, Done done = {});  // faint pictures behind a card that moves
EffectHandle EffectCloning(CardObject& master, runtime::Rgb imageColor, Done done = {});

// Skills
EffectHandle EffectSkillT1(CardObject& owner, Done done = {});  // sparks for the skills of tier 1
EffectHandle EffectOgreRage(CardObject& owner, Done done = {});
EffectHandle EffectMinotaurConterstrike(CardObject& owner, CardObject& target);
EffectHandle EffectCardReturn(CardObject& owner, Done done = {});

// Lasting effects on a unit. The skill that starts such an effect also ends it, unless the unit is removed
// first.
EffectHandle EffectCardRitual(CardObjectUnit& owner, Done done = {});
EffectHandle EffectCardTargeted(CardObjectUnit& owner, CardObjectUnit& target);
EffectHandle EffectTemporaryFreezing(CardObjectUnit& owner, int count);
// Reduces the number that a ritual, targeting or freezing effect shows. A ritual is complete at 0.
void DecreaseCount(const EffectHandle& counter);
EffectHandle EffectEnergyShield(CardObjectUnit& owner);  // lasts until the unit has no hit points left
EffectHandle EffectSoughtElement(CardObjectUnit& owner, const std::string& element);
EffectHandle EffectFacelessCopying(CardObjectUnit& copy, Done done = {});  // the copy fades in

EffectHandle EffectTitanSelection(CardObjectUnit& owner);  // arrows around a target of the titan
EffectHandle EffectMine(Game& game, Point at);             // the mine's sign, drawn above the explosion

// Rewards, which fly to the screen corner of the side `team`
EffectHandle EffectGoldCoin(Game& game, Point at, int num, int team);
EffectHandle EffectDiamond(Game& game, Point at, int team);
EffectHandle EffectCatalizator(Game& game, Point at, int team);
EffectHandle EffectScroll(Game& game, Point at, int team);
EffectHandle EffectDungeonSkillCharge(const CardObject& hero, Point at);  // flies to the hero
EffectHandle EffectFireworks(Game& game, runtime::Container& layer);      // around the layer's origin

EffectHandle EffectChestDungeon(Game& game, Point at);  // the glint on a chest; lasts until it is ended

// Starts the particle emitter with this preset name. Its particles move with the layer.
EffectHandle EmitParticles(Game& game, const std::string& preset, runtime::Container& layer, Point at = {});

}  // namespace battle
