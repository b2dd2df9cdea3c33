#include "lobby/dialogs/dialog_specials_recycle.h"

#include "lobby/data/user.h"

namespace lobby {

void Dialog_SpecialsRecycle::fillup(ItemIcons& icons, const User& owner,
                                    const std::vector<std::string>& offer) {
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    Symbol& slot = *wg_slots[i];
    const InventoryCard* card = i < offer.size() ? owner.inventoryCard(offer[i]) : nullptr;
    slot.removeChild("card_icon");
    slot.setButtonMode(card != nullptr);
    slot.filters.clear();
    if (!card) slot.filters.push_back(gui.looks.filter_desat100);
    lbl_names_[i]->setText(card ? card->sku().name : "");
    if (!card) continue;
    constexpr double size = 184;
    const double middle = slot.bounds().width / 2;
    slot.replaceChild(icons.getIcon(card->sku(), size, size, card, true), "card_icon", middle, middle);
  }
}

}  // namespace lobby
