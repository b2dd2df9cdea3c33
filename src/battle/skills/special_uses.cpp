// Special cards that leave no marker on their target.
#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/mode.h"
#include "battle/skills/helpers.h"
#include "battle/skills/skill.h"
#include "battle/skills/special.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

void Special_smash(CardObject&, CardObject& target, Done done) {
  const auto onArrival = [&target, done] {
    PutIntoHand(target, target.team, {.withSkill = target.skill != nullptr});
    done();
  };
  FlyToHand(target, target.team, target.game.callback(onArrival));
  MakeRoomInHand(target.game, target.team);
}

void Special_evaporate(CardObject&, CardObject& target, Done done) {
  Game& game = target.game;
  target.visible = false;
  if (target.name == "d_green_stench") {  // isn't in any deck, so it can't return to a hand
    EffectSpellSetup(target, target.position());
    game.scene.Remove(&target);
    return done();
  }
  game.sounds.PlaySound("card_fly");
  MakeRoomInHand(game, target.team);
  const auto onEvaporated = [&target, done] {
    PutIntoHand(target, target.team);
    done();
  };
  EffectSpellSetup(target, target.position(), game.callback(onEvaporated));
}

// Removes a unit, which flies to its side's corner of the screen as a ball and costs that side 1 health. This
// is neither a hit nor a defeat, so no skill, bomb or shield reacts.
void Special_deathcall(CardObject&, CardObject& target, Done done) {
  auto& unit = static_cast<CardObjectUnit&>(target);
  Game& game = unit.game;
  game.sounds.PlaySound("card_fly");
  unit.isShaking = false;
  unit.RemoveAllAssists();
  unit.visible = false;
  EffectElementBall(unit.cardInfo->element, unit);  // follows the unit, which is invisible
  const auto flyToCorner = [&unit, &game, done] {
    const runtime::Point corner = game.scene.cornerOf(unit.team);
    unit.SetDestination(corner.x, corner.y, Movement::steady, [&unit, &game, done] {
      game.side(unit.team).ChangeHealth(-1);
      game.scene.Remove(&unit);
      done();
    });
  };
  EffectCardDestroy(game, unit.cardInfo->element, unit.position(), game.callback(flyToCorner));
}

// Destroys a unit. Its side gains 1 health for that, instead of losing 1.
void Special_sacrifice(CardObject&, CardObject& target, Done done) {
  auto& unit = static_cast<CardObjectUnit&>(target);
  unit.game.sounds.PlaySound("card_fly");
  unit.isHealer = true;  // reverses the change of health
  unit.hitPoints = 1;    // removes the lives that a shield has added
  unit.RemoveAllAssists();
  // `done` would resolve the board now. Instead, `restartCalcs` does so when the unit has been destroyed.
  done.cancel();
  unit.Defeat({.restartCalcs = true});
}

void Special_clone(CardObject&, CardObject& target, Done done) {
  Game& game = target.game;
  CardCell* cell = PickRandomCell(game, FreeCellsNear(*target.parentCell, game.scene.unitCells));
  if (!cell) return done();
  SendCopy(static_cast<CardObjectUnit&>(target), target.position(), *cell, std::move(done));
}

void Special_offering(CardObject& user, CardObject&, Done done) {
  user.game.side(user.team).ChangeHealth(-1);
  ++user.game.mode->extraPhases;
  done();
}

}  // namespace battle
