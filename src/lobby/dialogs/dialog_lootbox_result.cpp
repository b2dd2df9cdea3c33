#include "lobby/dialogs/dialog_lootbox_result.h"

#include "gui/gui.h"
#include "lobby/dialogs/card_prize.h"

namespace lobby {

void Dialog_LootboxResult::fillup(ItemIcons& icons, std::uint32_t lootbox_type,
                                  const InventoryUnitCardSKU* conquest_card_sku, const InventoryItem* shards,
                                  std::uint32_t required, std::function<void()> on_card_click_fn) {
  displayObject("wg_type_small").visible = lootbox_type == 0;
  displayObject("wg_type_medium").visible = lootbox_type == 1;
  displayObject("wg_type_big").visible = lootbox_type == 2;
  Symbol& wg_frame = child("wg_frame");
  wg_frame.removeChild("card_icon");  // of the previous gift
  if (!conquest_card_sku) return;     // the gift contains no card, so nothing else is filled in

  TextField& lbl_shards = child("lbl_shards");
  TextField& lbl_note = child("lbl_note");
  const bool is_complete = !shards;
  lbl_shards.visible = !is_complete;
  btn_info.visible = !is_complete;
  if (is_complete) {
    lbl_note.setText(
        gui.language.tr("Осколки из подарка завершили Карту Завоеваний!", "Your Conquest Card is complete!"));
  } else {
    lbl_note.setText(gui.language.tr("В подарке вы нашли осколки:", "You've found some shards inside:"));
    const std::string owned = std::to_string(shards->amount);
    lbl_shards.setText(owned + "/" + std::to_string(required));  // such as "3/10"
  }
  showCardPrize(wg_frame, icons, *conquest_card_sku, shards, std::move(on_card_click_fn));
}

}  // namespace lobby
