#include "lobby/rules/regenerating_pool.h"

#include <algorithm>
#include <cmath>

namespace lobby {

std::uint32_t RegeneratingPool::regenerated(double now, Rate rate) const {
  if (!regen_start_time || rate.period <= 0) return rate.cap;
  const double count = std::trunc(std::trunc(now - *regen_start_time) / rate.period);
  return static_cast<std::uint32_t>(std::clamp(count, 0.0, static_cast<double>(rate.cap)));
}

std::uint32_t RegeneratingPool::points(double now, Rate rate) const { return regenerated(now, rate) + extra; }

std::optional<double> RegeneratingPool::secondsToNext(double now, Rate rate) const {
  if (regenerated(now, rate) >= rate.cap) return {};
  return rate.period - std::fmod(now - *regen_start_time, rate.period);
}

void RegeneratingPool::consume(std::uint32_t amount, double now, Rate rate) {
  if (amount <= extra) {
    extra -= amount;
    return;
  }
  const std::uint32_t ready = regenerated(now, rate);
  const std::uint32_t taken = std::min(amount - extra, ready);
  extra = 0;
  if (taken == 0) return;
  if (ready >= rate.cap) {
    // The pool was full, so the next point takes a full period.
    regen_start_time = now - (ready - taken) * rate.period;
  } else {
    // Keeps the time that has already passed towards the next point.
    *regen_start_time += taken * rate.period;
  }
}

}  // namespace lobby
