#include "lobby/dialogs/dialog_lootbox_result.h"

#include "gui/gui.h"
#include "lobby/dialogs/card_prize.h"

namespace lobby {

void Dialog_LootboxResult::fillup(ItemIcons& icons, std::uint32_t lootbox_type,
                                  const InventoryUnitCardSKU* conquest_card_sku, const InventoryItem* shards,
                                  std::uint32_t required, std::function<void()> on_card_click_fn) {
  static constexpr const char* boxes[] = {"wg_type_small", "wg_type_medium", "wg_type_big"};
  for (std::uint32_t type = 0; type < std::size(boxes); ++type) {
    displayObject(boxes[type]).visible = type == lootbox_type;
  }
  Symbol& wg_frame = child("wg_frame");
  wg_frame.removeChild("card_icon");  // of the previous gift
  if (!conquest_card_sku) return;     // the gift contains no card, so nothing else is filled in

  TextField& lbl_shards = child("lbl_shards");
  const bool isComplete = !shards;
  lbl_shards.visible = !isComplete;
  btn_info.visible = !isComplete;
  if (shards) lbl_shards.setText(std::to_string(shards->amount) + "/" + std::to_string(required));
  textField("lbl_note")
      .setText(isComplete
                   ? gui.language.tr("Осколки из подарка завершили Карту Завоеваний!",
                                     "Your Conquest Card is complete!")
                   : gui.language.tr("В подарке вы нашли осколки:", "You've found some shards inside:"));
  showCardPrize(wg_frame, icons, *conquest_card_sku, shards, std::move(on_card_click_fn));
}

}  // namespace lobby
