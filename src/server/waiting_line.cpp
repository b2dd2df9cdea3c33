#include "server/waiting_line.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace server {

void WaitingLine::add(const std::string& asker, Request request) {
  if (askers_.size() > mostAskers_) forgetCheap();
  Asker& joining = askers_[asker];
  joining.requests.emplace_back(seconds(), std::move(request));
  if (joining.requests.size() == 1) queue(joining);
}

double WaitingLine::costOf(const Asker& asker, double now) {
  static constexpr double memory = 10;  // seconds
  return asker.cost * std::exp((asker.costAt - now) / memory);
}

// Nobody waits for ever: those who come later pass him only for a while.
void WaitingLine::queue(Asker& asker) {
  static constexpr double patience = 3;  // for each second that he has cost
  next_.emplace(asker.requests.front().first + patience * costOf(asker, seconds()), ++number_, &asker);
}

void WaitingLine::forgetCheap() {
  const double now = seconds(), little = 1e-4;
  std::erase_if(askers_, [&](const auto& entry) {
    return entry.second.requests.empty() && costOf(entry.second, now) < little;
  });
  mostAskers_ = std::max(fewAskers, 2 * askers_.size());
}

// In the processor's time: a busy machine makes nobody's request dearer.
void WaitingLine::serve() {
  static constexpr double moment = 0.005;  // seconds
  const auto spent = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
  for (const double end = spent() + moment; !next_.empty() && spent() < end;) {
    Asker& asker = *std::get<Asker*>(next_.extract(next_.begin()).value());
    const double before = spent();
    asker.requests.front().second();
    asker.requests.pop_front();
    const double now = seconds();
    asker.cost = costOf(asker, now) + spent() - before;
    asker.costAt = now;
    if (!asker.requests.empty()) queue(asker);
  }
}

}  // namespace server
