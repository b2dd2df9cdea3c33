// Units that double their corners against foes of a certain element, until the board has been resolved.
#include "battle/cards/card_object_unit.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Doubling : public Skill {
 public:
  using Skill::Skill;

  void Use(PausedResolution resolution) override {
    if (!isUsed) DoubleCornersThatThenWin();
    resolution.continueWithNextSkill();
  }

 private:
  void DoubleCornersThatThenWin() {
    if (!lastingEffect.running()) lastingEffect = EffectSoughtElement(*owner(), row.element);
    Corners raises{};
    // True if at least one corner is raised. Checking `raises` wouldn't be enough, since a corner of -1
    // becomes 0 by rounding alone.
    bool raisesAny = false;
    for (int direction = 0; direction < 4; ++direction) {
      const CardObjectUnit* foe = Foe(direction);
      if (!foe || foe->cardInfo->element != row.element) continue;
      int& corner = owner()->params[direction];
      const int foesCorner = FoesCorner(direction);
      const bool winsAnyway = corner > foesCorner;
      // A negative corner is halved, since doubling would make it weaker.
      const double doubledCorner = corner > 0 ? 2 * corner : corner / 2.0;
      if (winsAnyway || doubledCorner <= foesCorner) continue;

      if (corner > 0) {
        raises[direction] = corner;
      } else {
        const bool isOdd = corner % 2 != 0;
        if (isOdd) ++corner;  // this rounding isn't undone afterwards
        raises[direction] = -corner / 2;
      }
      raisesAny = true;
    }
    if (!raisesAny) return;
    owner()->Raise(raises, CardObjectUnit::Until::endStep);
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
