// A card of no tier as a prize.
#pragma once

#include <functional>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// In a frame: the picture of its shards, or, once it is complete, the card itself, which can be pressed.
void showCardPrize(Symbol& frame, ItemIcons& icons, const InventoryUnitCardSKU& card,
                   const InventoryItem* shards, std::function<void()> on_card_click_fn);

}  // namespace lobby
