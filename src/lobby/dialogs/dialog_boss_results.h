// The result of a boss fight or a portal trial, and its rewards.
#pragma once

#include <functional>
#include <string_view>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_BossResults : public Symbol {
 public:
  explicit Dialog_BossResults(Gui& gui) : Symbol(gui, "asset_dlg_boss_results") {}
  struct Result {
    bool victory = false;
    std::string_view text = {};
    std::uint32_t coins_amount = 0;
    const InventoryUnitCardSKU* boss_card_sku = nullptr;        // a card as prize; null if there is none
    const InventoryItem* boss_card_shards_container = nullptr;  // the card's shards; null if it is complete
    std::uint32_t shards_required = 0;
    std::string_view bonus_type = {};  // a resource, a card's id, or empty
    std::uint32_t bonus_amount = 0;    // shown if above 1
    bool enable_info_btn = false, disable_advice = false;
  };
  // `on_card_click_fn` is called when the player clicks a complete card.
  void fillup(ItemIcons& icons, const Result& result, std::function<void()> on_card_click_fn = {});

  Button &btn_close = child("btn_close"), &btn_info = child("wg_win.btn_info");
  Button &btn_rewads = child("btn_rewads"), &btn_rewads_x2 = child("btn_rewads_x2");  // hidden by fillup

 private:
  void showBonusAmount(const Result& result);

  DisplayObject &wg_victory_ = child("wg_victory"), &wg_defeat_ = child("wg_defeat"),
                &wg_win_ = child("wg_win"), &wg_lost_ = child("wg_lost"), &wg_advice_ = child("wg_advice");
  TextField &lbl_reason_ = child("lbl_reason"), &lbl_coins_ = child("wg_win.lbl_coins_value"),
            &lbl_bonus_ = child("wg_win.lbl_bonus"), &lbl_amount_ = child("wg_win.lbl_shards");
  Symbol& wg_bonus_frame_ = child("wg_win.wg_bonus_frame");
};

}  // namespace lobby
