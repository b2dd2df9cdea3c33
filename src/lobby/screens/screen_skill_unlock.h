// Unlocks the special skill of a unit for emeralds. Tomes make it cheaper. Opened by `showUnitSkillUpgrade`.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_SkillUnlock : public Screen {
 public:
  explicit Screen_SkillUnlock(Gui& gui) : Screen(gui, "asset_dlg_skill_upgrade") {}
  // `upgrade_price` is in emeralds. The player owns `tomes`, and can use up to `max_tomes` of them.
  void fillup(ItemIcons& icons, const InventoryUnitCard& card, std::uint32_t upgrade_price,
              std::uint32_t tomes, std::uint32_t max_tomes);
  void setEmeraldsPrice(std::uint32_t price);
  void setTomesPutDown(std::uint32_t tomes);  // shows how many tomes the player has put into the slot
  void dontHaveTomesEnough();                 // lets the number of tomes flash red
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_tome_slot = child("btn_tome_slot"),
         &btn_tomes_info = child("btn_tomes_info"), &btn_unlock = child("btn_unlock");

 private:
  Symbol& wg_card_ = child("wg_card");
  DisplayObject &wg_skill_icon_frame_ = child("wg_skill_icon_frame"),
                &wg_tome_icon_ = child("btn_tome_slot.wg_tome_icon");
  TextField &lbl_skill_ = child("lbl_skill"), &lbl_note_ = child("lbl_note"),
            &lbl_tomes_value_ = child("lbl_tomes_value"),
            &lbl_tomes_put_down_ = child("btn_tome_slot.lbl_tomes_put_down"),
            &lbl_price_value_ = child("btn_unlock.lbl_price_value");
  const runtime::Rgb lbl_tomes_put_down_color_ = lbl_tomes_put_down_.style().color;
  std::uint32_t owned_tomes_ = 0;  // including those in the slot
};

}  // namespace lobby
