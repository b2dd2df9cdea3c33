#include "battle/skills/return_to_hand.h"

#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"

namespace battle {

namespace {

// Returns the position to which a card flies when it returns to this side's hand: the slot of the newest
// card, which makes room for it.
runtime::Point placeOfReturn(Game& game, int team) {
  const UICardsHub* hand = game.gui.side(team).hub;
  if (!hand) {  // in modes without hands, cards fly to the upper corner of their side
    const double x = team == 0 ? 0 : game.screenWidth;
    return {x, 0};
  }

  const CardObject* newest = hand->lastAddedCard();
  const bool isNewestInHand = newest && newest->parentHub == hand;  // it may have been played
  const int lastSlot = Game::MAX_CARDS_IN_HAND - 1;
  const int slot = isNewestInHand ? newest->inHubID : lastSlot;
  return hand->localToGlobal(hand->slot(slot));
}

}  // namespace

void FlyToHand(CardObject& card, int team, Done arrived) {
  Game& game = card.game;
  if (auto* unit = dynamic_cast<CardObjectUnit*>(&card)) {
    unit->isShaking = false;
    unit->EndCornerRaises();
    unit->links.RemoveAllAssists();
  }
  const runtime::Point placeOnScreen = placeOfReturn(game, team);
  const runtime::Point place = game.scene.toWorld(placeOnScreen);
  card.StopMove();
  card.isPreparedToRemove = true;  // makes SetDestination take the card off its cell
  card.SetDestination(place.x, place.y, Movement::steady, [arrived] { arrived(); });
}

void MakeRoomInHand(Game& game, int team) {
  UICardsHub* hand = game.gui.side(team).hub;
  if (hand) hand->ReturnCardToDeck(hand->lastAddedCard());
}

// Adds a card of the same kind to the hand. It has no skill, even if its side has activated one for it.
static CardObject& addWithoutSkill(UICardsHub& hand, const CardObject& original) {
  UICardsHub::Adding options{.instantlyPosition = true, .isClone = true};
  const auto* unit = dynamic_cast<const CardObjectUnit*>(&original);
  const bool hasFixedCorners = unit && unit->cachedParams();  // set by a skill for the card in a hand
  if (hasFixedCorners) options.customParams = &unit->cachedParams().value();
  return *hand.AddCard(original.cardInfo, options);
}

// Gives the new card these corners, and the upgrades and the level of the original.
static void keepCorners(CardObject& newCard, const Corners& corners, const CardObject& original) {
  newCard.params = corners;
  newCard.grinds = original.grinds;
  newCard.level = original.level;
  if (newCard.face) newCard.face->showValues(corners);
}

// Gives the card its skill, even if its side hasn't activated it.
static void giveSkill(CardObject& card) {
  card.isClone = false;
  card.isSkilled = true;
  card.CreateSkilledImages();  // also creates a unit's skill
}

void PutIntoHand(CardObject& card, int team, const Remake& remake) {
  UICardsHub* hand = card.game.gui.side(team).hub;
  if (hand) {
    CardObject& newCard = addWithoutSkill(*hand, card);
    if (remake.corners) keepCorners(newCard, *remake.corners, card);
    if (remake.withSkill) giveSkill(newCard);
  }
  card.game.scene.Remove(&card);
}

}  // namespace battle
