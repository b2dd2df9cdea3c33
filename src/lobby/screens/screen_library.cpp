#include "lobby/screens/screen_library.h"

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/enums.h"

namespace lobby {

std::optional<std::string_view> Screen_Library::title() const {
  return gui.language.tr("БИБЛИОТЕКА", "LIBRARY");
}

void Screen_Library::fillup(const GameSession& session) {
  const InventoryBuilding* library = session.user.inventoryBuilding(BuildingType::LIBRARY);
  ASSERT(library, "there is no library");
  for (std::uint32_t i = 0; i < wg_slots.size(); ++i) {
    const Slot& slot = wg_slots[i];
    // Each level adds an item. Levels count from 0, and the building's value at a level is the item's price.
    const std::int32_t price = session.server_vars.buildingValue(BuildingType::LIBRARY, i);  // never below 0
    const bool is_available = i <= library->level() && price > 0;
    slot.symbol.alpha = is_available ? 1 : 0.5;
    slot.btn_buy.setEnabled(is_available);
    slot.lbl_price.setText(core::FormatPrice(static_cast<std::uint32_t>(price)));
  }
}

}  // namespace lobby
