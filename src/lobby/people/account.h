// Settings, support tickets, switching to another account, and the player's possessions.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;
class User;
struct UserAccountBundle;

class Account {
 public:
  // `on_switched` is called after the player has read that the account was switched.
  Account(Client& client, std::function<void()> on_switched);

  void showSettings();
  void showPlayerInfoScreen(User& user);

 private:
  void sync_active_account();
  bool canAskSupport() const;
  std::string versionAndLanguages() const;
  void handleSwitches();
  void setSound(bool on);
  void setMusic(bool on);
  void showSupport();
  void sendTicket();
  void onTicketSent();
  void showAccounts();
  void switch_account(std::size_t idx);
  void loginTo(const UserAccountBundle& account);
  void showSwitchFailure(const UserAccountBundle& account);
  void onSwitched(const UserAccountBundle& account);

  Client& client_;
  std::function<void()> on_switched_;
};

}  // namespace lobby
