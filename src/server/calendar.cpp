#include "server/calendar.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "server/player.h"
#include "server/rules.h"

using runtime::member, runtime::Record, runtime::toNumber, runtime::toText;

namespace server {

static constexpr double week = 7 * 24 * 3600e3;
static constexpr double monday = 4 * 24 * 3600e3;  // the first one, in Unix time

static void require(bool condition, const std::string& path, const char* what) {
  if (!condition) throw std::runtime_error("server.json: rules.events." + path + " " + what);
}

Calendar::Calendar(const Rules& rules) : rules_(rules) {
  const Record& order = rules.of("rules.events.order");
  require(order.is_array() && !order.empty(), "order", "names no event");
  for (const Record& type : order) {
    const bool known =
        type == "PAUSE" || type == lobby::WeeklyEventType::GOBLINS || type == lobby::WeeklyEventType::WARLOCK;
    require(known, "order." + std::to_string(order_.size()), "is no event");
    order_.push_back(type == "PAUSE" ? "" : toText(type));
  }
  const auto number = [&](const char* path) {
    return toNumber(rules.of(std::string("rules.events.") + path));
  };
  length_ = number("days") * 24 * 3600e3;
  require(length_ > attempt, "days", "must be more than a minute");
  require(number("wait") * 1000 > attempt, "wait", "must be more than 60 seconds");
  require(number("secret_chest.wait") >= 0, "secret_chest.wait", "must be a number of seconds");
}

Calendar::Event Calendar::at(double unixTime) const {
  const double number = std::floor((unixTime - monday) / length_), count = static_cast<double>(order_.size());
  const double place = number - std::floor(number / count) * count;
  return {order_[static_cast<std::size_t>(place)], monday + (number + 1) * length_};
}

void Calendar::announce(Player& player) const {
  // His clock counts from his registration.
  const double registered = toNumber(member(player.user(), "reg_date")), now = registered + player.now;
  const Event event = at(now);
  player.session().erase("weeklyevent");
  if (!event.type.empty()) {
    player.session()["weeklyevent"] = {{"type", event.type},
                                       {"finish_time_ms", event.end - attempt - registered}};
  }

  const double number = std::floor((now - monday) / week);
  if (member(player.record, "chest_week") == number) return;
  player.record["chest_week"] = number;
  if (player.user().contains("secret_end_time_ms")) return;
  player.user()["secret_end_time_ms"] =
      player.now + toNumber(rules_.of("rules.events.secret_chest.wait")) * 1000;
}

}  // namespace server
