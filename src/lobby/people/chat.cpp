#include "lobby/people/chat.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/replays.h"

namespace lobby {

using platform::Metric, runtime::member, runtime::RecordPtr, runtime::toText;

Chat::Chat(Client& client, PersonalData& people) : client_(client), bans_(client, channels_, people) {
  client.navigator.showChat = [this] { subscribeAndAhowChat(/*only_subscribe=*/false); };
}

void Chat::subscribeAndAhowChat(bool only_subscribe) {
  // In separate requests, the server might end the old subscription to the clan after beginning the new one.
  client_.server.transport->sendTogether([this] { channels_.updateSubscriptions(); });
  if (!only_subscribe) show();
}

// Opens the dialog with the global channel.
void Chat::show() {
  client_.track.CustomEvent(Metric::VISIT_CHAT);
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  posting_.loadWordFilter();
  Frame& frame = client_.frame;
  frame.closeOnClick(dialog.btn_close, dialog);
  for (const Tab tab : {Dialog_Chat::CHAT_GLOBAL, Dialog_Chat::CHAT_CLAN, Dialog_Chat::CHAT_EVENTS}) {
    frame.onClick(*dialog.btn_tabs[tab], [this, tab] { open(tab); });
  }
  frame.onClick(*dialog.btn_tabs[Dialog_Chat::CHAT_BANLIST], [this] { bans_.showBanlist(); });
  frame.onClick(dialog.btn_post, [this] { posting_.post(); });

  dialog.fillup(client_.session->user.qvuid(), client_.items, dialogHandlers());
  const bool is_in_clan = client_.session->user_clan() != nullptr;
  dialog.btn_tabs[Dialog_Chat::CHAT_CLAN]->setEnabled(is_in_clan);
  open(Dialog_Chat::CHAT_GLOBAL);
  lines_.moveToDialog();
  const auto update_dates = [&dialog] { dialog.updateDates(); };
  const auto mark_as_read = [this] { client_.session->unread_chat_message = false; };
  // Otherwise, new lines wouldn't mark the tab that was open last.
  const auto return_to_global = [this] { open(Dialog_Chat::CHAT_GLOBAL); };
  frame.showModalDialog(
      dialog,
      {.fill = update_dates, .onOpen = mark_as_read, .onClosed = {client_.completion(return_to_global)}});
}

// What happens when the player clicks on parts of a message, or types
Dialog_Chat::Handlers Chat::dialogHandlers() {
  Dialog_Chat::Handlers handlers;
  handlers.on_ban_player_click_fn = [this](const ChatMessage& message) { bans_.askAndBan(message.qvuid); };
  handlers.on_unban_player_click_fn = [this](const std::string& qvuid) { bans_.askAndUnban(qvuid); };
  handlers.on_user_click_fn = [this](const std::string& qvuid) {
    client_.navigator.fetchAndShowPlayerLookup(qvuid, /*on_close=*/{});
  };
  handlers.on_action_fn = [this](const ChatMessage& message) { watchDuel(message); };
  handlers.on_keydown_fn = [this](int code) {
    const bool is_enter = code == '\r';
    if (is_enter) posting_.post();
  };
  return handlers;
}

void Chat::open(Tab tab) {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  dialog.setActiveTab(tab);
  dialog.enableInput(ChatPosting::isAllowedIn(tab));
}

// Plays the duel that an event reports. The chat closes first.
void Chat::watchDuel(const ChatMessage& message) {
  const std::string uuid = message.arena_uuid;
  const auto on_answer = [this, uuid](const RecordPtr& answer) {
    const bool has_duel = answer && !member(*answer, "duel").is_null();
    if (!has_duel) return;
    const std::string packed_duel = toText((*answer)["duel"]);
    const RecordPtr duel = parseAndPrepareDuelForReplay(client_.items, uuid, packed_duel);
    const auto play = [this, duel] { launchReplay(client_, duel); };
    client_.frame.closeModalDialog(client_.dialogs.get<Dialog_Chat>(), play, Frame::instantly);
  };
  client_.requests.modalCommand("misc", "fetch_duel", {{"uuid", uuid}}, on_answer);
}

}  // namespace lobby
