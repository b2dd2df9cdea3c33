// The quests of a day.
#pragma once

#include <string>

namespace lobby {

class Client;

class DailyQuests {
 public:
  explicit DailyQuests(Client& client);

  // Collects the reward of a complete quest; otherwise shows what it requires.
  void showQuestTracker(const std::string& type);

 private:
  void fillQuestTracker(const std::string& type);
  void consume(const std::string& type);  // collects the reward

  Client& client_;
};

}  // namespace lobby
