#include "server/calendar.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <nlohmann/json.hpp>
#include <optional>

#include "core/durations.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::LoginKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;

namespace server {

static constexpr double msInWeek = 7 * core::MS_IN_DAY;
static constexpr double firstMonday = 4 * core::MS_IN_DAY;  // 5 January 1970, in Unix time

// Throws an error that names a value of `rules.events`, unless the value is valid.
static void require(bool isValid, const std::string& path, const char* fault) {
  if (!isValid) throw std::runtime_error("server.json: rules.events." + path + " " + fault);
}

// Reads the order and the length of the events, and checks all rules for events.
Calendar::Calendar(const Rules& rules) : rules_(rules) {
  const Record& order = rules.value("rules.events.order");  // such as ["GOBLINS", "PAUSE", "WARLOCK"]
  require(order.is_array() && !order.empty(), "order", "names no event");
  for (const Record& type : order) {
    const bool isPause = type == "PAUSE";
    const bool isEvent = type == lobby::WeeklyEventType::GOBLINS || type == lobby::WeeklyEventType::WARLOCK;
    const std::string index = std::to_string(order_.size());
    require(isPause || isEvent, "order." + index, "is no event");
    order_.push_back(isPause ? "" : toText(type));
  }

  const double days = toNumber(rules.value("rules.events.days"));
  eventLength_ = days * 24 * core::MS_IN_HOUR;
  // Attempts can't begin in the last minute of an event, so it must last longer than that.
  require(eventLength_ > attemptMs, "days", "must be more than a minute");

  const double secondsBetweenAttempts = toNumber(rules.value("rules.events.wait"));
  require(secondsBetweenAttempts * 1000 > attemptMs, "wait", "must be more than 60 seconds");
  const double secondsUntilChestOpens = toNumber(rules.value("rules.events.secret_chest.wait"));
  require(secondsUntilChestOpens >= 0, "secret_chest.wait", "must be a number of seconds");
}

// Computes which event takes place at this time. The type is "" during a pause.
Calendar::Event Calendar::eventAt(double unixMs) const {
  // Events are counted from the first Monday in Unix time.
  const double eventNumber = std::floor((unixMs - firstMonday) / eventLength_);
  const double endUnixMs = firstMonday + (eventNumber + 1) * eventLength_;

  // Their types repeat in the order of `order_`. With three types, event number 7 has the index 1.
  const double typeCount = static_cast<double>(order_.size());
  const double finishedRounds = std::floor(eventNumber / typeCount);
  const auto index = static_cast<std::size_t>(eventNumber - finishedRounds * typeCount);
  return {.type = order_[index], .endUnixMs = endUnixMs};
}

void Calendar::updateEvents(Player& player) const {
  const double unixMs = player.gameClockStart() + player.now;
  updateWeeklyEvent(player, unixMs);
  updateLottery(player, unixMs);
  updateSecretChest(player, unixMs);
}

// Replaces the event that the client shows. If there is a pause, it shows none.
void Calendar::updateWeeklyEvent(Player& player, double unixMs) const {
  player.session().erase(LoginKey::WEEKLYEVENT);
  const Event event = eventAt(unixMs);
  const bool isPause = event.type.empty();
  if (isPause) return;

  // Clients show an earlier end, so that players can finish an attempt that they have begun.
  const double shownEndUnixMs = event.endUnixMs - attemptMs;
  const double shownEnd = shownEndUnixMs - player.gameClockStart();  // on the player's game clock
  player.session()[LoginKey::WEEKLYEVENT] = {{"type", event.type}, {"finish_time_ms", shownEnd}};
}

// Adds this week's secret chest, unless the player still has an unopened one.
void Calendar::updateSecretChest(Player& player, double unixMs) const {
  const double weekNumber = std::floor((unixMs - firstMonday) / msInWeek);
  const bool hadChestThisWeek = member(player.record, "chest_week") == weekNumber;
  const bool hasUnopenedChest = player.user().contains(LoginKey::SECRET_END_TIME_MS);  // erased on opening
  if (hadChestThisWeek || hasUnopenedChest) return;

  player.record["chest_week"] = weekNumber;
  const double secondsUntilChestOpens = toNumber(rules_.value("rules.events.secret_chest.wait"));
  player.user()[LoginKey::SECRET_END_TIME_MS] = player.now + secondsUntilChestOpens * 1000;
}

// Returns the Unix time at which this month's lottery closes; not set if it has closed. `dayBegins` is the
// time after midnight at which the game's days begin. Both are in milliseconds.
static std::optional<double> endOfLottery(double unixMs, double dayBegins) {
  static constexpr std::chrono::day firstClosedDay(4);  // of each month
  // Before `dayBegins`, it is still the game's previous day.
  const double daysSince1970 = std::floor((unixMs - dayBegins) / core::MS_IN_DAY);
  const std::chrono::days days(static_cast<int>(daysSince1970));
  const std::chrono::year_month_day today{std::chrono::sys_days(days)};
  if (today.day() >= firstClosedDay) return std::nullopt;

  const std::chrono::sys_days closingDay = today.year() / today.month() / firstClosedDay;
  const auto daysFrom1970ToClosing = closingDay.time_since_epoch().count();
  return daysFrom1970ToClosing * core::MS_IN_DAY + dayBegins;
}

// Sets the time until which the player can play this month's lottery.
void Calendar::updateLottery(Player& player, double unixMs) const {
  const double dayBegins = rules_.number("rules.day_begins_at") * core::MS_IN_HOUR;
  const std::optional<double> endUnixMs = endOfLottery(unixMs, dayBegins);
  if (!endUnixMs) return;  // the saved end stays

  // New players already have a lottery for their first days, which may end later than this month's.
  Record& savedEnd = player.user()[LoginKey::LOTTERY_END_TIME_MS];  // on the player's game clock
  const double endThisMonth = *endUnixMs - player.gameClockStart();
  savedEnd = std::max(endThisMonth, toNumber(savedEnd));
}

}  // namespace server
