#include "lobby/rules/regenerating_pool.h"

#include <algorithm>
#include <cmath>

namespace lobby {

std::uint32_t RegeneratingPool::regeneratedPoints(double now, Rate rate) const {
  const bool is_always_full = rate.period <= 0;
  if (is_always_full || !regen_start_time) return rate.cap;

  const double whole_seconds = std::trunc(now - *regen_start_time);
  const double whole_periods = std::trunc(whole_seconds / rate.period);
  const double cap = rate.cap;
  return static_cast<std::uint32_t>(std::clamp(whole_periods, 0.0, cap));
}

std::uint32_t RegeneratingPool::points(double now, Rate rate) const {
  return regeneratedPoints(now, rate) + extra;
}

std::optional<double> RegeneratingPool::secondsToNext(double now, Rate rate) const {
  const bool is_full = regeneratedPoints(now, rate) >= rate.cap;  // also if there is no start time
  if (is_full) return {};
  const double since_last_point = std::fmod(now - *regen_start_time, rate.period);
  return rate.period - since_last_point;
}

void RegeneratingPool::consume(std::uint32_t amount, double now, Rate rate) {
  const bool are_extra_points_enough = amount <= extra;
  if (are_extra_points_enough) {
    extra -= amount;
    return;
  }
  const std::uint32_t missing = amount - extra;
  extra = 0;

  const std::uint32_t available = regeneratedPoints(now, rate);
  const std::uint32_t taken = std::min(missing, available);
  if (taken == 0) return;
  const bool was_full = available >= rate.cap;
  if (was_full) {
    // The next point takes a full period from now on. The start is in the past, so that the points that are
    // left count as regenerated since then.
    const std::uint32_t left = available - taken;
    regen_start_time = now - left * rate.period;
  } else {
    // Keeps the time that has passed towards the next point. The start is set, since the pool isn't full.
    *regen_start_time += taken * rate.period;
  }
}

}  // namespace lobby
