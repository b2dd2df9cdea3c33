#include "lobby/dialogs/dialog_dungeon_result.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

void Dialog_DungeonResult::fillup(bool show_chest, bool show_recipe, std::uint32_t mobs_reward,
                                  std::string_view text, bool chest_from_boss) {
  const bool has_loot = show_chest || show_recipe;
  wg_victory_.visible = has_loot;  // the title "VICTORY!"
  wg_loot_.visible = !has_loot;    // the title "LOOT", for the monsters' coins
  btn_get_loot.visible = has_loot;
  lbl_boss_loot_caption_.visible = has_loot;

  constexpr double distance = 280;  // between the two buttons
  if (has_loot) {
    btn_close.x = btn_get_loot.x + distance;
  } else {
    btn_close.x = btn_get_loot.x + distance / 2;  // centred, since it is the only button
  }

  wg_chest_.visible = show_chest;
  wg_recipe_icon_.visible = show_recipe;
  lbl_reason_.setText(text);
  lbl_mobs_loot_.setText(core::FormatPrice(mobs_reward));
  core::Text caption("Найденный трофей:", "Your trophy:");
  if (chest_from_boss) caption = {"Добыча с Босса:", "Boss loot:"};
  lbl_boss_loot_caption_.setText(gui.language.tr(caption));
}

}  // namespace lobby
