// What a fused card takes, and the way to the place where it is fused.
#pragma once

#include "runtime/done.h"

namespace lobby {

class Client;
struct InventorySKU;

void showRecipe(Client& client, const InventorySKU& card, const runtime::Done& on_card_fused);

}  // namespace lobby
