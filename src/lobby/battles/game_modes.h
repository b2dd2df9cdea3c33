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
  void showModes(const Screen_MatchMaking::Modes& modes);
  void update();

  Client& client_;
  Screen_MatchMaking::Modes shown_modes_;
};

}  // namespace lobby
