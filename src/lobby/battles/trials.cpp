#include "lobby/battles/trials.h"

#include <algorithm>

#include "bridge/battle_kinds.h"
#include "lobby/data/game_session.h"

namespace lobby {

using Ids = std::vector<std::string>;

// The cards from which all others are fused
static Ids baseUnits(const AllItemsDatabase& items) {
  Ids units = items.unit_cards;
  std::erase_if(units, [&](const std::string& id) {
    const auto* kind = items.find<InventoryUnitCardSKU>(id);
    return kind->tierless() || kind->fused;
  });
  return units;
}

static std::string deckOf(const GameSession& session, const Ids& cards, std::uint32_t copies_of_each = 1) {
  DeckPreset deck(session.items);
  for (const std::string& id : cards) deck.appendCard(id, copies_of_each);
  return deck.serialize();
}

BattleData titanTrial(GameSession& session, runtime::PRNG& chance) {
  static constexpr char titan[] = "c_blue_titan";
  BattleData data = battleAgainstComputer(BattleKind::TITAN, session);
  auto& [player, computer] = data.players;
  player.deck = deckOf(session, {titan}, DeckPreset::MAX_UNIT_CARDS);
  player.hand.assign(handSize, titan);
  player.skilled_units = {titan};

  const Ids units = baseUnits(session.items);
  computer.deck = deckOf(session, units, /*copies_of_each=*/2);
  while (computer.hand.size() < handSize)
    computer.hand.push_back(units[chance.Exclusive(static_cast<std::uint32_t>(units.size()))]);
  return data;
}

BattleData mortalTrial(GameSession& session, runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::MORTAL, session);
  auto& [player, computer] = data.players;
  const Ids& spells = session.items.spell_cards;
  const Ids units = baseUnits(session.items);
  Ids pile = spells;  // with two copies of each
  pile.insert(pile.end(), spells.begin(), spells.end());
  while (player.hand.size() < handSize) player.hand.push_back(takeRandomCard(pile, chance));
  player.deck = deckOf(session, spells, /*copies_of_each=*/2) + ";" + deckOf(session, units);

  // The battle fills the board with both decks. The computer plays nothing, so any card will do for its hand.
  computer.deck = deckOf(session, units);
  computer.hand.assign(handSize, "c_red_musketer");
  return data;
}

// The strongest units come last, since the player's units meet them in this order.
static void drawTwentyUnits(const GameSession& session, BattleData::Player& computer, runtime::PRNG& chance) {
  static constexpr struct {
    std::size_t tier;
    std::int32_t min_level, max_level;
  } groups[] = {{2, 0, 2}, {3, 2, 4}, {4, 4, 7}, {5, 8, 8}};  // of five units each
  for (const auto& [tier, min_level, max_level] : groups) {
    Ids units_of_tier = session.items.cards_by_tier[tier].units;
    for (int i = 0; i < 5; ++i) {
      const std::string id = takeRandomCard(units_of_tier, chance);
      computer.card_levels[id] = static_cast<std::uint32_t>(chance.InclusiveRange(min_level, max_level));
      computer.hand.push_back(id);
    }
  }
}

BattleData powerTrial(GameSession& session, runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::POWER, session);
  auto& [player, computer] = data.players;
  DeckPreset deck = session.user.currentDeck();
  for (const std::string& id : deck.allSupportCardIds()) deck.setCardsNumber(id, 0);
  player.deck = deck.serialize();
  Ids units = deck.allUnitCardIds();
  while (player.hand.size() < handSize) {
    // The last unit stays, because a deck may have fewer different units than a hand.
    player.hand.push_back(units.size() > 1 ? takeRandomCard(units, chance) : units.front());
  }
  player.card_levels = extract_server_grinds(session, deck);  // "grinds" are levels
  std::erase_if(player.card_levels, [&](const auto& entry) {  // the deck may still contain special cards
    const auto& [id, level] = entry;
    const bool isUnit = session.items.find<InventoryUnitCardSKU>(id) != nullptr;
    return !isUnit;
  });

  drawTwentyUnits(session, computer, chance);
  computer.deck = deckOf(session, computer.hand);
  return data;
}

}  // namespace lobby
