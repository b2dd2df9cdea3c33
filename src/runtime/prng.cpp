#include "runtime/prng.h"

#include "runtime/log.h"

namespace runtime {

// Derives another number from this one. The generator starts with four numbers: the seed, and three that are
// derived from it.
static std::uint32_t scrambled(std::uint32_t v) {
  v ^= v << 13;
  v ^= v >> 17;
  v ^= v << 5;
  return v;
}

// The algorithm xorshift128. `x` is the oldest of the last four numbers, and `w` the latest.
static std::uint32_t nextNumber(std::uint32_t x, std::uint32_t w) {
  const std::uint32_t t = x ^ (x << 11);
  return w ^ (w >> 19) ^ t ^ (t >> 8);
}

PRNG::PRNG(std::uint32_t seed) : x(seed), y(scrambled(x)), z(scrambled(y)), w(scrambled(z)) {}

PRNG PRNG::seededBy(const Clock& clock) {
  const auto milliseconds = static_cast<std::uint64_t>(clock.unixTime());
  constexpr std::uint32_t numSeeds = 1234567;
  const auto seed = static_cast<std::uint32_t>(milliseconds % numSeeds);
  return PRNG(seed + 1);  // with seed 0 all numbers would be 0
}

// Returns the next number of the sequence, which is computed from the last four: `x`, `y`, `z` and `w`.
std::uint32_t PRNG::nextUnsignedInt() {
  const std::uint32_t number = nextNumber(x, w);
  x = y;
  y = z;
  z = w;
  w = number;
  return number;
}

std::string PRNG::toString() const { return std::to_string(nextNumber(x, w)); }

std::uint32_t PRNG::Exclusive(std::uint32_t max) {
  ASSERT(max > 0);
  return nextUnsignedInt() % max;
}

std::uint32_t PRNG::Inclusive(std::uint32_t max) {
  const std::uint64_t numValues = std::uint64_t{max} + 1;  // may not fit into 32 bits
  return static_cast<std::uint32_t>(nextUnsignedInt() % numValues);
}

std::int32_t PRNG::ExclusiveRange(std::int32_t min, std::int32_t max) {
  ASSERT(max > min);
  return InclusiveRange(min, max - 1);
}

std::int32_t PRNG::InclusiveRange(std::int32_t min, std::int32_t max) {
  ASSERT(max >= min);
  const std::int64_t numValues = std::int64_t{max} - min + 1;  // may not fit into 32 bits
  const std::int64_t distance = nextUnsignedInt() % numValues;
  return static_cast<std::int32_t>(min + distance);
}

double PRNG::UnitRangeNumber() {
  constexpr double largestNumber = 4294967295.;  // of 32 bits
  return nextUnsignedInt() / largestNumber;
}

double PRNG::ExclusiveRangeNumber(double min, double max) {
  ASSERT(max > min);
  const double share = nextUnsignedInt() * 0x1p-32;  // 0 (included) to 1 (excluded)
  return min + share * (max - min);
}

}  // namespace runtime
