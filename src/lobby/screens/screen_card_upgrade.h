// Forge and arsenal: an attempt to raise a card by one level. Opened by `showCardUpgrade`.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/rules/card_rules.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_CardUpgrade : public Screen {
 public:
  explicit Screen_CardUpgrade(Gui& gui);
  std::optional<std::string_view> title() const override;
  // Shows the card, and the price and the chances of the next attempt. No catalyst is used at first.
  void fillup(ItemIcons& icons, const ServerVariables& variables, const InventoryCard& card,
              const CardUpgrade& upgrade);
  void setBalances(std::uint32_t catalysts, std::uint32_t scrolls);
  void setChances(std::uint32_t success, std::uint32_t downgrade);  // percent
  void setCatalystUsed(bool on);                                    // by the next attempt
  bool catalystUsed() const { return catalyst_used_; }
  void setGearsTurning(bool on);  // during an attempt
  void update();                  // once a frame, turns the gears
  void cleanup();                 // call this when the player leaves the screen

  Button& btn_back = child("btn_back");
  Button& btn_upgrade = child("btn_upgrade");
  Button& btn_info = child("wg_downgrade.btn_info");  // explains downgrades

  // Catalysts and scrolls
  Button& btn_catalyst_slot = child("btn_catalyst_slot");
  Button& btn_purchase_catalysts = child("btn_purchase_catalysts");
  Button& btn_add_scrolls = child("wg_scrolls.btn_add_scrolls");
  Button& btn_catalysts_rewads = child("btn_catalysts_rewads");  // for rewarded ads
  Button& btn_scrolls_rewads = child("btn_scrolls_rewads");

  // The result of the last attempt
  DisplayObject& lbl_success = child("lbl_success");
  TextField& lbl_failure = child("lbl_failure");

 private:
  void showPrice(const CardUpgrade& upgrade);

  // The card, and the currency of its upgrades
  Symbol& wg_source_card_ = child("wg_source_card");
  TextField& lbl_info_ = child("lbl_info");
  DisplayObject& wg_scrolls_ = child("wg_scrolls");
  TextField& lbl_scrolls_ = child("wg_scrolls.lbl_scrolls");
  bool is_forge_ = true;  // for units; false in the arsenal, where spells and weapons are upgraded

  // The catalyst's slot
  DisplayObject& wg_catalyst_icon_ = child("btn_catalyst_slot.wg_catalyst_icon");
  DisplayObject& wg_catalyst_place_ = child("btn_catalyst_slot.wg_catalyst_place");
  TextField& lbl_catalysts_required_ = child("btn_catalyst_slot.lbl_catalysts_required");
  TextField& lbl_catalysts_value_ = child("lbl_catalysts_value");
  TextField& lbl_note_ = child("lbl_note");  // invites the player to add a catalyst, if that is possible
  bool catalyst_used_ = false;

  // The next attempt
  TextField& lbl_chance_ = child("lbl_chance");
  DisplayObject& wg_downgrade_ = child("wg_downgrade");
  TextField& lbl_downgrade_chance_ = child("wg_downgrade.lbl_chance");
  DisplayObject& wg_coin_icon_ = child("btn_upgrade.wg_coin_icon");
  DisplayObject& wg_scroll_icon_ = child("btn_upgrade.wg_scroll_icon");
  TextField& lbl_price_value_ = child("btn_upgrade.lbl_price_value");

  // The gears are visible while they turn.
  DisplayObject& wg_gears_anim_ = child("wg_gears_anim");
  const std::array<DisplayObject*, 3> wg_gears_{&displayObject("wg_gears_anim.wg_gear1"),
                                                &displayObject("wg_gears_anim.wg_gear2"),
                                                &displayObject("wg_gears_anim.wg_gear3")};
};

}  // namespace lobby
