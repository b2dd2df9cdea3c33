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
  // Returns the corner's value while it is doubled: 6 instead of 3. Negative corners are halved, since
  // doubling would make them weaker: -4 becomes -2, and so does -5.
  static int doubled(int corner) { return corner > 0 ? 2 * corner : corner / 2; }

  // Doubles corners until the end step if only that beats a foe of the skill's element.
  void DoubleCornersThatThenWin() {
    Corners raises{};
    bool hasDoubledAny = false;
    for (int direction = 0; direction < 4; ++direction) {
      if (!winsOnlyIfDoubled(direction)) continue;
      hasDoubledAny = true;
      int& corner = owner()->params[direction];
      const bool isNegativeAndOdd = corner < 0 && corner % 2 != 0;
      if (isNegativeAndOdd) ++corner;  // for good: -5 becomes -2 now, and -4 after the end step
      raises[direction] = doubled(corner) - corner;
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
    const bool winsAnyway = corner > foesCorner;
    return !winsAnyway && doubled(corner) > foesCorner;
  }
};

}  // namespace

SkillPtr DoubleCorners(CardObjectUnit& owner, const SkillRow& row) {
  return create<DoubleCornersSkill>(owner, row);
}

}  // namespace battle
