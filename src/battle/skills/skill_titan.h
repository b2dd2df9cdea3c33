// The titan of the shooting trial destroys what the player taps.
#pragma once

#include "battle/skills/skill.h"

namespace battle {

class Skill_Titan : public Skill {
 public:
  using Skill::Skill;
  void Fire(CardObjectUnit& target);

 private:
  void ExplodeMine(CardObjectUnit& mine);
};

}  // namespace battle
