// The seeded generator of a battle (xorshift128): both ends of a duel and a replay draw the same.
#pragma once

#include <cstdint>
#include <string>

namespace battle {

class PRNG {
 public:
  explicit PRNG(std::uint32_t seed);

  std::uint32_t nextUnsignedInt();
  std::string toString() const;  // the next output, without drawing it

  std::uint32_t Inclusive(std::uint32_t max) { return nextUnsignedInt() % (max + 1); }  // 0 to max
  std::uint32_t Exclusive(std::uint32_t max) { return nextUnsignedInt() % max; }

 private:
  std::uint32_t x, y, z, w;
};

}  // namespace battle
