// The chat's dialog, in which the player reads and writes. Opened by `Navigator::showChat`.
#pragma once

#include <memory>
#include <string>

#include "core/ids.h"
#include "lobby/people/chat_bans.h"
#include "lobby/people/chat_channels.h"

namespace core {
class ChatBadwordsFilter;
}

namespace lobby {

class Client;
class PersonalData;

class Chat {
 public:
  Chat(Client& client, PersonalData& people);
  ~Chat();

  // `only_subscribe` replaces the previous player's subscriptions, after each login. Otherwise the chat is
  // shown.
  enum Purpose { only_subscribe, show_chat };
  void subscribeAndAhowChat(Purpose purpose);

 private:
  using Tab = ChatChannels::Tab;
  void show();
  Dialog_Chat::Handlers dialogHandlers();
  void open(Tab tab);
  void post();
  struct Line;
  Line composeLine(Tab tab, const std::string& typed);
  void send(const std::shared_ptr<const Line>& line, bool is_retry);
  void onPosted(const std::shared_ptr<const Line>& line, bool is_retry);
  void returnText(const Line& line);
  void watchDuel(const ChatMessage& message);

  Client& client_;
  ChatChannels channels_;
  ChatBans bans_;
  std::unique_ptr<core::ChatBadwordsFilter> filter_;
  core::Guids line_ids_;
  std::shared_ptr<const Line> unanswered_line_;  // the player's last line, until there is an answer
};

}  // namespace lobby
