#include "lobby/vip_gate.h"

#include "lobby/client.h"
#include "lobby/rules/enums.h"

namespace lobby {

void checkVipStatusForClanManagement(Client& client, std::function<void()> on_allowed,
                                     std::function<void()> on_refused) {
  if (client.session->user.vipAccountActive()) return on_allowed();

  const auto on_shop_closed = [&client, on_allowed, on_refused] {
    const bool has_bought_vip = client.session->user.vipAccountActive();
    if (has_bought_vip) {
      on_allowed();
    } else {
      on_refused();
    }
  };
  const auto on_answer = [&client, on_refused, on_shop_closed](bool opens_shop) {
    if (!opens_shop) return on_refused();
    client.navigator.showShop(ShopItemType::CATEGORY_VIP, client.completionOnceIdle(on_shop_closed));
  };
  const core::Language& language = client.language;
  client.messages.showConfirmationBox(
      language.tr("VIP-АККАУНТ", "VIP ACCOUNT"),
      language.tr(
          "Для создания клана и управления им необходим действующий VIP-аккаунт. Открыть магазин?",
          "To create and manage a clan you need an active VIP account. Do you want to open the Magic Shop?"),
      on_answer);
}

}  // namespace lobby
