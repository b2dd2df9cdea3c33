#include "platform/hard_currency_sku_tab.h"

#include <nlohmann/json.hpp>

namespace platform {

using runtime::member;
using runtime::Record;
using runtime::toText;
using runtime::toUnsigned;

// Sets the price from the store's price list. A product that isn't listed there has no price.
static void setStorePrice(InappSKU& sku, const Record& pricelist) {
  for (const Record& entry : pricelist) {
    if (toText(member(entry, "id")) != sku.id) continue;
    sku.display_price = toText(member(entry, "display_price"));
    sku.price = runtime::toNumber(member(entry, "price_x100")) / 100;
    sku.raw_data = runtime::share(entry);
    return;
  }
}

// Sets the price from the product's entry in the server's list, where it is in hundredths, such as cents.
// `priceTierMod` is the factor for this player's prices.
static void setServerPrice(InappSKU& sku, const Record& entry, double priceTierMod) {
  const double priceX100 = runtime::toInteger(member(entry, "price")) * priceTierMod;
  sku.display_price = formatDisplayPrice(priceX100);
  sku.price = priceX100 / 100;
  sku.raw_data = runtime::share(entry);
}

// Creates a product from its entry in the server's list.
static InappSKU makeProduct(const std::string& id, const Record& entry,
                            const HardCurrencySKUTab::Sources& sources) {
  InappSKU sku;
  sku.id = id;
  sku.base_amount = toUnsigned(member(entry, "amount"));
  sku.bonus_amount = toUnsigned(member(entry, "bonus"));
  const std::optional<std::string> title = productTitle(entry, sources.language);
  sku.title = title ? *title : sources.amountInWords(sku.total_amount());  // such as "500 emeralds"
  sku.currency_code = toText(member(sources.store, "currency_code"));

  const Record& pricelist = member(sources.store, "pricelist");
  if (pricelist.is_array()) {
    setStorePrice(sku, pricelist);
  } else {
    setServerPrice(sku, entry, sources.priceTierMod);
  }
  return sku;
}

HardCurrencySKUTab::HardCurrencySKUTab(const Sources& sources)
    : currencyCode_(toText(member(sources.store, "currency_code"))) {
  if (!sources.server.is_object()) return;  // the server lists no products
  for (const auto& [categoryId, entries] : sources.server.items()) {
    std::vector<InappSKU>& category = categories_[categoryId];
    for (const Record& entry : entries) {
      const std::string id = categoryId + "." + std::to_string(category.size());  // such as "emeralds.0"
      category.push_back(makeProduct(id, entry, sources));
    }
  }
}

const std::vector<InappSKU>& HardCurrencySKUTab::category(const std::string& id) const {
  static const std::vector<InappSKU> none;
  const auto found = categories_.find(id);
  if (found == categories_.end()) return none;
  return found->second;
}

}  // namespace platform
