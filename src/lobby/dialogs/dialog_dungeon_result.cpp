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
  constexpr double distance = 280;                                     // between the two buttons
  btn_close.x = btn_get_loot.x + (hasLoot ? distance : distance / 2);  // centred if it is the only button
  wg_chest_.visible = show_chest;
  wg_recipe_icon_.visible = show_recipe;
  lbl_reason_.setText(text);
  lbl_mobs_loot_.setText(core::FormatPrice(mobs_reward));
  lbl_boss_loot_caption_.setText(chest_from_boss ? gui.language.tr("Добыча с Босса:", "Boss loot:")
                                                 : gui.language.tr("Найденный трофей:", "Your trophy:"));
}

}  // namespace lobby
