// A quest with two tasks: the player names the friend who sent the invitation to the game, and is named by
// two others. The prize is a card. Opened by `Navigator::showReferralProgram`.
#pragma once

#include <string>

#include "runtime/record.h"

namespace lobby {

class Client;

class ReferralQuest {
 public:
  explicit ReferralQuest(Client& client);
  void showReferralProgram();

 private:
  void showQuestProgress();
  void nameReferrer();
  void sendReferrer(const std::string& uid);
  void onReferrerNamed(const std::string& uid);
  void takePrize();
  void onPrizeTaken(const runtime::Record& answer);

  Client& client_;
};

}  // namespace lobby
