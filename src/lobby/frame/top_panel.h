// The panel above all screens, which shows the player or the clan. Its buttons open dialogs and screens.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "lobby/people/name_change.h"
#include "runtime/signal.h"

namespace gui {
class Button;
}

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
  void callOnClick(gui::Button& button, std::function<void()> action);
  void openOnClick(gui::Button& button, std::string_view screen, std::function<void()> open);
  void showPlayerInfoScreen(User& user);
  void fetchAndShowClanLog();

  Client& client_;
  NameChange name_change_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
