// The store's price list: what players can buy with real money.
#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <string>

#include "runtime/record.h"

namespace server {

class Rules;

// A row of the list. Each category, such as "emeralds", has several.
struct Product {
  std::string category;
  std::size_t place;             // in the category's list, from 0
  const runtime::Record& entry;  // in the price list; null if there is no such product

  std::string id() const;  // such as "emeralds.2"
  std::uint32_t amount() const;
  bool isSubscription() const;
  // Subscriptions aren't sold like other products: see `changeSubscription`.
  bool isForSale() const { return !entry.is_null() && !isSubscription(); }
};

Product findProduct(const Rules& rules, const std::string& id);
runtime::Record storePrices(const Rules& rules);  // all products with their prices, as stores list them

}  // namespace server
