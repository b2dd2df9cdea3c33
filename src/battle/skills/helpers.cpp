#include "battle/skills/helpers.h"

#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/mode.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

namespace {

// Returns the position to which a card flies when it returns to this side's hand: the slot of the newest
// card, which makes room for it.
runtime::Point placeOfReturn(Game& game, int team) {
  const UICardsHub* hand = game.gui.hub(team);
  if (!hand) return {team == 0 ? 0.0 : game.screenWidth, 0};
  const CardObject* newest = hand->lastAddedCard;
  const bool isNewestInHand = newest && newest->parentHub == hand;
  const int slot = isNewestInHand ? newest->inHubID : Game::MAX_CARDS_IN_HAND - 1;
  return hand->localToGlobal(hand->slot(slot));
}

}  // namespace

std::vector<CardCell*> FreeCellsNear(const CardCell& centre, const std::vector<CardCell*>& among) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : among) {
    const bool isOtherFreeCell = cell != &centre && !cell->childCard;
    if (isOtherFreeCell && withinReach(*cell, centre)) cells.push_back(cell);
  }
  return cells;
}

CardCell* PickFreeCellNear(const CardCell& centre, const std::string& unitsElement) {
  std::vector<CardCell*> cells = FreeCellsNear(centre, centre.game.scene.unitCells);
  std::erase_if(cells, [&](const CardCell* cell) { return !cell->Admits(unitsElement); });
  return PickRandomCell(centre.game, std::move(cells));
}

// Moving units, and cards that don't come from a hand

void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived) {
  unit.StopMove();
  unit.TakeCell(cell);
  unit.blendMode = runtime::BlendMode::screen;
  EffectCloning(unit);  // leaves afterimages behind the moving unit
  unit.SetDestination(cell.x, cell.y, Movement::smooth, [&unit, arrived] {
    unit.blendMode = runtime::BlendMode::inherit;
    arrived();
  });
}

CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived) {
  Game& game = original.game;
  auto& copy = *game.make<CardObjectUnit>(*original.cardInfo, from.x, from.y, original.team);
  copy.isClone = true;
  copy.TakeCell(cell);
  game.scene.Add(&copy, game.scene.unitsContainer);
  if (copy.team != 0) copy.CreateEnemyGlow();
  Glide(copy, cell, std::move(arrived));
  return copy;
}

CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power) {
  auto& spell = *game.make<CardObjectSpell>(*game.cards.find(card), cell.x, cell.y, team);
  spell.customParameter = power;
  spell.callSupportPhase = false;  // it doesn't count as a played card
  spell.TakeCell(cell);
  game.scene.Add(&spell, game.scene.unitsContainer);
  spell.SetupInCell({.calcImmidiatly = false});
  return spell;
}

CardObjectUnit& ReplaceByCopy(CardObjectUnit& unit, const CardObjectUnit& other) {
  Game& game = unit.game;
  CardCell& cell = *unit.parentCell;
  unit.parentCell = nullptr;
  auto& copy = *game.make<CardObjectUnit>(*other.cardInfo, cell.x, cell.y, unit.team);
  copy.TakeCell(cell);
  game.scene.Add(&copy, game.scene.unitsContainer);
  if (copy.team != 0) copy.CreateEnemyGlow();
  for (int corner = 0; corner < 4; ++corner) copy.params[corner] += other.grinds[corner];
  copy.UpdateParamsTexts();
  if (other.skill && !copy.skill) {
    copy.isSkilled = true;
    copy.CreateSkilledImages();  // also creates the skill
  }
  return copy;
}

// Lasting effects on a unit

void Freeze(CardObjectUnit& unit) {
  constexpr int passes = 4;  // the freeze ends when the last of these passes starts
  unit.damage = 0;           // only a switch: units attack if it is above 0
  EffectHandle ice = EffectTemporaryFreezing(unit, passes);
  const auto onPass = [&unit, ice](int passesLeft) mutable {
    DecreaseCount(ice);
    const bool staysFrozen = passesLeft > 0 && !unit.isDestroyed;
    if (!staysFrozen) {
      unit.damage = 1;  // it can attack again
      ice.end();
    }
    return staysFrozen;
  };
  unit.game.mode->EFFECTS_COUNTERS.push_back({passes, onPass});
}

void Shield(CardObjectUnit& unit) {
  ++unit.hitPoints;
  EffectEnergyShield(unit);
}

void CancelDestructionForOneHealth(CardObjectUnit& unit) {
  std::erase(unit.game.mode->CARDS_TO_DESTROY, &unit);
  unit.isAttacked = unit.isShaking = false;
  unit.setPosition(unit.parentCell->position());
  unit.game.side(unit.team).ChangeHealth(-1);
}

// Returning cards to a hand

void FlyToHand(CardObject& card, int team, Done arrived) {
  Game& game = card.game;
  if (auto* unit = dynamic_cast<CardObjectUnit*>(&card)) {
    unit->isShaking = false;
    unit->EndCornerRaises();
    unit->RemoveAllAssists();
  }
  const runtime::Point place = game.scene.toWorld(placeOfReturn(game, team));
  card.StopMove();
  card.isPreparedToRemove = true;  // makes SetDestination take the card off its cell
  card.SetDestination(place.x, place.y, Movement::steady, [arrived] { arrived(); });
}

void MakeRoomInHand(Game& game, int team) {
  if (UICardsHub* hand = game.gui.hub(team)) hand->ReturnCardToDeck(hand->lastAddedCard);
}

// Adds the card without a skill, even if its side has one for it.
static CardObject& addWithoutSkill(UICardsHub& hand, const CardObject& original) {
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&original);
  const bool hasFixedCorners = unit && unit->cachedParams();  // set by a skill for the card in a hand
  const Corners* fixedCorners = hasFixedCorners ? &unit->cachedParams().value() : nullptr;
  return *hand.AddCard(original.cardInfo,
                       {.instantlyPosition = true, .isClone = true, .customParams = fixedCorners});
}

void PutIntoHand(CardObject& card, int team, const Remake& remake) {
  if (UICardsHub* hand = card.game.gui.hub(team)) {
    CardObject& newCard = addWithoutSkill(*hand, card);
    if (remake.corners) {
      newCard.params = *remake.corners;
      newCard.grinds = card.grinds;  // the upgrades, which these corners contain
      if (newCard.face) newCard.face->showValues(newCard.params);
    }
    if (remake.withSkill) {
      newCard.isClone = false;  // copies have no skill
      newCard.isSkilled = true;
      newCard.CreateSkilledImages();  // also creates a unit's skill
    }
  }
  card.game.scene.Remove(&card);
}

}  // namespace battle
