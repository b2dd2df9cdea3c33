// Shows what awaits the player after the login, such as gifts, a bonus or a lesson, one after another.
#pragma once

#include <deque>
#include <functional>
#include <string>

namespace lobby {

class Client;
class KeyGifts;
class StorePurchases;

class StartupChecklist {
 public:
  StartupChecklist(Client& client, KeyGifts& keys, StorePurchases& store)
      : client_(client), keys_(keys), store_(store) {}

  // Each check shows what it finds, and the next one follows when the player has dealt with it.
  void dealWithStartupParams();
  // Shows the bonus of a new day to players who keep the game open, once they are idle in the kingdom.
  void greetNewDay();

 private:
  void next();
  void checkBan();
  void checkKeyRequest();
  void checkKeysReceived();
  void checkDailyBonus();
  void checkStoreTransaction();
  void checkTutorial();
  void checkLastDuel();
  bool isIdleAtHome() const;

  Client& client_;
  KeyGifts& keys_;
  StorePurchases& store_;
  std::deque<void (StartupChecklist::*)()> checks_;  // those that are still to be run
  std::string bonus_wait_;                           // name of the job that waits to show the new day's bonus
};

}  // namespace lobby
