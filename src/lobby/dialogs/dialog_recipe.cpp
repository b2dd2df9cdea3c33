/*
 * Shows the ingredients of a fusion and its result. fillup looks up the SKUs that the recipe
 * names, builds temporary cards from them just to draw the frames, and marks what is lacking by
 * the recipe's has_ flags. It takes these flags as they are and doesn't work out ownership itself.
 * The button to the fusion is enabled only if all three are set.
 */
#include "lobby/dialogs/dialog_recipe.h"

#include "gui/card_icon.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"

namespace lobby {

void Dialog_Recipe::fillup(ItemIcons& icons, const AllItemsDatabase& items, const InventoryUnitCardSKU& card,
                           const FuseRecipe& recipe) {
  const auto* base_kind = items.find<InventoryUnitCardSKU>(recipe.base);
  const auto* special_kind = items.find<InventorySpecialCardSKU>(recipe.special);
  const auto* lab = items.find<InventoryBuildingSKU>(BuildingType::ALCHEMYLAB);
  // Has to come before the pointers are used below. The message names the special card of the
  // recipe.
  ASSERT(base_kind && special_kind && lab, recipe.special.c_str());

  InventoryUnitCard base(*base_kind);
  base.setLevel(recipe.base_level);
  fillupCardFrame(wg_base_card_, icons, &base, recipe.has_base);
  lbl_cardlevel_.setText(gui::CardLevelCaption(gui.language, static_cast<int>(recipe.base_level)));

  InventorySpecialCard special(*special_kind);
  special.amount = recipe.special_amount;  // shown on the card's icon
  fillupCardFrame(wg_special_card_, icons, &special, recipe.has_special);
  std::string special_text = special_kind->name;
  if (recipe.specials_owned) {  // not set for a black card, which isn't used up
    const std::string owned = std::to_string(*recipe.specials_owned);
    const std::string required = std::to_string(recipe.special_amount);
    special_text += " " + owned + "/" + required;  // such as " 1/3"
  }
  lbl_special_name_.setText(special_text);

  // Drops the filter of an earlier fillup; otherwise the laboratory would stay grey after the
  // player has built it.
  wg_alchemylab_.filters.clear();
  if (!recipe.has_lab) wg_alchemylab_.filters.push_back(gui.looks.filter_desat100);
  const std::string lab_level = std::to_string(recipe.lab_level + 1);  // texts count levels from 1
  lbl_lab_.setText(lab->name + " " + lab_level);

  fillupCardPlaceholder(wg_result_card_, icons, InventoryUnitCard(card));
  const bool has_all_ingredients = recipe.has_base && recipe.has_special && recipe.has_lab;
  btn_goto_fuse.setEnabled(has_all_ingredients);
}

}  // namespace lobby
