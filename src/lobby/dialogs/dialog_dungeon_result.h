// The rewards of a run through the dungeon.
#pragma once

#include "lobby/dialogs/view.h"

namespace lobby {

class Dialog_DungeonResult : public Symbol {
 public:
  explicit Dialog_DungeonResult(Gui& gui) : Symbol(gui, "asset_dlg_dungeon_result") {}
  // Shows whether the player has found a chest or a recipe. `mobs_reward` are the coins for beaten monsters.
  void fillup(bool show_chest, bool show_recipe, std::uint32_t mobs_reward, std::string_view text,
              bool chest_from_boss);

  Button &btn_get_loot = child("btn_get_loot"), &btn_close = child("btn_close");

 private:
  DisplayObject &wg_victory_ = child("wg_victory"), &wg_loot_ = child("wg_loot"),
                &wg_chest_ = child("wg_chest"), &wg_recipe_icon_ = child("wg_recipe_icon");
  TextField &lbl_reason_ = child("lbl_reason"), &lbl_boss_loot_caption_ = child("lbl_boss_loot_caption"),
            &lbl_mobs_loot_ = child("lbl_mobs_loot");
};

}  // namespace lobby
