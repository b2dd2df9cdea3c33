// Adds the achievements that the server has granted, and shows each of them for some seconds.
#pragma once

#include <cstdint>

namespace lobby {

class Client;

class NewAchievements {
 public:
  explicit NewAchievements(Client& client) : client_(client) {}
  void checkAndPopupLatestAchievements();  // called every frame; shows new achievements one after another

 private:
  void addGrantedAchievements();
  void announceAchievement(std::uint32_t bit);
  void popup(std::uint32_t bit);

  Client& client_;
};

}  // namespace lobby
