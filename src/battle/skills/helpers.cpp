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
  if (!hand) {  // in modes without hands, cards fly to the upper corner of their side
    const double x = team == 0 ? 0 : game.screenWidth;
    return {x, 0};
  }

  const CardObject* newest = hand->lastAddedCard;
  const bool isNewestInHand = newest && newest->parentHub == hand;  // it may have been played
  const int lastSlot = Game::MAX_CARDS_IN_HAND - 1;
  const int slot = isNewestInHand ? newest->inHubID : lastSlot;
  return hand->localToGlobal(hand->slot(slot));
}

}  // namespace

std::vector<CardCell*> FreeCellsNear(const CardCell& centre, const std::vector<CardCell*>& among) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : among) {
    const bool isFree = cell->childCard == nullptr;
    const bool isOther = cell != &centre;
    if (isFree && isOther && withinReach(*cell, centre)) cells.push_back(cell);
  }
  return cells;
}

CardCell* PickFreeCellNear(const CardCell& centre, const std::string& unitsElement) {
  std::vector<CardCell*> cells;
  for (CardCell* cell : FreeCellsNear(centre, centre.game.scene.unitCells)) {
    if (cell->Admits(unitsElement)) cells.push_back(cell);
  }
  return PickRandomCell(centre.game, std::move(cells));
}

// Moving units, and cards that don't come from a hand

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
  for (int corner = 0; corner < 4; ++corner) copy.params[corner] += upgrades[corner];
  copy.UpdateParamsTexts();

  const bool lacksSkill = other.skill && !copy.skill;  // its side hasn't activated the skill for this card
  if (lacksSkill) {
    copy.isSkilled = true;       // the card is shown as one with a skill
    copy.CreateSkilledImages();  // also creates the skill itself
  }
  return copy;
}

// Lasting effects on a unit

void Freeze(CardObjectUnit& unit) {
  unit.damage = 0;           // only a switch: units attack if it is above 0
  constexpr int passes = 4;  // resolutions of the board; the freeze ends when the last one starts
  EffectHandle ice = EffectTemporaryFreezing(unit, passes);  // shows this number
  // Called each time that the resolution of the board starts. Returns false when the freeze is over.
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
  ++unit.hitPoints;  // each hit takes one
  EffectEnergyShield(unit);
}

void CancelDestructionForOneHealth(CardObjectUnit& unit) {
  std::erase(unit.game.mode->CARDS_TO_DESTROY, &unit);  // the units that will be defeated
  unit.isAttacked = unit.isShaking = false;
  unit.setPosition(unit.parentCell->position());  // the centre of its cell, around which it was shaking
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
  const runtime::Point placeOnScreen = placeOfReturn(game, team);
  const runtime::Point place = game.scene.toWorld(placeOnScreen);
  card.StopMove();
  card.isPreparedToRemove = true;  // makes SetDestination take the card off its cell
  card.SetDestination(place.x, place.y, Movement::steady, [arrived] { arrived(); });
}

void MakeRoomInHand(Game& game, int team) {
  UICardsHub* hand = game.gui.hub(team);
  if (hand) hand->ReturnCardToDeck(hand->lastAddedCard);
}

// Adds a card of the same kind to the hand. It has no skill, even if its side has activated one for it.
static CardObject& addWithoutSkill(UICardsHub& hand, const CardObject& original) {
  UICardsHub::Adding options;
  options.instantlyPosition = true;
  options.isClone = true;  // copies have no skill
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&original);
  const bool hasFixedCorners = unit && unit->cachedParams();  // set by a skill for the card in a hand
  if (hasFixedCorners) options.customParams = &unit->cachedParams().value();
  return *hand.AddCard(original.cardInfo, options);
}

void PutIntoHand(CardObject& card, int team, const Remake& remake) {
  UICardsHub* hand = card.game.gui.hub(team);
  if (hand) {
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
