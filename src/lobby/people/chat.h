// The chat's dialog, in which the player reads and writes. Opened by `Navigator::showChat`.
#pragma once

#include "lobby/people/chat_bans.h"
#include "lobby/people/chat_channels.h"
#include "lobby/people/chat_lines.h"
#include "lobby/people/chat_posting.h"

namespace lobby {

class Client;
class PersonalData;

class Chat {
 public:
  Chat(Client& client, PersonalData& people);

  // Subscribes to the player's channels, and then shows the chat unless `only_subscribe` is true. Has to be
  // called after each login. The name is an established one, in spite of its typo.
  void subscribeAndAhowChat(bool only_subscribe);

 private:
  using Tab = Dialog_Chat::Tab;
  void show();
  Dialog_Chat::Handlers dialogHandlers();
  void open(Tab tab);
  void watchDuel(const ChatMessage& message);

  Client& client_;
  ChatLines lines_{client_};
  ChatChannels channels_{client_, lines_};
  ChatPosting posting_{client_, channels_};
  ChatBans bans_;
};

}  // namespace lobby
