// The settings: sound, music and full screen. Their dialog also leads to the support and to other accounts.
// Opened by `Navigator::showSettings`.
#pragma once

namespace lobby {

class Account;
class Client;
class Support;

class Settings {
 public:
  Settings(Client& client, Account& account, Support& support);
  void showSettings();

 private:
  void handleSwitches();
  void setSound(bool on);
  void setMusic(bool on);

  Client& client_;
  Account& account_;
  Support& support_;
};

}  // namespace lobby
