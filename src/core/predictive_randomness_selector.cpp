#include "core/predictive_randomness_selector.h"

#include <algorithm>

#include "runtime/log.h"

namespace core {

PredictiveRandomnessSelector::PredictiveRandomnessSelector(Chances chanceBase, std::uint32_t seed,
                                                           Overload overload)
    : chanceBase_(std::move(chanceBase)), overload_(overload), rng_(seed) {
  const bool matchesOptions = overload_.chances.size() == chanceBase_.size();
  ASSERT(overload_.chances.empty() || matchesOptions);
}

static void growAllExcept(std::uint32_t chosen, PredictiveRandomnessSelector::Overload overload) {
  if (overload.chances.empty()) return;
  for (std::uint32_t& chance : overload.chances) chance += overload.increment;
  overload.chances[chosen] = 0;
}

std::uint32_t PredictiveRandomnessSelector::roll(runtime::PRNG& rng, Overload extra) {
  if (!extra.chances.empty()) {
    ASSERT(extra.chances.size() >= chanceBase_.size());
    extra.chances = extra.chances.first(chanceBase_.size());  // surplus weights belong to no option
  }
  const std::uint32_t choice = choose(rng, extra);
  growAllExcept(choice, extra);
  growAllExcept(choice, overload_);
  return choice;
}

// Chooses an option at random: one of weight 60 is chosen twice as often as one of weight 30. If some options
// have a weight of 100 or more, one of these is chosen, and all others are ignored.
std::uint32_t PredictiveRandomnessSelector::choose(runtime::PRNG& rng, Overload extra) const {
  constexpr std::uint64_t certainWeight = 100;
  std::vector<std::uint32_t> certainOptions;
  std::vector<std::uint32_t> cumulativeWeights;  // such as 60 and 90, if the weights are 60 and 30
  std::uint32_t totalWeight = 0;
  for (std::uint32_t option = 0; option < chanceBase_.size(); ++option) {
    const std::uint64_t weight = weightOf(option, extra);
    if (weight >= certainWeight) {
      certainOptions.push_back(option);
    } else {
      totalWeight += static_cast<std::uint32_t>(weight);
    }
    cumulativeWeights.push_back(totalWeight);
  }
  if (!certainOptions.empty()) {
    const auto numCertain = static_cast<std::uint32_t>(certainOptions.size());
    return certainOptions[rng.Exclusive(numCertain)];
  }

  // In this example, the numbers 0 to 59 stand for the first option, and 60 to 89 for the second.
  const std::uint32_t drawn = rng.Exclusive(totalWeight);  // throws if all weights are 0
  const auto chosen = std::ranges::upper_bound(cumulativeWeights, drawn);
  return static_cast<std::uint32_t>(chosen - cumulativeWeights.begin());
}

// Returns the sum of an option's weights. An option without a base weight is never chosen.
std::uint64_t PredictiveRandomnessSelector::weightOf(std::uint32_t option, Overload extra) const {
  std::uint64_t weight = chanceBase_[option];
  if (weight == 0) return 0;
  if (!overload_.chances.empty()) weight += overload_.chances[option];
  if (!extra.chances.empty()) weight += extra.chances[option];
  return weight;
}

}  // namespace core
