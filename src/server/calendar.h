// The events of the weeks. Which one runs follows from the time alone: nothing is kept, and a restart misses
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
  // What a player has begun he may end: attempts begin until a minute before an event's end, as clients are
  // told.
  static constexpr double attemptTime = 60e3;

  // Throws std::runtime_error with the path of a value that can't be.
  explicit Calendar(const Rules& rules);

  struct Event {
    std::string_view type;  // "": a pause
    double end;
  };
  Event at(double unixTime) const;

  // Tells a player who logs in what runs. Each week in which he plays has a secret chest, once he has opened
  // the last one, and a month begins with three days of lottery.
  void updateEvents(Player& player) const;

 private:
  void openLottery(Player& player, double now) const;
  const Rules& rules_;
  std::vector<std::string> order_;
  double length_;
};

}  // namespace server
