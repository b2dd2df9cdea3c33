#include "battle/skills/created_cards.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"

namespace battle {

void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived) {
  unit.StopMove();  // ends an earlier movement, during which the new destination would be ignored
  unit.TakeCell(cell);
  unit.blendMode = runtime::BlendMode::screen;  // brightens the unit during its flight
  EffectCloning(unit);                          // leaves afterimages behind the moving unit
  const auto onArrival = [&unit, arrived] {
    unit.blendMode = runtime::BlendMode::inherit;
    arrived();
  };
  unit.SetDestination(cell.x, cell.y, Movement::smooth, onArrival);
}

CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived) {
  Game& game = original.game;
  auto& copy = *game.make<CardObjectUnit>(*original.cardInfo, from.x, from.y, original.team);
  copy.isClone = true;  // has no skill
  copy.TakeCell(cell);
  game.scene.Add(&copy, game.scene.unitsContainer);
  if (!copy.isPlayers()) copy.CreateEnemyGlow();
  Glide(copy, cell, std::move(arrived));
  return copy;
}

CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power) {
  const CardInfo& info = *game.cards.find(card);
  auto& spell = *game.make<CardObjectSpell>(info, cell.x, cell.y, team);
  spell.customParameter = power;
  spell.callSupportPhase = false;  // it doesn't count as a played card
  spell.TakeCell(cell);
  game.scene.Add(&spell, game.scene.unitsContainer);
  spell.SetupInCell({.calcImmidiatly = false});  // doesn't resolve the board
  return spell;
}

CardObjectUnit& ReplaceByCopy(CardObjectUnit& unit, const CardObjectUnit& other) {
  Game& game = unit.game;
  CardCell& cell = *unit.parentCell;
  unit.parentCell = nullptr;  // the copy takes its place
  auto& copy = *game.make<CardObjectUnit>(*other.cardInfo, cell.x, cell.y, unit.team);
  copy.TakeCell(cell);
  game.scene.Add(&copy, game.scene.unitsContainer);  // sets the usual corners, with the upgrades of its side
  if (!copy.isPlayers()) copy.CreateEnemyGlow();

  // Also adds the upgrades of the original card.
  const Corners& upgrades = other.grinds;
  AddCorners(copy.params, upgrades);
  copy.UpdateParamsTexts();

  const bool lacksSkill = other.skill && !copy.skill;  // its side hasn't activated the skill for this card
  if (lacksSkill) {
    copy.isSkilled = true;       // the card is shown as one with a skill
    copy.CreateSkilledImages();  // also creates the skill itself
  }
  return copy;
}

}  // namespace battle
