#include "lobby/data/fuse_recipe.h"

#include "lobby/data/user.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "runtime/lists.h"

namespace lobby {

static bool canLabFuse(const ServerVariables& variables, std::uint32_t lab_level, std::uint32_t tier) {
  const std::int32_t highest_tier = variables.buildingValue(BuildingType::ALCHEMYLAB, lab_level);
  return static_cast<std::int32_t>(tier) <= highest_tier;
}

// The level of the laboratory that a recipe shows: the lowest one that can fuse the tier. If there is none,
// the recipe shows the player's own laboratory, greyed out.
static std::uint32_t labLevelInRecipe(const ServerVariables& variables, const InventoryBuilding* lab,
                                      std::uint32_t tier) {
  const std::uint32_t num_levels = variables.buildingRows(BuildingType::ALCHEMYLAB);
  for (std::uint32_t level = 0; level < num_levels; ++level) {
    if (canLabFuse(variables, level, tier)) return level;
  }
  if (lab) return lab->level();
  return num_levels;  // without a laboratory, the level after the highest one
}

// Sets whether the player owns enough copies of the recipe's special card. `owned` is null if there are none.
static void checkSpecialCard(FuseRecipe& recipe, const InventorySpecialCard* owned) {
  const bool is_black = owned && owned->black;
  if (is_black) {
    recipe.has_special = true;  // a black card isn't used up, so one copy is enough
    return;
  }
  const std::uint32_t copies = owned ? owned->amount : 0;
  recipe.specials_owned = copies;
  recipe.has_special = copies >= recipe.special_amount;
}

std::optional<FuseRecipe> fuseRecipe(const User& user, const ServerVariables& variables,
                                     const InventoryUnitCardSKU& unit) {
  const auto found = variables.fusing_recipes.find(unit.id);
  if (found == variables.fusing_recipes.end()) return {};
  FuseRecipe recipe{};
  recipe.base = found->second[0];     // the id of a unit
  recipe.special = found->second[1];  // the id of a special card

  // The higher the tier, the higher the level that the base unit needs: 0 for tier 1, 1 for tier 2 and so on.
  recipe.base_level = unit.tier > 0 ? unit.tier - 1 : 0;
  const InventoryCard* base = user.inventoryCard(recipe.base);
  recipe.has_base = base && base->level() >= recipe.base_level;

  // A fusion uses up one special card for each tier. Units that are fused for the second time need more.
  recipe.special_amount = unit.tier;
  const bool is_second_fusion = unit.subtier > CardSubtierType::SUBTIER_FUSE1;
  if (is_second_fusion) recipe.special_amount = unit.tier * variables.FUSE2_RESOURCES_MOD;
  const InventoryCard* special = user.inventoryCard(recipe.special);
  checkSpecialCard(recipe, dynamic_cast<const InventorySpecialCard*>(special));

  // The laboratory's level determines the highest tier that it can fuse.
  const InventoryBuilding* lab = user.inventoryBuilding(BuildingType::ALCHEMYLAB);
  recipe.has_lab = lab && canLabFuse(variables, lab->level(), unit.tier);
  recipe.lab_level = labLevelInRecipe(variables, lab, unit.tier);
  return recipe;
}

bool fuseRecipeApplicable(const User& user, const ServerVariables& variables,
                          const InventoryUnitCardSKU& unit) {
  const std::optional<FuseRecipe> recipe = fuseRecipe(user, variables, unit);
  if (!recipe) return false;
  return recipe->has_base && recipe->has_special && recipe->has_lab;
}

std::vector<FuseRecipe> applicableFuseRecipes(const User& user, const ServerVariables& variables,
                                              const AllItemsDatabase& items) {
  std::vector<FuseRecipe> recipes;
  const std::uint32_t highest_tier = highestTierIn(user.league());
  const auto add_if_applicable = [&](const std::string& id) {
    const bool is_owned = user.inventoryCard(id);
    if (is_owned) return;
    const auto* unit = items.find<InventoryUnitCardSKU>(id);
    const bool is_applicable = unit->tier <= highest_tier && fuseRecipeApplicable(user, variables, *unit);
    if (is_applicable) recipes.push_back(*fuseRecipe(user, variables, *unit));
  };
  for (const std::string& id : items.fuse1_cards) add_if_applicable(id);
  for (const std::string& id : items.fuse2_cards) {
    const bool is_recipe_known =
        runtime::holds(user.knownFuse2Recipes(), id);  // players have to find these recipes
    if (is_recipe_known) add_if_applicable(id);
  }
  return recipes;
}

bool hasAnyFuseRecipesApplicable(const User& user, const ServerVariables& variables,
                                 const AllItemsDatabase& items) {
  return !applicableFuseRecipes(user, variables, items).empty();
}

}  // namespace lobby
