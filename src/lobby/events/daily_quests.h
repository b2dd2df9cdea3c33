// The quests of a day. Each is opened by `Navigator::showQuestTracker`.
#pragma once

#include <string>

#include "runtime/record.h"

namespace lobby {

class Client;

class DailyQuests {
 public:
  explicit DailyQuests(Client& client);

  // Called when the player clicks the quest's icon. Shows what the quest requires, or collects its reward if
  // it is complete.
  void showQuestTracker(const std::string& type);

 private:
  // The task
  void showTask(const std::string& type);
  void fillTask(const std::string& type);
  void updateTimer();
  void requestNextDay();

  // The reward
  void collectReward(const std::string& type);
  void showReward(const std::string& type, const runtime::Record& answer);

  Client& client_;
  double next_request_at_ = 0;  // on the game clock; when the server can be asked again for the next day
};

}  // namespace lobby
