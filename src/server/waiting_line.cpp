#include "server/waiting_line.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace server {

void WaitingLine::add(const Asker& asker, Request request) {
  if (costs_.size() > entryLimit_) removeDecayedCosts();
  const std::string& name = asker.account.empty() ? asker.address : asker.account;
  auto& requests = waiting_[name];
  requests.emplace_back(asker, std::move(request));
  if (requests.size() == 1) enqueue(name);  // otherwise the name is in the queue already
}

double WaitingLine::Cost::decayedUntil(double time) const {
  return seconds * std::exp((updatedAt - time) / decaySeconds);
}

// The entries that are charged for a request, and delay it: one for the account, and one for the address.
// Costs of an address decay quickly, since thousands may share it.
std::vector<WaitingLine::Cost*> WaitingLine::costsOf(const Asker& asker) {
  static constexpr Cost newForAccount{.decaySeconds = 300, .delayPerSecond = 30},
      newForAddress{.decaySeconds = 10, .delayPerSecond = 3};
  const auto findOrAdd = [this](const std::string& name, const Cost& newCost) {
    return &costs_.try_emplace(name, newCost).first->second;
  };
  if (asker.account.empty()) {
    // Charges the address twice. Otherwise logins would overtake players, who also pay for their account.
    return {findOrAdd(asker.address, newForAddress), findOrAdd("logins of " + asker.address, newForAddress)};
  }
  std::vector costs{findOrAdd(asker.account, newForAccount)};
  if (!asker.address.empty()) costs.push_back(findOrAdd(asker.address, newForAddress));
  return costs;
}

// Queues the next request of an account or address. It is due now, or later if the previous ones have cost
// much time. So it is only queued when these are done; otherwise a thousand could be due at once.
void WaitingLine::enqueue(const std::string& accountOrAddress) {
  static constexpr double longestDelay = 60;  // seconds; after that, others can't overtake the request
  const Asker& asker = waiting_[accountOrAddress].front().first;
  double dueTime = seconds();
  for (const Cost* cost : costsOf(asker)) {
    dueTime += std::min(longestDelay, cost->delayPerSecond * cost->decayedUntil(seconds()));
  }
  queue_.emplace(dueTime, ++lastArrival_, accountOrAddress);
}

void WaitingLine::removeDecayedCosts() {
  const double now = seconds(), negligible = 1e-4;
  std::erase_if(costs_, [&](const auto& entry) { return entry.second.decayedUntil(now) < negligible; });
  // Keeps this search rare if most entries remain.
  entryLimit_ = std::max(lowestEntryLimit, 2 * costs_.size());
}

// Handles the requests that are due first. Costs are in processor time, so other programs don't raise them.
void WaitingLine::serve() {
  static constexpr double moment = 0.005;  // seconds
  const auto processorTime = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
  const double end = processorTime() + moment;
  while (!queue_.empty() && processorTime() < end) {
    const std::string accountOrAddress = std::get<std::string>(queue_.extract(queue_.begin()).value());
    auto& requests = waiting_[accountOrAddress];
    const auto& [asker, doNextPart] = requests.front();
    const double before = processorTime();
    const bool isUnfinished = doNextPart();
    charge(asker, processorTime() - before);

    if (!isUnfinished) requests.pop_front();
    if (requests.empty()) {
      waiting_.erase(accountOrAddress);
    } else {
      enqueue(accountOrAddress);  // due later, because of what this part has cost
    }
  }
}

void WaitingLine::charge(const Asker& asker, double processorSeconds) {
  const double now = seconds();
  for (Cost* cost : costsOf(asker)) {
    cost->seconds = cost->decayedUntil(now) + processorSeconds;
    cost->updatedAt = now;
  }
}

}  // namespace server
