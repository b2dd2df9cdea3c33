// Shows a card in a symbol with the layout asset_mc_workshop_card.
#pragma once

#include "lobby/dialogs/item_icons.h"
#include "lobby/dialogs/view.h"

namespace lobby {

// The card must have an element. To show a card that the player doesn't own, pass a new InventoryCard.
void fillupCardPlaceholder(Symbol& wg_slot, ItemIcons& icons, const InventoryCard& card);

// Shows a card in a plain frame, or an empty frame for null. The frame is grey if the player lacks the card
// (`exists` is false).
void fillupCardFrame(Symbol& frame, ItemIcons& icons, const InventoryCard* card, bool exists);

}  // namespace lobby
