#include "lobby/screens/screen_trophies.h"

#include <cmath>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"

namespace lobby {

static std::string chestId(std::size_t slot) {
  return AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(slot + 1);
}

Screen_Trophies::Screen_Trophies(Gui& gui) : Screen(gui, "asset_dlg_trophyroom") {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    wg_slots_[i].btn_collect.onClick([this, i] { actions_.open(chestId(i)); });
    wg_slots_[i].btn_speedup.onClick([this, i] { actions_.speedup(chestId(i)); });
    wg_slots_[i].btn_purchase.onClick([this] { actions_.purchase(unlock_price_); });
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
  for (DisplayObject* part : {&slot.wg_smtrophy_icon, &slot.wg_midtrophy_icon, &slot.wg_bigtrophy_icon,
                              &slot.wg_lock_icon, &slot.wg_ready, &slot.wg_speedup, &slot.wg_unlock_slot,
                              static_cast<DisplayObject*>(&slot.btn_collect)}) {
    part->visible = false;
  }
}

void Screen_Trophies::cleanupSlot(const std::string& chest) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    if (chestId(i) == chest) hideContents(wg_slots_[i]);
  }
}

Screen_Trophies::Chests Screen_Trophies::chestsOf(const GameSession& session) {
  Chests chests;
  for (std::size_t i = 0; i < chests.size(); ++i) {
    if (const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i)))
      chests[i] = chest->chest_type;
  }
  return chests;
}

void Screen_Trophies::reconstruct(const GameSession& session) {
  chests_ = chestsOf(session);
  const InventoryItem* bought_slots =
      session.user.inventoryGenericItem(platform::StaticConfig::WAREHOUSE_SLOT_ID);
  const std::size_t bought = bought_slots ? bought_slots->amount : 0;
  const std::size_t usable = platform::StaticConfig::FREE_TROPHY_CHEST_SLOTS + bought;
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    hideContents(slot);
    slot.wg_lock_icon.visible = i > usable;
    if (i == usable) offerSlot(slot, session, bought);

    const InventoryTrophy* chest = i < usable ? session.user.inventoryTrophy(chestId(i)) : nullptr;
    if (!chest) continue;
    slot.wg_smtrophy_icon.visible = chest->chest_type == TrophyChestType::SMALL;
    slot.wg_midtrophy_icon.visible = chest->chest_type == TrophyChestType::MEDIUM;
    slot.wg_bigtrophy_icon.visible = chest->chest_type == TrophyChestType::BIG;
    slot.wg_speedup.visible = true;
    slot.shown_seconds.reset();
  }
  update(session);
}

// Offers to buy this slot. `bought` is the number of slots that the player has already bought.
void Screen_Trophies::offerSlot(Slot& slot, const GameSession& session, std::size_t bought) {
  const auto level = static_cast<unsigned>(bought / 2);  // each price applies to two slots
  constexpr unsigned priceColumn = 2;                    // of the table of the warehouse's levels
  unlock_price_ = static_cast<std::uint32_t>(
      session.server_vars.buildingValue(BuildingType::WAREHOUSE, level, priceColumn));
  slot.wg_unlock_slot.visible = true;
  slot.btn_purchase.setEnabled(unlock_price_ > 0);
  slot.lbl_unlock_price.setText(core::FormatPrice(unlock_price_));
}

void Screen_Trophies::update(const GameSession& session) {
  const bool wasChestWonOrOpened = chests_ != chestsOf(session);
  if (wasChestWonOrOpened) {
    reconstruct(session);  // also calls this function
    return;
  }

  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    const bool isLocked = slot.wg_speedup.visible;
    if (!isLocked) continue;
    const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i));
    if (chest) showTime(slot, session, *chest);
  }

  const std::uint32_t keys = session.user.chestkeys();
  if (shown_keys_ != keys) lbl_chestkeys_value_.setText(std::to_string(keys));
  shown_keys_ = keys;
}

void Screen_Trophies::showTime(Slot& slot, const GameSession& session, const InventoryTrophy& chest) {
  const double secondsLeft = chest.timer_end_time.value_or(0) - session.clock.now();
  const bool isReady = secondsLeft <= 0;
  slot.wg_speedup.visible = !isReady;
  slot.btn_collect.visible = isReady;
  slot.wg_ready.visible = isReady;
  if (isReady) return;

  const auto wholeSeconds = std::lround(std::floor(secondsLeft));
  if (slot.shown_seconds == wholeSeconds) return;
  slot.shown_seconds = wholeSeconds;
  slot.lbl_timer.setText(core::FormatClockTimeInterval(secondsLeft * 1000));
  slot.lbl_price.setText(std::to_string(chestSpeedupPrice(session, chest)));
}

std::uint32_t Screen_Trophies::chestSpeedupPrice(const GameSession& session, const InventoryTrophy& chest) {
  const auto& kinds = session.server_vars.trophy_chests_info;
  const auto kind = kinds.find(chest.chest_type);
  if (kind == kinds.end()) return 0;
  const auto& [minutes, price] = kind->second;
  const double secondsLeft = chest.timer_end_time.value_or(0) - session.clock.now();
  return ServerVariables::speedupPrice(price, minutes, secondsLeft);
}

}  // namespace lobby
