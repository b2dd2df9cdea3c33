#include "lobby/battles/raid_units.h"

#include <algorithm>
#include <array>

#include "lobby/battles/battle_cards.h"
#include "lobby/battles/card_pile.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/lists.h"

namespace lobby {

enum Corner { top, right, bottom, left };

namespace {

struct Unit {
  std::string id;
  std::array<std::uint32_t, 4> strength;  // by Corner
};

}  // namespace

// Returns a deck with all units that this side can use, each as often as a deck may contain it.
static DeckPreset make_custom_deck_preset(const AllItemsDatabase& items, std::uint32_t league,
                                          const RaidForces& forces, runtime::PRNG& chance) {
  DeckPreset deck(items);
  const std::uint32_t highest_tier = highestTierIn(league);
  for (std::uint32_t tier = 1; tier <= highest_tier; ++tier) {
    for (const std::string& id : items.cards_by_tier[tier].units) {
      const auto* unit = items.find<InventoryUnitCardSKU>(id);
      const bool is_owned = !unit->fused || runtime::holds(forces.units, id);  // everybody has the base units
      if (is_owned) deck.setCardsNumber(id, unit->limit);
    }
  }

  // If these are too few for a hand, adds random copies.
  const std::vector<std::string> unit_ids = deck.allUnitCardIds();
  while (deck.unit_cards_num() < hand_size) {
    const std::uint32_t index = chance.Exclusive(static_cast<std::uint32_t>(unit_ids.size()));
    deck.appendCard(unit_ids[index], 1);
  }
  return deck;
}

// Returns the cards in random order.
static std::vector<std::string> toss(std::vector<std::string> cards, runtime::PRNG& chance) {
  CardPile pile(std::move(cards));
  std::vector<std::string> tossed;
  while (!pile.empty()) tossed.push_back(pile.draw(chance));
  return tossed;
}

// Removes the unit that is the strongest in this corner of its card, and returns the unit's id.
static std::string takeStrongest(std::vector<Unit>& units, Corner corner) {
  const auto is_weaker = [corner](const Unit& one, const Unit& other) {
    return one.strength[corner] < other.strength[corner];
  };
  const auto strongest = std::ranges::max_element(units, is_weaker);
  const std::string id = strongest->id;
  units.erase(strongest);
  return id;
}

// Removes three units and returns them in random order. The first has the strongest corner on `one_side`, the
// third on `other_side`, and the second on one of the two, at random.
static std::vector<std::string> takeTrio(std::vector<Unit>& units, Corner one_side, Corner other_side,
                                         runtime::PRNG& chance) {
  const std::string first = takeStrongest(units, one_side);
  const Corner random_side = chance.Exclusive(2) == 1 ? one_side : other_side;
  const std::string second = takeStrongest(units, random_side);
  const std::string third = takeStrongest(units, other_side);
  return toss({first, second, third}, chance);
}

// Returns the deck's units, one entry for each copy. The numbers in a card's corners are its strength, which
// rises with the card's level.
static std::vector<Unit> unitsOf(const DeckPreset& deck, const AllItemsDatabase& items,
                                 const DeckPreset::Cards& levels) {
  std::vector<Unit> units;
  for (const std::string& id : items.unit_cards) {
    const auto found = levels.find(id);
    const std::uint32_t level = found == levels.end() ? 0 : found->second;
    InventoryUnitCard card(*items.find<InventoryUnitCardSKU>(id));
    card.setLevel(level);
    const std::uint32_t copies = deck.getCardsNumber(id);
    units.insert(units.end(), copies, Unit{.id = id, .strength = card.corners()});
  }
  return units;
}

std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            HandOrder order) {
  const DeckPreset deck = make_custom_deck_preset(items, league, forces, chance);
  std::vector<Unit> units = unitsOf(deck, items, forces.card_levels);
  // The vertical trio gets the first choice, but is only played in round 2.
  const std::vector<std::string> vertical_trio = takeTrio(units, top, bottom, chance);
  const std::vector<std::string> horizontal_trio = takeTrio(units, left, right, chance);

  std::vector<std::string> hand = horizontal_trio;
  hand.insert(hand.end(), vertical_trio.begin(), vertical_trio.end());
  if (order == HandOrder::toss_whole_hand) return toss(hand, chance);
  return hand;
}

}  // namespace lobby
