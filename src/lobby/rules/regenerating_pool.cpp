#include "lobby/rules/regenerating_pool.h"

#include <algorithm>
#include <cmath>

namespace lobby {

std::uint32_t RegeneratingPool::regenerated(double now, Rate rate) const {
  if (!regen_start_time || rate.period <= 0) return rate.cap;  // the pool is full
  const double whole_seconds = std::trunc(now - *regen_start_time);
  const double whole_periods = std::trunc(whole_seconds / rate.period);
  return static_cast<std::uint32_t>(std::clamp(whole_periods, 0.0, static_cast<double>(rate.cap)));
}

std::uint32_t RegeneratingPool::points(double now, Rate rate) const { return regenerated(now, rate) + extra; }

std::optional<double> RegeneratingPool::secondsToNext(double now, Rate rate) const {
  const bool is_full = regenerated(now, rate) >= rate.cap;  // also if there is no start time
  if (is_full) return {};
  const double since_last_point = std::fmod(now - *regen_start_time, rate.period);
  return rate.period - since_last_point;
}

void RegeneratingPool::consume(std::uint32_t amount, double now, Rate rate) {
  if (amount <= extra) {
    extra -= amount;
    return;
  }
  const std::uint32_t available = regenerated(now, rate);
  const std::uint32_t taken = std::min(amount - extra, available);
  extra = 0;
  if (taken == 0) return;

  const bool was_full = available >= rate.cap;
  if (was_full) {
    // The next point takes a full period from now on. Setting the start back keeps the points that are left.
    const std::uint32_t left = available - taken;
    regen_start_time = now - left * rate.period;
  } else {
    // Keeps the time that has passed towards the next point. The start is set, since the pool isn't full.
    *regen_start_time += taken * rate.period;
  }
}

}  // namespace lobby
