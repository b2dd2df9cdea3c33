// The screen on which the player chooses a kind of battle, opened by `Navigator::showGameModeSelection`.
#pragma once

#include "lobby/screens/screen_matchmaking.h"

namespace lobby {

class Client;

class GameModes {
 public:
  explicit GameModes(Client& client);
  void showGameModeSelection();

 private:
  void setHelpTexts();
  void setClickHandlers();
  void launchMissionOrPractice();
  void searchClan();

  Screen_MatchMaking::Modes availableModes() const;
  void fill();
  void updateMarks();

  Client& client_;
  int shown_mission_ = -1;  // index of the mission that replaces practice; -1 if there is none
};

}  // namespace lobby
