#include "lobby/dialogs/dialog_boss_results.h"

#include "core/formats.h"
#include "lobby/dialogs/card_prize.h"
#include "lobby/dialogs/resource_icon.h"

namespace lobby {

void Dialog_BossResults::fillup(ItemIcons& icons, const Result& result,
                                std::function<void()> on_card_click_fn) {
  const InventoryUnitCardSKU* card = result.boss_card_sku;
  const InventoryItem* shards = result.boss_card_shards_container;
  wg_victory_.visible = wg_win_.visible = result.victory;
  wg_defeat_.visible = !result.victory;
  lbl_reason_.setText(result.text);
  // A defeat is shown with the advice to build a stronger deck, or only with the picture of broken arms.
  wg_advice_.visible = !result.victory && !result.disable_advice;
  wg_lost_.visible = !result.victory && result.disable_advice;
  lbl_coins_.setText(core::FormatPrice(result.coins_amount));

  const bool hasBonus = card || !result.bonus_type.empty();
  wg_bonus_frame_.visible = hasBonus;
  lbl_bonus_.visible = hasBonus;
  showResource(wg_bonus_frame_, result.bonus_type);
  btn_info.visible = result.enable_info_btn;
  // Shows the number of the card's shards, or the amount of another bonus.
  lbl_amount_.visible = card ? shards != nullptr : result.bonus_amount > 1;
  if (!card) {
    lbl_amount_.setText("x" + std::to_string(result.bonus_amount));
  } else if (shards) {
    lbl_amount_.setText(std::to_string(shards->amount) + "/" + std::to_string(result.shards_required));
  }

  // Buttons for a rewarded ad, which brings more coins. The caller shows them while one is available.
  for (Button* button : {&btn_rewads, &btn_rewads_x2}) {
    button->visible = false;
    button->setEnabled(true);
  }

  wg_bonus_frame_.removeChild("card_icon");
  if (card) showCardPrize(wg_bonus_frame_, icons, *card, shards, std::move(on_card_click_fn));
}

}  // namespace lobby
