// One card on an asset_mc_workshop_card.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// Shows any card that has an element. For one that the player doesn't own, create an InventoryCard.
void fillupCardPlaceholder(Symbol& wg_slot, ItemIcons& icons, const InventoryCard& card);

// Shows a card, or nothing for null, in a plain frame, which is grey if `exists` is false
void fillupCardFrame(Symbol& frame, ItemIcons& icons, const InventoryCard* card, bool exists);

}  // namespace lobby
