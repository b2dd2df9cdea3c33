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

  // An option with chance 0 is never chosen; one whose total reaches 100 is certain. The overload is added to
  // the chances. It is the caller's own table and has to outlive the selector; each roll increases it, and
  // resets it for the option chosen.
  explicit PredictiveRandomnessSelector(Chances chance_base, std::uint32_t seed = ~0u,
                                        std::span<std::uint32_t> chance_overload = {},
                                        std::uint32_t overload_increment = 0);

  // Draws once and returns the option's index. The extra chances also belong to the caller; they are added
  // and grow like the overload.
  std::uint32_t roll() { return roll(rng_, {}, 0); }
  std::uint32_t roll(runtime::PRNG& rng, std::span<std::uint32_t> extra_chance,
                     std::uint32_t extra_chance_increment);

 private:
  std::uint32_t choose(runtime::PRNG& rng, std::span<const std::uint32_t> extra_chance);

  const Chances chance_base_;
  const std::span<std::uint32_t> chance_overload_;
  const std::uint32_t overload_increment_;
  Chances choice_tab_, full_chance_tab_;  // for one roll
  runtime::PRNG rng_;
};

}  // namespace core
