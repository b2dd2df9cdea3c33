// The quests of a day. Each is opened by `Navigator::showQuestTracker`.
#pragma once

#include <string>

#include "runtime/record.h"

namespace lobby {

class Client;

class DailyQuests {
 public:
  explicit DailyQuests(Client& client);

  // Collects the reward of a complete quest; otherwise shows what it requires.
  void showQuestTracker(const std::string& type);

 private:
  void fillQuestTracker(const std::string& type);
  void collectReward(const std::string& type);
  void showReward(const std::string& type, const runtime::Record& answer);

  Client& client_;
};

}  // namespace lobby
