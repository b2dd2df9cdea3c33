// The panel above all screens: what its buttons open, and the dialog in which players name themselves.
#pragma once

#include <string>
#include <vector>

#include "runtime/signal.h"

namespace lobby {

class Client;

class TopPanel {
 public:
  explicit TopPanel(Client& client) : client_(client) {}

  void wireButtons();  // sets what the buttons do; called when the GUI is built
  void refill();       // shows the player's name and picture after a login
  void update();       // called once a frame

 private:
  void fetchAndShowClanLog();
  void showChangeName();
  void changeName();
  void explainFailedChange(const std::string& error);
  void applyNewName(const std::string& name);

  Client& client_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
