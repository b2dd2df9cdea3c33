#include "server/new_day.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/login_keys.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::LoginKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toUnsigned;

namespace server {

// Returns when the day that contains `time` has begun. Days begin at a fixed hour, such as 01:00 UTC. Both
// times are on the player's game clock.
static double startOfPlayersDay(const Player& player, double time) {
  // Whole milliseconds, since a rounding error could otherwise lead to the day before.
  const double wholeClockStart = std::ceil(player.gameClockStart());  // Unix time
  const double hour = player.rules.number("rules.day_begins_at");
  const double startOf1970 = hour * core::MS_IN_HOUR - wholeClockStart;  // on the player's game clock
  const double daysSince1970 = std::floor((time - startOf1970) / core::MS_IN_DAY);
  return daysSince1970 * core::MS_IN_DAY + startOf1970;
}

// Saves when the current day ends. Returns true if it isn't the saved one any more.
static bool updateEndOfDay(Player& player) {
  Record& savedEnd = player.session()[LoginKey::NEXT_DAY_TIME_MS];
  // The rules may have changed the hour at which days end. If it was 03:00 when the end was saved, and is
  // 01:00 now, the saved day has ended at 01:00, too.
  const double endOfSavedDay = startOfPlayersDay(player, toNumber(savedEnd));
  savedEnd = startOfPlayersDay(player, player.now) + core::MS_IN_DAY;
  return player.now >= endOfSavedDay;
}

static void offerNextBonus(Player& player) {
  const bool hasLoggedInBefore = toUnsigned(member(player.record, "logins")) > 0;
  if (!hasLoggedInBefore) return;
  // Bonuses are counted instead of days, so players who stay away for days don't miss any.
  const std::uint32_t collectedBonuses = toUnsigned(member(player.record, "bonuses"));
  const std::size_t slots = std::max<std::size_t>(1, player.rules.variables.dailybonus_tab.size());
  player.session()[LoginKey::DAILYBONUS_SLOT] = collectedBonuses % slots;
}

Record beginDayIfDue(Player& player) {
  const bool isNewDay = updateEndOfDay(player);
  if (!isNewDay) return nullptr;
  Record gains = player.quests.collectAndRenew();
  offerNextBonus(player);
  return gains;
}

}  // namespace server
