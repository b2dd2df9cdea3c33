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

#include "runtime/clock.h"

namespace server {

class WaitingLine {
 public:
  using Request = std::function<void()>;

  explicit WaitingLine(const runtime::Clock& clock) : clock_(clock) {}
  void add(const std::string& asker, Request request);
  void serve();  // for a moment, in which others can't join
  bool isEmpty() const { return next_.empty(); }

 private:
  struct Asker {
    std::deque<std::pair<double, Request>> requests;  // with the times when they came
    double cost = 0, costAt = 0;                      // the older, the less it counts
  };
  void queue(Asker& asker);
  static double costOf(const Asker& asker, double now);
  void forgetCheap();
  double seconds() const { return clock_.milliseconds() / 1000; }

  const runtime::Clock& clock_;
  std::map<std::string, Asker> askers_;
  std::set<std::tuple<double, std::uint64_t, Asker*>> next_;  // by their places; among equals who came first
  std::uint64_t number_ = 0;
  static constexpr std::size_t fewAskers = 1000;
  std::size_t mostAskers_ = fewAskers;  // before those are forgotten who cost nothing any more
};

}  // namespace server
