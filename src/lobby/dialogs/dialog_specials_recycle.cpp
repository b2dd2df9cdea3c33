#include "lobby/dialogs/dialog_specials_recycle.h"

#include "lobby/data/user.h"
#include "lobby/dialogs/card_placeholder.h"

namespace lobby {

void Dialog_SpecialsRecycle::fillup(ItemIcons& icons, const User& owner,
                                    const std::vector<std::string>& offer) {
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    Symbol& slot = *wg_slots[i];
    const InventoryCard* card = i < offer.size() ? owner.inventoryCard(offer[i]) : nullptr;
    fillupCardFrame(slot, icons, card, card != nullptr);
    slot.setButtonMode(card != nullptr);
    lbl_names_[i]->setText(card ? card->sku().name : "");
  }
}

}  // namespace lobby
