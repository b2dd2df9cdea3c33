// Functions that the rules of skills and special cards share.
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

// Draws a random candidate. Returns null if there are none. In a duel, both players' games must draw the same
// one, so `order` has to sort the candidates identically in both, for example by &CardObject::rank.
template <class T, class Order>
T* PickRandomSortedBy(Game& game, std::vector<T*> candidates, Order order) {
  if (candidates.empty()) return nullptr;
  std::ranges::sort(candidates, {}, order);
  const auto lastIndex = static_cast<std::uint32_t>(candidates.size() - 1);
  const auto index = game.prng->Inclusive(lastIndex);  // from 0 to `lastIndex`
  return candidates[index];
}

// Draws one of these cards, each of which must be in a cell of its own. Returns null if there are none.
template <class Card>
Card* PickRandomCard(Game& game, std::vector<Card*> cardsOnBoard) {
  return PickRandomSortedBy(game, std::move(cardsOnBoard), &Card::parentCellID);
}

// Draws one of these cells. Returns null if there are none.
inline CardCell* PickRandomCell(Game& game, std::vector<CardCell*> cells) {
  return PickRandomSortedBy(game, std::move(cells), &CardCell::id);
}

// Whether a unit of this element can be placed in the cell. Some cells only admit one element.
inline bool isFreeFor(const CardCell& cell, const std::string& unitsElement) {
  return !cell.childCard && cell.Admits(unitsElement);
}
// The free cells of `among` within reach of `centre`
std::vector<CardCell*> FreeCellsNear(const CardCell& centre, const std::vector<CardCell*>& among);
// Draws a free cell within reach of `centre` that admits units of this element. Returns null if none does.
CardCell* PickFreeCellNear(const CardCell& centre, const std::string& unitsElement);

// Moves a unit to a cell with an animation. The unit occupies the cell at once, and `arrived` is called when
// it gets there.
void Glide(CardObjectUnit& unit, CardCell& cell, Done arrived);

// Creates a copy of a unit without its skill. The copy appears at the point `from` and glides to its cell.
CardObjectUnit& SendCopy(const CardObjectUnit& original, runtime::Point from, CardCell& cell, Done arrived);

// Creates a spell that doesn't come from a hand, face up on its cell. It takes effect the next time that
// spells are resolved.
CardObjectSpell& MakeSpell(Game& game, const char* card, CardCell& cell, int team, int power);

// The unit can't attack until the board has been resolved three more times.
void Freeze(CardObjectUnit& unit);
// The unit survives one more hit.
void Shield(CardObjectUnit& unit);

// Keeps a beaten unit from being destroyed. Its side loses 1 health, as if the unit had fallen.
void CancelDestructionForOneHealth(CardObjectUnit& unit);

// Replaces `unit` by a copy of `other` on the same cell, which fights for the side of `unit`. The copy has
// the upgrades of `other` in addition to those of its own side. It has a skill if `other` still has one.
// `unit` is left without a cell.
CardObjectUnit& ReplaceByCopy(CardObjectUnit& unit, const CardObjectUnit& other);

// Returning cards to a hand. The hand's newest card goes back into the deck to make room. FlyToHand takes a
// card off its cell, and ends a unit's links and temporary raises.
void FlyToHand(CardObject& card, int team, Done arrived);  // flies to the place of the hand's newest card
void MakeRoomInHand(Game& game, int team);                 // returns the hand's newest card to the deck
struct Remake {
  bool withSkill = false;
  // Corners that the card keeps, together with its upgrades. If it is null, it gets the usual corners of a
  // new card.
  const Corners* corners = nullptr;
};
// Adds a new card of the same kind to the hand, and removes `card` from the board.
void PutIntoHand(CardObject& card, int team, const Remake& remake = {});

}  // namespace battle
