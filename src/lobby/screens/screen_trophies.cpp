#include "lobby/screens/screen_trophies.h"

#include <cmath>

#include "core/formats.h"
#include "gui/gui.h"
#include "lobby/rules/enums.h"
#include "platform/static_config.h"

namespace lobby {

static std::string chestId(std::size_t place) {
  return AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(place + 1);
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

void Screen_Trophies::clean(Slot& slot) {
  for (DisplayObject* part : {&slot.wg_smtrophy_icon, &slot.wg_midtrophy_icon, &slot.wg_bigtrophy_icon,
                              &slot.wg_lock_icon, &slot.wg_ready, &slot.wg_speedup, &slot.wg_unlock_slot,
                              static_cast<DisplayObject*>(&slot.btn_collect)}) {
    part->visible = false;
  }
}

void Screen_Trophies::cleanupSlot(const std::string& chest) {
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    if (chestId(i) == chest) clean(wg_slots_[i]);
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
  static constexpr std::size_t free = platform::StaticConfig::FREE_TROPHY_CHEST_SLOTS;
  const InventoryItem* bought = session.user.inventoryGenericItem(platform::StaticConfig::WAREHOUSE_SLOT_ID);
  const std::size_t usable = free + (bought ? bought->amount : 0);
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    clean(slot);
    slot.wg_lock_icon.visible = i > usable;
    if (i == usable) {  // each price applies to two slots
      unlock_price_ = static_cast<std::uint32_t>(session.server_vars.buildingValue(
          BuildingType::WAREHOUSE, static_cast<unsigned>((i - free) / 2), 2));
      slot.wg_unlock_slot.visible = true;
      slot.btn_purchase.setEnabled(unlock_price_ > 0);
      slot.lbl_unlock_price.setText(core::FormatPrice(unlock_price_));
    }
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

void Screen_Trophies::update(const GameSession& session) {
  if (chests_ != chestsOf(session)) return reconstruct(session);  // the player has won or opened a chest
  for (std::size_t i = 0; i < wg_slots_.size(); ++i) {
    Slot& slot = wg_slots_[i];
    if (!slot.wg_speedup.visible) continue;
    const InventoryTrophy* chest = session.user.inventoryTrophy(chestId(i));
    if (chest) showTime(slot, session, *chest);
  }
  const std::uint32_t keys = session.user.chestkeys();
  if (shown_keys_ != keys) lbl_chestkeys_value_.setText(std::to_string(keys));
  shown_keys_ = keys;
}

void Screen_Trophies::showTime(Slot& slot, const GameSession& session, const InventoryTrophy& chest) {
  const double left = chest.timer_end_time.value_or(0) - session.clock.now();
  slot.wg_speedup.visible = left > 0;
  slot.btn_collect.visible = slot.wg_ready.visible = left <= 0;
  if (left <= 0) return;
  const auto seconds = std::lround(std::floor(left));
  if (slot.shown_seconds == seconds) return;
  slot.shown_seconds = seconds;
  slot.lbl_timer.setText(core::FormatClockTimeInterval(left * 1000));
  slot.lbl_price.setText(std::to_string(chestSpeedupPrice(session, chest)));
}

std::uint32_t Screen_Trophies::chestSpeedupPrice(const GameSession& session, const InventoryTrophy& chest) {
  const auto& kinds = session.server_vars.trophy_chests_info;
  const auto kind = kinds.find(chest.chest_type);
  if (kind == kinds.end()) return 0;
  const auto& [minutes, price] = kind->second;
  return ServerVariables::speedupPrice(price, minutes,
                                       chest.timer_end_time.value_or(0) - session.clock.now());
}

}  // namespace lobby
