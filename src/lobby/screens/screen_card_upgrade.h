// Forge and arsenal: an attempt to raise a card by one level. Opened by `showCardUpgrade`.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/rules/card_rules.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_CardUpgrade : public Screen {
 public:
  explicit Screen_CardUpgrade(Gui& gui);
  // Shows the card, and the price and the chances of the next attempt. No catalyst is used at first.
  void fillup(ItemIcons& icons, const ServerVariables& variables, const InventoryCard& card,
              const CardUpgrade& upgrade);
  void setBalances(std::uint32_t catalysts, std::uint32_t scrolls);
  void setChances(std::uint32_t success, std::uint32_t downgrade);  // percent
  void setGearsTurning(bool on);                                    // during an attempt
  void cleanup();  // call this when the player leaves the screen
  void update();   // once a frame
  bool catalystUsed() const { return catalyst_used_; }
  void setCatalystUsed(bool on);
  std::optional<std::string_view> title() const override;

  bool unit_mode = true;  // false for a spell or a weapon
  Button &btn_back = child("btn_back"), &btn_upgrade = child("btn_upgrade"),
         &btn_catalyst_slot = child("btn_catalyst_slot"),
         &btn_purchase_catalysts = child("btn_purchase_catalysts"),
         &btn_catalysts_rewads = child("btn_catalysts_rewads"),
         &btn_scrolls_rewads = child("btn_scrolls_rewads"), &btn_info = child("wg_downgrade.btn_info"),
         &btn_add_scrolls = child("wg_scrolls.btn_add_scrolls");
  DisplayObject& lbl_success = child("lbl_success");
  TextField& lbl_failure = child("lbl_failure");

 private:
  Symbol& wg_source_card_ = child("wg_source_card");
  DisplayObject &wg_catalyst_icon_ = child("btn_catalyst_slot.wg_catalyst_icon"),
                &wg_catalyst_place_ = child("btn_catalyst_slot.wg_catalyst_place"),
                &wg_downgrade_ = child("wg_downgrade"), &wg_scrolls_ = child("wg_scrolls"),
                &wg_gears_anim_ = child("wg_gears_anim"), &wg_coin_icon_ = child("btn_upgrade.wg_coin_icon"),
                &wg_scroll_icon_ = child("btn_upgrade.wg_scroll_icon");
  TextField &lbl_info_ = child("lbl_info"), &lbl_note_ = child("lbl_note"),
            &lbl_catalysts_required_ = child("btn_catalyst_slot.lbl_catalysts_required"),
            &lbl_catalysts_value_ = child("lbl_catalysts_value"), &lbl_chance_ = child("lbl_chance"),
            &lbl_downgrade_chance_ = child("wg_downgrade.lbl_chance"),
            &lbl_scrolls_ = child("wg_scrolls.lbl_scrolls"),
            &lbl_price_value_ = child("btn_upgrade.lbl_price_value");
  std::array<DisplayObject*, 3> wg_gears_{&displayObject("wg_gears_anim.wg_gear1"),
                                          &displayObject("wg_gears_anim.wg_gear2"),
                                          &displayObject("wg_gears_anim.wg_gear3")};
  bool catalyst_used_ = false;  // by the next attempt
};

}  // namespace lobby
