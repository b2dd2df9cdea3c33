// The screen on which the player chooses a kind of battle.
#pragma once

namespace lobby {

class Client;

class GameModes {
 public:
  explicit GameModes(Client& client);
  void showGameModeSelection();

 private:
  void wire();
  void fill();
  void searchClan();
  void updateMarks();
  Client& client_;
  int shown_mission_ = -1;
};

}  // namespace lobby
