#include "lobby/battles/battle_cards.h"

#include "lobby/battles/card_pile.h"
#include "lobby/data/game_session.h"

namespace lobby {

CardLevels extract_server_grinds(const GameSession& session, const DeckPreset& deck) {
  CardLevels levels;
  for (const auto& [id, copies] : deck.allIds()) {
    const InventoryCard* card = session.user.inventoryCard(id);
    if (!card) continue;  // the player doesn't own it
    const auto* special_card = dynamic_cast<const InventorySpecialCard*>(card);
    const bool is_black = special_card && special_card->black;
    const std::uint32_t level = is_black ? 1 : card->level();
    if (level > 0) levels[id] = level;
  }
  return levels;
}

std::vector<std::string> form_hand(const DeckPreset& deck, runtime::PRNG& chance) {
  CardPile units(deck.allUnitCardIds());
  CardPile supports(deck.allSupportCardIds());    // spells and weapons
  constexpr std::size_t enough_for_any_hand = 4;  // a hand has at most four units, and at most three others
  units.fillUpWithCopies(enough_for_any_hand, chance);
  supports.fillUpWithCopies(enough_for_any_hand, chance);

  const auto num_units = static_cast<std::size_t>(chance.InclusiveRange(3, 4));
  std::vector<std::string> hand;
  while (hand.size() < num_units && !units.empty()) hand.push_back(units.draw(chance));
  while (hand.size() < hand_size && !supports.empty()) hand.push_back(supports.draw(chance));

  // The hand of a deck with only one kind of cards isn't full yet. It repeats its cards, from the first on.
  for (std::size_t i = 0; hand.size() < hand_size && !hand.empty(); ++i) {
    const std::string copy = hand[i];
    hand.push_back(copy);
  }
  return hand;
}

}  // namespace lobby
