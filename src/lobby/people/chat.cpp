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

static constexpr std::size_t kept_lines = 15;  // of each channel, until the chat is first shown
static constexpr char channel_prefix[] = "/chat/";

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

  const auto resubscribe = [this] {
    client_.track.CustomEvent(Metric::CHAT_AUTO_RECONNECTION);
    for (Channel& channel : channels_) channel.subscription = {};  // the server has forgotten them
    updateSubscriptions();
  };
  reconnections_ = client_.server.transport->reconnections.add(resubscribe);
  updateSubscriptions();
}

// Subscribes to all channels whose subscription is missing. The clan's channel changes with the clan.
void Chat::updateSubscriptions() {
  const std::string clan = client_.session->user.clanTag.value_or("");
  const bool has_clan_changed = channels_[CHAT_CLAN].name != clan;
  if (has_clan_changed) {
    channels_[CHAT_CLAN] = {clan};  // destroys the subscription to the previous clan, which ends it
    if (lines_are_in_dialog_) client_.dialogs.get<Dialog_Chat>().fillupHistory(CHAT_CLAN, {});
  }
  for (const Tab tab : {CHAT_CLAN, CHAT_GLOBAL, CHAT_EVENTS}) {
    const Channel& channel = channels_[tab];
    const bool exists = !channel.name.empty();  // without a clan, there is no clan channel
    if (exists && !channel.subscription) subscribe(tab);
  }
}

// Receives the tab's new lines from now on, and fetches the earlier ones.
void Chat::subscribe(Tab tab) {
  const auto on_news = [this, tab](const Record& news) {
    const Record& packed_line = member(news, "msg");
    if (packed_line.is_string()) addNewLine(tab, runtime::parseOrNull(toText(packed_line)));
  };
  Channel& channel = channels_[tab];
  channel.subscription = client_.server.transport->subscribeChannel(channel_prefix + channel.name, on_news);
  fetchHistory(tab);
}

// Requests the channel's latest lines, and updates the tab when they arrive.
void Chat::fetchHistory(Tab tab) {
  const std::string name = channels_[tab].name;
  const RecordPtr newest_before_fetch = channels_[tab].newest;
  const auto on_answer = [this, tab, name, newest_before_fetch](const RecordPtr& answer) {
    const bool has_channel_changed = channels_[tab].name != name;  // the player is in another clan now
    if (has_channel_changed) return;
    if (!answer || !answer->is_string()) return;
    const Record lines = runtime::parseOrNull(toText(*answer));
    if (!lines.is_array()) {
      return client_.application.log.once("chat, " + name + ": its history can't be read");
    }
    updateHistory(tab, lines.get_ref<const Record::array_t&>(), newest_before_fetch);
  };
  client_.server.transport->serverPublish(channel_prefix + name + "/fetch", Record::object(), on_answer);
}

// Returns how many lines there are up to `last`, including it; 0 if the history doesn't contain it any more.
static std::size_t countLinesUpTo(const Record& last, std::span<const Record> lines) {
  const auto found = std::ranges::find(lines, last);
  if (found == lines.end()) return 0;
  const std::size_t lines_before = found - lines.begin();
  return lines_before + 1;
}

// Called with all lines that the server has kept. Those after `newest_before_fetch` were missed, and are
// treated like new ones. It is null if the whole history has to be shown, such as after a login.
void Chat::updateHistory(Tab tab, std::span<const Record> lines, const RecordPtr& newest_before_fetch) {
  const RecordPtr newest = runtime::share(lines.empty() ? Record() : lines.back());
  channels_[tab].newest = newest;
  if (!newest_before_fetch) return replaceHistory(tab, lines);
  const bool has_missed_lines = *newest != *newest_before_fetch;
  if (!has_missed_lines) return;

  const std::size_t old_count = countLinesUpTo(*newest_before_fetch, lines);
  const std::span<const Record> old_lines = lines.first(old_count);
  const std::span<const Record> missed_lines = lines.subspan(old_count);
  replaceHistory(tab, old_lines);
  for (const Record& line : missed_lines) addNewLine(tab, line);
}

