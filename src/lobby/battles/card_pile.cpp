/*
 * Draws random cards from a list, and can fill it up with copies.
 */
#include "lobby/battles/card_pile.h"

namespace lobby {

std::size_t CardPile::randomIndex(runtime::PRNG& chance) const {
  return chance.Exclusive(static_cast<std::uint32_t>(cards_.size()));
}

std::string CardPile::draw(runtime::PRNG& chance) {
  const auto card = cards_.begin() + static_cast<std::ptrdiff_t>(randomIndex(chance));
  const std::string id = *card;
  cards_.erase(card);
  return id;
}

void CardPile::fillUpWithCopies(std::size_t amount, runtime::PRNG& chance) {
  // Without the check for an empty pile, an index would be drawn from zero cards.
  while (!empty() && cards_.size() < amount) {
    const std::string copy = cards_[randomIndex(chance)];
    cards_.push_back(copy);
  }
}

}  // namespace lobby
