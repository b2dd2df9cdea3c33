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
    bool hasDoubledAny = false;
    for (int direction = 0; direction < 4; ++direction) {
      if (!winsOnlyIfDoubled(direction)) continue;
      hasDoubledAny = true;
      int& corner = owner()->params[direction];
      // An odd negative corner is first made even, for good: -5 becomes -4, is raised to -2, and ends as -4.
      const bool isOddNegative = corner < 0 && corner % 2 != 0;
      if (isOddNegative) ++corner;
      raises[direction] = corner > 0 ? corner : -corner / 2;  // doubles it, or halves a negative one
    }
    if (!hasDoubledAny) return;
    owner()->Raise(raises, CardObjectUnit::Until::endStep);
    owner()->UpdateParamsTexts();
    lastingEffect.end();
    MarkUsed();
  }

  bool winsOnlyIfDoubled(int direction) const {
    const CardObjectUnit* foe = Foe(direction);
    if (!foe || foe->cardInfo->element != row.element) return false;
    const int corner = owner()->params[direction], foesCorner = FoesCorner(direction);
    // A negative corner is halved, since doubling would make it weaker.
    const double doubledCorner = corner > 0 ? 2 * corner : corner / 2.0;
    return corner <= foesCorner && doubledCorner > foesCorner;
  }
};

}  // namespace

std::unique_ptr<Skill> DoubleCorners(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Doubling>(owner, row);
}

}  // namespace battle