// Replaces the tab's lines by these. Lines that the player must not see are left out.
void Chat::replaceHistory(Tab tab, std::span<const Record> lines) {
  Dialog_Chat::History history;
  for (const Record& line : lines) {
    const std::optional<ChatMessage> message = readVisible(line);
    if (message) history.push_back(*message);
  }
  if (lines_are_in_dialog_) return client_.dialogs.get<Dialog_Chat>().fillupHistory(tab, history);

  if (history.size() > kept_lines) {
    const auto first_kept = history.end() - kept_lines;
    history.erase(history.begin(), first_kept);
  }
  channels_[tab].history = std::move(history);
}

std::optional<ChatMessage> Chat::readVisible(const Record& line) const {
  try {
    const ChatMessage message(line, *client_.application.clock);
    if (!message.ofKnownType()) return std::nullopt;
    if (message.type == ChatMessage::TYPE_BANLIST) return std::nullopt;  // only used within the lobby
    const bool is_sender_banned = runtime::holds(client_.session->user.chatBanlist(), message.qvuid);
    if (is_sender_banned) return std::nullopt;
    return message;
  } catch (const std::exception& error) {
    client_.application.log.once("chat: a line can't be read: " + std::string(error.what()));
    return std::nullopt;
  }
}

// Called for each line that was just said, and for those that were missed during a lost connection.
void Chat::addNewLine(Tab tab, const Record& line) {
  // `newest` stays null until the history has arrived, so that the history's lines don't count as new ones.
  const bool has_history_arrived = channels_[tab].newest != nullptr;
  if (has_history_arrived) channels_[tab].newest = runtime::share(Record(line));
  const std::optional<ChatMessage> message = readVisible(line);
  if (!message) return;
  storeLine(tab, *message);

  // The lobby shows a mark if there are new messages.
  const bool is_open = lines_are_in_dialog_ && client_.frame.isOpen(client_.dialogs.get<Dialog_Chat>());
  const bool is_own = message->qvuid == client_.session->user.qvuid();
  const bool is_event = tab == CHAT_EVENTS;  // these don't count
  if (!is_open && !is_own && !is_event) client_.session->unread_chat_message = true;
}

// Stores a new line in the dialog, or in `channels_` until the player first opens the chat.
void Chat::storeLine(Tab tab, const ChatMessage& message) {
  if (lines_are_in_dialog_) return client_.dialogs.get<Dialog_Chat>().onNewMessage(tab, message);
  Dialog_Chat::History& history = channels_[tab].history;
  history.push_back(message);
  if (history.size() > kept_lines) history.erase(history.begin());  // the oldest one
}

// Showing the dialog and sending

// Opens the dialog with the global channel.
void Chat::show() {
  client_.track.CustomEvent(Metric::VISIT_CHAT);
  updateSubscriptions();
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  if (!filter_) {
    const std::string word_lists = client_.application.readText("assets/data/chat_filter.json");
    filter_ =
        std::make_unique<core::ChatBadwordsFilter>(runtime::parse(word_lists), client_.application.random);
  }

  Frame& frame = client_.frame;
  frame.closeOnClick(dialog.btn_close, dialog);
  for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN, CHAT_EVENTS}) {
    frame.onClick(*dialog.btn_tabs[tab], [this, tab] { open(tab); });
  }
  frame.onClick(*dialog.btn_tabs[CHAT_BANLIST], [this] { showBanlist(); });
  frame.onClick(dialog.btn_post, [this] { post(); });

  dialog.fillup(client_.session->user.qvuid(), client_.items, dialogHandlers());
  const bool is_in_clan = client_.session->user_clan() != nullptr;
  dialog.btn_tabs[CHAT_CLAN]->setEnabled(is_in_clan);
  const bool is_first_time = !lines_are_in_dialog_;
  if (is_first_time) moveLinesToDialog();
  open(CHAT_GLOBAL);
  const auto mark_as_read = [this] { client_.session->unread_chat_message = false; };
  frame.showModalDialog(dialog, {.on_open = mark_as_read});
}

