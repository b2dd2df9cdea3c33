// What the rules of skills and special cards share.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "battle/card_info.h"
#include "battle/cards/card_cell.h"
#include "battle/done.h"
#include "battle/game.h"
#include "runtime/prng.h"

namespace battle {

class CardObjectSpell;
class CardObjectUnit;

// Draws a random candidate; null if there are none. `order` must sort them equally in both modules of a duel:
// by &CardCell::id, &CardObject::parentCellID or &CardObject::rank.
template <class T, class Order>
T* Pick(Game& game, std::vector<T*> candidates, Order order) {
  if (candidates.empty()) return nullptr;
  std::ranges::sort(candidates, {}, order);
  return candidates[game.prng->Inclusive(static_cast<std::uint32_t>(candidates.size() - 1))];
}

// The free cells of `among` within reach of `near`; if an element is given, only those that admit it.
std::vector<CardCell*> FreeCells(const std::vector<CardCell*>& among, const CardCell& near,
                                 const std::string& element = "");

// Moves a unit smoothly, with an effect. It takes the new cell at once.
void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived);

// Makes a unit of the same card and side, without a skill, which glides from a point to its cell.
CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived);

// Makes a spell that doesn't come from a hand. It lies face up in its cell at once and takes effect in the
// next spell step.
CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power);

// Lasting effects on a unit
void Freeze(CardObjectUnit& unit);  // it can't attack until the fourth pass from now
void Shield(CardObjectUnit& unit);  // it survives one more hit

// Keeps a beaten unit on its cell. Its side loses 1 health, as if the unit had fallen.
void KeepOnBoard(CardObjectUnit& unit);

// Replaces a unit by a copy of another: a new card on the first unit's side and cell, with the upgrades of
// both. It has a skill if the other unit still has one. The first unit is left without a cell.
CardObjectUnit& TakeShape(CardObjectUnit& unit, const CardObjectUnit& other);

// Returning cards to a hand. A card that flies there has left its cell, and a unit has lost its links and
// temporary raises. The hand's newest card goes back into the deck to make room.
void FlyToHand(CardObject& card, int team, Done arrived);  // to the place of the hand's newest card
void MakeRoomInHand(Game& game, int team);                 // returns the hand's newest card to the deck
struct Remake {
  bool withSkill = false;
  const Corners* corners = nullptr;  // kept, together with the upgrades; null: as on a new card
};
void PutIntoHand(CardObject& card, int team, const Remake& remake = {});  // as a new card; removes `card`

}  // namespace battle
