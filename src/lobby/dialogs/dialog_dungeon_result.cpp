#include "lobby/dialogs/dialog_dungeon_result.h"

#include "core/formats.h"
#include "gui/gui.h"

namespace lobby {

void Dialog_DungeonResult::fillup(bool show_chest, bool show_recipe, std::uint32_t mobs_reward,
                                  std::string_view text, bool chest_from_boss) {
  const bool hasLoot = show_chest || show_recipe;
  wg_victory_.visible = hasLoot;  // the title "VICTORY!"
  wg_loot_.visible = !hasLoot;    // the title "LOOT", for the monsters' coins
  btn_get_loot.visible = hasLoot;
  lbl_boss_loot_caption_.visible = hasLoot;

  constexpr double distance = 280;  // between the two buttons
  if (hasLoot) {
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
