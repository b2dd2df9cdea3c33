#include "lobby/people/chat_channels.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "runtime/lists.h"

namespace lobby {

using platform::Metric, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

static constexpr char channel_prefix[] = "/chat/";

void ChatChannels::updateSubscriptions() {
  const bool is_new_login = session_.lock() != client_.session;
  if (is_new_login) beginSession();

  const std::string clan = client_.session->user.clanTag.value_or("");
  const bool has_clan_changed = channels_[CHAT_CLAN].name != clan;
  if (has_clan_changed) {
    channels_[CHAT_CLAN] = {clan};  // destroys the subscription to the previous clan, which ends it
    lines_.clearClan();
  }
  // Subscribes again even to the same clan. If the player has left it and returned, the server has ended the
  // subscription.
  channels_[CHAT_CLAN].subscription = {};
  for (const Tab tab : {CHAT_CLAN, CHAT_GLOBAL, CHAT_EVENTS}) {
    const Channel& channel = channels_[tab];
    const bool exists = !channel.name.empty();  // without a clan, there is no clan channel
    if (exists && !channel.subscription) subscribe(tab);
  }
}

// Replaces the channels and lines of the previous login.
void ChatChannels::beginSession() {
  session_ = client_.session;
  lines_.clear();
  channels_ = {};
  channels_[CHAT_GLOBAL].name = "global_" + std::string(client_.language.code());
  channels_[CHAT_EVENTS].name = "events";  // the clan's channel is set by `updateSubscriptions`

  const auto resubscribe = [this] {
    client_.track.CustomEvent(Metric::CHAT_AUTO_RECONNECTION);
    for (Channel& channel : channels_) channel.subscription = {};  // the server has forgotten them
    updateSubscriptions();
  };
  reconnections_ = client_.server.transport->reconnections.add(resubscribe);
}

// Receives the tab's new lines from now on, and fetches the earlier ones.
void ChatChannels::subscribe(Tab tab) {
  const auto on_news = [this, tab](const Record& news) {
    const Record& packed_line = member(news, "msg");
    if (packed_line.is_string()) addNewLine(tab, runtime::parseOrNull(toText(packed_line)));
  };
  Channel& channel = channels_[tab];
  channel.subscription = client_.server.transport->subscribeChannel(channel_prefix + channel.name, on_news);
  fetchHistory(tab);
}

void ChatChannels::fetchHistory(Tab tab) {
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
// treated like new ones. If it is null, none of the lines are new.
void ChatChannels::updateHistory(Tab tab, std::span<const Record> lines,
                                 const RecordPtr& newest_before_fetch) {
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
void ChatChannels::replaceHistory(Tab tab, std::span<const Record> lines) {
  Dialog_Chat::History history;
  for (const Record& line : lines) {
    const std::optional<ChatMessage> message = readVisible(line);
    if (message) history.push_back(*message);
  }
  lines_.replace(tab, std::move(history));
}

std::optional<ChatMessage> ChatChannels::readVisible(const Record& line) const {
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
void ChatChannels::addNewLine(Tab tab, const Record& line) {
  // `newest` stays null until the history has arrived, so that the history's lines don't count as new ones.
  const bool has_history_arrived = channels_[tab].newest != nullptr;
  if (has_history_arrived) channels_[tab].newest = runtime::share(Record(line));
  const std::optional<ChatMessage> message = readVisible(line);
  if (!message) return;
  lines_.add(tab, *message);

  // The lobby shows a mark if there are new messages.
  const bool is_own = message->qvuid == client_.session->user.qvuid();
  const bool is_event = tab == CHAT_EVENTS;  // these don't count
  if (!lines_.areVisible() && !is_own && !is_event) client_.session->unread_chat_message = true;
}

void ChatChannels::reloadHistory(Tab tab) {
  channels_[tab].newest.reset();  // as after the login, the answer then replaces all lines
  const bool exists = !channels_[tab].name.empty();
  if (exists) fetchHistory(tab);
}

std::string ChatChannels::addressForPosting(Tab tab) const {
  return channel_prefix + channels_[tab].name + "/say";
}

}  // namespace lobby
