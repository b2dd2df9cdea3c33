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
static constexpr double firstMonday = 4 * core::MS_IN_DAY;  // 5 January 1970, as returned by `dateAt`

// Throws an error that names a value of `rules.events`, unless the value is valid.
static void require(bool isValid, const std::string& path, const char* fault) {
  if (!isValid) throw std::runtime_error("server.json: rules.events." + path + " " + fault);
}

// Reads the order and the length of the events, and checks all rules for events.
Calendar::Calendar(const Rules& rules, const runtime::Clock& clock)
    : rules_(rules), clock_(clock), dayBegins_(rules.number("rules.day_begins_at") * core::MS_IN_HOUR) {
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

// Returns the game's date and time in milliseconds since 1970. It is 0:00 when a day begins, so this is the
// time in the server's time zone, less an hour.
double Calendar::dateAt(double unixMs) const {
  const double utcOffset = clock_.utcOffset(unixMs) * core::MS_IN_MINUTE;
  return unixMs + utcOffset - dayBegins_;
}

// The reverse of `dateAt`. In the nights in which summer time begins or ends, an hour is missing or exists
// twice. This returns the first moment at which the date has come.
double Calendar::unixTimeOf(double date) const {
  const double localTime = date + dayBegins_;
  const double offsetBefore = clock_.utcOffset(localTime - core::MS_IN_DAY) * core::MS_IN_MINUTE;
  const double offsetAfter = clock_.utcOffset(localTime + core::MS_IN_DAY) * core::MS_IN_MINUTE;
  const double earliest = localTime - std::max(offsetBefore, offsetAfter);
  const double latest = localTime - std::min(offsetBefore, offsetAfter);
  const bool hasCome = dateAt(earliest) >= date;
  return hasCome ? earliest : latest;
}

int Calendar::dayAt(double unixMs) const {
  return static_cast<int>(std::floor(dateAt(unixMs) / core::MS_IN_DAY));
}

double Calendar::endOfDay(double unixMs) const {
  const int nextDay = dayAt(unixMs) + 1;
  return unixTimeOf(nextDay * core::MS_IN_DAY);
}

// Computes which event takes place at this time. The type is "" during a pause.
Calendar::Event Calendar::eventAt(double unixMs) const {
  // Events are counted from the first Monday since 1970.
  const double eventNumber = std::floor((dateAt(unixMs) - firstMonday) / eventLength_);
  const double endUnixMs = unixTimeOf(firstMonday + (eventNumber + 1) * eventLength_);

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
  const double weekNumber = std::floor((dateAt(unixMs) - firstMonday) / msInWeek);
  const bool hadChestThisWeek = member(player.record, "chest_week") == weekNumber;
  const bool hasUnopenedChest = player.user().contains(LoginKey::SECRET_END_TIME_MS);  // erased on opening
  if (hadChestThisWeek || hasUnopenedChest) return;

  player.record["chest_week"] = weekNumber;
  const double secondsUntilChestOpens = toNumber(rules_.value("rules.events.secret_chest.wait"));
  player.user()[LoginKey::SECRET_END_TIME_MS] = player.now + secondsUntilChestOpens * 1000;
}

// Returns the day at which this month's lottery closes; not set if it has closed. Days are counted from 1970.
static std::optional<int> endOfLottery(int today) {
  static constexpr std::chrono::day firstClosedDay(4);  // of each month
  const std::chrono::year_month_day date{std::chrono::sys_days(std::chrono::days(today))};
  if (date.day() >= firstClosedDay) return std::nullopt;

  const std::chrono::sys_days closingDay = date.year() / date.month() / firstClosedDay;
  return closingDay.time_since_epoch().count();
}

// Sets the time until which the player can play this month's lottery.
void Calendar::updateLottery(Player& player, double unixMs) const {
  const std::optional<int> closingDay = endOfLottery(dayAt(unixMs));
  if (!closingDay) return;  // the saved end stays

  // New players already have a lottery for their first days, which may end later than this month's.
  Record& savedEnd = player.user()[LoginKey::LOTTERY_END_TIME_MS];  // on the player's game clock
  const double endThisMonth = unixTimeOf(*closingDay * core::MS_IN_DAY) - player.gameClockStart();
  savedEnd = std::max(endThisMonth, toNumber(savedEnd));
}

}  // namespace server
