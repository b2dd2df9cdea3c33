// Units that double their corners for one pass against the element that they oppose.
#include "battle/cards/card_object_unit.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Doubling : public Skill {
 public:
  using Skill::Skill;

  void Use(Hold hold) override {
    if (!isUsed) Double();
    hold.goOn();
  }

 private:
  void Double() {
    if (!sign.running()) sign = EffectSoughtElement(*owner(), row.element);
    Corners more{};
    bool doubles = false;  // true even if `more` stays 0: a corner of -1 rises to 0 by rounding alone
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      int& mine = owner()->params[direction];
      const int theirs = FacingCorner(direction);
      const bool wins = mine > 0 ? 2 * mine > theirs : mine > 2 * theirs;  // a negative corner is halved
      if (!foe || foe->cardInfo->element != row.element || mine > theirs || !wins) continue;
      if (mine < 0) mine -= mine % 2;  // this rounding isn't undone after the pass
      more[direction] = mine > 0 ? mine : -mine / 2;
      doubles = true;
    }
    if (!doubles) return;
    owner()->Raise(more, CardObjectUnit::Until::endStep);
    owner()->UpdateParamsTexts();
    sign.end();
    Spend();
  }
};

}  // namespace

std::unique_ptr<Skill> DoubleCorners(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Doubling>(owner, row);
}

}  // namespace battle
