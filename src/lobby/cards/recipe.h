// Shows what a fused card is made of, and leads to the screen where it is made.
#pragma once

#include <functional>

namespace lobby {

class Client;
struct InventorySKU;

void showRecipe(Client& client, const InventorySKU& card, std::function<void()> on_card_fused);

}  // namespace lobby
