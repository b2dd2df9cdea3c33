#include "lobby/dialogs/dialog_boss_results.h"

#include "core/formats.h"
#include "lobby/dialogs/card_prize.h"
#include "lobby/dialogs/resource_icon.h"

namespace lobby {

void Dialog_BossResults::fillup(ItemIcons& icons, const Result& result,
                                std::function<void()> on_card_click_fn) {
  wg_victory_.visible = result.victory;
  wg_win_.visible = result.victory;
  wg_defeat_.visible = !result.victory;
  lbl_reason_.setText(result.text);
  // A defeat is shown with the advice to build a stronger deck, or only with the picture of broken arms.
  wg_advice_.visible = !result.victory && !result.disable_advice;
  wg_lost_.visible = !result.victory && result.disable_advice;
  lbl_coins_.setText(core::FormatPrice(result.coins_amount));
  btn_info.visible = result.enable_info_btn;

  // Buttons for a rewarded ad, which brings more coins. The caller shows them while one is available.
  for (Button* button : {&btn_rewads, &btn_rewads_x2}) {
    button->visible = false;
    button->setEnabled(true);
  }

  const InventoryUnitCardSKU* card = result.boss_card_sku;
  const bool has_bonus = card || !result.bonus_type.empty();
  wg_bonus_frame_.visible = has_bonus;
  lbl_bonus_.visible = has_bonus;
  showResource(wg_bonus_frame_, result.bonus_type);  // hides the icon unless the bonus is a resource
  showBonusAmount(result);
  // Removes the card of the previous result, which may have been clickable.
  wg_bonus_frame_.removeChild("card_icon");
  wg_bonus_frame_.onClick({});
  wg_bonus_frame_.setClickable(false);
  if (card) {
    const InventoryItem* shards = result.boss_card_shards_container;
    showCardPrize(wg_bonus_frame_, icons, *card, shards, std::move(on_card_click_fn));
  }
}

// Shows how many shards of a card the player has, such as "3/10", or the amount of another bonus, such as
// "x5".
void Dialog_BossResults::showBonusAmount(const Result& result) {
  const bool is_card = result.boss_card_sku;
  if (!is_card) {
    lbl_amount_.visible = result.bonus_amount > 1;
    lbl_amount_.setText("x" + std::to_string(result.bonus_amount));
    return;
  }

  const InventoryItem* shards = result.boss_card_shards_container;
  const bool is_complete = !shards;
  lbl_amount_.visible = !is_complete;
  if (is_complete) return;
  const std::string owned = std::to_string(shards->amount);
  const std::string required = std::to_string(result.shards_required);
  lbl_amount_.setText(owned + "/" + required);
}

}  // namespace lobby
