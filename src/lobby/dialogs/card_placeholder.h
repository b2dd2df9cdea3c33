// One card on an asset_mc_workshop_card.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// Shows any card that has an element. For one that the player doesn't own, create an InventoryCard.
void fillupCardPlaceholder(Symbol& wg_slot, ItemIcons& icons, const InventoryCard& card);

// Shows a card in a plain frame, or an empty frame for null. The frame is grey if the player lacks the card
// (`exists` is false).
void fillupCardFrame(Symbol& frame, ItemIcons& icons, const InventoryCard* card, bool exists);

}  // namespace lobby
