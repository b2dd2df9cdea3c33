#include "platform/inapp_purchase.h"

#include <cstdio>
#include <nlohmann/json.hpp>

#include "platform/login_platform.h"

namespace platform {

using runtime::member, runtime::Record;

std::string InappPurchaseAttachment::MakePayload(std::uint32_t loginPid, const std::string& uid,
                                                 const std::string& currencyCode, std::uint32_t priceX100) {
  const std::string loginPlatform(LoginPlatform::shortcodes.at(loginPid));  // such as "gp"
  return loginPlatform + ";" + uid + ";" + currencyCode + ";" + std::to_string(priceX100);
}

InappSubscription::InappSubscription(std::string platformId, const Record& data)
    : platform_id(std::move(platformId)),
      sku_id(runtime::toText(member(data, "item_id"))),
      period_days(runtime::toUnsigned(member(data, "period_days"))),
      period_end_date(runtime::toNumber(member(data, "period_end_unixtime_ms"))),
      period_end_gametime(runtime::toNumber(member(data, "period_end_gametime_ms")) * 0.001),
      pending_cancel(member(data, "pending_cancel") == true),
      deposit_required(member(data, "advice") == "deposit_funds") {}

std::string formatDisplayPrice(double priceX100) {
  const double price = priceX100 / 100;
  char text[64];
  std::snprintf(text, sizeof text, "%.2f $", price);
  return text;
}

std::optional<std::string> productTitle(const Record& product, const std::string& language) {
  const Record& title = member(product, "description");
  if (title.is_string()) return runtime::toText(title);

  const Record& translatedTitle = member(title, language);
  if (translatedTitle.is_string()) return runtime::toText(translatedTitle);
  return std::nullopt;
}

}  // namespace platform
