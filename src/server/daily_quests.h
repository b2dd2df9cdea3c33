// A player's daily quests, such as three duels. New ones begin each day, with a reward for each.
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

  // Begins a new day if the last one is over, and pays completed quests that weren't collected. The clan gets
  // a share, so the player's `clan` must be set. Returns what was paid, such as "softcurrency_gain", or null.
  runtime::Record beginDayIfDue();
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
  double startOfDay(double time) const;
  runtime::Record collectAll();
  void advance(std::string_view quest);
  void payRating(std::int32_t gain, runtime::Record& answer);

  Player& player_;
  runtime::Record progress_;  // quests that have advanced in this transaction, as clients read them
};

}  // namespace server
