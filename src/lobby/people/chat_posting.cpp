#include "lobby/people/chat_posting.h"

#include <nlohmann/json.hpp>

#include "core/chat_badwords_filter.h"
#include "lobby/client.h"
#include "lobby/people/chat_channels.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric, runtime::Record, runtime::RecordPtr;

struct ChatPosting::Line {
  Dialog_Chat::Tab tab;
  std::string channel, typed;
  Record data;  // the message to be sent, with a number that prevents duplicates

  bool hasSameText(const Line& other) const {
    return channel == other.channel && typed == other.typed && data["reply"] == other.data["reply"];
  }
};

ChatPosting::ChatPosting(Client& client, ChatChannels& channels)
    : client_(client), channels_(channels), line_ids_(client.application.random, *client.application.clock) {}
ChatPosting::~ChatPosting() = default;

// In the other tabs, players can only read.
bool ChatPosting::isAllowedIn(Dialog_Chat::Tab tab) {
  return tab == Dialog_Chat::CHAT_GLOBAL || tab == Dialog_Chat::CHAT_CLAN;
}

void ChatPosting::loadWordFilter() {
  if (filter_) return;
  const std::string word_lists = client_.application.files.readText("assets/data/chat_filter.json");
  filter_ =
      std::make_unique<core::ChatBadwordsFilter>(runtime::parse(word_lists), client_.application.random);
}

// Sends the text after a second.
void ChatPosting::post() {
  Dialog_Chat& dialog = client_.dialogs.get<Dialog_Chat>();
  const std::string typed(runtime::trimmed(dialog.lbl_text.text()));
  const std::optional<Dialog_Chat::Tab> active_tab = dialog.activeTab();
  const bool can_write = active_tab && isAllowedIn(*active_tab);
  const bool is_too_short = runtime::length(typed) < 2;
  const bool is_previous_waiting = !dialog.btn_post.enabled();  // it is still to be sent
  if (!can_write || is_too_short || is_previous_waiting) {
    client_.gui.sounds.Play("gui_cancel");
    return;
  }

  // If the last line got no answer and the player sends the same text again, that line is repeated.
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
ChatPosting::Line ChatPosting::composeLine(Dialog_Chat::Tab tab, const std::string& typed) {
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
void ChatPosting::send(const std::shared_ptr<const Line>& line, bool is_retry) {
  const auto on_answer = [this, line, is_retry](const RecordPtr& answer) {
    if (answer) {
      onPosted(line, is_retry);
    } else if (is_retry) {
      returnText(*line);  // `unanswered_line_` stays set, in case the player posts the text again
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

void ChatPosting::onPosted(const std::shared_ptr<const Line>& line, bool is_retry) {
  client_.track.CustomEvent(Metric::CHAT_MSG_PUBLISHED);
  // If the player posts the same text again, it is a new line from now on.
  if (unanswered_line_ == line) unanswered_line_.reset();
  if (!is_retry) return;
  channels_.fetchHistory(line->tab);  // shows the line if the first attempt has already posted it
}

void ChatPosting::returnText(const Line& line) {
  client_.dialogs.get<Dialog_Chat>().returnText(line.tab, line.typed);
}

}  // namespace lobby
