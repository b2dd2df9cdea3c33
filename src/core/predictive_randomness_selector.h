// Chooses one of several options by weight. An option that hasn't been chosen for a long time becomes more
// likely, and finally certain.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/prng.h"

namespace core {

class PredictiveRandomnessSelector {
 public:
  using Chances = std::vector<std::uint32_t>;

  // `chanceBase` contains the weight of each option; one with weight 0 is never chosen. `chanceOverload`
  // contains additional weights. If the sum for any option reaches 100, only such options are chosen. Each
  // roll adds `overloadIncrement` to all additional weights, and resets that of the chosen option to 0. The
  // caller owns this table, which has to outlive the selector.
  explicit PredictiveRandomnessSelector(Chances chanceBase, std::uint32_t seed = ~0u,
                                        std::span<std::uint32_t> chanceOverload = {},
                                        std::uint32_t overloadIncrement = 0);

  // Chooses an option and returns its index. `extraChance` is a second table of additional weights that
  // works like `chanceOverload`.
  std::uint32_t roll() { return roll(rng_, {}, 0); }
  std::uint32_t roll(runtime::PRNG& rng, std::span<std::uint32_t> extraChance,
                     std::uint32_t extraChanceIncrement);

 private:
  std::uint32_t choose(runtime::PRNG& rng, std::span<const std::uint32_t> extraChance);
  std::uint64_t weightOf(std::uint32_t option, std::span<const std::uint32_t> extraChance) const;

  const Chances chance_base_;
  const std::span<std::uint32_t> chance_overload_;
  const std::uint32_t overload_increment_;
  // Buffers for `choose`: cumulative weights, and the options whose sum has reached 100
  Chances cumulativeWeights_, certainOptions_;
  runtime::PRNG rng_;
};

}  // namespace core
