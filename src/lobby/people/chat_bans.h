// Players whose messages this player doesn't want to see in the chat.
#pragma once

#include <string>

#include "lobby/dialogs/dialog_chat.h"

namespace lobby {

class ChatChannels;
class Client;
class PersonalData;

class ChatBans {
 public:
  ChatBans(Client& client, ChatChannels& channels, PersonalData& people)
      : client_(client), channels_(channels), people_(people) {}

  void showBanlist();  // opens the chat's tab of banned players, once their names are known
  // These two ask first.
  void banSender(const ChatMessage& message);
  void askAndUnban(const std::string& qvuid);

 private:
  void ban(const std::string& qvuid);
  void onBanned(const std::string& qvuid);
  void unban(const std::string& qvuid);
  void onUnbanned(const std::string& qvuid);

  Client& client_;
  ChatChannels& channels_;
  PersonalData& people_;
  Dialog_Chat::History banlist_;  // a message for each banned player, with the name as its text
};

}  // namespace lobby
