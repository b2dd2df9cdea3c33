// Units that change the corners of whole elements when they arrive.
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/colors.h"
#include "battle/game.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class ElementShift : public Skill {
 public:
  ElementShift(CardObjectUnit& owner, const SkillRow& row, bool sparesElement)
      : Skill(owner, row), sparesElement_(sparesElement) {}

  void Use(PausedResolution resolution) override {
    if (!isUsed) Shift();
    resolution.resume();
  }

 private:
  void Shift() {
    for (CardObjectUnit* unit : game.scene.units) {
      if ((unit->cardInfo->element == row.element) == sparesElement_ || Ignores(*unit)) continue;
      for (int& corner : unit->params) corner += row.amount;
      unit->UpdateParamsTexts();
      unit->face->markValues(row.amount > 0 ? yellow : red);
    }
    MarkUsed();
  }

  const bool sparesElement_;
};

}  // namespace

std::unique_ptr<Skill> ShiftElement(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ElementShift>(owner, row, false);
}

std::unique_ptr<Skill> ShiftOthers(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ElementShift>(owner, row, true);
}

}  // namespace battle
