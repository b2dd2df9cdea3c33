// Units whose skill acts in a fight: the raging ogre and the healers.
#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/skills/rules.h"
#include "battle/user.h"

namespace battle {

namespace {

class RageSkill : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!isUsed) RageAgainstOnlyNeighbour();
    resolution.continueWithNextSkill();
  }

 private:
  void RageAgainstOnlyNeighbour() {
    int neighbours = 0, directionOfLast = 0;
    for (int direction = 0; direction < 4; ++direction) {
      if (!unitOn(owner()->parentCell->connections[direction])) continue;
      ++neighbours;
      directionOfLast = direction;
    }
    if (neighbours != 1) return;
    const CardObjectUnit* foe = Foe(directionOfLast);
    if (!foe || Ignores(*foe)) return;
    const int ownCorner = owner()->params[directionOfLast];
    const bool winsAnyway = ownCorner > foe->params[facingCorner(directionOfLast)];
    if (winsAnyway) return;

    Corners raises{};
    raises[directionOfLast] = settings.amount - ownCorner;  // sets the corner to the skill's amount
    owner()->Raise(raises, CardObjectUnit::Until::comparison);
    EffectOgreRage(*owner());
    MarkUsed();
  }
};

class HealingSkill : public Skill {
 public:
  using Skill::Skill;

  // Shows which element the unit has to beat, until it has healed its side.
  void Use(PausedResolution resolution) override {
    if (!isUsed && !lastingEffect.running()) lastingEffect = EffectSoughtElement(*owner(), settings.element);
    resolution.continueWithNextSkill();
  }
  // Heals the owner's side when the owner beats a unit of the skill's element.
  void OwnerHit(CardObjectUnit& target, CardCell*) override {
    if (target.cardInfo->element != settings.element || !hasSideLostHealth()) return;
    game.side(owner()->team).ChangeHealth(settings.amount);
    lastingEffect.end();  // the sign of the element, see Use
    MarkUsed();
  }

 private:
  // Also counts the health that the side will lose for units that are still falling.
  bool hasSideLostHealth() const {
    const int team = owner()->team;
    const User& side = game.side(team);
    const auto willCostHealth = [&](const CardObjectUnit* unit) {
      const bool isHarmless = !unit->canHitOwner || unit->isHealer;  // a few defeats cost nothing, or heal
      return unit->team == team && unit->isFalling() && !isHarmless;
    };
    const auto lossesToCome = std::ranges::count_if(game.scene.units, willCostHealth);
    return side.health && *side.health - lossesToCome < side.startHealth();
  }
};

}  // namespace

SkillPtr RageAtFoe(CardObjectUnit& owner, const SkillRow& row) { return create<RageSkill>(owner, row); }

SkillPtr HealByBeating(CardObjectUnit& owner, const SkillRow& row) {
  return create<HealingSkill>(owner, row);
}

}  // namespace battle
