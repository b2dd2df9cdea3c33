#include "lobby/people/chat.h"

#include <nlohmann/json.hpp>

#include "core/chat_badwords_filter.h"
#include "lobby/client.h"
#include "lobby/replays.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

struct Chat::Line {
  Tab tab;
  std::string channel, typed;
  Record data;  // the message to be sent, with a number that prevents duplicates

  bool hasSameText(const Line& other) const {
    return channel == other.channel && typed == other.typed && data["reply"] == other.data["reply"];
  }
};

Chat::Chat(Client& client, PersonalData& people)
    : client_(client),
      channels_(client),
      bans_(client, channels_, people),
      line_ids_(client.application.random, *client.application.clock) {
  client.navigator.showChat = [this] { show(); };
}
Chat::~Chat() = default;

// An established name, in spite of the typo.
void Chat::subscribeAndAhowChat(Purpose purpose) {
  if (purpose == only_subscribe) return channels_.subscribeAfterLogin();
  show();  // also updates the subscriptions
}

// Opens the dialog with the global channel.
void Chat::show() {
  client_.track.CustomEvent(Metric::VISIT_CHAT);
  channels_.updateSubscriptions();
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  if (!filter_) {
    const std::string word_lists = client_.application.files.readText("assets/data/chat_filter.json");
    filter_ =
        std::make_unique<core::ChatBadwordsFilter>(runtime::parse(word_lists), client_.application.random);
  }

  Frame& frame = client_.frame;
  frame.closeOnClick(dialog.btn_close, dialog);
  for (const Tab tab : {ChatChannels::CHAT_GLOBAL, ChatChannels::CHAT_CLAN, ChatChannels::CHAT_EVENTS}) {
    frame.onClick(*dialog.btn_tabs[tab], [this, tab] { open(tab); });
  }
  frame.onClick(*dialog.btn_tabs[ChatChannels::CHAT_BANLIST], [this] { bans_.showBanlist(); });
  frame.onClick(dialog.btn_post, [this] { post(); });

  dialog.fillup(client_.session->user.qvuid(), client_.items, dialogHandlers());
  const bool is_in_clan = client_.session->user_clan() != nullptr;
  dialog.btn_tabs[ChatChannels::CHAT_CLAN]->setEnabled(is_in_clan);
  channels_.moveLinesToDialog();
  open(ChatChannels::CHAT_GLOBAL);
  const auto mark_as_read = [this] { client_.session->unread_chat_message = false; };
  frame.showModalDialog(dialog, {.onOpen = mark_as_read});
}

// What happens when the player clicks on parts of a message, or types
Dialog_Chat::Handlers Chat::dialogHandlers() {
  Dialog_Chat::Handlers handlers;
  handlers.on_ban_player_click_fn = [this](const ChatMessage& message) { bans_.banSender(message); };
  handlers.on_unban_player_click_fn = [this](const std::string& qvuid) { bans_.askAndUnban(qvuid); };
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

void Chat::open(Tab tab) {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  dialog.setActiveTab(tab);
  const bool can_write = tab == ChatChannels::CHAT_GLOBAL || tab == ChatChannels::CHAT_CLAN;
  dialog.enableInput(can_write);
}

// Called when the player clicks on the button or presses Enter. Sends the text after a second.
void Chat::post() {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  const std::string typed(runtime::trimmed(dialog.lbl_text.text()));
  const std::optional<Tab> active_tab = dialog.activeTab();
  const bool can_write = active_tab == ChatChannels::CHAT_GLOBAL || active_tab == ChatChannels::CHAT_CLAN;
  const bool is_too_short = runtime::length(typed) < 2;
  const bool is_previous_waiting = !dialog.btn_post.enabled();  // it is still to be sent
  if (!can_write || is_too_short || is_previous_waiting) {
    client_.gui.sounds.Play("gui_cancel");
    return;
  }

  // If the last line got no answer and the player sends the same text again, that line is sent once more. The
  // server recognises its number, and doesn't post it twice.
  const Line new_line = composeLine(*active_tab, typed);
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
  line.channel = channels_.addressForPosting(tab);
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
  if (!is_retry) return;
  channels_.fetchHistory(line->tab);  // shows the line if the first attempt has already posted it
}

// Puts the text back into the input field, unless the player is writing something else.
void Chat::returnText(const Line& line) {
  runtime::InputField& lbl_text = client_.dialogs.get<Dialog_Chat>().lbl_text;
  if (lbl_text.text().empty()) lbl_text.setText(line.typed);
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
