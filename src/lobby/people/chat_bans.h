// Players whose messages this player doesn't want to see in the chat.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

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
  // These ask the player first.
  void askAndBan(const std::string& qvuid);
  void askAndUnban(const std::string& qvuid);

 private:
  void sendIfConfirmed(std::string_view question, const std::string& command, const std::string& qvuid,
                       std::function<void()> on_success);
  void onBanned(const std::string& qvuid);
  void onUnbanned(const std::string& qvuid);

  Client& client_;
  ChatChannels& channels_;
  PersonalData& people_;
  std::vector<Dialog_Chat::BannedPlayer> banlist_;  // as shown in the tab
};

}  // namespace lobby
