// The lines of the chat. The dialog contains them once the player has opened it. Until then the newest ones
// are stored here, since the dialog is only created when it is needed.
#pragma once

#include <array>

#include "lobby/dialogs/dialog_chat.h"

namespace lobby {

class Client;

class ChatLines {
 public:
  using Tab = Dialog_Chat::Tab;
  using History = Dialog_Chat::History;

  explicit ChatLines(Client& client) : client_(client) {}

  void add(Tab tab, const ChatMessage& line);
  void replace(Tab tab, History lines);
  void clearClan();     // when the player has left or changed the clan
  void clear();         // for another player, who hasn't opened the chat yet
  void moveToDialog();  // to be called before the chat is shown; marks the tabs that have new lines
  bool areVisible() const;

 private:
  struct Stored {
    History lines = {};
    bool has_new = false;  // whether some have been received since the login
  };

  Client& client_;
  Dialog_Chat* dialog_ = nullptr;      // null until the player opens the chat
  std::array<Stored, 3> stored_ = {};  // by tab; empty once there is a dialog
};

}  // namespace lobby
