// Whose request comes next: the longer somebody has kept the server busy lately, the longer he waits while
// there are others. So whoever asks without end, over however many connections, keeps only himself waiting.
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
  // Who has cost what the request costs. Made-up accounts cost nothing, so a newcomer's address answers for
  // him, too, and for a login it does so alone. "": that one doesn't.
  struct Asker {
    std::string account, address;
  };
  // Does a part of itself, so that others come between two dear ones; true: there is more to do.
  using Request = std::function<bool()>;

  explicit WaitingLine(const runtime::Clock& clock) : clock_(clock) {}
  void add(const Asker& asker, Request request);
  void serve();  // for a moment, in which others can't join
  bool isEmpty() const { return next_.empty(); }

 private:
  struct Cost {
    double decayTime, delayFactor;  // in seconds, and how long he waits for each second that he has cost
    double seconds = 0, at = 0;     // the older, the less it counts
    double now(double time) const;
  };
  std::vector<Cost*> costsOf(const Asker& asker);
  void queue(const std::string& name);
  void forgetCheap();
  double seconds() const { return clock_.milliseconds() / 1000; }

  const runtime::Clock& clock_;
  std::map<std::string, std::deque<std::pair<Asker, Request>>> waiting_;  // by account, or else by address
  // By their places; among equals who came first
  std::set<std::tuple<double, std::uint64_t, std::string>> next_;
  std::uint64_t number_ = 0;
  std::map<std::string, Cost> costs_;  // of accounts and addresses
  static constexpr std::size_t fewCosts = 1000;
  std::size_t mostCosts_ = fewCosts;  // before those are forgotten that count no more
};

}  // namespace server
