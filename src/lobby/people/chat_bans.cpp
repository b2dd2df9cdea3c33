#include "lobby/people/chat_bans.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/people/chat_channels.h"
#include "lobby/people/personal_data.h"

namespace lobby {

using platform::Metric, runtime::Record, runtime::RecordPtr;

// Asks first. The player won't see any messages of this sender then.
void ChatBans::banSender(const ChatMessage& message) {
  const std::string_view question = client_.language.tr(
      "Вы действительно больше не хотите видеть сообщения этого пользователя в своем чате?",
      "Do you really want to stop seeing this player's messages in your chat?");
  const auto on_result = [this, qvuid = message.qvuid](bool yes) {
    if (yes) ban(qvuid);
  };
  client_.requests.showConfirmationBox(/*title=*/{}, question, on_result);
}

void ChatBans::ban(const std::string& qvuid) {
  const auto on_answer = [this, qvuid](const RecordPtr& answer) {
    if (answer) onBanned(qvuid);
  };
  client_.requests.modalCommand("misc", "chat_ban_user", {{"qvuid", qvuid}}, on_answer);
}

void ChatBans::onBanned(const std::string& qvuid) {
  client_.session->user.banChatUser(qvuid);
  for (const auto tab : {ChatChannels::CHAT_GLOBAL, ChatChannels::CHAT_CLAN}) {
    client_.dialogs.get<Dialog_Chat>().affectBannedUserMessage(tab, qvuid);
  }
  client_.track.CustomEvent(Metric::CHAT_USER_BANNED);
}

// Opens the tab of banned players, once their names are known.
void ChatBans::showBanlist() {
  const std::vector<std::string> ids = client_.session->user.chatBanlist();
  const auto on_result = [this, ids](const std::optional<PersonalData::People>& people) {
    if (!people) return;  // the server hasn't answered
    banlist_.clear();
    for (std::size_t i = 0; i < ids.size(); ++i) {
      const std::optional<UserPersonalData>& person = (*people)[i];
      const std::string name = person ? person->name : UserPersonalData::EMPTY;
      // The list consists of messages, so that the dialog can show it like a channel.
      const Record entry = Record::array({ChatMessage::TYPE_BANLIST, ids[i], name});
      banlist_.emplace_back(entry, *client_.application.clock);
    }
    Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
    dialog.fillupHistory(ChatChannels::CHAT_BANLIST, banlist_);
    dialog.setActiveTab(ChatChannels::CHAT_BANLIST);
    dialog.enableInput(false);
  };
  people_.modalRequestPersonalData(ids, /*only_names=*/true, on_result);
}

void ChatBans::askAndUnban(const std::string& qvuid) {
  const std::string_view question = client_.language.tr(
      "Вы хотите убрать этого игрока из списка забаненных в чате?", "Do you want to unban this player?");
  const auto on_result = [this, qvuid](bool yes) {
    if (yes) unban(qvuid);
  };
  client_.requests.showConfirmationBox(/*title=*/{}, question, on_result);
}

void ChatBans::unban(const std::string& qvuid) {
  const auto on_answer = [this, qvuid](const RecordPtr& answer) {
    if (answer) onUnbanned(qvuid);
  };
  client_.requests.modalCommand("misc", "chat_unban_user", {{"qvuid", qvuid}}, on_answer);
}

void ChatBans::onUnbanned(const std::string& qvuid) {
  client_.session->user.unbanChatUser(qvuid);
  std::erase_if(banlist_, [&](const ChatMessage& entry) { return entry.qvuid == qvuid; });
  client_.dialogs.get<Dialog_Chat>().fillupHistory(ChatChannels::CHAT_BANLIST, banlist_);
  // Shows all lines again, including this player's.
  channels_.reloadHistory(ChatChannels::CHAT_GLOBAL);
  channels_.reloadHistory(ChatChannels::CHAT_CLAN);
  client_.track.CustomEvent(Metric::CHAT_USER_UNBANNED);
}

}  // namespace lobby
