#include "lobby/screens/screen_clanaltar.h"

#include "gui/gui.h"
#include "lobby/dialogs/card_placeholder.h"
#include "lobby/rules/enums.h"

namespace lobby {

std::optional<std::string_view> Screen_ClanAltar::title() const { return gui.language.tr("АЛТАРЬ", "ALTAR"); }

void Screen_ClanAltar::fillup(ItemIcons& icons, const InventoryUnitCard& card, const Victims& victims,
                              const ServerVariables::Amounts& honor_pricelist, std::uint32_t max_level) {
  static constexpr const char* pads[] = {"wg_pad_fire", "wg_pad_water", "wg_pad_earth", "wg_pad_air"};
  static_assert(std::size(pads) == CardElementType::MAX_ELEMENTS);
  textField("lbl_info")
      .setText(gui.language.tr(
          "Пожертвуйте одну из этих карт того же уровня, и эта поднимется на 1 уровень.\n\nМаксимальный "
          "уровень: %1",
          "Sacrifice one of these cards of the same level to raise this one by 1 level.\n\nMaximum card "
          "level: %1",
          {max_level + 1}));  // levels are stored from 0, but shown from 1
  fillupCardPlaceholder(symbol("wg_result"), icons, card);
  for (std::size_t i = 0; i < wg_slots.size(); ++i) {
    const Slot& slot = wg_slots[i];
    const InventoryUnitCard& victim = *victims[i];
    fillupCardPlaceholder(slot.wg_card, icons, victim);

    // Only a card of the same level can be sacrificed. A stronger one shows the price that will apply once
    // `card` has reached its level. Cards of level 0 can't be used here, so the prices begin with level 1.
    const bool hasPrice = victim.level > 0 && victim.level >= card.level;
    slot.lbl_price.setText(
        hasPrice ? std::to_string(ServerVariables::itemOrZero(honor_pricelist, victim.level - 1)) : "-");
    const bool canRaiseCard = hasPrice && victim.level == card.level && card.level < max_level;
    slot.btn_sacrifice.setEnabled(canRaiseCard);

    for (std::uint32_t element = 0; element < std::size(pads); ++element) {
      slot.symbol.displayObject(pads[element]).visible = element == victim.sku().element_type;
    }
  }
}

}  // namespace lobby
