#include "lobby/screens/screen_trophies.h"

#include <cmath>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"

namespace lobby {

// Each slot has an id, such as "tr_1". It is also the id of the chest in this slot.
static std::string chestId(std::size_t slot) {
  return AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(slot + 1);
}

Screen_Trophies::Screen_Trophies(Gui& gui) : Screen(gui, "asset_dlg_trophyroom") {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    const Slot& slot = wg_slots_[i];
    slot.btn_collect.onClick([this, i] { actions_.open(chestId(i)); });
    slot.btn_speedup.onClick([this, i] { actions_.speedup(chestId(i)); });
    slot.btn_purchase.onClick([this] { actions_.purchase(unlock_price_); });
  }
}

std::optional<std::string_view> Screen_Trophies::title() const {
  return gui.language.tr("ТРОФЕИ", "TROPHIES");
}

void Screen_Trophies::fillup(const GameSession& session, Actions actions) {
  actions_ = std::move(actions);
  reconstruct(session);
}

void Screen_Trophies::hideContents(Slot& slot) {
  slot.wg_smtrophy_icon.visible = false;
  slot.wg_midtrophy_icon.visible = false;
  slot.wg_bigtrophy_icon.visible = false;
  slot.wg_lock_icon.visible = false;
  slot.wg_ready.visible = false;
  slot.wg_speedup.visible = false;
  slot.wg_unlock_slot.visible = false;
  slot.btn_collect.visible = false;
}

void Screen_Trophies::cleanupSlot(const std::string& chest) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    if (chestId(i) == chest) hideContents(wg_slots_[i]);
  }
}

Screen_Trophies::Chests Screen_Trophies::chestsOf(const GameSession& session) {
  Chests chests;
  for (std::size_t i = 0; i < chests.size(); ++i) {
    const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i));
    if (chest) chests[i] = chest->chest_type;
  }
  return chests;
}

void Screen_Trophies::reconstruct(const GameSession& session) {
  chests_ = chestsOf(session);
  const InventoryItem* bought_slots =
      session.user.inventoryGenericItem(platform::StaticConfig::WAREHOUSE_SLOT_ID);
  const std::size_t num_bought = bought_slots ? bought_slots->amount : 0;
  const std::size_t num_usable = platform::StaticConfig::FREE_TROPHY_CHEST_SLOTS + num_bought;
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    hideContents(slot);
    if (i < num_usable) {
      const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i));
      if (chest) showChest(slot, *chest);
    } else if (i == num_usable) {
      offerSlot(slot, session, num_bought);
    } else {
      slot.wg_lock_icon.visible = true;  // can only be bought after the slots before it
    }
  }
  showTimesAndKeys(session);
}

// Shows the chest's picture, and the block with the time until it can be opened.
void Screen_Trophies::showChest(Slot& slot, const InventoryTrophy& chest) {
  slot.wg_smtrophy_icon.visible = chest.chest_type == TrophyChestType::SMALL;
  slot.wg_midtrophy_icon.visible = chest.chest_type == TrophyChestType::MEDIUM;
  slot.wg_bigtrophy_icon.visible = chest.chest_type == TrophyChestType::BIG;
  slot.wg_speedup.visible = true;  // until showTime finds that the chest can be opened
  slot.shown_seconds.reset();
}

// Offers to buy this slot. `bought` is the number of slots that the player has already bought.
void Screen_Trophies::offerSlot(Slot& slot, const GameSession& session, std::size_t bought) {
  // The table of the warehouse's levels also contains the prices. Each price applies to two slots.
  const auto price_row = static_cast<unsigned>(bought / 2);
  constexpr unsigned price_column = 2;
  const std::int32_t price =
      session.server_vars.buildingValue(BuildingType::WAREHOUSE, price_row, price_column);
  unlock_price_ = static_cast<std::uint32_t>(price);
  slot.wg_unlock_slot.visible = true;
  slot.btn_purchase.setEnabled(unlock_price_ > 0);  // 0 if the table has no such row
  slot.lbl_unlock_price.setText(core::FormatPrice(unlock_price_));
}

void Screen_Trophies::update(const GameSession& session) {
  const bool was_chest_won_or_opened = chests_ != chestsOf(session);
  if (was_chest_won_or_opened) {
    reconstruct(session);
  } else {
    showTimesAndKeys(session);
  }
}

// Updates the times of the chests that are still locked, and the number of the player's keys.
void Screen_Trophies::showTimesAndKeys(const GameSession& session) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    const bool shows_time = slot.wg_speedup.visible;  // until the chest can be opened
    if (!shows_time) continue;
    const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i));
    if (chest) showTime(slot, session, *chest);
  }

  const std::uint32_t keys = session.user.chestkeys();
  if (shown_keys_ != keys) lbl_chestkeys_value_.setText(std::to_string(keys));
  shown_keys_ = keys;
}

// Shows the time until the chest can be opened, or the button that opens it.
void Screen_Trophies::showTime(Slot& slot, const GameSession& session, const InventoryTrophy& chest) {
  const double end_time = chest.timer_end_time.value_or(0);  // not set if the chest can be opened already
  const double seconds_left = end_time - session.clock.now();
  const bool is_ready = seconds_left <= 0;
  slot.wg_speedup.visible = !is_ready;
  slot.btn_collect.visible = is_ready;
  slot.wg_ready.visible = is_ready;
  if (is_ready) return;

  const auto whole_seconds = std::lround(std::floor(seconds_left));
  if (slot.shown_seconds == whole_seconds) return;  // the texts would be the same
  slot.shown_seconds = whole_seconds;
  slot.lbl_timer.setText(core::FormatClockTimeInterval(seconds_left * 1000));
  slot.lbl_price.setText(std::to_string(chestSpeedupPrice(session, chest)));
}

std::uint32_t Screen_Trophies::chestSpeedupPrice(const GameSession& session, const InventoryTrophy& chest) {
  const auto& kinds = session.server_vars.trophy_chests_info;
  const auto found = kinds.find(chest.chest_type);
  if (found == kinds.end()) return 0;
  const TrophyChestConfig& kind = found->second;
  const double seconds_left = chest.timer_end_time.value_or(0) - session.clock.now();
  return ServerVariables::speedupPrice(kind.speedup_price, kind.time_to_open_minutes, seconds_left);
}

}  // namespace lobby
