// The player and his account: settings, a request for help, another account, and what he has.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;
class User;

class Account {
 public:
  // `on_switched` comes once the lobby has told the player about his new account.
  Account(Client& client, std::function<void()> on_switched);

  void showSettings();
  void showPlayerInfoScreen(User& user);

 private:
  void sync_active_account();
  void wireSwitches();
  void showSupport();
  void sendTicket();
  void showAccounts();
  void switch_account(std::size_t idx);

  Client& client_;
  std::function<void()> on_switched_;
};

}  // namespace lobby
