/*
 * Fills the screen that previews the fusing of two cards and later reveals the result. `fillup`
 * places three icons, keeps the fused one hidden behind a placeholder, and sets the names, the
 * price and the button. `onFusingComplete` then swaps the placeholder for the icon, which it looks
 * up by the name that `fillup` gave it, so `fillup` has to run first.
 */
#include "lobby/screens/screen_fusing.h"

#include "core/formats.h"
#include "gui/card_icon.h"
#include "gui/gui.h"
#include "runtime/text.h"

namespace lobby {

std::optional<std::string_view> Screen_Fusing::title() const {
  return gui.language.tr("АЛХИМИК", "ALCHEMIST");
}

// Shows the icon in the middle of this place.
void Screen_Fusing::replaceIcon(const char* name, const DisplayObject& place, const ItemIcons::Icon& icon) {
  // Measured in the screen's coordinates, because the icon becomes a child of the screen and not
  // of `place`.
  const runtime::Point center = place.getBounds(this).center();
  replaceChild(icon, name, center.x, center.y);
}

void Screen_Fusing::fillup(ItemIcons& icons, const InventoryUnitCard& base_card,
                           const InventorySpecialCard& special_card,
                           const InventoryUnitCardSKU& fused_card_sku, std::uint32_t price,
                           bool already_have) {
  constexpr double size = 194;
  const auto base_icon = icons.createIcon(base_card.sku(), size, size, &base_card);
  const auto special_icon = icons.createIcon(special_card.sku(), size, size, &special_card);
  // Unlike the other two, this icon gets no card of the player, only the SKU of the card to be
  // made.
  const auto fused_icon = icons.createIcon(fused_card_sku, size, size);
  replaceIcon("base_icon", wg_base_place_, base_icon);
  replaceIcon("special_icon", wg_special_place_, special_icon);
  replaceIcon("fused_icon", wg_fused_place_, fused_icon);
  displayObject("fused_icon").visible = false;  // until the cards are fused
  // Set again on each call, since an earlier fusing leaves the placeholder hidden.
  wg_fused_placeholder_.visible = true;

  const std::string level = CardLevelCaption(gui.language, static_cast<int>(base_card.level()));
  lbl_base_name_.setText(base_card.sku().name + ", " + level);
  lbl_special_name_.setText(special_card.sku().name);
  lbl_fused_name_.setText(fused_card_sku.name);

  btn_fuse.setText(already_have ? gui.language.tr("УЖЕ ЕСТЬ", "OWNED") : gui.language.tr("СКЛЕИТЬ", "FUSE"));
  btn_fuse.setEnabled(!already_have);
  lbl_price_.setText(core::FormatPrice(price));
  lbl_caution_.visible = !special_card.black;  // it says that the golden card will be used up
  lbl_note_.setText(gui.language.tr(
      "Слияние даст новую карту «%1». Ее спецумение разблокируется отдельно.\nСтоимость слияния:",
      "Fusing makes a new card: '%1'. Its special skill has to be unlocked separately.\nFusing price:",
      {runtime::capitalized(fused_card_sku.name)}));
}

void Screen_Fusing::onFusingComplete() {
  displayObject("fused_icon").visible = true;
  wg_fused_placeholder_.visible = false;
  // Stops a second fusing of the same pair. The next `fillup` decides anew whether the button is
  // enabled.
  btn_fuse.setEnabled(false);
}

}  // namespace lobby
