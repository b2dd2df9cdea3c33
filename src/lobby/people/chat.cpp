#include "lobby/people/chat.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/chat_badwords_filter.h"
#include "lobby/client.h"
#include "lobby/people/personal_data.h"
#include "lobby/replays.h"
#include "runtime/lists.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

static constexpr std::size_t keptLines = 15;
static constexpr char channelPrefix[] = "/chat/";

struct Chat::Line {
  Tab tab;
  std::string channel, typed;
  Record data;  // the message to be sent, with a number that prevents duplicates

  bool hasSameText(const Line& other) const {
    return channel == other.channel && typed == other.typed && data["reply"] == other.data["reply"];
  }
};

Chat::Chat(Client& client, PersonalData& people)
    : client_(client), people_(people), line_ids_(client.application.random, *client.application.clock) {
  client.navigator.showChat = [this] { show(); };
}
Chat::~Chat() = default;

// An established name, in spite of the typo.
void Chat::subscribeAndAhowChat(Purpose purpose) {
  if (purpose == only_subscribe) return subscribeAfterLogin();
  show();  // also updates the subscriptions
}

// Receiving

// Replaces the channels and lines of the previous login.
void Chat::subscribeAfterLogin() {
  if (lines_are_in_dialog_) client_.dialogs.get<Dialog_Chat>().clear();
  lines_are_in_dialog_ = false;  // new lines are stored in `channels_` until the player opens the chat
  channels_ = {};
  channels_[CHAT_GLOBAL].name = "global_" + std::string(client_.language.code());
  channels_[CHAT_EVENTS].name = "events";  // the clan's channel is set by `updateSubscriptions`
  reconnections_ = client_.server.transport->reconnections.add([this] {
    client_.track.CustomEvent(Metric::CHAT_AUTO_RECONNECTION);
    for (Channel& channel : channels_) channel.subscription = {};  // lost by the new login
    updateSubscriptions();
  });
  updateSubscriptions();
}

// Subscribes to all channels whose subscription is missing. The clan's channel changes with the clan.
void Chat::updateSubscriptions() {
  const std::string clan = client_.session->user.clanTag.value_or("");
  if (channels_[CHAT_CLAN].name != clan) {
    channels_[CHAT_CLAN] = {clan};  // destroys the subscription to the previous clan, which ends it
    if (lines_are_in_dialog_) client_.dialogs.get<Dialog_Chat>().fillupHistory(CHAT_CLAN, {});
  }
  for (const Tab tab : {CHAT_CLAN, CHAT_GLOBAL, CHAT_EVENTS}) {
    const bool isMissing = !channels_[tab].name.empty() && !channels_[tab].subscription;
    if (isMissing) subscribe(tab);
  }
}

void Chat::subscribe(Tab tab) {
  Channel& channel = channels_[tab];
  channel.subscription = client_.server.transport->subscribeChannel(
      channelPrefix + channel.name, [this, tab](const Record& news) {
        if (member(news, "msg").is_string()) addNewLine(tab, runtime::parseOrNull(toText(news["msg"])));
      });
  fetchHistory(tab);
}

void Chat::fetchHistory(Tab tab) {
  const Channel& channel = channels_[tab];
  const auto on_answer = [this, tab, name = channel.name,
                          newest_before_fetch = channel.newest](const RecordPtr& answer) {
    const bool hasChannelChanged = channels_[tab].name != name;  // the player is in another clan now
    if (!answer || !answer->is_string() || hasChannelChanged) return;
    const Record lines = runtime::parseOrNull(toText(*answer));
    if (!lines.is_array()) {
      return client_.application.log.once("chat, " + name + ": its history can't be read");
    }
    updateHistory(tab, lines.get_ref<const Record::array_t&>(), newest_before_fetch);
  };
  client_.server.transport->serverPublish(channelPrefix + channel.name + "/fetch", Record::object(),
                                          on_answer);
}

