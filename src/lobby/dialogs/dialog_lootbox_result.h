// The contents of the free gift that came with a package of emeralds.
#pragma once

#include <functional>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_LootboxResult : public Symbol {
 public:
  explicit Dialog_LootboxResult(Gui& gui) : Symbol(gui, "asset_dlg_lootbox_result") {}
  // `lootbox_type` is 0 for small, 1 for medium and 2 for big. The card is null if the gift contains none. If
  // `shards` is null, the card is complete and can be clicked; otherwise it takes `required` shards.
  void fillup(ItemIcons& icons, std::uint32_t lootbox_type, const InventoryUnitCardSKU* conquest_card_sku,
              const InventoryItem* shards, std::uint32_t required, std::function<void()> on_card_click_fn);

  Button &btn_close = child("btn_close"), &btn_info = child("btn_info");
};

}  // namespace lobby
