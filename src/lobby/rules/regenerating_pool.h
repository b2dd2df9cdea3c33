// Points that regenerate one after another, and extra points that don't.
#pragma once

#include <cstdint>
#include <optional>

namespace lobby {

struct RegeneratingPool {
  struct Rate {
    std::uint32_t cap;  // highest number of regenerating points
    double period;      // seconds per point; 0: the pool is always full
  };

  std::uint32_t regenerated(double now, Rate rate) const;            // without the extra points
  std::uint32_t points(double now, Rate rate) const;                 // with them
  std::optional<double> secondsToNext(double now, Rate rate) const;  // not set if the pool is full
  void consume(std::uint32_t amount, double now, Rate rate);         // uses extra points first; stops at 0

  std::optional<double> regen_start_time;  // on the game clock; not set if the pool is full
  std::uint32_t extra = 0;
};

}  // namespace lobby
