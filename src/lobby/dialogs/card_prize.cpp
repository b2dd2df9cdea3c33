#include "lobby/dialogs/card_prize.h"

#include "gui/gui.h"

namespace lobby {

void showCardPrize(Symbol& frame, ItemIcons& icons, const InventoryUnitCardSKU& card,
                   const InventoryItem* shards, std::function<void()> on_card_click_fn) {
  ASSERT(card.tierless(), card.id.c_str());
  const bool isComplete = !shards;
  frame.clickSound = "gui_click_hard";
  const double size = frame.bounds().width;
  if (isComplete) {
    frame.replaceChild(icons.createIcon(card, size, size), "card_icon", size / 2, size / 2);
    frame.onClick(std::move(on_card_click_fn));
  } else {
    const auto picture = std::make_shared<runtime::Image>(frame.gui.picture(card.card_shard_id));
    picture->setWidth(size);
    picture->setHeight(size);
    frame.replaceChild(picture, "card_icon", 0, 0);
    frame.onClick({});
  }
  frame.setClickable(isComplete);
}

}  // namespace lobby
