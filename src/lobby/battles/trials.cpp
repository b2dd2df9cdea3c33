#include "lobby/battles/trials.h"

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_cards.h"
#include "lobby/battles/card_pile.h"
#include "lobby/data/game_session.h"

namespace lobby {

using Ids = std::vector<std::string>;

// Returns the units from which all others are fused.
static Ids baseUnits(const AllItemsDatabase& items) {
  Ids base_units;
  for (const std::string& id : items.unit_cards) {
    const auto* unit = items.find<InventoryUnitCardSKU>(id);
    const bool is_base_unit = !unit->tierless() && !unit->fused;
    if (is_base_unit) base_units.push_back(id);
  }
  return base_units;
}

static const std::string& randomCard(const Ids& cards, runtime::PRNG& chance) {
  const std::uint32_t index = chance.Exclusive(static_cast<std::uint32_t>(cards.size()));
  return cards[index];
}

// Returns a deck of these cards, such as "c_blue_titan:20".
static std::string deckOf(const GameSession& session, const Ids& cards, std::uint32_t copies_of_each = 1) {
  DeckPreset deck(session.items);
  for (const std::string& id : cards) deck.appendCard(id, copies_of_each);
  return deck.serialize();
}

BattleData titanTrial(GameSession& session, runtime::PRNG& chance) {
  static constexpr char titan[] = "c_blue_titan";
  BattleData data = battleAgainstComputer(BattleKind::TITAN, session);
  auto& [player, computer] = data.players;
  player.deck = deckOf(session, {titan}, /*copies_of_each=*/DeckPreset::MAX_UNIT_CARDS);
  player.hand.assign(hand_size, titan);
  player.skilled_units = {titan};

  const Ids units = baseUnits(session.items);
  computer.deck = deckOf(session, units, /*copies_of_each=*/2);
  while (computer.hand.size() < hand_size) computer.hand.push_back(randomCard(units, chance));
  return data;
}

BattleData mortalTrial(GameSession& session, runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::MORTAL, session);
  auto& [player, computer] = data.players;
  const Ids& spells = session.items.spell_cards;
  Ids two_of_each = spells;
  two_of_each.insert(two_of_each.end(), spells.begin(), spells.end());
  CardPile pile(two_of_each);
  while (player.hand.size() < hand_size) player.hand.push_back(pile.draw(chance));

  // The battle fills the board with the units of both decks.
  const std::string units = deckOf(session, baseUnits(session.items));
  const std::string spell_deck = deckOf(session, spells, /*copies_of_each=*/2);
  player.deck = spell_deck + ";" + units;
  computer.deck = units;
  computer.hand.assign(hand_size, "c_red_musketer");  // any card will do, since the computer plays nothing
  return data;
}

// Gives the computer its units. The strongest ones come last, since the player's units meet them in this
// order.
static void drawTwentyUnits(const GameSession& session, BattleData::Player& computer, runtime::PRNG& chance) {
  constexpr int units_of_each_tier = 5;
  static constexpr struct {
    std::size_t tier;
    std::int32_t min_level, max_level;
  } groups[] = {{2, 0, 2}, {3, 2, 4}, {4, 4, 7}, {5, 8, 8}};
  for (const auto& [tier, min_level, max_level] : groups) {
    CardPile units_of_tier(session.items.cards_by_tier[tier].units);
    for (int i = 0; i < units_of_each_tier; ++i) {
      const std::string id = units_of_tier.draw(chance);
      const std::int32_t level = chance.InclusiveRange(min_level, max_level);
      computer.card_levels[id] = static_cast<std::uint32_t>(level);
      computer.hand.push_back(id);
    }
  }
}

// Returns a hand of random units. Different ones are preferred, but a deck may have too few for a hand: then
// the last one is repeated.
static Ids drawUnits(const Ids& units, runtime::PRNG& chance) {
  CardPile pile(units);
  Ids hand;
  while (hand.size() < hand_size && pile.cards().size() > 1) hand.push_back(pile.draw(chance));
  const std::string& last_unit = pile.cards().front();
  hand.resize(hand_size, last_unit);
  return hand;
}

// Returns the levels of the deck's units, without those of other cards.
static CardLevels levelsOfUnits(const GameSession& session, const DeckPreset& deck) {
  CardLevels unit_levels;
  for (const auto& [id, level] : extract_server_grinds(session, deck)) {
    const bool is_unit = session.items.find<InventoryUnitCardSKU>(id) != nullptr;
    if (is_unit) unit_levels[id] = level;
  }
  return unit_levels;
}

BattleData powerTrial(GameSession& session, runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::POWER, session);
  auto& [player, computer] = data.players;
  DeckPreset deck = session.user.currentDeck();
  for (const std::string& id : deck.allSupportCardIds()) deck.setCardsNumber(id, 0);  // no spells and weapons
  player.deck = deck.serialize();
  player.hand = drawUnits(deck.allUnitCardIds(), chance);
  player.card_levels = levelsOfUnits(session, deck);  // the deck may still contain golden cards

  drawTwentyUnits(session, computer, chance);
  computer.deck = deckOf(session, computer.hand);
  return data;
}

}  // namespace lobby