// Returns how many lines there are up to `last`, including it; 0 if the history doesn't contain it any more.
static std::size_t countLinesUpTo(const Record& last, std::span<const Record> lines) {
  const auto found = std::ranges::find(lines, last);
  return found == lines.end() ? 0 : found - lines.begin() + 1;
}

// Lines after `newest_before_fetch` were missed, and are treated like new ones. It is null if the whole
// history has to be shown, such as after a login.
void Chat::updateHistory(Tab tab, std::span<const Record> lines, const RecordPtr& newest_before_fetch) {
  const RecordPtr newest = runtime::share(lines.empty() ? Record() : lines.back());
  channels_[tab].newest = newest;
  if (!newest_before_fetch) return replaceHistory(tab, lines);
  const bool hasMissedLines = *newest != *newest_before_fetch;
  if (!hasMissedLines) return;

  const std::size_t old_count = countLinesUpTo(*newest_before_fetch, lines);
  replaceHistory(tab, lines.first(old_count));
  for (const Record& missed_line : lines.subspan(old_count)) addNewLine(tab, missed_line);
}

void Chat::replaceHistory(Tab tab, std::span<const Record> lines) {
  Dialog_Chat::History history;
  for (const Record& line : lines) {
    if (auto message = readVisible(line)) history.push_back(std::move(*message));
  }
  if (lines_are_in_dialog_) return client_.dialogs.get<Dialog_Chat>().fillupHistory(tab, history);
  if (history.size() > keptLines) history.erase(history.begin(), history.end() - keptLines);
  channels_[tab].history = std::move(history);
}

std::optional<ChatMessage> Chat::readVisible(const Record& line) const {
  try {
    ChatMessage message(line, *client_.application.clock);
    const bool isVisible = message.ofKnownType() && message.type != ChatMessage::TYPE_BANLIST &&
                           !runtime::holds(client_.session->user.chatBanlist(), message.qvuid);
    if (isVisible) return message;
  } catch (const std::exception& error) {
    client_.application.log.once("chat: a line can't be read: " + std::string(error.what()));
  }
  return std::nullopt;
}

void Chat::addNewLine(Tab tab, const Record& line) {
  // `newest` stays null until the history has arrived, so that the history's lines don't count as new ones.
  const bool hasHistoryArrived = channels_[tab].newest != nullptr;
  if (hasHistoryArrived) channels_[tab].newest = runtime::share(Record(line));
  const std::optional<ChatMessage> message = readVisible(line);
  if (!message) return;
  storeLine(tab, *message);
  const bool isOpen = lines_are_in_dialog_ && client_.frame.isOpen(client_.dialogs.get<Dialog_Chat>());
  const bool isOwn = message->qvuid == client_.session->user.qvuid();
  if (!isOpen && !isOwn && tab != CHAT_EVENTS) client_.session->unread_chat_message = true;
}

void Chat::storeLine(Tab tab, const ChatMessage& message) {
  if (lines_are_in_dialog_) return client_.dialogs.get<Dialog_Chat>().onNewMessage(tab, message);
  Dialog_Chat::History& history = channels_[tab].history;
  history.push_back(message);
  if (history.size() > keptLines) history.erase(history.begin());
}

// Showing the dialog and sending

