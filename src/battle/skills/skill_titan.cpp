#include "battle/skills/skill_titan.h"

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

void Skill_Titan::Fire(CardObjectUnit& target) {
  Game& game = owner()->game;
  target.isPreparedToRemove = true;
  EffectTitanBeam(*owner(), target, game.callback([this, &game, &target] {
    if (!target.HasAction(Action::SUICIDE))
      return target.TakeHit(owner(), {.autoDefeat = true, .alwaysCheckResults = true});
    if (target.specialToggleHandler) target.specialToggleHandler(nullptr, target);
    game.scene.Remove(&target);
    game.mode->StartCalcs();
  }));
}

}  // namespace battle
