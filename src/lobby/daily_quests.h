// The quests of a day, and what they pay.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace lobby {

class Client;

class DailyQuests {
 public:
  explicit DailyQuests(Client& client);

  // Collects the reward of a complete quest; otherwise tells what it asks for.
  void showQuestTracker(const std::string& type);

 private:
  void consume(const std::string& type);
  Client& client_;
};

// Applies what an answer brings, and shows the reward.
void processAndShowQuestReward(Client& client, std::string_view title, std::string_view text,
                               const runtime::Record& answer, std::function<void()> on_close = {});

}  // namespace lobby
