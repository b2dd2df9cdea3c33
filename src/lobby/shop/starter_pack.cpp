/*
 * Offers the first product of one price category in a dialog and passes a click on its button to
 * the store. The outcome takes two paths: a credited transaction goes back to the store for
 * delivery, while the dialog closes once the player's data show a change of ownership.
 */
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
  // Copied, because the click handler below still needs it after this function has returned.
  const platform::InappSKU product = products.front();
  const ServerVariables& variables = client_.session->server_vars;
  const InventorySKU* booster = client_.items.find(variables.STARTERPACK_BOOSTER);
  ASSERT(booster, variables.STARTERPACK_BOOSTER.c_str());

  Dialog_StarterPack& dialog = client_.dialogs.get<Dialog_StarterPack>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto on_result = [this](const runtime::RecordPtr& txn) {
    // Null also stands for a payment that is still being processed, so there is nothing to deliver
    // yet.
    const bool is_bought = txn != nullptr;
    if (is_bought) store_.applyAndShowInappTransactionResult(txn, /*on_close=*/[] {});
  };
  client_.frame.onClick(dialog.btn_purchase,
                        [this, product, on_result] { store_.inappPurchase(product, on_result); });

  const auto coins = static_cast<std::uint32_t>(variables.STARTERPACK_COINS);
  const auto catalysts = static_cast<std::uint32_t>(variables.STARTERPACK_CATALYSTS);
  dialog.fillup(coins, catalysts, booster->name, product);
  // Also called when the player's data were updated: the pack may have been bought on another device.
  const auto close_if_bought = [this, &dialog, was_owned = isOwned()] {
    // Compares with the state at opening: false then and true now closes the dialog, while equal
    // values leave it open.
    if (isOwned() != was_owned) client_.frame.closeModalDialog(dialog);
  };
  client_.frame.showModalDialog(dialog, {.fill = close_if_bought});
}

// Players who have bought the pack own this item.
bool StarterPack::isOwned() const {
  const User& user = client_.session->user;
  return user.inventoryGenericItem(platform::StaticConfig::STARTER_PACK_SKU_ID) != nullptr;
}

}  // namespace lobby
