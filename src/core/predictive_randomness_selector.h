// Chooses one of several options by weight. An option that hasn't been chosen for long becomes certain.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/prng.h"

namespace core {

class PredictiveRandomnessSelector {
 public:
  using Chances = std::vector<std::uint32_t>;

  // An option with chance 0 is never chosen. `chance_overload` contains an additional chance for each option.
  // If the sum for any option reaches 100, only such options are chosen. Each roll adds the increment to all
  // additional chances and resets that of the chosen option to 0. The table belongs to the caller and has to
  // outlive the selector.
  explicit PredictiveRandomnessSelector(Chances chance_base, std::uint32_t seed = ~0u,
                                        std::span<std::uint32_t> chance_overload = {},
                                        std::uint32_t overload_increment = 0);

  // Chooses an option and returns its index. `extra_chance` is another table of the caller, which works like
  // the overload.
  std::uint32_t roll() { return roll(rng_, {}, 0); }
  std::uint32_t roll(runtime::PRNG& rng, std::span<std::uint32_t> extra_chance,
                     std::uint32_t extra_chance_increment);

 private:
  std::uint32_t choose(runtime::PRNG& rng, std::span<const std::uint32_t> extra_chance);

  const Chances chance_base_;
  const std::span<std::uint32_t> chance_overload_;
  const std::uint32_t overload_increment_;
  Chances choice_tab_, full_chance_tab_;  // tables that each roll fills again
  runtime::PRNG rng_;
};

}  // namespace core
