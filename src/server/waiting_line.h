// A fair queue of requests: the more of the server's time a player has used lately, the longer the next
// request waits while there are others. So clients that send requests without end, over any number of
// connections, only delay themselves.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "runtime/clock.h"

namespace server {

class WaitingLine {
 public:
  // Who is charged for the time of a request. Accounts cost nothing, so a new player's address is charged,
  // too, and for a login only the address. "" isn't charged.
  struct Asker {
    std::string account, address;
  };
  // Does a part of its work, so that others can run between two expensive ones; true if there is more to do.
  using Request = std::function<bool()>;

  explicit WaitingLine(const runtime::Clock& clock) : clock_(clock) {}
  void add(const Asker& asker, Request request);
  void serve();  // for some milliseconds, in which no others can be added
  bool isEmpty() const { return next_.empty(); }

 private:
  struct Cost {
    double decayTime, delayFactor;  // in seconds; seconds of delay for each second that was used
    double seconds = 0, at = 0;     // when it was used; it counts less with time
    double now(double time) const;
  };
  std::vector<Cost*> costsOf(const Asker& asker);
  void queue(const std::string& name);
  void forgetCheap();
  double seconds() const { return clock_.milliseconds() / 1000; }

  const runtime::Clock& clock_;
  std::map<std::string, std::deque<std::pair<Asker, Request>>> waiting_;  // by account, or else by address
  // Sorted by their place in the queue, then by their arrival
  std::set<std::tuple<double, std::uint64_t, std::string>> next_;
  std::uint64_t number_ = 0;
  std::map<std::string, Cost> costs_;  // of accounts and addresses
  static constexpr std::size_t fewCosts = 1000;
  std::size_t mostCosts_ = fewCosts;  // when there are more, those that hardly count are removed
};

}  // namespace server
