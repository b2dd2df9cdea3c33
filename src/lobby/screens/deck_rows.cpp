#include "lobby/screens/deck_rows.h"

#include <algorithm>

#include "lobby/rules/all_items_database.h"

namespace lobby {

struct CardsOfCategory {
  std::uint32_t card_type;  // a CardCategoryType
  std::vector<std::uint32_t> tiers;
};
static const CardsOfCategory categories[] = {{CardCategoryType::UNIT, {1, 2, 3, 4, 5}},
                                             {CardCategoryType::UNIT, {CardTierType::NO_TIER}},
                                             {CardCategoryType::WEAPON, {1, 2, 3, 4, 5}},
                                             {CardCategoryType::SPELL, {1, 2, 3, 4, 5}},
                                             {CardCategoryType::SPECIAL, {CardTierType::NO_TIER}}};
static_assert(std::size(categories) == static_cast<std::size_t>(DeckCategory::NUM_CATEGORIES));

DeckRows::DeckRows(AllItemsDatabase& items, DeckCategory category) {
  const auto& [card_type, tiers] = categories[static_cast<std::size_t>(category)];
  for (const std::uint32_t tier : tiers) {
    Cards cards;
    for (const std::string& id : items.cards_by_tier[tier].retrieve(card_type)) {
      cards.push_back(items.find<InventoryCardSKU>(id));
    }

    const bool has_tier = tier != CardTierType::NO_TIER;
    if (has_tier) {
      if (!cards.empty()) addGroup(CardTierType::tier_names[tier], tier, sortElementalCards(cards));
    } else if (card_type == CardCategoryType::SPECIAL) {
      addGroup(CardTierType::tierless_name, tier, cards);  // all special cards are in one group
    } else {
      addFamilies(cards);
    }
  }
}

// Units without a tier get a group for each family, such as the bosses.
void DeckRows::addFamilies(const Cards& tierless_units) {
  for (const std::uint32_t subtier : CardSubtierType::SUPERUNIT_SUBTIERS) {
    Cards family;
    for (const InventoryCardSKU* card : tierless_units) {
      if (card->subtier == subtier) family.push_back(card);
    }
    addGroup(CardSubtierType::CategoryName(subtier), CardTierType::NO_TIER, sortElementalCards(family));
  }
}

// Adds a header with this caption, and below it the cards in rows.
void DeckRows::addGroup(const core::Text& caption, std::uint32_t tier, const Cards& cards) {
  headers_.push_back({.y = height_, .caption = caption, .tier = tier});
  height_ += header_height;

  for (std::size_t first = 0; first < cards.size(); first += columns) {
    Row row{.y = height_, .cards = {}};
    for (std::size_t column = 0; column < columns; ++column) {
      const std::size_t index = first + column;
      if (index < cards.size()) row.cards[column] = cards[index];
    }
    rows_.push_back(row);
    height_ += row_height;
  }
}

// Sorts the cards into four columns, one for each element. Returns them row by row, with null for each empty
// place.
DeckRows::Cards DeckRows::sortElementalCards(const Cards& cards) {
  std::array<Cards, CardElementType::MAX_ELEMENTS> by_element;
  for (const InventoryCardSKU* card : cards) {
    const auto& elemental = dynamic_cast<const InventoryElementalAffectedCardSKU&>(*card);
    by_element.at(elemental.element_type).push_back(card);
  }

  std::size_t num_rows = 0;  // as many as the longest column has
  for (const Cards& column : by_element) num_rows = std::max(num_rows, column.size());

  Cards sorted;
  for (std::size_t row = 0; row < num_rows; ++row) {
    for (const Cards& column : by_element) {
      const bool has_card = row < column.size();
      sorted.push_back(has_card ? column[row] : nullptr);
    }
  }
  return sorted;
}

}  // namespace lobby
