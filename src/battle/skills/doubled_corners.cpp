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
    bool doubles = false;  // also where a corner of -1, halved, only gains what is rounded off
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      int& mine = owner()->params[direction];
      const int theirs = FacingCorner(direction);
      const bool wins = mine > 0 ? 2 * mine > theirs : mine > 2 * theirs;  // a corner below 0 is halved
      if (!foe || foe->cardInfo->element != row.element || mine > theirs || !wins) continue;
      if (mine < 0) mine -= mine % 2;  // what halving rounds off stays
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
