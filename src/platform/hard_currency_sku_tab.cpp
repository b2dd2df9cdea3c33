#include "platform/hard_currency_sku_tab.h"

#include <nlohmann/json.hpp>

namespace platform {

using runtime::member;
using runtime::Record;
using runtime::toText;
using runtime::toUnsigned;

static std::string titleOf(const Record& entry, const HardCurrencySKUTab::Sources& sources) {
  const Record& description = member(entry, "description");
  if (description.is_string()) return toText(description);
  if (const Record& text = member(description, sources.language); text.is_string()) return toText(text);
  return sources.amountInWords(toUnsigned(member(entry, "amount")) + toUnsigned(member(entry, "bonus")));
}

// The store's entry for a product; null if the store doesn't list it
static const Record& storeEntry(const Record& pricelist, const std::string& id) {
  for (const Record& entry : pricelist) {
    if (toText(member(entry, "id")) == id) return entry;
  }
  return member(pricelist, "");
}

HardCurrencySKUTab::HardCurrencySKUTab(const Sources& sources)
    : currencyCode_(toText(member(sources.store, "currency_code"))) {
  const Record& pricelist = member(sources.store, "pricelist");
  if (!sources.server.is_object()) return;
  for (const auto& [id, entries] : sources.server.items()) {
    std::vector<InappSKU>& category = categories_[id];
    for (const Record& entry : entries) {
      InappSKU sku;
      sku.id = id + "." + std::to_string(category.size());
      sku.title = titleOf(entry, sources);
      sku.base_amount = toUnsigned(member(entry, "amount"));
      sku.bonus_amount = toUnsigned(member(entry, "bonus"));
      sku.currency_code = currencyCode_;
      if (pricelist.is_array()) {
        const Record& price = storeEntry(pricelist, sku.id);
        sku.display_price = toText(member(price, "display_price"));
        sku.price = runtime::toNumber(member(price, "price_x100")) / 100;
        if (!price.is_null()) sku.raw_data = runtime::share(price);
      } else {
        const double price_x100 = runtime::toInteger(member(entry, "price")) * sources.priceTierMod;
        sku.display_price = formatDisplayPrice(price_x100);
        sku.price = price_x100 / 100;
        sku.raw_data = runtime::share(entry);
      }
      category.push_back(std::move(sku));
    }
  }
}

const std::vector<InappSKU>& HardCurrencySKUTab::category(const std::string& id) const {
  static const std::vector<InappSKU> none;
  const auto category = categories_.find(id);
  return category == categories_.end() ? none : category->second;
}

}  // namespace platform
