// A quest of the day, as the player has it
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "lobby/rules/daily_quest.h"
#include "runtime/record.h"

namespace lobby {

// The server counts; its answers bring the progress here.
struct QuestTracker : DailyQuest {
  QuestTracker(std::string id, const runtime::Record& entry);  // as the session record lists it

  std::string id;
  std::int32_t progress = 0;  // CONSUMED once its reward has been collected
  std::uint32_t threshold = 0;
  std::uint32_t hardcurrency_reward = 0, softcurrency_reward = 0, catalysts_reward = 0;
  std::uint32_t rating_reward = 0;
  std::optional<std::string> depends_on;  // the quest that must be collected before

  bool complete() const { return progress >= 0 && static_cast<std::uint32_t>(progress) >= threshold; }
  bool consumed() const { return progress == CONSUMED; }
  void consume() { progress = CONSUMED; }
  void reset() { progress = 0; }

  bool operator==(const QuestTracker&) const = default;

  // The one reward that is shown: emeralds before coins before catalysts
  std::string rewardResourceType() const;  // a ResourceType
  std::uint32_t rewardAmount() const;
};

}  // namespace lobby
