// Battles that need no server while they last.
#pragma once

#include "lobby/battles/missions.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class LocalBattles {
 public:
  explicit LocalBattles(Client& client);

  void launchTutorialDuel();
  void launchPractice();  // against the player's own deck, when it is complete

  // Missions, while the lesson runs that consists of them. One that is lost counts as one that is won.
  void launchMission();
  int campaign_stage() const;  // the next one; -1: there is none now
  bool missionsLeft() const { return missions_ < NUM_MISSIONS; }

 private:
  void showPracticeVictory(const runtime::Record& answer);

  Client& client_;
  unsigned missions_ = 0;  // played
};

}  // namespace lobby
