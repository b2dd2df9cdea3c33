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

class Fury : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!isUsed) Rage();
    resolution.resume();
  }

 private:
  void Rage() {
    int neighbours = 0, direction = 0;
    for (int each = 0; each < 4; ++each) {
      if (!unitOn(owner()->parentCell->connections[each])) continue;
      ++neighbours;
      direction = each;
    }
    const CardObjectUnit* foe = neighbours == 1 ? Foe(direction) : nullptr;
    const int mine = owner()->params[direction];
    if (!foe || Ignores(*foe) || foe->params[(direction + 2) % 4] < mine) return;
    Corners missing{};
    missing[direction] = row.amount - mine;
    owner()->Raise(missing, CardObjectUnit::Until::comparison);
    EffectOgreRage(*owner());
    MarkUsed();
  }
};

class Healer : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!isUsed && !lastingEffect.running()) lastingEffect = EffectSoughtElement(*owner(), row.element);
    resolution.resume();
  }
  void OwnerHit(CardObjectUnit& target, CardCell*) override {
    if (target.cardInfo->element != row.element || !isHurt()) return;
    game.side(owner()->team).ChangeHealth(row.amount);
    lastingEffect.end();
    MarkUsed();
  }

 private:
  // True if the side has lost health, or will lose some for units that are still falling.
  bool isHurt() const {
    const int team = owner()->team;
    const User& side = game.side(team);
    const auto falling = std::ranges::count_if(game.scene.units, [&](const auto* unit) {
      return unit->team == team && unit->isFalling() && unit->canHitOwner && !unit->isHealer;
    });
    return side.health && *side.health - falling < side.startHealth();
  }
};

}  // namespace

std::unique_ptr<Skill> RageAtFoe(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Fury>(owner, row);
}

std::unique_ptr<Skill> HealByBeating(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Healer>(owner, row);
}

}  // namespace battle
