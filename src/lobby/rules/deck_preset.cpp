#include "lobby/rules/deck_preset.h"

#include <algorithm>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/log.h"
#include "runtime/record.h"
#include "runtime/text.h"

namespace lobby {

std::uint32_t DeckPreset::getCardsNumber(std::string_view id) const {
  const auto card = cards_.find(id);
  if (card == cards_.end()) return 0;
  return card->second;
}

void DeckPreset::setCardsNumber(const std::string& id, std::uint32_t amount) {
  setAmount(id, amount);
  has_unsaved_changes_ = true;
}

void DeckPreset::appendCard(const std::string& id, std::uint32_t amount) {
  const std::uint32_t old_amount = getCardsNumber(id);
  setCardsNumber(id, old_amount + amount);
}

// Sets the number of copies of a card. Unlike setCardsNumber, doesn't count as an unsaved change.
void DeckPreset::setAmount(const std::string& id, std::uint32_t amount) {
  if (amount > 0) {
    cards_[id] = amount;
  } else {
    cards_.erase(id);
  }
}

DeckPreset::Kind DeckPreset::kindOf(const std::string& id) const {
  const auto* card = items_->find<InventoryCardSKU>(id);
  ASSERT(card, id.c_str());
  if (card->category() == CardCategoryType::UNIT) return Kind::unit;
  if (card->category() == CardCategoryType::SPECIAL) return Kind::special;
  return Kind::support;
}

// Counts all copies of the cards of this kind.
std::uint32_t DeckPreset::copiesOfKind(Kind kind) const {
  std::uint32_t copies = 0;
  for (const auto& [id, amount] : cards_) {
    if (kindOf(id) == kind) copies += amount;
  }
  return copies;
}

std::vector<std::string> DeckPreset::idsOfKind(Kind kind) const {
  std::vector<std::string> ids;
  for (const auto& [id, amount] : cards_) {
    if (kindOf(id) == kind) ids.push_back(id);
  }
  return ids;
}

std::string DeckPreset::serialize() const {
  std::string text;
  for (const auto& [id, amount] : cards_) {
    if (!text.empty()) text += ';';
    text += id + ':' + std::to_string(amount);
  }
  return text;
}

void DeckPreset::deserialize(std::string_view source) {
  if (source.empty()) return;
  for (const std::string& entry : runtime::split(source, ";")) {
    const std::vector<std::string> parts = runtime::split(entry, ":");  // such as "c_red_monk", "2"
    ASSERT(parts.size() == 2, entry.c_str());
    const std::string& id = parts[0];
    const std::string_view amount = parts[1];
    setAmount(id, runtime::toInteger(amount));
  }
}

void DeckPreset::reinit(std::string_view source) {
  DeckPreset new_deck(*items_);
  new_deck.deserialize(source);  // may throw, and then changes nothing here
  *this = std::move(new_deck);
}

// `card` is null for cards that aren't in the catalogue. Decks of other players may contain them. They count
// as special cards.
static bridge::CardKind battleKindOf(const InventoryCardSKU* card) {
  const std::uint32_t category = card ? card->category() : CardCategoryType::SPECIAL;
  if (category == CardCategoryType::UNIT) return bridge::UNITS;
  if (category == CardCategoryType::SPELL) return bridge::SPELLS;
  if (category == CardCategoryType::WEAPON) return bridge::WEAPONS;
  return bridge::SPECIALS;
}

// Returns what the level adds to each value of a card. Units have four values, other cards only the first.
static bridge::Corners addedByLevel(const InventoryCardSKU* card, std::uint32_t level) {
  const auto* unit_kind = dynamic_cast<const InventoryUnitCardSKU*>(card);
  if (!unit_kind) return {static_cast<int>(level)};

  InventoryUnitCard unit(*unit_kind);
  unit.setLevel(level);
  bridge::Corners increases{};
  std::ranges::copy(unit.corners_grind, increases.begin());
  return increases;
}

std::pair<bridge::CardCounts, bridge::Grinds> DeckPreset::extractGameplayForm(
    const Cards& card_levels) const {
  // Both contain a separate list for each kind of card.
  bridge::CardCounts card_counts;
  bridge::Grinds grinds;  // what upgrades have added to the cards' values
  for (const auto& [id, amount] : cards_) {
    const auto* card = items_->find<InventoryCardSKU>(id);
    const bridge::CardKind kind = battleKindOf(card);
    card_counts[kind].push_back({id, static_cast<int>(amount)});

    const auto found = card_levels.find(id);
    const std::uint32_t level = found == card_levels.end() ? 0 : found->second;
    if (level > 0) grinds[kind][id] = addedByLevel(card, level);
  }
  return {std::move(card_counts), std::move(grinds)};
}

}  // namespace lobby
