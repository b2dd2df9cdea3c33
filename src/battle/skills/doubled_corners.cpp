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
      const int cornerInFight = corner > 0 ? 2 * corner : corner / 2;
      // Halving drops the fraction, and doubling doesn't restore it: -5 fights as -2, and is -4 afterwards.
      if (corner < 0) corner = 2 * cornerInFight;
      raises[direction] = cornerInFight - corner;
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
