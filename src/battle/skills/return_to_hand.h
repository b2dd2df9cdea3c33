// Returns cards from the board to a hand. Skills and golden cards take these three steps in different orders.
#pragma once

#include "battle/card_info.h"
#include "battle/done.h"

namespace battle {

class CardObject;
class Game;

// Lets the card fly to the place of the hand's newest card. This takes it off its cell, and ends a unit's
// links and temporary raises.
void FlyToHand(CardObject& card, int team, Done arrived);

// Returns the hand's newest card to the deck.
void MakeRoomInHand(Game& game, int team);

// Adds a new card of the same kind to the hand, and removes `card` from the board.
struct Remake {
  bool withSkill = false;  // independent of the skills that the side has activated
  // Corners that the card keeps, together with its upgrades. If this is null, it gets the corners of a new
  // card, or those that a skill has fixed for the hand.
  const Corners* corners = nullptr;
};
void PutIntoHand(CardObject& card, int team, const Remake& remake = {});

}  // namespace battle
