#include "platform/inapp_purchase.h"

#include <cstdio>

#include "platform/login_platform.h"

namespace platform {

std::string InappPurchaseAttachment::MakePayload(std::uint32_t login_pid, const std::string& uid,
                                                 const std::string& currency_code, std::uint32_t price_x100) {
  return std::string(LoginPlatform::shortcodes.at(login_pid)) + ";" + uid + ";" + currency_code + ";" +
         std::to_string(price_x100);
}

std::string formatDisplayPrice(double price_x100) {
  char text[64];
  std::snprintf(text, sizeof text, "%.2f $", price_x100 / 100);
  return text;
}

}  // namespace platform
