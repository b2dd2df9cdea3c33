// The player's progress in a daily quest
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lobby/rules/daily_quest.h"
#include "runtime/record.h"

namespace lobby {

// The server counts the progress and sends it with its answers.
struct QuestTracker {
  QuestTracker(std::string id, const runtime::Record& entry);  // reads its entry in the session record

  std::string id;
  std::int32_t progress = 0;  // DailyQuest::CONSUMED once its reward has been collected
  std::uint32_t threshold = 0;
  std::uint32_t hardcurrency_reward = 0, softcurrency_reward = 0, catalysts_reward = 0;
  std::uint32_t rating_reward = 0;
  std::optional<std::string> depends_on;  // the quest whose reward must be collected first

  bool complete() const { return progress >= 0 && static_cast<std::uint32_t>(progress) >= threshold; }
  bool consumed() const { return progress == DailyQuest::CONSUMED; }
  void consume() { progress = DailyQuest::CONSUMED; }
  void reset() { progress = 0; }

  bool operator==(const QuestTracker&) const = default;

  // Only one reward is shown: emeralds if there are any, otherwise coins, otherwise catalysts.
  std::string rewardResourceType() const;  // a ResourceType
  std::uint32_t rewardAmount() const;      // of the reward that is shown
};

}  // namespace lobby
