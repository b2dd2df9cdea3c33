// Units that double their corners against foes of a certain element, until the board has been resolved.
#include "battle/cards/card_object_unit.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Doubling : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!isUsed) Double();
    resolution.resume();
  }

 private:
  void Double() {
    if (!lastingEffect.running()) lastingEffect = EffectSoughtElement(*owner(), row.element);
    Corners more{};
    // True if at least one corner is raised. Checking `more` wouldn't be enough, since a corner of -1 becomes
    // 0 by rounding alone.
    bool doubles = false;
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      int& mine = owner()->params[direction];
      const int theirs = FacingCorner(direction);
      // A negative corner is halved, since doubling would make it weaker.
      const bool wins = mine > 0 ? 2 * mine > theirs : mine > 2 * theirs;
      if (!foe || foe->cardInfo->element != row.element || mine > theirs || !wins) continue;
      if (mine < 0) mine -= mine % 2;  // rounds up to an even number, which isn't undone afterwards
      more[direction] = mine > 0 ? mine : -mine / 2;
      doubles = true;
    }
    if (!doubles) return;
    owner()->Raise(more, CardObjectUnit::Until::endStep);
    owner()->UpdateParamsTexts();
    lastingEffect.end();
    MarkUsed();
  }
};

}  // namespace

std::unique_ptr<Skill> DoubleCorners(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Doubling>(owner, row);
}

}  // namespace battle
