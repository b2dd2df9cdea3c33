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
  using Chances = std::vector<std::uint32_t>;  // the weight of each option

  // Weights that grow until their option is chosen: each roll adds `increment` to all of them, and resets
  // that of the chosen option to 0. They belong to the caller, who can store them between rolls.
  struct Overload {
    std::span<std::uint32_t> chances;
    std::uint32_t increment;
  };

  // An option whose weight in `chanceBase` is 0 is never chosen. The others also have the weight that the
  // overloads add. As soon as the sum for any option reaches 100, only such options are chosen.
  explicit PredictiveRandomnessSelector(Chances chanceBase, std::uint32_t seed = ~0u,
                                        Overload overload = {});  // applies to all rolls

  // These choose an option and return its index.
  std::uint32_t roll() { return roll(rng_, {}); }
  std::uint32_t roll(runtime::PRNG& rng, Overload extra);  // `extra` only applies to this roll

 private:
  std::uint32_t choose(runtime::PRNG& rng, Overload extra) const;
  std::uint64_t weightOf(std::uint32_t option, Overload extra) const;

  const Chances chanceBase_;
  const Overload overload_;
  runtime::PRNG rng_;
};

}  // namespace core
