// The seeded random generator (xorshift128). The same seed gives the same numbers in every run and on every
// device.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/clock.h"

namespace runtime {

class PRNG {
 public:
  explicit PRNG(std::uint32_t seed);         // with seed 0 all numbers are 0, as battles expect
  static PRNG seededBy(const Clock& clock);  // a different sequence at each start of the program

  std::uint32_t nextUnsignedInt();  // any number of 32 bits
  // Shows where the generator is in its sequence: the next number, which this call doesn't use up. If both
  // players of a duel get the same text, their generators agree.
  std::string toString() const;

  // Numbers from a range. The names say whether it includes its upper end. Each call uses up exactly one
  // number of the sequence. An empty range is an error.
  std::uint32_t Exclusive(std::uint32_t max);                       // 0 to max - 1
  std::uint32_t Inclusive(std::uint32_t max);                       // 0 to max
  std::int32_t ExclusiveRange(std::int32_t min, std::int32_t max);  // min to max - 1
  std::int32_t InclusiveRange(std::int32_t min, std::int32_t max);  // min to max
  double UnitRangeNumber();                                         // 0 to 1, both included
  double ExclusiveRangeNumber(double min, double max);              // min (included) to max (excluded)

 private:
  // The last four numbers, from the oldest to the latest. The names are those of xorshift128.
  std::uint32_t x, y, z, w;
};

}  // namespace runtime
