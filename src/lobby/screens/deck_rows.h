// The cards of a category, as the deck editor lists them: in rows of four, below a header for each tier or
// family.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "core/language.h"
#include "lobby/rules/enums.h"

namespace lobby {

class AllItemsDatabase;
struct InventoryCardSKU;

class DeckRows {
 public:
  static constexpr std::size_t columns = 4;
  static constexpr double header_height = 54, row_height = 240;

  struct Header {
    double y;
    core::Text caption;
    std::uint32_t tier;  // a CardTierType
  };
  struct Row {
    double y;
    std::array<const InventoryCardSKU*, columns> cards;  // null for an empty place
  };

  DeckRows() = default;  // an empty list
  DeckRows(AllItemsDatabase& items, DeckCategory category);

  const std::vector<Header>& headers() const { return headers_; }
  const std::vector<Row>& rows() const { return rows_; }
  double height() const { return height_; }

 private:
  using Cards = std::vector<const InventoryCardSKU*>;
  void addFamilies(const Cards& tierless_units);
  void addGroup(const core::Text& caption, std::uint32_t tier, const Cards& cards);
  static Cards sortElementalCards(const Cards& cards);

  std::vector<Header> headers_;
  std::vector<Row> rows_;
  double height_ = 0;
};

}  // namespace lobby
