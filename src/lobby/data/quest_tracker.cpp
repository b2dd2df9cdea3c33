/*
 * Builds a quest's state from a list whose values are found by position, and chooses the one
 * reward to show. The constructor throws on a short list or a wrong type, so no half-read quest
 * comes into being.
 */
#include "lobby/data/quest_tracker.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/fields.h"
#include "lobby/rules/enums.h"
#include "runtime/log.h"

namespace lobby {

QuestTracker::QuestTracker(std::string id, const runtime::Record& entry) : id(std::move(id)) {
  // Only the last value, DEPENDS_ON, is optional. Its index is the number of values before it.
  constexpr std::size_t num_required = DailyQuest::DEPENDS_ON;
  // Must come before the reads, because operator[] of a constant JSON list doesn't check the
  // index.
  const bool is_complete = entry.is_array() && entry.size() >= num_required;
  if (!is_complete) throw std::runtime_error("not a list of at least six values");
  core::read(entry[DailyQuest::PROGRESS], "progress", progress);
  core::read(entry[DailyQuest::THRESHOLD], "threshold", threshold);
  core::read(entry[DailyQuest::EMERALDS], "emeralds", hardcurrency_reward);
  core::read(entry[DailyQuest::RATING], "rating", rating_reward);
  core::read(entry[DailyQuest::COINS], "coins", softcurrency_reward);
  core::read(entry[DailyQuest::CATALYSTS], "catalysts", catalysts_reward);

  // Names the quest whose reward must be collected first.
  const bool has_dependency = entry.size() > DailyQuest::DEPENDS_ON;
  if (has_dependency) core::read(entry[DailyQuest::DEPENDS_ON], "depends on", depends_on);
}

// Tests the rewards in the same order as rewardAmount, so that type and amount belong together.
// With 0 emeralds, 50 coins and 3 catalysts, they return COINS and 50.
std::string QuestTracker::rewardResourceType() const {
  if (hardcurrency_reward > 0) return ResourceType::EMERALDS;
  if (softcurrency_reward > 0) return ResourceType::COINS;
  ASSERT(catalysts_reward > 0);
  return ResourceType::CATALYSTS;
}

std::uint32_t QuestTracker::rewardAmount() const {
  if (hardcurrency_reward > 0) return hardcurrency_reward;
  if (softcurrency_reward > 0) return softcurrency_reward;
  ASSERT(catalysts_reward > 0);
  return catalysts_reward;
}

}  // namespace lobby
