#include "server/waiting_line.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace server {

void WaitingLine::add(const Asker& asker, Request request) {
  if (costs_.size() > entryLimit_) removeDecayedCosts();
  const bool hasAccount = !asker.account.empty();  // logins have none yet
  const std::string& accountOrAddress = hasAccount ? asker.account : asker.address;
  auto& requests = waiting_[accountOrAddress];
  const bool isInQueue = !requests.empty();
  requests.emplace_back(asker, std::move(request));
  if (!isInQueue) enqueue(accountOrAddress);  // otherwise this request has to wait for the previous ones
}

// Returns how much of the used time still counts at this time. After `decaySeconds`, it is about a third.
double WaitingLine::Cost::decayedUntil(double time) const {
  const double secondsSinceUpdate = time - updatedAt;
  return seconds * std::exp(-secondsSinceUpdate / decaySeconds);
}

// The entries that are charged for a request, and delay it: one for the account, and one for the address.
// For each second of computing time that was used, the next request waits for `delayPerSecond` seconds. Costs
// of an address are low and decay quickly, since thousands may share it.
std::vector<WaitingLine::Cost*> WaitingLine::costsOf(const Asker& asker) {
  static constexpr Cost newForAccount{.decaySeconds = 300, .delayPerSecond = 30};
  static constexpr Cost newForAddress{.decaySeconds = 10, .delayPerSecond = 3};
  const auto findOrAdd = [this](Charged charged, const std::string& name) {
    const Cost& newCost = charged == Charged::account ? newForAccount : newForAddress;
    const auto [entry, isNew] = costs_.try_emplace({charged, name}, newCost);  // changes nothing if it exists
    return &entry->second;
  };
  const bool isLogin = asker.account.empty();
  if (isLogin) {
    // A login has no account yet. If only its address was charged, logins would wait less than players, and
    // overtake them.
    return {findOrAdd(Charged::address, asker.address), findOrAdd(Charged::loginsFromAddress, asker.address)};
  }
  std::vector costs{findOrAdd(Charged::account, asker.account)};
  if (!asker.address.empty()) costs.push_back(findOrAdd(Charged::address, asker.address));
  return costs;
}

// Queues the next request of an account or address. It is due now, or later if the previous ones have cost
// much time. So it is only queued when these are done; otherwise a thousand could be due at once.
void WaitingLine::enqueue(const std::string& accountOrAddress) {
  static constexpr double longestDelay = 60;  // seconds; after that, others can't overtake the request
  const auto& [asker, request] = waiting_[accountOrAddress].front();
  double dueTime = seconds();
  for (const Cost* cost : costsOf(asker)) {
    const double usedSeconds = cost->decayedUntil(seconds());
    const double delay = cost->delayPerSecond * usedSeconds;
    dueTime += std::min(delay, longestDelay);
  }
  queue_.emplace(dueTime, ++lastArrival_, accountOrAddress);
}

// Removes entries that hardly delay a request any more.
void WaitingLine::removeDecayedCosts() {
  const double negligible = 1e-4;  // seconds
  const double now = seconds();
  const auto isNegligible = [&](const auto& entry) {
    const auto& [chargedName, cost] = entry;
    return cost.decayedUntil(now) < negligible;
  };
  std::erase_if(costs_, isNegligible);
  // Keeps this search rare if most entries remain.
  entryLimit_ = std::max(lowestEntryLimit, 2 * costs_.size());
}

// Handles the requests that are due first. Costs are in processor time, so other programs don't raise them.
void WaitingLine::serve() {
  static constexpr double moment = 0.005;  // seconds
  const auto processorTime = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
  const double end = processorTime() + moment;
  while (!queue_.empty() && processorTime() < end) {
    const auto [dueTime, arrival, accountOrAddress] = *queue_.begin();
    queue_.erase(queue_.begin());
    auto& requests = waiting_[accountOrAddress];
    const auto& [asker, doNextPart] = requests.front();
    const double before = processorTime();
    const bool isUnfinished = doNextPart();
    charge(asker, /*processorSeconds=*/processorTime() - before);

    if (!isUnfinished) requests.pop_front();
    if (requests.empty()) {
      waiting_.erase(accountOrAddress);
    } else {
      enqueue(accountOrAddress);  // due later, because of what this part has cost
    }
  }
}

// Adds the time that a request has taken to the costs of its account and address.
void WaitingLine::charge(const Asker& asker, double processorSeconds) {
  const double now = seconds();
  for (Cost* cost : costsOf(asker)) {
    cost->seconds = cost->decayedUntil(now) + processorSeconds;
    cost->updatedAt = now;
  }
}

}  // namespace server
