/*
 * Turns the rows of the price list into product ids and back. An id joins a category and a row's
 * position in it, so moving a row changes which product an id means. `storePrices` builds the ids
 * for clients; `findProduct` parses one, and returns a product with a null entry if no row matches
 * exactly.
 */
#include "server/products.h"

#include <nlohmann/json.hpp>

#include "platform/inapp_purchase.h"
#include "server/rules.h"

using runtime::member, runtime::Record, runtime::toUnsigned;

namespace server {

std::string Product::id() const { return category + "." + std::to_string(place); }

std::uint32_t Product::amount() const {
  const std::uint32_t regular = toUnsigned(member(entry, "amount"));
  const std::uint32_t bonus = toUnsigned(member(entry, "bonus"));
  return regular + bonus;
}

bool Product::isSubscription() const { return category == "vip"; }

// Returns the place in an id such as "emeralds.2"; 0 if it contains none.
static std::size_t placeInId(const std::string& id) {
  const std::size_t point = id.find('.');
  if (point == std::string::npos) return 0;
  const std::string place = id.substr(point + 1);
  return toUnsigned(Record(place));  // reads the number from the text
}

Product findProduct(const Rules& rules, const std::string& id) {
  // Static, because the returned product holds only a reference to its entry.
  static const Record missing;
  const std::string category = id.substr(0, id.find('.'));
  const std::size_t place = placeInId(id);
  const Record& entries = member(*rules.variables.inapp_pricelist, category);
  // Has to come before the access below, since `[]` on a const array doesn't check its index.
  if (place >= entries.size()) return {category, place, missing};

  const Product product{category, place, entries[place]};
  // Building the id again also rejects those without a point: "emeralds" is read as place 0, whose
  // id is "emeralds.0".
  const bool isWholeId = product.id() == id;  // false for ids such as "emeralds.2x"
  return isWholeId ? product : Product{category, place, missing};
}

Record storePrices(const Rules& rules) {
  Record list = Record::array();
  for (const auto& [category, entries] : rules.variables.inapp_pricelist->items()) {
    for (std::size_t place = 0; place < entries.size(); ++place) {
      const Record& entry = entries[place];
      const Product product{category, place, entry};
      const std::uint32_t cents = toUnsigned(member(entry, "price"));
      list.push_back({{"id", product.id()},
                      {"display_price", platform::formatDisplayPrice(cents)},
                      {"price_x100", cents},
                      {"amount", product.amount()},
                      {"description", member(entry, "description")}});
    }
  }
  return {{"currency_code", "USD"}, {"pricelist", std::move(list)}};
}

}  // namespace server
