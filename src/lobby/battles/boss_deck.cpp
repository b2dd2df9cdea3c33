/*
 * Builds a boss's deck by ranking cards rather than drawing them. For one category at a time, the
 * cards that the boss may have get random levels, are sorted by strength and cut to the number of
 * places. Golden cards are then drawn at random. The levels come from a generator of their own, so
 * with the same items, limits and seed they stay the same whichever golden cards are drawn.
 */
#include "lobby/battles/boss_deck.h"

#include <algorithm>
#include <functional>

#include "lobby/battles/card_pile.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"

namespace lobby {

namespace {

struct BossCard {
  std::string id;
  std::uint32_t level;
  double strength;
};

}  // namespace

// Returns all cards of a category that the boss may have, each as often as a deck may contain it.
static std::vector<BossCard> cardsForBoss(std::uint32_t category, const AllItemsDatabase& items,
                                          const BossDeckLimits& limits, runtime::PRNG& level_chance) {
  std::vector<BossCard> cards;
  const std::uint32_t best_tier = highestTierIn(limits.league);
  // From the best tier down, so that the stable sort later keeps higher tiers first among equally
  // strong cards. Tier 0 is left out.
  for (std::uint32_t tier = best_tier; tier >= 1; --tier) {
    for (const std::string& id : items.cards_by_tier[tier].retrieve(category)) {
      // Drawn even for cards that are skipped below, because the levels of the next cards depend on the
      // order.
      const std::int32_t level = level_chance.InclusiveRange(limits.levels.min, limits.levels.max);
      const auto* kind = items.find<InventoryCardSKU>(id);
      if (kind->fused && !limits.fused_units) continue;

      const std::unique_ptr<InventoryCard> card = kind->newCard();
      card->setLevel(static_cast<std::uint32_t>(level));
      const std::uint32_t copies = kind->limit;
      cards.insert(cards.end(), copies, {.id = id, .level = card->level(), .strength = card->rankValue()});
    }
  }
  return cards;
}

static void addStrongest(std::size_t amount, std::vector<BossCard> cards, BossDeck& deck) {
  std::ranges::stable_sort(cards, std::greater(), &BossCard::strength);  // the strongest come first
  // With fewer cards than places, all of them are taken.
  if (cards.size() > amount) cards.resize(amount);
  for (const BossCard& card : cards) {
    deck.cards.appendCard(card.id, 1);
    if (card.level > 0) deck.levels[card.id] = card.level;
  }
}

BossDeck bossDeck(const AllItemsDatabase& items, const BossDeckLimits& limits, runtime::PRNG& level_chance,
                  runtime::PRNG& chance) {
  BossDeck deck{.cards = DeckPreset(items), .levels = {}};
  const auto cards_of = [&](std::uint32_t category) {
    return cardsForBoss(category, items, limits, level_chance);
  };
  constexpr std::size_t num_weapons = 6, num_spells = DeckPreset::MAX_SUPPORT_CARDS - num_weapons;
  // The three calls share `level_chance`, so another order would give the cards other levels.
  addStrongest(DeckPreset::MAX_UNIT_CARDS, cards_of(CardCategoryType::UNIT), deck);
  addStrongest(num_weapons, cards_of(CardCategoryType::WEAPON), deck);
  addStrongest(num_spells, cards_of(CardCategoryType::SPELL), deck);

  // A copy of the ids. Each draw removes one, so an id that is listed once can't come twice.
  CardPile golden_cards(limits.golden_cards);
  for (std::size_t i = 0; i < limits.num_golden_cards; ++i) {
    deck.cards.appendCard(golden_cards.draw(chance), 1);
  }
  return deck;
}

}  // namespace lobby
