/*
 * Both functions write straight into a symbol that the caller passes, and keep no state between
 * calls. The first fills in labels, an element mark and an icon; the second needs just the icon,
 * so it takes cards of any kind.
 */
#include "lobby/dialogs/card_placeholder.h"

#include "gui/card_icon.h"
#include "gui/looks.h"
#include "lobby/rules/enums.h"

namespace lobby {

void fillupCardPlaceholder(Symbol& wg_slot, ItemIcons& icons, const InventoryCard& card) {
  // The cast gives null for a card of another kind, so the check of `kind` must come before its
  // element is read.
  const auto* kind = dynamic_cast<const InventoryElementalAffectedCardSKU*>(&card.sku());
  ASSERT(kind && kind->element_type < CardElementType::MAX_ELEMENTS, "not supported");
  const std::uint32_t element = kind->element_type;
  wg_slot.displayObject("wg_element_fire").visible = element == CardElementType::FIRE;
  wg_slot.displayObject("wg_element_water").visible = element == CardElementType::WATER;
  wg_slot.displayObject("wg_element_earth").visible = element == CardElementType::EARTH;
  wg_slot.displayObject("wg_element_air").visible = element == CardElementType::AIR;

  TextField& lbl_cardname = wg_slot.textField("lbl_cardname");
  lbl_cardname.setText(kind->name);
  const std::string level = gui::CardLevelCaption(wg_slot.gui.language, static_cast<int>(card.level()));
  wg_slot.textField("lbl_cardlevel").setText(level);

  // An icon that fills its 180 units spans 32 to 212 across and 12 to 192 down.
  constexpr double size = 180, center_x = 122, center_y = 102;  // icons of cards are placed by their centre
  const ItemIcons::Icon icon = icons.createIcon(*kind, size, size, &card);
  wg_slot.replaceChildUnder(icon, "wg_icon", lbl_cardname, center_x, center_y);
}

void fillupCardFrame(Symbol& frame, ItemIcons& icons, const InventoryCard* card, bool exists) {
  frame.removeChild("card_icon");  // of the previous call
  // Without this, a reused frame would stay grey after the player gets the card.
  frame.filters.clear();
  if (!exists) frame.filters.push_back(frame.gui.looks.filter_desat100);
  if (!card) return;

  constexpr double size = 184;
  const ItemIcons::Icon icon = icons.createIcon(card->sku(), size, size, card);
  // In a frame 200 wide, the centre is at 100, which leaves a margin of 8 around the icon.
  const double middle = frame.bounds().width / 2;  // the frame is square
  frame.replaceChild(icon, "card_icon", middle, middle);
}

}  // namespace lobby
