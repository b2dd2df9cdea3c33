// The laboratory, in which a unit and a golden card are fused into a new unit. Opened by `showFusing`.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/screens/screen.h"

namespace lobby {

class Screen_Fusing : public Screen {
 public:
  explicit Screen_Fusing(Gui& gui) : Screen(gui, "asset_dlg_fusing") {}
  // `base_card` has the required level, `special_card` the required amount, or is black.
  void fillup(ItemIcons& icons, const InventoryUnitCard& base_card, const InventorySpecialCard& special_card,
              const InventoryUnitCardSKU& fused_card_sku, std::uint32_t price, bool already_have);
  void onFusingComplete();  // shows the new card
  std::optional<std::string_view> title() const override;

  Button &btn_back = child("btn_back"), &btn_fuse = child("btn_fuse");

 private:
  void replaceIcon(const char* name, const DisplayObject& place, const ItemIcons::Icon& icon);

  DisplayObject &wg_base_place_ = child("wg_base_place"), &wg_special_place_ = child("wg_special_place"),
                &wg_fused_place_ = child("wg_fused_place"),
                &wg_fused_placeholder_ = child("wg_fused_placeholder");
  TextField &lbl_price_ = child("lbl_price"), &lbl_note_ = child("lbl_note"),
            &lbl_fused_name_ = child("lbl_fused_name"), &lbl_base_name_ = child("lbl_base_name"),
            &lbl_special_name_ = child("lbl_special_name"), &lbl_caution_ = child("lbl_caution");
};

}  // namespace lobby
