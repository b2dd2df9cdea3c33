// New achievements slide in, one after another.
#pragma once

namespace lobby {

class Client;

class AchievementPopups {
 public:
  explicit AchievementPopups(Client& client) : client_(client) {}
  void checkAndPopupLatestAchievements();  // once a frame

 private:
  void popup(unsigned bit);
  void takeOver();

  Client& client_;
};

}  // namespace lobby
