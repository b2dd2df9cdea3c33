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
  const auto onHit = [this, &game, &target] {
    const bool isExplosiveMine = target.HasAction(Action::SUICIDE);
    if (isExplosiveMine) {
      const auto& explode = target.specialToggleHandler;
      if (explode) explode(/*instigator=*/nullptr, target);
      game.scene.Remove(&target);
      game.mode->StartCalcs();
    } else {
      target.TakeHit(owner(), {.autoDefeat = true, .alwaysCheckResults = true});
    }
  };
  EffectTitanBeam(*owner(), target, game.callback(onHit));
}

}  // namespace battle
