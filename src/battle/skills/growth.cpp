// Units whose corners grow once, when a card is played or a unit falls.
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Growth : public Skill {
 public:
  Growth(CardObjectUnit& owner, const SkillRow& row, const char* event, bool pausesOnOtherSide = false)
      : Skill(owner, row), pausesOnOtherSide_(pausesOnOtherSide), originalTeam_(owner.team) {
    listener_ = game.events.on(event, [this] {
      const bool isInHand = this->owner()->parentHub != nullptr;
      if (!isInHand) hasEventHappened_ = true;
    });
  }

  // Lets the unit grow after the event that its skill waits for, such as the use of a weapon.
  void Use(PausedResolution resolution) override {
    const bool isPaused = pausesOnOtherSide_ && owner()->team != originalTeam_;
    if (!hasEventHappened_ || isPaused) return resolution.continueWithNextSkill();
    MarkUsed();
    owner()->ChangeParams(settings.amount);
    EndSkillAndResolveBoardAgain(resolution);
  }
  void Clear() override {
    listener_.remove();
    Skill::Clear();
  }

 private:
  const bool pausesOnOtherSide_;  // if true, the skill does nothing while its unit has changed sides
  const int originalTeam_;
  bool hasEventHappened_ = false;  // while the unit was on the board
  runtime::Listener listener_;
};

const char* defeatEventOf(int team) {
  return team == 0 ? Game::EVENT_CARD_TEAM_0_ATTACKED : Game::EVENT_CARD_TEAM_1_ATTACKED;
}

}  // namespace

SkillPtr GrowByWeapon(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, Game::EVENT_WEAPON_USED);
}

SkillPtr GrowBySpell(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, Game::EVENT_DEBUFF_USED);
}

SkillPtr GrowByLoss(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, defeatEventOf(owner.team), /*pausesOnOtherSide=*/true);
}

SkillPtr GrowByKill(CardObjectUnit& owner, const SkillRow& row) {
  return std::make_unique<Growth>(owner, row, defeatEventOf(1 - owner.team), /*pausesOnOtherSide=*/true);
}

}  // namespace battle
