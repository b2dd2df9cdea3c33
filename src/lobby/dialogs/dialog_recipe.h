// The ingredients of a fused card. Those that the player lacks are grey.
#pragma once

#include "lobby/data/fuse_recipe.h"
#include "lobby/dialogs/card_placeholder.h"

namespace lobby {

class Dialog_Recipe : public Symbol {
 public:
  explicit Dialog_Recipe(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_recipe") {}
  // `card` is the result of the fusion. `recipe` also says which ingredients the player has.
  void fillup(ItemIcons& icons, const AllItemsDatabase& items, const InventoryUnitCardSKU& card,
              const FuseRecipe& recipe);

  Button &btn_close = child("btn_close"), &btn_goto_fuse = child("btn_goto_fuse"),
         &btn_result_card = child("btn_result_card");

 private:
  Symbol &wg_base_card_ = child("wg_base_card"), &wg_special_card_ = child("wg_special_card"),
         &wg_alchemylab_ = child("wg_alchemylab"), &wg_result_card_ = child("btn_result_card.wg_result_card");
  TextField &lbl_cardlevel_ = child("lbl_cardlevel"),
            &lbl_special_name_ = child("wg_special_card_name.lbl_name"), &lbl_lab_ = child("lbl_title");
};

// For a card whose recipe the player still has to find in the dungeon.
class Dialog_FuseRecipeLocked : public Symbol {
 public:
  explicit Dialog_FuseRecipeLocked(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_fuse2_norecipe") {}
  void fillup(ItemIcons& icons, const InventoryUnitCardSKU& result_card) {
    fillupCardPlaceholder(wg_result_card_, icons, InventoryUnitCard(result_card));
  }

  Button &btn_yes = child("btn_yes"), &btn_no = child("btn_no"), &btn_result_card = child("btn_result_card");

 private:
  Symbol& wg_result_card_ = child("btn_result_card.wg_result_card");
};

}  // namespace lobby
