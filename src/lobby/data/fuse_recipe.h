// Fusing makes a new unit of two other cards. Each unit that is made this way has a recipe.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lobby/rules/inventory_sku.h"

namespace lobby {

class AllItemsDatabase;
class User;
struct ServerVariables;

// What a recipe needs, and what the player has of it
struct FuseRecipe {
  std::string base, special;                    // ids of the two cards that are fused
  std::uint32_t base_level, special_amount;     // required minimum of each
  std::uint32_t lab_level;                      // required level of the laboratory
  std::optional<std::uint32_t> specials_owned;  // not set for a black card, which isn't used up
  bool has_base = false, has_special = false, has_lab = false;
};

// Not set if the unit has no recipe
std::optional<FuseRecipe> fuseRecipe(const User& user, const ServerVariables& variables,
                                     const InventoryUnitCardSKU& unit);
// Whether the player has everything that this unit's recipe needs.
bool fuseRecipeApplicable(const User& user, const ServerVariables& variables,
                          const InventoryUnitCardSKU& unit);
// The recipes of all units that the player lacks and can make now, and that can be used in the player's
// league. The deck editor marks these units.
std::vector<FuseRecipe> applicableFuseRecipes(const User& user, const ServerVariables& variables,
                                              const AllItemsDatabase& items);
bool hasAnyFuseRecipesApplicable(const User& user, const ServerVariables& variables,
                                 const AllItemsDatabase& items);

}  // namespace lobby
