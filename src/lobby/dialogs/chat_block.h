// Messages of one player in the chat: a header with the name and buttons, and below it the text.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "gui/tap_handler.h"
#include "lobby/dialogs/view.h"
#include "lobby/rules/chat_message.h"

namespace lobby {

class AllItemsDatabase;

class ChatBlock : public runtime::Container {
  const ChatMessage message_;
  Symbol& header_;  // initialized first, since it contains the buttons

 public:
  // `items` must contain the card if the message is about one. `is_own` hides the buttons for reactions.
  ChatBlock(Gui& gui, const ChatMessage& message, const AllItemsDatabase& items, bool is_own);

  const ChatMessage& message() const { return message_; }  // the first one
  double bottom() const { return y + height_; }
  // Consecutive messages of one player share a header. `add` must only be called if canTake returns true.
  bool canTake(const ChatMessage& next_message) const;
  void add(const ChatMessage& next_message);
  void showAsBanned();  // hides the text of a player who has been banned
  bool isBanned() const { return is_banned_; }

  // Calls the handler when the player taps the button, but not when the list is dragged there.
  void onTap(Button& button, std::function<void()> handler);
  Button& btn_mute = header_.child("btn_mute");
  Button& btn_info = header_.child("btn_info");
  Button& btn_reply = header_.child("btn_reply");  // in the list of banned players, this button ends the ban
  Button* btn_watch = nullptr;                     // plays a duel; null in the list of banned players

 private:
  void fillHeader(bool is_own);
  void addContent();
  void setTextAndFitHeight(const std::string& text);

  const AllItemsDatabase& items_;
  Symbol* content_ = nullptr;  // null in the list of banned players
  int num_added_ = 0;          // messages after the first one
  bool is_banned_ = false;
  double height_ = 0;
  std::vector<std::unique_ptr<gui::TapHandler>> taps_;
};

}  // namespace lobby
