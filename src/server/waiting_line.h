// A fair queue of requests: the more of the server's time a player has used lately, the longer the next one
// waits. So clients that send requests without end, over any number of connections, only delay themselves.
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
  // The account and the address that are charged for a request; "" isn't charged. Since anybody can create
  // accounts, new players are also charged by their address, and logins only by their address.
  struct Asker {
    std::string account, address;
  };
  // Does one part of the request's work, and returns true if there is more. Others can run between the parts.
  // Must not throw, since the account's next requests would then wait forever.
  using Request = std::function<bool()>;

  explicit WaitingLine(const runtime::Clock& clock) : clock_(clock) {}
  void add(const Asker& asker, Request request);  // queues a request, which `serve` handles later
  void serve();  // handles requests for some milliseconds; none can be added meanwhile
  bool isEmpty() const { return queue_.empty(); }

 private:
  struct Cost {
    double decaySeconds, delayPerSecond;  // the delay for each second of used time
    double seconds = 0, updatedAt = 0;    // used time, which decays, and when it was last updated
    double decayedUntil(double time) const;
  };
  // Logins are charged as such, in addition to their address.
  enum class Charged { account, address, loginsFromAddress };
  std::vector<Cost*> costsOf(const Asker& asker);
  void charge(const Asker& asker, double processorSeconds);
  void enqueue(const std::string& accountOrAddress);
  void removeDecayedCosts();
  double seconds() const { return clock_.milliseconds() / 1000; }

  const runtime::Clock& clock_;
  std::map<std::string, std::deque<std::pair<Asker, Request>>> waiting_;  // by account, or else by address
  // The accounts and addresses in `waiting_`, by the time in seconds when they are due, then by arrival
  std::set<std::tuple<double, std::uint64_t, std::string>> queue_;
  std::uint64_t lastArrival_ = 0;
  std::map<std::pair<Charged, std::string>, Cost> costs_;  // by the name of the account or address
  static constexpr std::size_t lowestEntryLimit = 1000;
  std::size_t entryLimit_ = lowestEntryLimit;  // if `costs_` has more, entries that hardly count are removed
};

}  // namespace server
