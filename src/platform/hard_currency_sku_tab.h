// What can be bought for money in one login: the server says what, the store for how much.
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
    const runtime::Record& server;  // categories with their entries
    const runtime::Record& store;   // anything but a list of prices: the server's prices hold
    double priceTierMod = 1;        // for prices of the server
    std::string language;           // code under which an entry may have its own title
    std::function<std::string(std::uint32_t amount)> amountInWords;  // for those without one
  };
  explicit HardCurrencySKUTab(const Sources& sources);

  const std::vector<InappSKU>& category(const std::string& id) const;  // empty for an unknown one
  const std::string& currency_code() const { return currencyCode_; }   // "": the server's prices

 private:
  std::string currencyCode_;
  std::map<std::string, std::vector<InappSKU>> categories_;
};

}  // namespace platform
