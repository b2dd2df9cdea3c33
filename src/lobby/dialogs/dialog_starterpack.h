// A special offer for players who have never paid.
#pragma once

#include "lobby/dialogs/view.h"
#include "platform/inapp_purchase.h"

namespace lobby {

class Dialog_StarterPack : public Symbol {
 public:
  explicit Dialog_StarterPack(Gui& gui) : Symbol(gui, "asset_dlg_starterpack") {}
  // Shows what the pack contains. `sku` is the product in the platform's store.
  void fillup(std::uint32_t num_coins, std::uint32_t num_catalysts, std::string_view booster_name,
              const platform::InappSKU& sku);

  Button &btn_purchase = child("btn_purchase"), &btn_close = child("btn_close");
};

}  // namespace lobby
