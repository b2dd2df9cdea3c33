#include "core/predictive_randomness_selector.h"

#include <algorithm>

#include "runtime/log.h"

namespace core {

PredictiveRandomnessSelector::PredictiveRandomnessSelector(Chances chance_base, std::uint32_t seed,
                                                           std::span<std::uint32_t> chance_overload,
                                                           std::uint32_t overload_increment)
    : chance_base_(std::move(chance_base)),
      chance_overload_(chance_overload),
      overload_increment_(overload_increment),
      cumulative_weights_(chance_base_.size()),
      certain_options_(chance_base_.size()),
      rng_(seed) {
  const bool matchesOptions = chance_overload_.size() == chance_base_.size();
  ASSERT(chance_overload_.empty() || matchesOptions);
}

// Increases the additional weights of all options, and resets that of the chosen one.
static void increaseAllExcept(std::uint32_t chosen, std::span<std::uint32_t> chances,
                              std::uint32_t increment) {
  if (chances.empty()) return;
  for (std::uint32_t& chance : chances) chance += increment;
  chances[chosen] = 0;
}

// Chooses an option at random and returns its index. Options become likelier until they are chosen.
std::uint32_t PredictiveRandomnessSelector::roll(runtime::PRNG& rng, std::span<std::uint32_t> extra_chance,
                                                 std::uint32_t extra_chance_increment) {
  if (!extra_chance.empty()) {
    ASSERT(extra_chance.size() >= chance_base_.size());
    extra_chance = extra_chance.first(chance_base_.size());  // surplus weights belong to no option
  }
  const std::uint32_t choice = choose(rng, extra_chance);
  // Both tables contain additional weights. The caller chooses the first one for this roll; the second one is
  // used in all rolls of this selector.
  increaseAllExcept(choice, extra_chance, extra_chance_increment);
  increaseAllExcept(choice, chance_overload_, overload_increment_);
  return choice;
}

// Chooses an option at random: one of weight 60 is chosen twice as often as one of weight 30. If some options
// have a weight of 100 or more, one of these is chosen, and all others are ignored. See `weightOf`.
std::uint32_t PredictiveRandomnessSelector::choose(runtime::PRNG& rng,
                                                   std::span<const std::uint32_t> extra_chance) {
  constexpr std::uint64_t certain_weight = 100;
  std::uint32_t total_weight = 0;  // of the options so far
  std::uint32_t num_certain = 0;
  for (std::uint32_t option = 0; option < chance_base_.size(); ++option) {
    const std::uint64_t weight = weightOf(option, extra_chance);
    if (weight >= certain_weight) {
      certain_options_[num_certain] = option;
      ++num_certain;
    } else {
      total_weight += static_cast<std::uint32_t>(weight);
    }
    cumulative_weights_[option] = total_weight;  // such as 60 and 90, if the weights are 60 and 30
  }
  if (num_certain > 0) return certain_options_[rng.Exclusive(num_certain)];

  // In this example, the numbers 0 to 59 stand for the first option, and 60 to 89 for the second.
  const std::uint32_t drawn = rng.Exclusive(total_weight);  // throws if all weights are 0
  const auto chosen = std::ranges::upper_bound(cumulative_weights_, drawn);
  return static_cast<std::uint32_t>(chosen - cumulative_weights_.begin());
}

// Returns the sum of an option's three weights. An option without a base weight is never chosen.
std::uint64_t PredictiveRandomnessSelector::weightOf(std::uint32_t option,
                                                     std::span<const std::uint32_t> extra_chance) const {
  std::uint64_t weight = chance_base_[option];
  if (weight == 0) return 0;
  if (!chance_overload_.empty()) weight += chance_overload_[option];
  if (!extra_chance.empty()) weight += extra_chance[option];
  return weight;
}

}  // namespace core