// What happens when the player clicks on parts of a message, or types
Dialog_Chat::Handlers Chat::dialogHandlers() {
  Dialog_Chat::Handlers handlers;
  handlers.on_ban_player_click_fn = [this](const ChatMessage& message) { banSender(message); };
  handlers.on_unban_player_click_fn = [this](const std::string& qvuid) { askAndUnban(qvuid); };
  handlers.on_user_click_fn = [this](const std::string& qvuid) {
    client_.navigator.fetchAndShowPlayerLookup(qvuid, /*on_close=*/{});
  };
  handlers.on_action_fn = [this](const ChatMessage& message) { watchDuel(message); };
  handlers.on_keydown_fn = [this](int code) {
    const bool is_enter = code == '\r';
    if (is_enter) post();
  };
  return handlers;
}

// From now on, the dialog stores the lines.
void Chat::moveLinesToDialog() {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN, CHAT_EVENTS}) {
    dialog.fillupHistory(tab, channels_[tab].history);
    channels_[tab].history = {};
  }
  lines_are_in_dialog_ = true;
}

void Chat::open(Tab tab) {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  dialog.setActiveTab(tab);
  const bool can_write = tab == CHAT_GLOBAL || tab == CHAT_CLAN;
  dialog.enableInput(can_write);
}

// Called when the player clicks on the button or presses Enter. Sends the text after a second.
void Chat::post() {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  const std::string typed(runtime::trimmed(dialog.lbl_text.text()));
  const std::optional<std::size_t> active_tab = dialog.activeTab();
  const bool can_write = active_tab == CHAT_GLOBAL || active_tab == CHAT_CLAN;
  const bool is_too_short = runtime::length(typed) < 2;
  const bool is_previous_waiting = !dialog.btn_post.enabled();  // it is still to be sent
  if (!can_write || is_too_short || is_previous_waiting) {
    client_.gui.sounds.Play("gui_cancel");
    return;
  }

  // If the last line got no answer and the player sends the same text again, that line is sent once more. The
  // server recognises its number, and doesn't post it twice.
  const Line new_line = composeLine(static_cast<Tab>(*active_tab), typed);
  const bool is_retry = unanswered_line_ && unanswered_line_->hasSameText(new_line);
  if (!is_retry) unanswered_line_ = std::make_shared<const Line>(new_line);

  dialog.lbl_text.setText("");
  dialog.btn_post.setEnabled(false);
  const auto send_line = [this, &dialog, line = unanswered_line_, is_retry] {
    dialog.btn_post.setEnabled(true);
    client_.gui.sounds.Play("gui_click_hard");
    send(line, is_retry);
  };
  constexpr double seconds_between_lines = 1;  // each line is only sent after this time
  client_.loop.task.event(seconds_between_lines, send_line);
}

// Returns a line that can be sent to the server. Swear words are replaced, except in `typed`.
Chat::Line Chat::composeLine(Tab tab, const std::string& typed) {
  const std::optional<std::string> reply = client_.dialogs.get<Dialog_Chat>().replyingTo();
  Line line;
  line.tab = tab;
  line.channel = channel_prefix + channels_[tab].name + "/say";
  line.typed = typed;
  line.data["text"] = filter_->replaceSwearings(typed);
  line.data["reply"] = reply ? Record(*reply) : Record();  // the name of another player, or null
  line.data["number"] = line_ids_.generateGUID();
  return line;
}

// A line without an answer is sent once more. If that fails, too, the text returns to the input field.
void Chat::send(const std::shared_ptr<const Line>& line, bool is_retry) {
  const auto on_answer = [this, line, is_retry](const RecordPtr& answer) {
    if (answer) {
      onPosted(line, is_retry);
    } else if (is_retry) {
      // `unanswered_line_` stays set: if the player posts the text again, `post` sends this line with the
      // same number, so that the server doesn't show it twice.
      returnText(*line);
    } else {
      constexpr double seconds_before_retry = 1;
      client_.loop.task.event(seconds_before_retry, [this, line] { send(line, /*is_retry=*/true); });
    }
  };
  const net::SentRequest request =
      client_.server.transport->serverPublish(line->channel, line->data, on_answer);
  const bool is_offline = !request.sent();
  if (is_offline) returnText(*line);  // since there will be no answer
}

