// What a fused card takes, and the way to the place where it is fused.
#pragma once

#include <functional>

namespace lobby {

class Client;
struct InventorySKU;

void showRecipe(Client& client, const InventorySKU& card, std::function<void()> on_card_fused);

}  // namespace lobby