void Chat::show() {
  client_.track.CustomEvent(Metric::VISIT_CHAT);
  updateSubscriptions();
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  Frame& frame = client_.frame;
  if (!filter_) {
    filter_ = std::make_unique<core::ChatBadwordsFilter>(
        runtime::parse(client_.application.readText("assets/data/chat_filter.json")),
        client_.application.random);
  }
  frame.closeOnClick(dialog.btn_close, dialog);
  for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN, CHAT_EVENTS}) {
    frame.onClick(*dialog.btn_tabs[tab], [this, tab] { open(tab); });
  }
  frame.onClick(*dialog.btn_tabs[CHAT_BANLIST], [this] { showBanlist(); });
  frame.onClick(dialog.btn_post, [this] { post(); });
  dialog.fillup(client_.session->user.qvuid(), client_.items,
                {.on_ban_player_click_fn = [this](const ChatMessage& message) { banSender(message); },
                 .on_user_click_fn =
                     [this](const std::string& qvuid) {
                       client_.navigator.fetchAndShowPlayerLookup(qvuid, /*on_close=*/{});
                     },
                 .on_unban_player_click_fn = [this](const std::string& qvuid) { unban(qvuid); },
                 .on_keydown_fn =
                     [this](int code) {
                       if (code == '\r') post();
                     },
                 .on_action_fn = [this](const ChatMessage& message) { watchDuel(message); }});
  dialog.btn_tabs[CHAT_CLAN]->setEnabled(client_.session->user_clan() != nullptr);
  const bool isFirstTime = !lines_are_in_dialog_;
  if (isFirstTime) {  // moves the lines to the dialog, which stores them from now on
    for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN, CHAT_EVENTS}) {
      dialog.fillupHistory(tab, channels_[tab].history);
      channels_[tab].history = {};
    }
    lines_are_in_dialog_ = true;
  }
  open(CHAT_GLOBAL);
  frame.showModalDialog(dialog, {.on_open = [this] { client_.session->unread_chat_message = false; }});
}

void Chat::open(Tab tab) {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  dialog.setActiveTab(tab);
  dialog.enableInput(tab == CHAT_GLOBAL || tab == CHAT_CLAN);
}

void Chat::post() {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  const std::string typed(runtime::trimmed(dialog.lbl_text.text()));
  const std::optional<std::size_t> active_tab = dialog.activeTab();
  const bool hasInput = active_tab == CHAT_GLOBAL || active_tab == CHAT_CLAN;
  if (runtime::length(typed) < 2 || !dialog.btn_post.enabled() || !hasInput) {
    client_.gui.sounds.Play("gui_cancel");
    return;
  }
  const Tab tab = static_cast<Tab>(*active_tab);
  const std::optional<std::string> reply = dialog.replyingTo();
  const Line new_line{.tab = tab,
                      .channel = channelPrefix + channels_[tab].name + "/say",
                      .typed = typed,
                      .data = {{"text", filter_->replaceSwearings(typed)},
                               {"reply", reply ? Record(*reply) : Record()},
                               {"number", line_ids_.generateGUID()}}};
  // If the last line got no answer and the player sends the same text again, that line is sent once more. The
  // server recognises its number, and doesn't post it twice.
  const bool is_retry = unanswered_line_ && unanswered_line_->hasSameText(new_line);
  if (!is_retry) unanswered_line_ = std::make_shared<const Line>(new_line);
  dialog.lbl_text.setText("");
  dialog.btn_post.setEnabled(false);
  constexpr double secondsBetweenLines = 1;  // each line is only sent after this time
  client_.loop.task.event(secondsBetweenLines, [this, &dialog, line = unanswered_line_, is_retry] {
    dialog.btn_post.setEnabled(true);
    client_.gui.sounds.Play("gui_click_hard");
    send(line, is_retry);
  });
}

// A line without an answer is sent once more. If that fails, too, the text returns to the input field, unless
// the player is writing something else.
void Chat::send(const std::shared_ptr<const Line>& line, bool is_retry) {
  static constexpr double secondsBeforeRetry = 1;
  const auto returnText = [this, line] {
    runtime::InputField& lbl_text = client_.dialogs.get<Dialog_Chat>().lbl_text;
    if (lbl_text.text().empty()) lbl_text.setText(line->typed);
  };
  const auto on_answer = [this, line, is_retry, returnText](const RecordPtr& answer) {
    if (answer) {
      client_.track.CustomEvent(Metric::CHAT_MSG_PUBLISHED);
      if (unanswered_line_ == line) unanswered_line_.reset();  // the same text would now be a new line
      if (is_retry) fetchHistory(line->tab);  // shows the line if the first attempt has already posted it
    } else if (is_retry) {
      // `unanswered_line_` stays set: if the player posts the text again, `post` sends this line with the
      // same number, so that the server doesn't show it twice.
      returnText();
    } else {
      client_.loop.task.event(secondsBeforeRetry, [this, line] { send(line, /*is_retry=*/true); });
    }
  };
  const net::SentRequest request =
      client_.server.transport->serverPublish(line->channel, line->data, on_answer);
  if (!request.sent()) returnText();  // without a connection, on_answer isn't called
}

