#include "lobby/vip_gate.h"

#include "lobby/client.h"
#include "lobby/rules/enums.h"

namespace lobby {

void checkVipStatusForClanManagement(Client& client, std::function<void(bool)> answer) {
  if (client.session->user.vipAccountActive()) return answer(true);
  const core::Language& language = client.language;
  client.requests.showConfirmationBox(
      language.tr("VIP-АККАУНТ", "VIP ACCOUNT"),
      language.tr(
          "Для создания клана и управления им необходим действующий VIP-аккаунт. Открыть магазин?",
          "To create and manage a clan you need an active VIP account. Do you want to open the Magic Shop?"),
      [&client, answer = std::move(answer)](bool yes) {
        if (!yes) return answer(false);
        client.navigator.showShop(ShopItemType::CATEGORY_VIP, client.done([&client, answer] {
          answer(client.session->user.vipAccountActive());
        }));
      });
}

}  // namespace lobby
