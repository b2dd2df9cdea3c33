#include "battle/skills/skill_titan.h"

#include "battle/board/scene.h"
#include "battle/cards/action.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"

namespace battle {

// Shoots at the card that the player has tapped. A unit is destroyed, and a mine explodes. The board is then
// resolved, after which the player can shoot again.
void Skill_Titan::Fire(CardObjectUnit& target) {
  target.isPreparedToRemove = true;
  const auto onHit = [this, &target] {
    const bool isMine = target.HasAction(Action::SUICIDE);
    if (isMine) {
      ExplodeMine(target);
    } else {
      // Defeats the unit at once, and makes the mode resolve the board.
      target.TakeHit(owner(), {.autoDefeat = true, .alwaysCheckResults = true});
    }
  };
  EffectTitanBeam(*owner(), target, game.callback(onHit));
}

// Called when the titan has hit a mine. The mine's handler shows the explosion, and costs the player health.
void Skill_Titan::ExplodeMine(CardObjectUnit& mine) {
  const auto& explode = mine.specialToggleHandler;
  if (explode) explode(/*instigator=*/nullptr, mine);
  game.scene.Remove(&mine);
  game.mode->StartCalcs();  // resolves the board
}

}  // namespace battle
