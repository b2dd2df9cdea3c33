// Sends what the player types in the chat. If there is no answer, the server may have received the line or
// not. So the line is sent again with the same number, by which the server recognises it, and doesn't post it
// twice.
#pragma once

#include <memory>
#include <string>

#include "core/ids.h"
#include "lobby/dialogs/dialog_chat.h"

namespace core {
class ChatBadwordsFilter;
}

namespace lobby {

class ChatChannels;
class Client;

class ChatPosting {
 public:
  ChatPosting(Client& client, ChatChannels& channels);
  ~ChatPosting();

  static bool isAllowedIn(Dialog_Chat::Tab tab);
  void loadWordFilter();  // to be called before the chat is shown; does nothing after the first time
  void post();            // called when the player clicks on the button or presses Enter

 private:
  struct Line;
  Line composeLine(Dialog_Chat::Tab tab, const std::string& typed);
  void send(const std::shared_ptr<const Line>& line, bool is_retry);
  void onPosted(const std::shared_ptr<const Line>& line, bool is_retry);
  void returnText(const Line& line);

  Client& client_;
  ChatChannels& channels_;
  std::unique_ptr<core::ChatBadwordsFilter> filter_;  // null until the chat is first shown
  core::Guids line_ids_;
  std::shared_ptr<const Line> unanswered_line_;  // the player's last line, until there is an answer
};

}  // namespace lobby
