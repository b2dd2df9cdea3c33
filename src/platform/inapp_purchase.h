// The products that the store sells for money, and the data that is sent to it with a purchase.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <string>

#include "runtime/record.h"

namespace platform {

struct InappSKU {
  std::string id;  // category and index, such as "emeralds.0"; also the product's id in the store
  std::string title = {};
  std::uint32_t base_amount = 0, bonus_amount = 0;
  double price = 0;                // in units of the currency
  std::string currency_code = {};  // "" if the price comes from the server
  std::string display_price = {};
  // The product's entry in the store's price list; null if it isn't listed there. If the store has no price
  // list, this is the server's entry.
  runtime::RecordPtr raw_data = {};

  std::uint32_t total_amount() const { return base_amount + bonus_amount; }
  std::uint32_t price_x100() const { return static_cast<std::uint32_t>(std::lround(price * 100)); }
};

struct InappPurchaseAttachment {
  // Returns a text that the store receives with the purchase, such as "gp;0A1B2C3D4E;RUB;9900": login
  // platform, player, currency and price.
  static std::string MakePayload(std::uint32_t loginPid, const std::string& uid,
                                 const std::string& currencyCode = "RUB", std::uint32_t priceX100 = 0);

  std::uint32_t cohort = 0, price_tier = 0;  // the player's cohort and price tier
  std::string encoded_payload = {};
  // From the server, for stores that need it to open a purchase
  std::optional<std::string> order_id = {}, txn_id = {};
};

struct InappPlatformCapabilities {
  enum : std::uint32_t {
    HAS_CANCEL_NOTIFICATION = 1,  // the store also reports cancelled purchases
    HAS_SUBSCRIPTIONS = 2,
    PRICE_TIERS_SUPPORTED = 4,
    REQUIRES_BOOTSTRAP = 8  // the server has to prepare each purchase
  };
};

// An active subscription, as the game server reports it
struct InappSubscription {
  InappSubscription(std::string platformId, const runtime::Record& data);

  std::string platform_id;  // the subscription's id in the store
  std::string sku_id;
  std::uint32_t period_days;
  double period_end_date;      // Unix time in milliseconds
  double period_end_gametime;  // the same time on the game clock, in seconds
  bool pending_cancel;         // the subscription won't be renewed
  bool deposit_required;
};

enum class InappSubscriptionAction { CREATE, RESUME, CANCEL };

std::string formatDisplayPrice(double priceX100);  // "0.99 $"
// Returns the title of a product of the game server, which may have one for each language. Not set if the
// product has none, and is named after its amount instead.
std::optional<std::string> productTitle(const runtime::Record& product, const std::string& language);

}  // namespace platform
