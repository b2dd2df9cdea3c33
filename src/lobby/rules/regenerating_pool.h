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

  std::uint32_t regeneratedPoints(double now, Rate rate) const;      // without the extra points
  std::uint32_t points(double now, Rate rate) const;                 // with them
  std::optional<double> secondsToNext(double now, Rate rate) const;  // not set if the pool is full
  void consume(std::uint32_t amount, double now, Rate rate);         // uses extra points first; stops at 0

  // The game time at which the regenerating points began to rise from 0; not set if the pool is full
  std::optional<double> regen_start_time;
  std::uint32_t extra = 0;
};

}  // namespace lobby
