#include "lobby/dialogs/card_prize.h"

#include "gui/gui.h"

namespace lobby {

void showCardPrize(Symbol& frame, ItemIcons& icons, const InventoryUnitCardSKU& card,
                   const InventoryItem* shards, std::function<void()> on_card_click_fn) {
  ASSERT(card.tierless(), card.id.c_str());  // other cards have no shards
  frame.clickSound = "gui_click_hard";
  const double size = frame.bounds().width;  // the frame is square
  const bool is_complete = !shards;
  if (is_complete) {
    const ItemIcons::Icon icon = icons.createIcon(card, size, size);
    const double middle = size / 2;  // icons of cards are placed by their centre, pictures by their corner
    frame.replaceChild(icon, "card_icon", middle, middle);
    frame.onClick(std::move(on_card_click_fn));
  } else {
    const auto picture = std::make_shared<runtime::Image>(frame.gui.picture(card.card_shard_id));
    picture->setWidth(size);
    picture->setHeight(size);
    frame.replaceChild(picture, "card_icon", /*x=*/0, /*y=*/0);
    frame.onClick({});  // removes the handler of the previous call
  }
  frame.setClickable(is_complete);
}

}  // namespace lobby
