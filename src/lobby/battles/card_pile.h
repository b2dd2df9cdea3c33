// A pile of cards from which random ones are drawn.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "runtime/prng.h"

namespace lobby {

class CardPile {
 public:
  explicit CardPile(std::vector<std::string> card_ids) : cards_(std::move(card_ids)) {}

  const std::vector<std::string>& cards() const { return cards_; }  // those that haven't been drawn
  bool empty() const { return cards_.empty(); }
  std::string draw(runtime::PRNG& chance);  // removes a card; the pile mustn't be empty
  // Adds copies of random cards until there are `amount`. An empty pile stays empty.
  void fillUpWithCopies(std::size_t amount, runtime::PRNG& chance);

 private:
  std::size_t randomIndex(runtime::PRNG& chance) const;

  std::vector<std::string> cards_;
};

}  // namespace lobby
