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
  enum class Shifted { element, others };
  ElementShift(CardObjectUnit& owner, const SkillRow& row, Shifted shifted)
      : Skill(owner, row), shifted_(shifted) {}

  void Use(PausedResolution resolution) override {
    if (!isUsed) Shift();
    resolution.resume();
  }

 private:
  void Shift() {
    for (CardObjectUnit* unit : game.scene.units) {
      const Shifted kind = unit->cardInfo->element == row.element ? Shifted::element : Shifted::others;
      if (kind != shifted_ || Ignores(*unit)) continue;
      for (int& corner : unit->params) corner += row.amount;
      unit->UpdateParamsTexts();
      unit->face->markValues(row.amount > 0 ? yellow : red);
    }
    MarkUsed();
  }

  const Shifted shifted_;
};

}  // namespace

std::unique_ptr<Skill> ShiftElement(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ElementShift>(owner, row, ElementShift::Shifted::element);
}

std::unique_ptr<Skill> ShiftOthers(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<ElementShift>(owner, row, ElementShift::Shifted::others);
}

}  // namespace battle
