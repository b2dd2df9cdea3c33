#include "server/calendar.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <nlohmann/json.hpp>
#include <optional>

#include "core/formats.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;

namespace server {

static constexpr double msInWeek = 7 * core::MS_IN_DAY;
static constexpr double firstMonday = 4 * core::MS_IN_DAY;  // in Unix time

static void require(bool isValid, const std::string& path, const char* fault) {
  if (!isValid) throw std::runtime_error("server.json: rules.events." + path + " " + fault);
}

Calendar::Calendar(const Rules& rules) : rules_(rules) {
  const Record& order = rules.value("rules.events.order");
  require(order.is_array() && !order.empty(), "order", "names no event");
  for (const Record& type : order) {
    const bool isPause = type == "PAUSE",
               isEvent = type == lobby::WeeklyEventType::GOBLINS || type == lobby::WeeklyEventType::WARLOCK;
    require(isPause || isEvent, "order." + std::to_string(order_.size()), "is no event");
    order_.push_back(isPause ? "" : toText(type));
  }

  const auto number = [&](const char* path) {
    return toNumber(rules.value(std::string("rules.events.") + path));
  };
  eventLength_ = number("days") * 24 * core::MS_IN_HOUR;
  require(eventLength_ > attemptMs, "days", "must be more than a minute");
  require(number("wait") * 1000 > attemptMs, "wait", "must be more than 60 seconds");
  require(number("secret_chest.wait") >= 0, "secret_chest.wait", "must be a number of seconds");
}

Calendar::Event Calendar::eventAt(double unixMs) const {
  // Events are counted from the first Monday in Unix time.
  const double eventNumber = std::floor((unixMs - firstMonday) / eventLength_);
  const double eventCount = static_cast<double>(order_.size());
  const double finishedRounds = std::floor(eventNumber / eventCount);
  const auto place = static_cast<std::size_t>(eventNumber - finishedRounds * eventCount);
  return {.type = order_[place], .endUnixMs = firstMonday + (eventNumber + 1) * eventLength_};
}

void Calendar::updateEvents(Player& player) const {
  // The player's clock counts from the registration.
  const double unixMs = toNumber(member(player.user(), UserKey::REG_DATE)) + player.now;
  updateWeeklyEvent(player, unixMs);
  updateLottery(player, unixMs);
  updateSecretChest(player, unixMs);
}

void Calendar::updateWeeklyEvent(Player& player, double unixMs) const {
  const Event event = eventAt(unixMs);
  player.session().erase(LoginKey::WEEKLYEVENT);
  if (event.type.empty()) return;
  const double lastStartUnixMs = event.endUnixMs - attemptMs;  // so that players can finish an attempt
  const double registeredAt = toNumber(member(player.user(), UserKey::REG_DATE));  // clients count from then
  player.session()[LoginKey::WEEKLYEVENT] = {{"type", event.type},
                                             {"finish_time_ms", lastStartUnixMs - registeredAt}};
}

void Calendar::updateSecretChest(Player& player, double unixMs) const {
  const double weekNumber = std::floor((unixMs - firstMonday) / msInWeek);
  const bool hadChestThisWeek = member(player.record, "chest_week") == weekNumber;
  const bool hasUnopenedChest = player.user().contains(LoginKey::SECRET_END_TIME_MS);
  if (hadChestThisWeek || hasUnopenedChest) return;
  player.record["chest_week"] = weekNumber;
  const double waitingMs = toNumber(rules_.value("rules.events.secret_chest.wait")) * 1000;
  const double msSinceRegistration = player.now;
  player.user()[LoginKey::SECRET_END_TIME_MS] = msSinceRegistration + waitingMs;  // can be opened then
}

// Returns the Unix time at which this month's lottery closes; not set if it has closed. `dayBegins` is the
// time after midnight at which the game's days begin.
static std::optional<double> endOfLottery(double unixMs, double dayBegins) {
  static constexpr std::chrono::day firstClosedDay(4);  // of each month
  const int daysSince1970 = static_cast<int>(std::floor((unixMs - dayBegins) / core::MS_IN_DAY));
  const std::chrono::year_month_day date{std::chrono::sys_days(std::chrono::days(daysSince1970))};
  if (date.day() >= firstClosedDay) return std::nullopt;
  const std::chrono::sys_days closingDay = date.year() / date.month() / firstClosedDay;
  return closingDay.time_since_epoch().count() * core::MS_IN_DAY + dayBegins;
}

void Calendar::updateLottery(Player& player, double unixMs) const {
  const double dayBegins = rules_.number("rules.day_begins_at") * core::MS_IN_HOUR;
  const std::optional<double> endUnixMs = endOfLottery(unixMs, dayBegins);
  if (!endUnixMs) return;
  const double registeredAt = toNumber(member(player.user(), UserKey::REG_DATE));  // clients count from then
  // New players already have a lottery for their first days, which may end later than this month's.
  Record& endForClient = player.user()[LoginKey::LOTTERY_END_TIME_MS];
  endForClient = std::max(*endUnixMs - registeredAt, toNumber(endForClient));
}

}  // namespace server
