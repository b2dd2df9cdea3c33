#include "lobby/dialogs/dialog_specials_recycle.h"

#include "lobby/data/user.h"
#include "lobby/dialogs/card_placeholder.h"

namespace lobby {

void Dialog_SpecialsRecycle::fillup(ItemIcons& icons, const User& owner,
                                    const std::vector<std::string>& offer) {
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    Symbol& slot = *wg_slots[i];
    const InventoryCard* owned = nullptr;  // stays null if there are fewer cards than slots
    if (i < offer.size()) owned = owner.inventoryCard(offer[i]);

    // Each slot is for a single copy, so its icon shows a new item, whose amount is 1.
    std::optional<InventorySpecialCard> card;
    if (owned) card.emplace(dynamic_cast<const InventorySpecialCardSKU&>(owned->sku()));

    const bool is_offered = card.has_value();  // otherwise the slot is grey and empty
    const InventoryCard* shown_card = is_offered ? &*card : nullptr;
    fillupCardFrame(slot, icons, shown_card, /*exists=*/is_offered);
    slot.setClickable(is_offered);
    slot.alpha = is_offered ? 1 : 0.4;
    lbl_names_[i]->setText(is_offered ? card->sku().name : "");
  }
}

}  // namespace lobby
