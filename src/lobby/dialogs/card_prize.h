// A tierless card as a prize.
#pragma once

#include <functional>

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// Shows the picture of the card's shards in a frame. If `shards` is null, the card is complete: shows the
// card itself, which can be clicked.
void showCardPrize(Symbol& frame, ItemIcons& icons, const InventoryUnitCardSKU& card,
                   const InventoryItem* shards, std::function<void()> on_card_click_fn);

}  // namespace lobby
