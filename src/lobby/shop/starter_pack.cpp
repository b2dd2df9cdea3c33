#include "lobby/shop/starter_pack.h"

#include "lobby/client.h"
#include "lobby/dialogs/dialog_starterpack.h"
#include "lobby/shop/store_purchases.h"

namespace lobby {

StarterPack::StarterPack(Client& client, StorePurchases& store) : client_(client), store_(store) {
  client.navigator.showStarterPack = [this] { showStarterPack(); };
}

void StarterPack::showStarterPack() {
  client_.track.CustomEvent(platform::Metric::OPENED_STARTERPACK);
  const auto& products = client_.prices->category(platform::StaticConfig::STARTER_PACK_SKU_ID);
  if (products.empty()) return;
  const ServerVariables& variables = client_.session->server_vars;
  const InventorySKU* booster = client_.items.find(variables.STARTERPACK_BOOSTER);
  ASSERT(booster, variables.STARTERPACK_BOOSTER.c_str());
  Dialog_StarterPack& dialog = client_.dialogs.get<Dialog_StarterPack>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_purchase, [this, sku = products.front()] {
    store_.inappPurchase(sku, [this](const runtime::RecordPtr& txn) {
      if (txn) store_.applyAndShowInappTransactionResult(txn, [] {});
    });
  });
  dialog.fillup(static_cast<std::uint32_t>(variables.STARTERPACK_COINS),
                static_cast<std::uint32_t>(variables.STARTERPACK_CATALYSTS), booster->name, products.front());
  const auto isOwned = [this] {
    return client_.session->user.inventoryGenericItem(platform::StaticConfig::STARTER_PACK_SKU_ID) != nullptr;
  };
  const auto closeIfBought = [this, &dialog, isOwned, owned_before = isOwned()] {
    if (isOwned() != owned_before) client_.frame.closeModalDialog(dialog);
  };
  // `fill` is called again when the dialog returns to the top, and when the player's data were updated.
  client_.frame.showModalDialog(dialog, {.fill = closeIfBought});
}

}  // namespace lobby
