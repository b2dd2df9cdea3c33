#include "lobby/battles/battle_cards.h"

#include "lobby/data/game_session.h"

namespace lobby {

// The player's deck

CardLevels extract_server_grinds(const GameSession& session, const DeckPreset& deck) {
  CardLevels levels;
  for (const auto& [id, copies] : deck.allIds()) {
    const InventoryCard* card = session.user.inventoryCard(id);  // null if the player doesn't own it
    if (card && card->level > 0) levels[id] = card->level;
  }
  return levels;
}

// Returns the units of the deck whose special skill the player has unlocked.
static std::vector<std::string> extract_skilled_units(const GameSession& session, const DeckPreset& deck) {
  std::vector<std::string> skilled_units;
  for (const std::string& id : deck.allUnitCardIds()) {
    const auto* card = dynamic_cast<const InventoryUnitCard*>(session.user.inventoryCard(id));
    const bool has_skill = card && card->fused_skill_level != 0;
    if (has_skill) skilled_units.push_back(id);
  }
  return skilled_units;
}

void addOwnDeck(BattleData& data, GameSession& session, runtime::PRNG& chance) {
  const DeckPreset& deck = session.user.currentDeck();
  BattleData::Player& player = data.players[0];
  player.deck = deck.serialize();
  player.card_levels = extract_server_grinds(session, deck);
  player.skilled_units = extract_skilled_units(session, deck);
  player.hand = form_hand(deck, chance);
}

// Hands

std::string takeRandomCard(std::vector<std::string>& from, runtime::PRNG& chance) {
  const std::uint32_t index = chance.Exclusive(static_cast<std::uint32_t>(from.size()));
  const std::string id = from[index];
  from.erase(from.begin() + index);
  return id;
}

// Adds copies of random cards until there are `amount`. An empty list stays empty.
static void fillUpWithCopies(std::vector<std::string>& cards, std::size_t amount, runtime::PRNG& chance) {
  while (!cards.empty() && cards.size() < amount) {
    const std::uint32_t index = chance.Exclusive(static_cast<std::uint32_t>(cards.size()));
    const std::string copy = cards[index];
    cards.push_back(copy);
  }
}

// Moves random cards from the pile to the hand, until the hand has this size or the pile is empty.
static void drawCards(std::vector<std::string>& hand, std::size_t size, std::vector<std::string>& pile,
                      runtime::PRNG& chance) {
  while (hand.size() < size && !pile.empty()) {
    hand.push_back(takeRandomCard(pile, chance));
  }
}

std::vector<std::string> form_hand(const DeckPreset& deck, runtime::PRNG& chance) {
  std::vector<std::string> units = deck.allUnitCardIds();
  std::vector<std::string> supports = deck.allSupportCardIds();  // spells and weapons
  constexpr std::size_t min_choice = 4;  // a hand has at most four units, and at most three other cards
  fillUpWithCopies(units, min_choice, chance);
  fillUpWithCopies(supports, min_choice, chance);

  const auto num_units = static_cast<std::size_t>(chance.InclusiveRange(3, 4));
  std::vector<std::string> hand;
  drawCards(hand, num_units, units, chance);
  drawCards(hand, hand_size, supports, chance);

  // A deck without units or without other cards isn't enough for a hand, so the drawn cards are repeated.
  for (std::size_t i = 0; hand.size() < hand_size && !hand.empty(); ++i) {
    const std::string copy = hand[i];
    hand.push_back(copy);
  }
  return hand;
}

}  // namespace lobby
