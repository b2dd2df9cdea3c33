// The settings: sound, music and full screen. Their dialog also leads to the support and to other accounts.
// Opened by `Navigator::showSettings`.
#pragma once

#include <functional>
#include <string>

#include "lobby/people/account_switch.h"

namespace lobby {

class Client;
class Support;

class Settings {
 public:
  // `on_account_switched` is called after the player has read that the account was switched.
  Settings(Client& client, Support& support, std::function<void()> on_account_switched);
  void showSettings();

 private:
  void fillDialog();
  std::string versionAndLanguages() const;
  void handleSwitches();
  void setSound(bool on);
  void setMusic(bool on);

  Client& client_;
  Support& support_;
  AccountSwitch account_switch_;
};

}  // namespace lobby
