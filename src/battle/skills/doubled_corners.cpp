// Units that double their corners against foes of a certain element, until the board has been resolved.
#include "battle/cards/card_object_unit.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class DoubleCornersSkill : public Skill {
 public:
  using Skill::Skill;

  // Called before the fights, each time that the board is resolved. Shows the element that the unit has to
  // meet, until the skill has acted.
  void Use(PausedResolution resolution) override {
    if (!isUsed()) {
      const bool isElementShown = lastingEffect.running();
      if (!isElementShown) lastingEffect = EffectSoughtElement(*owner(), settings.element);
      DoubleCornersThatThenWin();
    }
    resolution.continueWithNextSkill();
  }

 private:
  // Doubles corners until the end step if only that beats a foe of the skill's element: 3 becomes 6. Negative
  // corners are halved instead, since doubling would make them weaker: -4 becomes -2.
  void DoubleCornersThatThenWin() {
    Corners raises{};
    bool hasDoubledAny = false;
    for (int direction = 0; direction < 4; ++direction) {
      if (!winsOnlyIfDoubled(direction)) continue;
      hasDoubledAny = true;
      int& corner = owner()->params[direction];
      const bool isNegativeAndOdd = corner < 0 && corner % 2 != 0;
      if (isNegativeAndOdd) ++corner;  // so that it can be halved. This change stays: -5 becomes -4
      if (corner > 0) {
        raises[direction] = corner;
      } else {
        raises[direction] = -corner / 2;  // half of the distance to 0
      }
    }
    if (!hasDoubledAny) return;

    owner()->Raise(raises, CardObjectUnit::Until::endStep);
    owner()->UpdateParamsTexts();
    lastingEffect.end();  // the sign of the element
    MarkUsed();
  }

  // Whether the corner in this direction only beats a foe of the skill's element if it is doubled.
  bool winsOnlyIfDoubled(int direction) const {
    const CardObjectUnit* foe = FoeInDirection(direction);
    const bool isOfSoughtElement = foe && foe->cardInfo->element == settings.element;
    if (!isOfSoughtElement) return false;

    const int corner = owner()->params[direction];
    const int foesCorner = FoesCornerInDirection(direction);
    // A negative corner is halved, since doubling would make it weaker.
    const double doubledCorner = corner > 0 ? 2 * corner : corner / 2.0;
    const bool winsAnyway = corner > foesCorner;
    return !winsAnyway && doubledCorner > foesCorner;
  }
};

}  // namespace

SkillPtr DoubleCorners(CardObjectUnit& owner, const SkillRow& row) {
  return create<DoubleCornersSkill>(owner, row);
}

}  // namespace battle
