// Battles that need no server while they last.
#pragma once

#include "runtime/record.h"

namespace lobby {

class Client;

class LocalBattles {
 public:
  explicit LocalBattles(Client& client);

  void launchTutorialDuel();
  void launchPractice();  // a battle against the player's own deck, if it is complete

  // Missions, which exist only during the long lesson. A defeat counts like a victory.
  void launchMission();
  int campaign_stage() const;  // index of the next mission; -1 if there is none

 private:
  void fetchPracticeReward();
  void showPracticeReward(const runtime::Record& answer);

  Client& client_;
};

}  // namespace lobby
