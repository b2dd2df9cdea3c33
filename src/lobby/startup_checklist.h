// Shows what awaits the player after the login, such as gifts, a bonus or a lesson, one after another.
#pragma once

#include <deque>
#include <functional>
#include <string>

namespace lobby {

class Client;
class News;
class StorePurchases;

class StartupChecklist {
 public:
  StartupChecklist(Client& client, News& news, StorePurchases& store)
      : client_(client), news_(news), store_(store) {}

  // Each check shows what it finds, and the next one follows when the player has dealt with it.
  void dealWithStartupParams();
  // Shows the bonus of a new day to players who keep the game open, once they are idle in the kingdom.
  void greetNewDay();

 private:
  void next();
  void checkBan();
  void checkKeyRequest();
  void offerKey(const std::string& requester);
  void sendKey(const std::string& requester);
  void postReply(const std::string& requester);
  void checkKeysReceived();
  struct Senders {
    std::string names;      // joined by commas; long lists end with "and others"
    std::size_t count = 0;  // number of names in the list
  };
  Senders knownSenders() const;
  std::string noticeOfKeys() const;
  void checkDailyBonus();
  void checkStoreTransaction();
  void checkTutorial();
  void checkLastDuel();

  Client& client_;
  News& news_;
  StorePurchases& store_;
  std::deque<void (StartupChecklist::*)()> checks_;
};

}  // namespace lobby
