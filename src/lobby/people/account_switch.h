// Lets the player switch to another account of this device.
#pragma once

#include <functional>

namespace lobby {

class Client;
struct UserAccountBundle;

class AccountSwitch {
 public:
  // After a switch, `sync_active_account` is called at once, for views that show the account. `on_end`
  // follows when the player has read that the switch was successful.
  AccountSwitch(Client& client, std::function<void()> sync_active_account, std::function<void()> on_end);

  void showAccounts();  // lets the player choose another account

 private:
  void closeScreensAndLogin(const UserAccountBundle& account);
  void loginTo(const UserAccountBundle& account);
  void showSwitchFailure(const UserAccountBundle& account);
  void onSwitched(const UserAccountBundle& account);

  Client& client_;
  const std::function<void()> sync_active_account_, on_end_;
};

}  // namespace lobby
