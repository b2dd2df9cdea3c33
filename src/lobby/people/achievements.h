// The achievements of any player. The player's own bring emeralds, once each. Opened by
// `Navigator::showAchievements`.
#pragma once

#include "lobby/dialogs/dialog_achievements.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class User;

class Achievements {
 public:
  explicit Achievements(Client& client);
  void showAchievements(const User& player);

 private:
  void collect(const Dialog_Achievements::Rewards& rewards);
  void markAsCollected(const Dialog_Achievements::Rewards& rewards);
  void showReward(const runtime::Record& answer);

  Client& client_;
};

}  // namespace lobby
