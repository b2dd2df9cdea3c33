// Messages of one player in the chat: a header with the name and buttons, and below it the text. In the list
// of banned players, each block only consists of a header.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "gui/panel.h"
#include "gui/tap_handler.h"
#include "lobby/dialogs/view.h"
#include "lobby/rules/chat_message.h"

namespace lobby {

class AllItemsDatabase;

class ChatBlock : public runtime::Container {
 public:
  // What each button does when the player taps it. A drag of the list that begins there isn't a tap.
  struct Handlers {
    std::function<void()> btn_mute, btn_info;
    std::function<void()> btn_reply;  // in the list of banned players, this button ends the ban
    std::function<void()> btn_watch;  // plays the duel that the message reports
  };
  // `items` must contain the card if the message is about one. `is_own` hides the buttons for reactions.
  ChatBlock(Gui& gui, const ChatMessage& message, const AllItemsDatabase& items, bool is_own,
            Handlers handlers);

  const ChatMessage& message() const { return message_; }  // the first one
  double bottom() const { return y + height_; }
  // Consecutive messages that a player has sent within 10 minutes share a block. Returns false if this one
  // needs a block of its own.
  bool tryToAdd(const ChatMessage& next_message);
  void showDate(double now);  // shows when it was said; `now` is in Unix milliseconds
  void showAsBanned();        // hides the text of a player who has been banned
  bool isBanned() const { return is_banned_; }

 private:
  // The text below the header
  struct Content {
    Symbol& symbol;
    gui::Panel& box;
    TextField& lbl_text = symbol.child("lbl_text");
    Button& btn_watch = symbol.child("btn_watch");
  };
  void fillHeader(bool is_own);
  void addContent();
  void showText(const std::string& text);
  bool isFromSameTime(const ChatMessage& next_message) const;
  void onTap(Button& button, std::function<void()> handler);

  const ChatMessage message_;
  const AllItemsDatabase& items_;
  Symbol& header_;
  Button& btn_mute_ = header_.child("btn_mute");
  Button& btn_info_ = header_.child("btn_info");
  Button& btn_reply_ = header_.child("btn_reply");
  std::optional<Content> content_;  // not set in the list of banned players
  std::string text_;                // of all messages
  int num_added_ = 0;               // messages after the first one
  bool is_banned_ = false;
  double height_ = 0;
  std::vector<std::unique_ptr<gui::TapHandler>> taps_;
};

}  // namespace lobby
