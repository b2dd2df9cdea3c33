#include "platform/inapp_purchase.h"

#include <cstdio>
#include <nlohmann/json.hpp>

#include "platform/login_platform.h"

namespace platform {

using runtime::member, runtime::Record;

std::string InappPurchaseAttachment::MakePayload(std::uint32_t login_pid, const std::string& uid,
                                                 const std::string& currency_code, std::uint32_t price_x100) {
  const std::string login_platform(LoginPlatform::shortcodes.at(login_pid));  // such as "gp"
  return login_platform + ";" + uid + ";" + currency_code + ";" + std::to_string(price_x100);
}

InappSubscription::InappSubscription(std::string platform_id, const Record& data)
    : platform_id(std::move(platform_id)),
      sku_id(runtime::toText(member(data, "item_id"))),
      period_days(runtime::toUnsigned(member(data, "period_days"))),
      period_end_date(runtime::toNumber(member(data, "period_end_unixtime_ms"))),
      period_end_gametime(runtime::toNumber(member(data, "period_end_gametime_ms")) * 0.001),
      pending_cancel(member(data, "pending_cancel") == true),
      deposit_required(member(data, "advice") == "deposit_funds") {}

std::string formatDisplayPrice(double price_x100) {
  const double price = price_x100 / 100;
  char text[64];
  std::snprintf(text, sizeof text, "%.2f $", price);
  return text;
}

}  // namespace platform
