// The panel above all screens, which shows the player or the clan. Its buttons open dialogs and screens.
#pragma once

#include <vector>

#include "lobby/people/name_change.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class User;

class TopPanel {
 public:
  explicit TopPanel(Client& client);

  void wireButtons();  // sets what the buttons do; called when the GUI is built
  void refill();       // shows the player's name and picture after a login
  void update();       // called once a frame

 private:
  void showPlayerInfoScreen(User& user);
  void fetchAndShowClanLog();

  Client& client_;
  NameChange name_change_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
