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
  Game& game = owner()->game;
  target.isPreparedToRemove = true;
  const auto onHit = [this, &game, &target] {
    const bool isMine = target.HasAction(Action::SUICIDE);
    if (!isMine) {
      // Defeats the unit at once, and makes the mode resolve the board.
      target.TakeHit(owner(), {.autoDefeat = true, .alwaysCheckResults = true});
      return;
    }
    const auto& explode = target.specialToggleHandler;  // what the mode has set for mines
    if (explode) explode(/*instigator=*/nullptr, target);
    game.scene.Remove(&target);
    game.mode->StartCalcs();  // resolves the board
  };
  EffectTitanBeam(*owner(), target, game.callback(onHit));
}

}  // namespace battle
