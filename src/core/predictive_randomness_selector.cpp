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
      choice_tab_(chance_base_.size()),
      full_chance_tab_(chance_base_.size()),
      rng_(seed) {
  ASSERT(chance_overload_.empty() || chance_overload_.size() == chance_base_.size());
}

static void grow(std::span<std::uint32_t> chances, std::uint32_t increment, std::uint32_t chosen) {
  if (chances.empty()) return;
  for (std::uint32_t& chance : chances) chance += increment;
  chances[chosen] = 0;
}

std::uint32_t PredictiveRandomnessSelector::roll(runtime::PRNG& rng, std::span<std::uint32_t> extra_chance,
                                                 std::uint32_t extra_chance_increment) {
  if (!extra_chance.empty()) {
    ASSERT(extra_chance.size() >= chance_base_.size());
    extra_chance = extra_chance.first(chance_base_.size());
  }
  const std::uint32_t choice = choose(rng, extra_chance);
  grow(extra_chance, extra_chance_increment, choice);
  grow(chance_overload_, overload_increment_, choice);
  return choice;
}

std::uint32_t PredictiveRandomnessSelector::choose(runtime::PRNG& rng,
                                                   std::span<const std::uint32_t> extra_chance) {
  std::uint32_t total = 0, certain = 0;
  for (std::uint32_t i = 0; i < chance_base_.size(); ++i) {
    std::uint64_t chance = chance_base_[i];
    if (chance > 0) {
      if (!chance_overload_.empty()) chance += chance_overload_[i];
      if (!extra_chance.empty()) chance += extra_chance[i];
      if (chance >= 100) {
        full_chance_tab_[certain++] = i;
      } else {
        total += static_cast<std::uint32_t>(chance);
      }
    }
    choice_tab_[i] = total;
  }
  if (certain) return full_chance_tab_[rng.Exclusive(certain)];
  const std::uint32_t drawn = rng.Exclusive(total);
  return static_cast<std::uint32_t>(std::ranges::upper_bound(choice_tab_, drawn) - choice_tab_.begin());
}

}  // namespace core
