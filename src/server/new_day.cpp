#include "server/new_day.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/calendar.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toUnsigned;

namespace server {

// Saves the current day and its end. Returns true if the saved one was an earlier day.
static bool updateDay(Player& player, const Calendar& calendar) {
  const double unixNow = player.gameClockStart() + player.now;
  const int today = calendar.dayAt(unixNow);
  Record& endOfDay = player.session()[LoginKey::NEXT_DAY_TIME_MS];  // on the game clock
  const bool hasSavedDayEnded = player.now >= toNumber(endOfDay);
  endOfDay = calendar.endOfDay(unixNow) - player.gameClockStart();

  const Record savedDay = std::exchange(player.record["day"], today);
  if (!savedDay.is_null()) return today > toInteger(savedDay);
  // Older records don't contain the day, and it may have ended at another time.
  const double lastLogin = toNumber(member(player.user(), UserKey::LAST_LOGIN_MS));
  return hasSavedDayEnded || today > calendar.dayAt(player.gameClockStart() + lastLogin);
}

static void offerNextBonus(Player& player) {
  const bool hasLoggedInBefore = toUnsigned(member(player.record, "logins")) > 0;
  if (!hasLoggedInBefore) return;
  // Bonuses are counted instead of days, so players who stay away for days don't miss any.
  const std::uint32_t collectedBonuses = toUnsigned(member(player.record, "bonuses"));
  const std::size_t slots = std::max<std::size_t>(1, player.rules.variables.dailybonus_tab.size());
  player.session()[LoginKey::DAILYBONUS_SLOT] = collectedBonuses % slots;
}

Record beginDayIfDue(Player& player, const Calendar& calendar) {
  const bool isNewDay = updateDay(player, calendar);
  if (!isNewDay) return nullptr;
  Record gains = player.quests.collectAndRenew();
  offerNextBonus(player);
  return gains;
}

}  // namespace server
