#include "lobby/screens/trophy_slot.h"

#include <cmath>

#include "core/durations.h"
#include "core/formats.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/enums.h"

namespace lobby {

void TrophySlot::showOffer(std::uint32_t price) {
  show(Content::offer);
  if (shown_price_ == price) return;
  shown_price_ = price;
  lbl_unlock_price_.setText(core::FormatPrice(price));
  btn_purchase.setEnabled(price > 0);  // 0 if the server has sent no price
}

void TrophySlot::showChest(const GameSession& session, const InventoryTrophy& chest) {
  const double unlock_time = chest.timer_end_time.value_or(0);  // not set if the chest can be opened already
  const double seconds_left = unlock_time - session.clock.now();
  if (seconds_left > 0) {
    show(Content::waiting_chest, chest.chest_type);
    showTime(session, chest, seconds_left);
  } else {
    show(Content::ready_chest, chest.chest_type);
  }
}

// `chest_type` is a TrophyChestType, or "" without a chest.
void TrophySlot::show(Content content, std::string_view chest_type) {
  wg_smtrophy_icon_.visible = chest_type == TrophyChestType::SMALL;
  wg_midtrophy_icon_.visible = chest_type == TrophyChestType::MEDIUM;
  wg_bigtrophy_icon_.visible = chest_type == TrophyChestType::BIG;
  wg_lock_icon_.visible = content == Content::lock;
  wg_unlock_slot_.visible = content == Content::offer;
  wg_speedup_.visible = content == Content::waiting_chest;
  wg_ready_.visible = content == Content::ready_chest;
  btn_collect.visible = content == Content::ready_chest;
  if (content != Content::waiting_chest) shown_seconds_.reset();
}

// Shows the time until the chest can be opened, and the keys for opening it now. The texts only change when a
// second has passed.
void TrophySlot::showTime(const GameSession& session, const InventoryTrophy& chest, double seconds_left) {
  const long whole_seconds = std::lround(std::floor(seconds_left));
  if (shown_seconds_ == whole_seconds) return;
  shown_seconds_ = whole_seconds;
  lbl_timer_.setText(core::FormatClockTimeInterval(seconds_left * 1000));
  lbl_price_.setText(std::to_string(chestSpeedupPrice(session, chest)));
}

std::uint32_t chestSpeedupPrice(const GameSession& session, const InventoryTrophy& chest) {
  const auto& kinds = session.server_vars.trophy_chests_info;
  const auto found = kinds.find(chest.chest_type);
  if (found == kinds.end()) return 0;
  const TrophyChestConfig& kind = found->second;
  const double seconds_left = chest.timer_end_time.value_or(0) - session.clock.now();
  return ServerVariables::speedupPrice(kind.speedup_price, kind.time_to_open_minutes, seconds_left);
}

}  // namespace lobby
