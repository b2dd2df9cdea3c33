// Points that come back with time, one after another, and extra ones that don't.
#pragma once

#include <cstdint>
#include <optional>

namespace lobby {

struct RegeneratingPool {
  struct Rate {
    std::uint32_t cap;  // of the points that come back
    double period;      // seconds for each; 0: the pool is always full
  };

  std::uint32_t regenerated(double now, Rate rate) const;
  std::uint32_t points(double now, Rate rate) const;
  std::optional<double> secondsToNext(double now, Rate rate) const;  // none: full
  void consume(std::uint32_t amount, double now, Rate rate);  // extra points first; what lacks is dropped

  std::optional<double> regen_start_time;  // on the game clock; none: full
  std::uint32_t extra = 0;
};

}  // namespace lobby
