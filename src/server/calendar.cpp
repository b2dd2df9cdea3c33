#include "server/calendar.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;

namespace server {

static constexpr double week = 7 * 24 * 3600e3;
static constexpr double monday = 4 * 24 * 3600e3;  // Unix time of the first Monday, in milliseconds

static void require(bool condition, const std::string& path, const char* what) {
  if (!condition) throw std::runtime_error("server.json: rules.events." + path + " " + what);
}

Calendar::Calendar(const Rules& rules) : rules_(rules) {
  const Record& order = rules.value("rules.events.order");
  require(order.is_array() && !order.empty(), "order", "names no event");
  for (const Record& type : order) {
    const bool known =
        type == "PAUSE" || type == lobby::WeeklyEventType::GOBLINS || type == lobby::WeeklyEventType::WARLOCK;
    require(known, "order." + std::to_string(order_.size()), "is no event");
    order_.push_back(type == "PAUSE" ? "" : toText(type));
  }
  const auto number = [&](const char* path) {
    return toNumber(rules.value(std::string("rules.events.") + path));
  };
  length_ = number("days") * 24 * 3600e3;
  require(length_ > attemptTime, "days", "must be more than a minute");
  require(number("wait") * 1000 > attemptTime, "wait", "must be more than 60 seconds");
  require(number("secret_chest.wait") >= 0, "secret_chest.wait", "must be a number of seconds");
}

Calendar::Event Calendar::at(double unixTime) const {
  const double number = std::floor((unixTime - monday) / length_), count = static_cast<double>(order_.size());
  const double place = number - std::floor(number / count) * count;
  return {order_[static_cast<std::size_t>(place)], monday + (number + 1) * length_};
}

void Calendar::updateEvents(Player& player) const {
  // The player's clock counts from the registration.
  const double registered = toNumber(member(player.user(), UserKey::REG_DATE)), now = registered + player.now;
  const Event event = at(now);
  player.session().erase(LoginKey::WEEKLYEVENT);
  if (!event.type.empty()) {
    player.session()[LoginKey::WEEKLYEVENT] = {{"type", event.type},
                                               {"finish_time_ms", event.end - attemptTime - registered}};
  }

  openLottery(player, now);

  const double number = std::floor((now - monday) / week);
  if (member(player.record, "chest_week") == number) return;
  if (player.user().contains(LoginKey::SECRET_END_TIME_MS)) return;
  player.record["chest_week"] = number;
  player.user()[LoginKey::SECRET_END_TIME_MS] =
      player.now + toNumber(rules_.value("rules.events.secret_chest.wait")) * 1000;
}

void Calendar::openLottery(Player& player, double now) const {
  static constexpr int lastDay = 3;
  const double hour = rules_.number("rules.day_begins_at") * core::MS_IN_HOUR;
  const std::chrono::sys_days today{
      std::chrono::days(static_cast<int>(std::floor((now - hour) / core::MS_IN_DAY)))};
  const int date = static_cast<int>(static_cast<unsigned>(std::chrono::year_month_day(today).day()));
  if (date > lastDay) return;
  const int after = (today + std::chrono::days(lastDay + 1 - date)).time_since_epoch().count();
  const double end = after * core::MS_IN_DAY + hour - toNumber(member(player.user(), UserKey::REG_DATE));
  // The lottery may already be open for longer, because the player is new.
  Record& known = player.user()[LoginKey::LOTTERY_END_TIME_MS];
  known = std::max(end, toNumber(known));
}

}  // namespace server
