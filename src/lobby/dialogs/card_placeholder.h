// One card on an asset_mc_workshop_card.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// Any card that has an element. One that the player doesn't own is made for the display.
void fillupCardPlaceholder(Symbol& wg_slot, ItemIcons& icons, const InventoryCard& card);

// A frame with nothing but a card, or none, in it; grey for what the player lacks
void fillupCardFrame(Symbol& frame, ItemIcons& icons, const InventoryCard* card, bool exists);

}  // namespace lobby
