#include "lobby/people/chat_bans.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/people/chat_channels.h"
#include "lobby/people/personal_data.h"

namespace lobby {

using platform::Metric, runtime::RecordPtr;

void ChatBans::showBanlist() {
  const std::vector<std::string> ids = client_.session->user.chatBanlist();
  const auto on_result = [this, ids](const std::optional<PersonalData::People>& people) {
    if (!people) return;  // the server hasn't answered
    banlist_.clear();
    for (std::size_t i = 0; i < ids.size(); ++i) {
      const std::optional<UserPersonalData>& person = (*people)[i];
      const std::string name = person ? person->name : UserPersonalData::EMPTY;
      banlist_.push_back({ids[i], name});
    }
    Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
    dialog.fillupBanlist(banlist_);
    dialog.setActiveTab(Dialog_Chat::CHAT_BANLIST);
    dialog.enableInput(false);
  };
  people_.modalRequestPersonalData(ids, /*only_names=*/true, on_result);
}

void ChatBans::askAndBan(const std::string& qvuid) {
  const std::string_view question = client_.language.tr(
      "Вы действительно больше не хотите видеть сообщения этого пользователя в своем чате?",
      "Do you really want to stop seeing this player's messages in your chat?");
  sendIfConfirmed(question, "chat_ban_user", qvuid, [this, qvuid] { onBanned(qvuid); });
}

void ChatBans::askAndUnban(const std::string& qvuid) {
  const std::string_view question = client_.language.tr(
      "Вы хотите убрать этого игрока из списка забаненных в чате?", "Do you want to unban this player?");
  sendIfConfirmed(question, "chat_unban_user", qvuid, [this, qvuid] { onUnbanned(qvuid); });
}

void ChatBans::sendIfConfirmed(std::string_view question, const std::string& command,
                               const std::string& qvuid, std::function<void()> on_success) {
  const auto on_answer = [on_success = std::move(on_success)](const RecordPtr& answer) {
    if (answer) on_success();
  };
  const auto on_result = [this, command, qvuid, on_answer](bool yes) {
    if (yes) client_.requests.modalCommand("misc", command, {{"qvuid", qvuid}}, on_answer);
  };
  client_.messages.showConfirmationBox(/*title=*/{}, question, on_result);
}

void ChatBans::onBanned(const std::string& qvuid) {
  client_.session->user.banChatUser(qvuid);
  for (const auto tab : {Dialog_Chat::CHAT_GLOBAL, Dialog_Chat::CHAT_CLAN}) {
    client_.dialogs.get<Dialog_Chat>().affectBannedUserMessage(tab, qvuid);
  }
  client_.track.CustomEvent(Metric::CHAT_USER_BANNED);
}

void ChatBans::onUnbanned(const std::string& qvuid) {
  client_.session->user.unbanChatUser(qvuid);
  std::erase_if(banlist_, [&](const Dialog_Chat::BannedPlayer& player) { return player.qvuid == qvuid; });
  client_.dialogs.get<Dialog_Chat>().fillupBanlist(banlist_);
  // Shows all lines again, including this player's.
  channels_.reloadHistory(Dialog_Chat::CHAT_GLOBAL);
  channels_.reloadHistory(Dialog_Chat::CHAT_CLAN);
  client_.track.CustomEvent(Metric::CHAT_USER_UNBANNED);
}

}  // namespace lobby
