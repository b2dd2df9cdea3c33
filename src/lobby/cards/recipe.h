// The recipe of a fused card: which cards are needed, and the way to the laboratory.
#pragma once

#include <functional>

namespace lobby {

class Client;
struct InventorySKU;

// `card` must have a recipe. `on_card_fused` is called when the player leaves the laboratory, and only if the
// card has been made.
void showRecipe(Client& client, const InventorySKU& card, std::function<void()> on_card_fused);

}  // namespace lobby
