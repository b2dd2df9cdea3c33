#include "core/predictive_randomness_selector.h"

#include <algorithm>

#include "runtime/log.h"

namespace core {

PredictiveRandomnessSelector::PredictiveRandomnessSelector(Chances chanceBase, std::uint32_t seed,
                                                           std::span<std::uint32_t> chanceOverload,
                                                           std::uint32_t overloadIncrement)
    : chance_base_(std::move(chanceBase)),
      chance_overload_(chanceOverload),
      overload_increment_(overloadIncrement),
      cumulativeWeights_(chance_base_.size()),
      certainOptions_(chance_base_.size()),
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
std::uint32_t PredictiveRandomnessSelector::roll(runtime::PRNG& rng, std::span<std::uint32_t> extraChance,
                                                 std::uint32_t extraChanceIncrement) {
  if (!extraChance.empty()) {
    ASSERT(extraChance.size() >= chance_base_.size());
    extraChance = extraChance.first(chance_base_.size());  // surplus weights belong to no option
  }
  const std::uint32_t choice = choose(rng, extraChance);
  // Both tables contain additional weights. The caller chooses the first one for this roll; the second one is
  // used in all rolls of this selector.
  increaseAllExcept(choice, extraChance, extraChanceIncrement);
  increaseAllExcept(choice, chance_overload_, overload_increment_);
  return choice;
}

// Chooses an option at random: one of weight 60 is chosen twice as often as one of weight 30. If some options
// have a weight of 100 or more, one of these is chosen, and all others are ignored. See `weightOf`.
std::uint32_t PredictiveRandomnessSelector::choose(runtime::PRNG& rng,
                                                   std::span<const std::uint32_t> extraChance) {
  constexpr std::uint64_t certainWeight = 100;
  std::uint32_t totalWeight = 0;  // of the options so far
  std::uint32_t numCertain = 0;
  for (std::uint32_t option = 0; option < chance_base_.size(); ++option) {
    const std::uint64_t weight = weightOf(option, extraChance);
    if (weight >= certainWeight) {
      certainOptions_[numCertain] = option;
      ++numCertain;
    } else {
      totalWeight += static_cast<std::uint32_t>(weight);
    }
    cumulativeWeights_[option] = totalWeight;  // such as 60 and 90, if the weights are 60 and 30
  }
  if (numCertain > 0) return certainOptions_[rng.Exclusive(numCertain)];

  // In this example, the numbers 0 to 59 stand for the first option, and 60 to 89 for the second.
  const std::uint32_t drawn = rng.Exclusive(totalWeight);  // throws if all weights are 0
  const auto chosen = std::ranges::upper_bound(cumulativeWeights_, drawn);
  return static_cast<std::uint32_t>(chosen - cumulativeWeights_.begin());
}

// Returns the sum of an option's three weights. An option without a base weight is never chosen.
std::uint64_t PredictiveRandomnessSelector::weightOf(std::uint32_t option,
                                                     std::span<const std::uint32_t> extraChance) const {
  std::uint64_t weight = chance_base_[option];
  if (weight == 0) return 0;
  if (!chance_overload_.empty()) weight += chance_overload_[option];
  if (!extraChance.empty()) weight += extraChance[option];
  return weight;
}

}  // namespace core
