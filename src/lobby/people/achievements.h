// The achievements of any player. The player's own bring emeralds, once each.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/record.h"

namespace lobby {

class Client;
class User;

class Achievements {
 public:
  explicit Achievements(Client& client);
  void showAchievements(const User& player);
  void checkAndPopupLatestAchievements();  // called every frame; shows new achievements one after another

 private:
  void collect(std::uint32_t row_index, std::size_t button_idx,
               const std::vector<std::uint32_t>& reward_slots);
  void markAsCollected(std::uint32_t row, const std::vector<std::uint32_t>& columns);
  void showReward(const runtime::Record& answer);
  void addGrantedAchievements();
  void announceAchievement(std::uint32_t bit);
  void popup(unsigned bit);

  Client& client_;
};

}  // namespace lobby
