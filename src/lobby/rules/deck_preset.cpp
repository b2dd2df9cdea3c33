#include "lobby/rules/deck_preset.h"

#include "lobby/rules/all_items_database.h"
#include "runtime/lists.h"
#include "runtime/log.h"
#include "runtime/record.h"
#include "runtime/text.h"

namespace lobby {

std::uint32_t DeckPreset::getCardsNumber(std::string_view id) const {
  const auto card = cards_.find(id);
  return card == cards_.end() ? 0 : card->second;
}

void DeckPreset::setCardsNumber(const std::string& id, std::uint32_t amount) {
  setAmount(id, amount);
  has_unsaved_changes_ = true;
}

void DeckPreset::appendCard(const std::string& id, std::uint32_t amount) {
  setCardsNumber(id, getCardsNumber(id) + amount);
}

// Unlike setCardsNumber, doesn't count as an unsaved change.
void DeckPreset::setAmount(const std::string& id, std::uint32_t amount) {
  if (amount) {
    cards_[id] = amount;
  } else {
    cards_.erase(id);
  }
}

DeckPreset::Kind DeckPreset::kindOf(const std::string& id) const {
  const InventorySKU* kind = items_->find(id);
  ASSERT(kind, id.c_str());
  if (dynamic_cast<const InventoryUnitCardSKU*>(kind)) return Kind::unit;
  return dynamic_cast<const InventorySpecialCardSKU*>(kind) ? Kind::special : Kind::support;
}

std::uint32_t DeckPreset::copies(Kind kind) const {
  std::uint32_t copies = 0;
  for (const auto& [id, amount] : cards_) {
    if (kindOf(id) == kind) copies += amount;
  }
  return copies;
}

std::vector<std::string> DeckPreset::ids(Kind kind) const {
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
    const std::vector<std::string> id_and_amount = runtime::split(entry, ":");
    ASSERT(id_and_amount.size() == 2, entry.c_str());
    setAmount(id_and_amount[0], runtime::toInteger(std::string_view(id_and_amount[1])));
  }
}

void DeckPreset::reinit(std::string_view source) {
  DeckPreset new_deck(*items_);
  new_deck.deserialize(source);  // may throw, and then changes nothing here
  *this = std::move(new_deck);
}

// The index of a card's section in bridge::CardCounts and bridge::Grinds
static std::size_t sectionOf(const InventorySKU* kind) {
  enum : std::size_t { units, spells, specials, weapons };
  if (dynamic_cast<const InventoryUnitCardSKU*>(kind)) return units;
  if (dynamic_cast<const InventorySpellCardSKU*>(kind)) return spells;
  return dynamic_cast<const InventoryWeaponCardSKU*>(kind) ? weapons : specials;
}

// Returns what the level adds to each value of a card. Units have four values, other cards only the first.
static bridge::Corners addedByLevel(const InventorySKU* kind, std::uint32_t level) {
  const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(kind);
  if (!unit) return {static_cast<int>(level)};
  bridge::Corners increases{};
  for (std::size_t i = 0; i < increases.size(); ++i) {
    if (unit->default_corners[i] > 0) increases[i] = static_cast<int>(level);  // a value of 0 stays 0
  }
  return increases;
}

std::pair<bridge::CardCounts, bridge::Grinds> DeckPreset::extractGameplayForm(
    const Cards& card_levels) const {
  bridge::CardCounts card_counts;
  bridge::Grinds grinds;  // what the cards' levels add to their values
  for (const auto& [id, amount] : cards_) {
    const InventorySKU* kind = items_->find(id);
    const std::size_t section = sectionOf(kind);  // units, spells, specials or weapons
    card_counts[section].push_back({id, static_cast<int>(amount)});

    const auto level = card_levels.find(id);
    const bool is_upgraded = level != card_levels.end() && level->second > 0;
    if (is_upgraded) grinds[section][id] = addedByLevel(kind, level->second);
  }
  return {std::move(card_counts), std::move(grinds)};
}

}  // namespace lobby
