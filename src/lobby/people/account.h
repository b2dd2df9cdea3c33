// The player's account: the settings show which one is in use, and players can switch to another one of this
// device.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;
class Support;
struct UserAccountBundle;

class Account {
 public:
  // `on_switched` is called after the player has read that the account was switched.
  Account(Client& client, const Support& support, std::function<void()> on_switched);

  void showAccounts();         // lets the player choose another account
  void sync_active_account();  // updates the dialogs of settings and accounts to the account that is in use

 private:
  std::string versionAndLanguages() const;
  void switch_account(std::size_t idx);
  void loginTo(const UserAccountBundle& account);
  void showSwitchFailure(const UserAccountBundle& account);
  void onSwitched(const UserAccountBundle& account);

  Client& client_;
  const Support& support_;  // the settings show whether the player can ask for help
  const std::function<void()> on_switched_;
};

}  // namespace lobby