// Other players

void Chat::banSender(const ChatMessage& message) {
  const core::Language& language = client_.language;
  client_.requests.showConfirmationBox(
      {},
      language.tr("Вы действительно больше не хотите видеть сообщения этого пользователя в своем чате?",
                  "Do you really want to stop seeing this player's messages in your chat?"),
      [this, qvuid = message.qvuid](bool yes) {
        if (!yes) return;
        client_.requests.modalCommand(
            "misc", "chat_ban_user", {{"qvuid", qvuid}}, [this, qvuid](const RecordPtr& answer) {
              if (!answer) return;
              client_.session->user.banChatUser(qvuid);
              for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN})
                client_.dialogs.get<Dialog_Chat>().affectBannedUserMessage(tab, qvuid);
              client_.track.CustomEvent(Metric::CHAT_USER_BANNED);
            });
      });
}

void Chat::showBanlist() {
  const std::vector<std::string> ids = client_.session->user.chatBanlist();
  const auto on_result = [this, ids](const std::optional<PersonalData::People>& people) {
    if (!people) return;
    banlist_.clear();
    for (std::size_t i = 0; i < ids.size(); ++i) {
      const std::optional<UserPersonalData>& person = (*people)[i];
      const std::string name = person ? person->name : UserPersonalData::EMPTY;
      // The list consists of messages, so that the dialog can show it like a channel.
      banlist_.emplace_back(Record::array({ChatMessage::TYPE_BANLIST, ids[i], name}),
                            *client_.application.clock);
    }
    client_.dialogs.get<Dialog_Chat>().fillupHistory(CHAT_BANLIST, banlist_);
    open(CHAT_BANLIST);
  };
  people_.modalRequestPersonalData(ids, /*only_names=*/true, on_result);
}

void Chat::unban(const std::string& qvuid) {
  client_.requests.showConfirmationBox(
      {},
      client_.language.tr("Вы хотите убрать этого игрока из списка забаненных в чате?",
                          "Do you want to unban this player?"),
      [this, qvuid](bool yes) {
        if (!yes) return;
        client_.requests.modalCommand("misc", "chat_unban_user", {{"qvuid", qvuid}},
                                      [this, qvuid](const RecordPtr& answer) {
                                        if (answer) onUnbanned(qvuid);
                                      });
      });
}

void Chat::onUnbanned(const std::string& qvuid) {
  client_.session->user.unbanChatUser(qvuid);
  std::erase_if(banlist_, [&](const ChatMessage& entry) { return entry.qvuid == qvuid; });
  client_.dialogs.get<Dialog_Chat>().fillupHistory(CHAT_BANLIST, banlist_);
  for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN}) {
    channels_[tab].newest.reset();  // makes the dialog show all lines again, including this player's
    if (!channels_[tab].name.empty()) fetchHistory(tab);
  }
  client_.track.CustomEvent(Metric::CHAT_USER_UNBANNED);
}

void Chat::watchDuel(const ChatMessage& message) {
  const auto on_answer = [this, uuid = message.arena_uuid](const RecordPtr& answer) {
    if (!answer || member(*answer, "duel").is_null()) return;
    const RecordPtr duel = parseAndPrepareDuelForReplay(client_.items, uuid, toText((*answer)["duel"]));
    client_.frame.closeModalDialog(
        client_.dialogs.get<Dialog_Chat>(), [this, duel] { launchReplay(client_, duel); }, Frame::instantly);
  };
  client_.requests.modalCommand("misc", "fetch_duel", {{"uuid", message.arena_uuid}}, on_answer);
}

}  // namespace lobby
