#include "server/war_schedule.h"

#include "server/game.h"

namespace server {

void WarSchedule::add(double unixMs, std::function<void()> changes) {
  const auto entry = scheduled_.emplace(unixMs, std::move(changes));
  game_.onRollback([this, entry] { scheduled_.erase(entry); });
}

void WarSchedule::cancelAfter(double unixMs) {
  scheduled_.erase(scheduled_.upper_bound(unixMs), scheduled_.end());
}

void WarSchedule::makeDueChanges(double now) {
  while (!scheduled_.empty()) {
    const auto earliest = scheduled_.begin();
    const bool isDue = earliest->first <= now;
    if (!isDue) return;
    makeChanges(scheduled_.extract(earliest), now);
  }
}

// Makes the changes of an entry that was taken out of the schedule. If they fail, puts the entry back for a
// minute later, so that other wars can continue meanwhile.
void WarSchedule::makeChanges(Changes::node_type entry, double now) {
  static constexpr double retryAfter = 60e3;              // milliseconds
  const std::function<void()>& changes = entry.mapped();  // the entry's key is their time
  try {
    game_.runTransaction(changes);
  } catch (const std::exception& error) {
    game_.log.write(std::string("A clan war can't continue: ") + error.what());
    entry.key() = now + retryAfter;
    scheduled_.insert(std::move(entry));
  }
}

}  // namespace server
