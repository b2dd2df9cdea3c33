// The products that can be bought for money. The server lists them, and the store sets the prices. A new
// table is created at each login.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "platform/inapp_purchase.h"

namespace platform {

class HardCurrencySKUTab {
 public:
  struct Sources {
    const runtime::Record& server;  // the server's products, by category
    const runtime::Record& store;   // the store's price list; if there is none, the server's prices apply
    double priceTierMod = 1;        // factor for the server's prices
    std::string language;           // a language code; entries may have a title in this language
    // Returns the title of entries that have none.
    std::function<std::string(std::uint32_t amount)> amountInWords;
  };
  explicit HardCurrencySKUTab(const Sources& sources);

  const std::vector<InappSKU>& category(const std::string& id) const;  // empty if there is no such category
  const std::string& currency_code() const { return currencyCode_; }   // "" if the server's prices apply

 private:
  std::string currencyCode_;
  std::map<std::string, std::vector<InappSKU>> categories_;
};

}  // namespace platform
