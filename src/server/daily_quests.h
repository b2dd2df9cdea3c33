// A player's daily quests, such as three duels, with a reward for each. They are replaced each day.
#pragma once

#include <cstdint>
#include <nlohmann/json.hpp>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace server {

class Player;

class DailyQuests {
 public:
  explicit DailyQuests(Player& player) : player_(player) {}

  // Called when a new day begins: pays completed quests that weren't collected, and replaces all by new ones.
  // Returns what was paid, such as "softcurrency_gain", or null.
  runtime::Record collectAndRenew();
  void countEvent(std::string_view statistic);  // advances the quests that count this statistic

  // False if the quest isn't complete, was collected, or is still hidden behind another one
  bool canCollect(const std::string& quest) const;
  runtime::Record collect(const std::string& quest);  // pays its reward, once

  // Adds the progress in this transaction to an answer, as "quest_update".
  void addProgress(runtime::Record& answer) const;
  // Updates this field of a cached answer that is sent again.
  void updateProgress(runtime::Record& questUpdate) const;

 private:
  const runtime::Record& records() const;
  runtime::Record collectAll();
  void advance(std::string_view quest);
  void payRating(std::int32_t gain, runtime::Record& answer);

  Player& player_;
  runtime::Record progress_;  // quests that have advanced in this transaction, as clients read them
};

}  // namespace server
