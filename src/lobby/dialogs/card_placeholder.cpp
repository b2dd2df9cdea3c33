#include "lobby/dialogs/card_placeholder.h"

#include "gui/looks.h"
#include "lobby/rules/enums.h"

namespace lobby {

void fillupCardPlaceholder(Symbol& wg_slot, ItemIcons& icons, const InventoryCard& card) {
  static constexpr std::array<const char*, CardElementType::MAX_ELEMENTS> marks{
      "wg_element_fire", "wg_element_water", "wg_element_earth", "wg_element_air"};
  static_assert(marks.back());
  const auto* kind = dynamic_cast<const InventoryElementalAffectedCardSKU*>(&card.sku());
  ASSERT(kind && kind->element_type < marks.size(), "not supported");
  for (std::uint32_t i = 0; i < marks.size(); ++i) {
    wg_slot.displayObject(marks[i]).visible = i == kind->element_type;
  }
  // The card's icon is inserted directly below this label.
  TextField& lbl_cardname = wg_slot.textField("lbl_cardname");
  lbl_cardname.setText(kind->name);
  wg_slot.textField("lbl_cardlevel")
      .setText(gui::CardLevelCaption(wg_slot.gui.language, static_cast<int>(card.level)));
  constexpr double size = 180, centerX = 122, centerY = 102;
  wg_slot.replaceChildUnder(icons.createIcon(*kind, size, size, &card), "wg_icon", lbl_cardname, centerX,
                            centerY);
}

void fillupCardFrame(Symbol& frame, ItemIcons& icons, const InventoryCard* card, bool exists) {
  frame.removeChild("card_icon");
  frame.filters.clear();
  if (!exists) frame.filters.push_back(frame.gui.looks.filter_desat100);
  if (!card) return;
  constexpr double size = 184;
  const double middle = frame.bounds().width / 2;
  frame.replaceChild(icons.createIcon(card->sku(), size, size, card), "card_icon", middle, middle);
}

}  // namespace lobby
