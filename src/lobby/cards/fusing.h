// Fusing: in the laboratory, a unit and a golden card become a new unit.
#pragma once

#include <functional>

#include "lobby/data/fuse_recipe.h"

namespace lobby {

class Client;

// `on_card_fused` is called when the player leaves the laboratory, and only if the card has been made.
void showFusing(Client& client, const InventoryUnitCardSKU& card, const FuseRecipe& recipe,
                std::function<void()> on_card_fused);

}  // namespace lobby
