#include "lobby/screens/screen_clanaltar.h"

#include "gui/gui.h"
#include "lobby/dialogs/card_placeholder.h"
#include "lobby/rules/enums.h"

namespace lobby {

std::optional<std::string_view> Screen_ClanAltar::title() const { return gui.language.tr("АЛТАРЬ", "ALTAR"); }

// Draws the card on the colour of its element. Only one of the four backgrounds is visible.
static void showElement(Symbol& slot, std::uint32_t element) {
  slot.displayObject("wg_pad_fire").visible = element == CardElementType::FIRE;
  slot.displayObject("wg_pad_water").visible = element == CardElementType::WATER;
  slot.displayObject("wg_pad_earth").visible = element == CardElementType::EARTH;
  slot.displayObject("wg_pad_air").visible = element == CardElementType::AIR;
}

void Screen_ClanAltar::fillup(ItemIcons& icons, const InventoryUnitCard& card, const Victims& victims,
                              const ServerVariables::Amounts& honor_pricelist, std::uint32_t max_level) {
  const std::uint32_t shown_max_level = max_level + 1;  // levels are stored from 0, but shown from 1
  textField("lbl_info")
      .setText(gui.language.tr(
          "Пожертвуйте одну из этих карт того же уровня, и эта поднимется на 1 уровень.\n\nМаксимальный "
          "уровень: %1",
          "Sacrifice one of these cards of the same level to raise this one by 1 level.\n\nMaximum card "
          "level: %1",
          {shown_max_level}));
  fillupCardPlaceholder(symbol("wg_result"), icons, card);
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    const Slot& slot = wg_slots[i];
    const InventoryUnitCard& victim = *victims[i];
    fillupCardPlaceholder(slot.wg_card, icons, victim);
    showElement(slot.symbol, victim.sku().element_type);

    // Only a card of the same level can be sacrificed. Stronger ones already show their price, since `card`
    // may reach their level later. Weaker ones have none, and neither have cards of level 0, the lowest.
    const bool has_price = victim.level() > 0 && victim.level() >= card.level();
    if (has_price) {
      const std::uint32_t price_index = victim.level() - 1;  // the list begins with the price for level 1
      const std::uint32_t price = ServerVariables::itemOrZero(honor_pricelist, price_index);
      slot.lbl_price.setText(std::to_string(price));
    } else {
      slot.lbl_price.setText("-");
    }
    const bool has_same_level = victim.level() == card.level();
    const bool can_raise_card = card.level() < max_level;
    slot.btn_sacrifice.setEnabled(has_price && has_same_level && can_raise_card);
  }
}

}  // namespace lobby
