// Random choices of cards and cells, for skills and golden cards.
#pragma once

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "battle/cards/card_cell.h"
#include "battle/game.h"
#include "runtime/prng.h"

namespace battle {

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

// Returns the free cells of `among` within reach of `centre`.
std::vector<CardCell*> FreeCellsNear(const CardCell& centre, const std::vector<CardCell*>& among);

// Draws a free cell within reach of `centre` that admits units of this element. Returns null if none does.
CardCell* PickFreeCellNear(const CardCell& centre, const std::string& unitsElement);

}  // namespace battle
