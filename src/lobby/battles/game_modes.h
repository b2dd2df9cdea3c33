// The screen on which the player chooses a kind of battle, opened by `Navigator::showGameModeSelection`.
#pragma once

namespace lobby {

class Client;

class GameModes {
 public:
  explicit GameModes(Client& client);
  void showGameModeSelection();

 private:
  void fill();
  void updateMarks();
  void setClickHandlers();
  void setHelpTexts();
  void searchClan();
  Client& client_;
  int shown_mission_ = -1;  // index of the mission that replaces practice; -1 if there is none
};

}  // namespace lobby
