#include "lobby/battles/raid_units.h"

#include <algorithm>
#include <array>

#include "lobby/battles/battle_data.h"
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
  const std::uint32_t highest_tier = league + 1;  // leagues count from 0, tiers from 1
  for (std::uint32_t tier = 1; tier <= highest_tier; ++tier) {
    for (const std::string& id : items.cards_by_tier[tier].units) {
      const auto* unit = items.find<InventoryUnitCardSKU>(id);
      const bool isOwned = !unit->fused || runtime::holds(forces.units, id);  // everybody has the base units
      if (isOwned) deck.setCardsNumber(id, unit->limit);
    }
  }
  // If these are too few for a hand, adds random copies.
  const std::vector<std::string> unit_ids = deck.allUnitCardIds();
  while (deck.unit_cards_num() < handSize) {
    deck.appendCard(unit_ids[chance.Exclusive(static_cast<std::uint32_t>(unit_ids.size()))], 1);
  }
  return deck;
}

// Returns the cards in random order.
static std::vector<std::string> toss(std::vector<std::string> cards, runtime::PRNG& chance) {
  std::vector<std::string> tossed;
  while (!cards.empty()) tossed.push_back(takeRandomCard(cards, chance));
  return tossed;
}

// Removes the unit with the strongest corner of this kind, and returns its id.
static std::string takeStrongest(std::vector<Unit>& units, Corner corner) {
  const auto strongest =
      std::ranges::max_element(units, {}, [&](const Unit& unit) { return unit.strength[corner]; });
  std::string id = strongest->id;
  units.erase(strongest);
  return id;
}

// Removes and returns three units: at least one that is strong on the one side, and one on the other.
static std::vector<std::string> takeTrio(std::vector<Unit>& units, Corner one_side, Corner other_side,
                                         runtime::PRNG& chance) {
  const std::string first = takeStrongest(units, one_side);
  const std::string second = takeStrongest(units, chance.Exclusive(2) ? one_side : other_side);
  const std::string third = takeStrongest(units, other_side);
  return toss({first, second, third}, chance);  // in random order
}

// The units of the deck, with upgraded corners. Corners that are 0 can't be upgraded.
static std::vector<Unit> unitsOf(const DeckPreset& deck, const AllItemsDatabase& items,
                                 const DeckPreset::Cards& levels) {
  std::vector<Unit> units;
  for (const std::string& id : items.unit_cards) {
    Unit unit{id, items.find<InventoryUnitCardSKU>(id)->default_corners};
    const auto level = levels.find(id);
    for (std::uint32_t& corner : unit.strength) {
      if (corner > 0 && level != levels.end()) corner += level->second;
    }
    units.insert(units.end(), deck.getCardsNumber(id), unit);
  }
  return units;
}

std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            bool toss_whole_hand) {
  const DeckPreset deck = make_custom_deck_preset(items, league, forces, chance);
  std::vector<Unit> units = unitsOf(deck, items, forces.card_levels);
  const std::vector<std::string> vertical = takeTrio(units, top, bottom, chance);
  std::vector<std::string> hand = takeTrio(units, left, right, chance);
  hand.insert(hand.end(), vertical.begin(), vertical.end());
  return toss_whole_hand ? toss(std::move(hand), chance) : hand;
}

}  // namespace lobby
