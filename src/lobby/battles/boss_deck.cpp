#include "lobby/battles/boss_deck.h"

#include <algorithm>
#include <functional>

#include "lobby/battles/battle_cards.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/text.h"

namespace lobby {

BossDeck::BossDeck(const AllItemsDatabase& items, const Limits& limits, runtime::PRNG& level_chance,
                   runtime::PRNG& chance)
    : items_(items), limits_(limits), level_chance_(level_chance), deck_(items) {
  constexpr std::size_t num_weapons = 6, num_spells = DeckPreset::MAX_SUPPORT_CARDS - num_weapons;
  takeBest<InventoryUnitCard, InventoryUnitCardSKU>(CardCategoryType::UNIT, DeckPreset::MAX_UNIT_CARDS);
  takeBest<InventoryWeaponCard, InventoryWeaponCardSKU>(CardCategoryType::WEAPON, num_weapons);
  takeBest<InventorySpellCard, InventorySpellCardSKU>(CardCategoryType::SPELL, num_spells);
  takeSpecials(chance);
}

// Adds the strongest cards of a category to the deck. For the type arguments, see `candidatesOf`.
template <class LeveledCard, class CardKind>
void BossDeck::takeBest(std::uint32_t category, std::size_t amount) {
  std::vector<Candidate> candidates = candidatesOf<LeveledCard, CardKind>(category);
  std::ranges::stable_sort(candidates, std::greater(), &Candidate::strength);  // the strongest come first
  if (candidates.size() > amount) candidates.resize(amount);
  for (const Candidate& card : candidates) {
    deck_.appendCard(*card.id, 1);
    if (card.level > 0) levels_[*card.id] = card.level;
  }
}

// Returns all cards of a category that the boss may have, each as often as a deck may contain it. For spells,
// LeveledCard is InventorySpellCard, and CardKind is InventorySpellCardSKU, its catalogue entry.
template <class LeveledCard, class CardKind>
std::vector<BossDeck::Candidate> BossDeck::candidatesOf(std::uint32_t category) {
  std::vector<Candidate> candidates;
  const auto [min_level, max_level] = limits_.levels;
  const std::uint32_t best_tier = limits_.league + 1;  // league 0 can use the cards of tier 1
  for (std::uint32_t tier = best_tier; tier >= 1; --tier) {
    for (const std::string& id : items_.cards_by_tier[tier].retrieve(category)) {
      // Drawn even for cards that are skipped below, because the levels of the next cards depend on the
      // order.
      const auto level = static_cast<std::uint32_t>(level_chance_.InclusiveRange(min_level, max_level));
      const auto* kind = items_.find<CardKind>(id);
      if (kind->fused && !limits_.fused_units) continue;
      LeveledCard card(*kind);
      card.setLevel(level);
      const Candidate candidate{&id, level, /*strength=*/card.rankValue()};
      const std::uint32_t copies = kind->limit;
      candidates.insert(candidates.end(), copies, candidate);
    }
  }
  return candidates;
}

// Adds some of the golden cards that the boss may have.
void BossDeck::takeSpecials(runtime::PRNG& chance) {
  std::vector<std::string> variants = runtime::split(limits_.special_variants, " ");
  for (int i = 0; i < limits_.num_specials; ++i) {
    const std::string variant = takeRandomCard(variants, chance);  // such as "red_smash"
    deck_.appendCard("sp_" + variant, 1);
  }
}

}  // namespace lobby
