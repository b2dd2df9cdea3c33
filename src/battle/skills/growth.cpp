// Units whose corners grow once, when a card is played or a unit falls.
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/skills/rules.h"

namespace battle {

namespace {

class Growth : public Skill {
 public:
  // `event` is one of those that the game sends, such as EVENT_WEAPON_USED.
  Growth(CardObjectUnit& owner, const SkillRow& row, const char* event, bool pausesOnOtherSide = false)
      : Skill(owner, row), pausesOnOtherSide_(pausesOnOtherSide), originalTeam_(owner.team) {
    const auto onEvent = [this] {
      const bool isInHand = this->owner()->parentHub != nullptr;
      if (!isInHand) hasEventHappened_ = true;
    };
    listener_ = game.events.on(event, onEvent);
  }

  // Called before the fights, each time that the board is resolved. Lets the unit grow after the event that
  // its skill waits for.
  void Use(PausedResolution resolution) override {
    const bool hasChangedSides = owner()->team != originalTeam_;
    const bool isPaused = pausesOnOtherSide_ && hasChangedSides;
    if (!hasEventHappened_ || isPaused) return resolution.continueWithNextSkill();
    MarkUsed();
    owner()->ChangeParams(settings.amount);
    EndSkillAndResolveBoardAgain(resolution);
  }

  // Called when the skill ends.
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

// Returns the event that the game sends when a unit of this side is beaten.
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
  const int ownSide = owner.team;
  return std::make_unique<Growth>(owner, row, defeatEventOf(ownSide), /*pausesOnOtherSide=*/true);
}

SkillPtr GrowByKill(CardObjectUnit& owner, const SkillRow& row) {
  const int otherSide = 1 - owner.team;
  return std::make_unique<Growth>(owner, row, defeatEventOf(otherSide), /*pausesOnOtherSide=*/true);
}

}  // namespace battle
