#include "lobby/screens/screen_trophies.h"

#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"

namespace lobby {

// Each slot has an id, such as "tr_1". It is also the id of the chest in this slot.
static std::string chestId(std::size_t slot) {
  return AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(slot + 1);
}

Screen_Trophies::Screen_Trophies(Gui& gui) : Screen(gui, "asset_dlg_trophyroom") {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const TrophySlot& slot = wg_slots_[i];
    slot.btn_collect.onClick([this, i] { actions_.open(chestId(i)); });
    slot.btn_speedup.onClick([this, i] { actions_.speedup(chestId(i)); });
    slot.btn_purchase.onClick([this] { actions_.purchase(slot_price_); });
  }
}

std::optional<std::string_view> Screen_Trophies::title() const {
  return gui.language.tr("ТРОФЕИ", "TROPHIES");
}

void Screen_Trophies::fillup(const GameSession& session, Actions actions) {
  actions_ = std::move(actions);
  update(session);
}

void Screen_Trophies::update(const GameSession& session) {
  updateSlots(session);
  const std::uint32_t keys = session.user.chestkeys();
  if (shown_keys_ != keys) lbl_chestkeys_value_.setText(std::to_string(keys));
  shown_keys_ = keys;
}

// Returns the price of another slot, in emeralds, for a player who has already bought this many.
static std::uint32_t trophySlotPrice(const ServerVariables& variables, std::size_t num_bought) {
  // The table of the warehouse's levels also contains these prices. Each applies to two slots.
  const auto row = static_cast<unsigned>(num_bought / 2);
  constexpr unsigned column = 2;
  return static_cast<std::uint32_t>(variables.buildingValue(BuildingType::WAREHOUSE, row, column));
}

void Screen_Trophies::updateSlots(const GameSession& session) {
  const InventoryItem* bought_slots =
      session.user.inventoryGenericItem(platform::StaticConfig::WAREHOUSE_SLOT_ID);
  const std::size_t num_bought = bought_slots ? bought_slots->amount : 0;
  const std::size_t num_usable = platform::StaticConfig::FREE_TROPHY_CHEST_SLOTS + num_bought;
  slot_price_ = trophySlotPrice(session.server_vars, num_bought);

  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    TrophySlot& slot = wg_slots_[i];
    if (i > num_usable) {
      slot.showLock();  // can only be bought after the slots before it
    } else if (i == num_usable) {
      slot.showOffer(slot_price_);
    } else if (const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i))) {
      slot.showChest(session, *chest);
    } else {
      slot.showNothing();
    }
  }
}

void Screen_Trophies::cleanupSlot(const std::string& chest) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    if (chestId(i) == chest) wg_slots_[i].showNothing();
    wg_slots_[i].expireTexts();  // the other chests show their current prices at once
  }
}

}  // namespace lobby
