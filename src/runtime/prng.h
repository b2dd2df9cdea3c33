// The seeded generator (xorshift128): the same seed draws the same on every run and every device.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/clock.h"

namespace runtime {

class PRNG {
 public:
  explicit PRNG(std::uint32_t seed);         // 0 draws nothing but zeros, as battles have it
  static PRNG seededBy(const Clock& clock);  // another sequence at each start

  std::uint32_t nextUnsignedInt();
  std::string toString() const;  // the next output, without drawing it

  // Each takes exactly one output. An empty range is an error.
  std::uint32_t Exclusive(std::uint32_t max);                       // 0 to max - 1
  std::uint32_t Inclusive(std::uint32_t max);                       // 0 to max
  std::int32_t ExclusiveRange(std::int32_t min, std::int32_t max);  // min to max - 1
  std::int32_t InclusiveRange(std::int32_t min, std::int32_t max);  // min to max
  double UnitRangeNumber();                                         // 0 to 1, both included
  double ExclusiveRangeNumber(double min, double max);              // min to below max

 private:
  std::uint32_t x, y, z, w;
};

}  // namespace runtime
