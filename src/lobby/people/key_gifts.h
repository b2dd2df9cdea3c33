// Keys for trophy chests, which friends send each other: a player asks friends through the social network,
// and they open the game from this message.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;
class Friends;

// Both functions call `on_end` when the player has read everything, or at once if there is nothing to show.
class KeyGifts {
 public:
  using Callback = std::function<void()>;
  KeyGifts(Client& client, Friends& friends) : client_(client), friends_(friends) {}

  // If the player has opened the game from a friend's request for a key, asks whether to send one.
  void answerRequest(Callback on_end);
  // Shows how many keys friends have sent since the last login.
  void showReceived(Callback on_end);

 private:
  void offerKey(const std::string& requester, const Callback& on_end);
  void sendKey(const std::string& requester, const Callback& on_end);
  void postReply(const std::string& requester);
  struct Senders {
    std::string names;      // joined by commas; long lists end with "and others"
    std::size_t count = 0;  // number of names in the list
  };
  Senders knownSenders() const;
  std::string noticeOfKeys() const;

  Client& client_;
  Friends& friends_;
};

}  // namespace lobby
