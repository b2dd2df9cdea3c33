// The game's days and weeks, and what depends on them: the weekly events, a secret chest each week, and a
// lottery on the first days of each month. Days and weeks begin at 1:00 in the server's time zone, for all
// players at the same moment.
//
// Dates are computed from the time alone, so a restart of the server changes nothing; players' records only
// contain what they have got.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/clock.h"

namespace server {

class Player;
class Rules;

class Calendar {
 public:
  // Clients are told that an event ends this many milliseconds earlier, so that players can finish an attempt
  // that they have begun.
  static constexpr double attemptMs = 60e3;

  // Throws std::runtime_error with the path of an invalid value.
  Calendar(const Rules& rules, const runtime::Clock& clock);

  int dayAt(double unixMs) const;        // the number of days since 1970
  double endOfDay(double unixMs) const;  // Unix time

  struct Event {
    std::string_view type;  // "" if there is no event
    double endUnixMs;
  };
  Event eventAt(double unixMs) const;

  // Updates the weekly event, the secret chest and the lottery in a player's login record. Each week has a
  // new secret chest, unless the player still has an unopened one. The lottery is open on the first three
  // days of each month.
  void updateEvents(Player& player) const;

 private:
  double dateAt(double unixMs) const;
  double unixTimeOf(double date) const;
  void updateWeeklyEvent(Player& player, double unixMs) const;
  void updateLottery(Player& player, double unixMs) const;
  void updateSecretChest(Player& player, double unixMs) const;

  const Rules& rules_;
  const runtime::Clock& clock_;
  const double dayBegins_;          // the time of day at which days begin, in milliseconds
  std::vector<std::string> order_;  // types of the events, which repeat in this order; "" is a pause
  double eventLength_;              // milliseconds
};

}  // namespace server
