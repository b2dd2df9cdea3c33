// Units whose corners grow once, when a card is played or a unit falls.
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Growth : public Skill {
 public:
  Growth(CardObjectUnit& owner, const SkillRow& row, const char* event, bool keepsSide = false)
      : Skill(owner, row), keepsSide_(keepsSide), team_(owner.team) {
    listener_ = game.events.on(event, [this] { hasHappened_ |= !this->owner()->parentHub; });
  }

  void Use(PausedResolution resolution) override {
    if (!hasHappened_ || (keepsSide_ && owner()->team != team_)) return resolution.resume();
    MarkUsed();
    owner()->ChangeParams(row.amount);
    EndAndRestart(resolution);
  }
  void Clear() override {
    listener_.remove();
    Skill::Clear();
  }

 private:
  const bool keepsSide_;  // if true, the skill does nothing while its unit has changed sides
  const int team_;
  bool hasHappened_ = false;
  runtime::Listener listener_;
};

const char* fallOf(int team) {
  return team == 0 ? Game::EVENT_CARD_TEAM_0_ATTACKED : Game::EVENT_CARD_TEAM_1_ATTACKED;
}

}  // namespace

std::unique_ptr<Skill> GrowByWeapon(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, Game::EVENT_WEAPON_USED);
}

std::unique_ptr<Skill> GrowBySpell(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, Game::EVENT_DEBUFF_USED);
}

std::unique_ptr<Skill> GrowByLoss(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, fallOf(owner.team), true);
}

std::unique_ptr<Skill> GrowByKill(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, fallOf(1 - owner.team), true);
}

}  // namespace battle
