// The home screen: what its controls open, and what is new there.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;
class LobbyNotification;

class Home {
 public:
  explicit Home(Client& client) : client_(client) {}

  void showLobbyScreen();      // called once; shows the home screen, which stays below all others
  void updateLobby();          // called after buildings have changed
  void refillNotifications();  // called after a login or an update of the session
  void onLobbyNotificationClick(const LobbyNotification& item);

 private:
  void handleClicks();
  void updateMarks();
  void onBuildingClick(const std::string& type);
  std::function<void()> screenOf(const std::string& type) const;
  void onMissingBuildingClick(const std::string& type);

  Client& client_;
};

}  // namespace lobby
