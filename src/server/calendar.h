// Weekly events. The current one is computed from the time alone, so nothing is saved and a restart changes
// nothing.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace server {

class Player;
class Rules;

class Calendar {
 public:
  // Milliseconds. Clients are told that an event ends this much earlier, so that players can finish what they
  // have begun.
  static constexpr double attemptTime = 60e3;

  // Throws std::runtime_error with the path of an invalid value.
  explicit Calendar(const Rules& rules);

  struct Event {
    std::string_view type;  // "": a pause
    double end;
  };
  Event at(double unixTime) const;

  // Updates the events in a player's login record. Each week in which the player logs in has a secret chest,
  // unless an older one is still unopened, and a month begins with three days of lottery.
  void updateEvents(Player& player) const;

 private:
  void openLottery(Player& player, double now) const;
  const Rules& rules_;
  std::vector<std::string> order_;
  double length_;
};

}  // namespace server
