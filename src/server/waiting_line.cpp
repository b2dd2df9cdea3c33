#include "server/waiting_line.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace server {

void WaitingLine::add(const Asker& asker, Request request) {
  if (costs_.size() > mostCosts_) forgetCheap();
  const std::string& name = asker.account.empty() ? asker.address : asker.account;
  auto& requests = waiting_[name];
  requests.emplace_back(asker, std::move(request));
  if (requests.size() == 1) queue(name);
}

double WaitingLine::Cost::now(double time) const { return seconds * std::exp((at - time) / decayTime); }

// The entries that are charged for a request. Without an account, there are two for the address, so that such
// requests aren't preferred to those of players with accounts. Costs of an address decay quickly, since
// thousands may share it.
std::vector<WaitingLine::Cost*> WaitingLine::costsOf(const Asker& asker) {
  static constexpr Cost ofAccount{.decayTime = 300, .delayFactor = 30},
      ofMany{.decayTime = 10, .delayFactor = 3};
  const auto find = [this](const std::string& name, const Cost& first) {
    return &costs_.try_emplace(name, first).first->second;
  };
  if (asker.account.empty()) return {find(asker.address, ofMany), find("logins of " + asker.address, ofMany)};
  std::vector costs{find(asker.account, ofAccount)};
  if (!asker.address.empty()) costs.push_back(find(asker.address, ofMany));
  return costs;
}

// Queues the next request of an account or address: the more it has cost lately, the later its place. The
// delay is limited, so later requests overtake it only for a while. Each part of a request gets a new place;
// otherwise players who send a thousand requests at once would soon have waited longest.
void WaitingLine::queue(const std::string& name) {
  static constexpr double longest = 60;  // seconds
  double place = seconds();
  for (const Cost* cost : costsOf(waiting_[name].front().first)) {
    place += std::min(longest, cost->delayFactor * cost->now(seconds()));
  }
  next_.emplace(place, ++number_, name);
}

void WaitingLine::forgetCheap() {
  const double now = seconds(), little = 1e-4;
  std::erase_if(costs_, [&](const auto& entry) { return entry.second.now(now) < little; });
  mostCosts_ = std::max(fewCosts, 2 * costs_.size());
}

// Costs are measured in processor time, so that they don't grow if other programs keep the machine busy.
void WaitingLine::serve() {
  static constexpr double moment = 0.005;  // seconds
  const auto spent = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
  for (const double end = spent() + moment; !next_.empty() && spent() < end;) {
    const std::string name = std::get<std::string>(next_.extract(next_.begin()).value());
    auto& requests = waiting_[name];
    const double before = spent();
    const bool goesOn = requests.front().second();
    const double now = seconds(), cost = spent() - before;
    for (Cost* paid : costsOf(requests.front().first)) {
      paid->seconds = paid->now(now) + cost;
      paid->at = now;
    }
    if (!goesOn) requests.pop_front();
    requests.empty() ? void(waiting_.erase(name)) : queue(name);
  }
}

}  // namespace server
