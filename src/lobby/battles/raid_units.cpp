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
  std::array<std::uint32_t, 4> strength;
};

}  // namespace

// Returns a deck with all units that this side can use, each as often as a deck may contain it.
static DeckPreset make_custom_deck_preset(const AllItemsDatabase& items, std::uint32_t league,
                                          const RaidForces& forces, runtime::PRNG& chance) {
  DeckPreset deck(items);
  for (std::uint32_t tier = 1; tier <= league + 1; ++tier) {
    for (const std::string& id : items.cards_by_tier[tier].units) {
      const auto* unit = items.find<InventoryUnitCardSKU>(id);
      if (!unit->fused || runtime::holds(forces.units, id)) deck.setCardsNumber(id, unit->limit);
    }
  }
  const std::vector<std::string> added = deck.allUnitCardIds();
  while (deck.unit_cards_num() < handSize) {
    deck.appendCard(added[chance.Exclusive(static_cast<std::uint32_t>(added.size()))], 1);
  }
  return deck;
}

static std::vector<std::string> toss(std::vector<std::string> cards, runtime::PRNG& chance) {
  std::vector<std::string> tossed;
  while (!cards.empty()) tossed.push_back(drawCard(cards, chance));
  return tossed;
}

std::vector<std::string> extract_best_units(const AllItemsDatabase& items, std::uint32_t league,
                                            const RaidForces& forces, runtime::PRNG& chance,
                                            bool toss_whole_hand) {
  const DeckPreset deck = make_custom_deck_preset(items, league, forces, chance);
  std::vector<Unit> units;
  for (const std::string& id : items.unit_cards) {
    Unit unit{id, items.find<InventoryUnitCardSKU>(id)->default_corners};
    const auto level = forces.grinds.find(id);
    for (std::uint32_t& corner : unit.strength) {
      if (corner > 0 && level != forces.grinds.end()) corner += level->second;
    }
    units.insert(units.end(), deck.getCardsNumber(id), unit);
  }

  const auto choose = [&](Corner corner) {
    const auto best =
        std::ranges::max_element(units, {}, [&](const Unit& unit) { return unit.strength[corner]; });
    std::string id = best->id;
    units.erase(best);
    return id;
  };
  const auto trio = [&](Corner one, Corner other) {
    const std::string first = choose(one), second = choose(chance.Exclusive(2) ? one : other);
    return toss({first, second, choose(other)}, chance);
  };
  const std::vector<std::string> vertical = trio(top, bottom);
  std::vector<std::string> hand = trio(left, right);
  hand.insert(hand.end(), vertical.begin(), vertical.end());
  return toss_whole_hand ? toss(std::move(hand), chance) : hand;
}

}  // namespace lobby