void Chat::onPosted(const std::shared_ptr<const Line>& line, bool is_retry) {
  client_.track.CustomEvent(Metric::CHAT_MSG_PUBLISHED);
  // If the player posts the same text again, it is a new line from now on.
  if (unanswered_line_ == line) unanswered_line_.reset();
  if (is_retry) fetchHistory(line->tab);  // shows the line if the first attempt has already posted it
}

// Puts the text back into the input field, unless the player is writing something else.
void Chat::returnText(const Line& line) {
  runtime::InputField& lbl_text = client_.dialogs.get<Dialog_Chat>().lbl_text;
  if (lbl_text.text().empty()) lbl_text.setText(line.typed);
}

// Other players

// Asks first. The player won't see any messages of this sender then.
void Chat::banSender(const ChatMessage& message) {
  const std::string_view question = client_.language.tr(
      "Вы действительно больше не хотите видеть сообщения этого пользователя в своем чате?",
      "Do you really want to stop seeing this player's messages in your chat?");
  const auto on_result = [this, qvuid = message.qvuid](bool yes) {
    if (yes) ban(qvuid);
  };
  client_.requests.showConfirmationBox(/*title=*/{}, question, on_result);
}

void Chat::ban(const std::string& qvuid) {
  const auto on_answer = [this, qvuid](const RecordPtr& answer) {
    if (answer) onBanned(qvuid);
  };
  client_.requests.modalCommand("misc", "chat_ban_user", {{"qvuid", qvuid}}, on_answer);
}

void Chat::onBanned(const std::string& qvuid) {
  client_.session->user.banChatUser(qvuid);
  for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN}) {
    client_.dialogs.get<Dialog_Chat>().affectBannedUserMessage(tab, qvuid);
  }
  client_.track.CustomEvent(Metric::CHAT_USER_BANNED);
}

// Opens the tab of banned players, once their names are known.
void Chat::showBanlist() {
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
    client_.dialogs.get<Dialog_Chat>().fillupHistory(CHAT_BANLIST, banlist_);
    open(CHAT_BANLIST);
  };
  people_.modalRequestPersonalData(ids, /*only_names=*/true, on_result);
}

void Chat::askAndUnban(const std::string& qvuid) {
  const std::string_view question = client_.language.tr(
      "Вы хотите убрать этого игрока из списка забаненных в чате?", "Do you want to unban this player?");
  const auto on_result = [this, qvuid](bool yes) {
    if (yes) unban(qvuid);
  };
  client_.requests.showConfirmationBox(/*title=*/{}, question, on_result);
}

void Chat::unban(const std::string& qvuid) {
  const auto on_answer = [this, qvuid](const RecordPtr& answer) {
    if (answer) onUnbanned(qvuid);
  };
  client_.requests.modalCommand("misc", "chat_unban_user", {{"qvuid", qvuid}}, on_answer);
}

void Chat::onUnbanned(const std::string& qvuid) {
  client_.session->user.unbanChatUser(qvuid);
  std::erase_if(banlist_, [&](const ChatMessage& entry) { return entry.qvuid == qvuid; });
  client_.dialogs.get<Dialog_Chat>().fillupHistory(CHAT_BANLIST, banlist_);
  for (const Tab tab : {CHAT_GLOBAL, CHAT_CLAN}) {
    channels_[tab].newest.reset();  // makes the dialog show all lines again, including this player's
    const bool exists = !channels_[tab].name.empty();
    if (exists) fetchHistory(tab);
  }
  client_.track.CustomEvent(Metric::CHAT_USER_UNBANNED);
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
