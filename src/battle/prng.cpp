#include "battle/prng.h"

namespace battle {

static std::uint32_t scrambled(std::uint32_t v) {
  v ^= v << 13;
  v ^= v >> 17;
  v ^= v << 5;
  return v;
}

static std::uint32_t drawn(std::uint32_t x, std::uint32_t w) {
  const std::uint32_t t = x ^ (x << 11);
  return w ^ (w >> 19) ^ t ^ (t >> 8);
}

PRNG::PRNG(std::uint32_t seed) : x(seed), y(scrambled(x)), z(scrambled(y)), w(scrambled(z)) {}

std::uint32_t PRNG::nextUnsignedInt() {
  const std::uint32_t next = drawn(x, w);
  x = y;
  y = z;
  z = w;
  return w = next;
}

std::string PRNG::toString() const { return std::to_string(drawn(x, w)); }

}  // namespace battle
