// Chooses one of several options by weight. Whoever goes unchosen for long becomes certain.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "runtime/prng.h"

namespace core {

class PredictiveRandomnessSelector {
 public:
  using Chances = std::vector<std::uint32_t>;

  // An option with chance 0 is never chosen, one that has grown to 100 is certain. The overload is the
  // caller's own table and has to outlive the selector; it grows with each roll and falls to 0 for the option
  // chosen.
  explicit PredictiveRandomnessSelector(Chances chance_base, std::uint32_t seed = ~0u,
                                        std::span<std::uint32_t> chance_overload = {},
                                        std::uint32_t overload_increment = 0);

  // Takes one draw and gives the option's index. The extra chances are the caller's own too: they add up and
  // grow as the overload does.
  std::uint32_t roll() { return roll(rng_, {}, 0); }
  std::uint32_t roll(runtime::PRNG& rng, std::span<std::uint32_t> extra_chance,
                     std::uint32_t extra_chance_increment);

 private:
  std::uint32_t choose(runtime::PRNG& rng, std::span<const std::uint32_t> extra_chance);

  const Chances chance_base_;
  const std::span<std::uint32_t> chance_overload_;
  const std::uint32_t overload_increment_;
  Chances choice_tab_, full_chance_tab_;  // of one roll
  runtime::PRNG rng_;
};

}  // namespace core
