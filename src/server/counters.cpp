#include "server/counters.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>

using runtime::member, runtime::Record, runtime::toNumber, runtime::toUnsigned;

namespace server {

std::uint32_t sumWithoutOverflow(std::uint32_t one, std::uint32_t other) {
  static constexpr std::uint64_t highest = std::numeric_limits<std::uint32_t>::max();
  const std::uint64_t sum = std::uint64_t{one} + other;
  return static_cast<std::uint32_t>(std::min(sum, highest));
}

std::uint32_t increase(Record& counter, std::uint32_t amount) {
  const std::uint32_t sum = sumWithoutOverflow(toUnsigned(counter), amount);
  counter = sum;
  return sum;
}

std::uint32_t countEvent(Record& period, double now, double length) {
  const double msSinceStart = now - toNumber(member(period, "begun"));
  // A start in the far future was saved while the system clock was ahead.
  const bool isCurrent = period.is_object() && std::abs(msSinceStart) < length;
  if (!isCurrent) period = {{"begun", now}, {"times", 0}};
  return increase(period["times"], 1);
}

// A sliding window, such as 24 hours, is saved as a list of parts (hours), each with its start and its sum.
static constexpr double partsPerWindow = 24;
static constexpr std::size_t partStart = 0, partSum = 1;

// Whether this part of a sliding window doesn't count any more
static bool isOutsideWindow(const Record& part, double now, double windowLength) {
  const double sinceStart = now - toNumber(part[partStart]);
  const double partLength = windowLength / partsPerWindow;
  const bool hasLeftWindow = sinceStart >= windowLength + partLength;  // even its end isn't in the window
  // If the system clock was set back since, a part begins in the future. It still counts, so that small
  // corrections don't reset any limits, but not if the clock was ahead by more than a window.
  const bool isFarInFuture = sinceStart < -windowLength;
  return hasLeftWindow || isFarInFuture;
}

double recentSum(const Record& recent, double now, double length) {
  double sum = 0;
  for (const Record& part : recent) {
    if (!isOutsideWindow(part, now, length)) sum += toNumber(part[partSum]);
  }
  return sum;
}

// `recent` is a list of parts, oldest first, each with its start and its sum: [start, sum]. Adds the amount
// to the newest part, or begins a new one if the time of the newest is over.
void addRecent(Record& recent, double amount, double now, double length) {
  Record parts = Record::array();
  for (const Record& part : recent) {
    if (!isOutsideWindow(part, now, length)) parts.push_back(part);
  }

  const double partLength = length / partsPerWindow;
  const bool needsNewPart = parts.empty() || now >= toNumber(parts.back()[partStart]) + partLength;
  if (needsNewPart) {
    parts.push_back({now, amount});
  } else {
    Record& sum = parts.back()[partSum];
    sum = toNumber(sum) + amount;
  }
  recent = std::move(parts);
}

}  // namespace server
