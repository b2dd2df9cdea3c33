// The lines of the chat's channels. They are received from the login on, even if the player never opens the
// chat: the lobby shows a mark for new ones. Lines that were missed during a lost connection are fetched.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>

#include "lobby/dialogs/dialog_chat.h"
#include "net/bayeux_server_backend.h"

namespace lobby {

class Client;

class ChatChannels {
 public:
  using Tab = Dialog_Chat::Tab;  // the list of banned players is no channel
  using enum Dialog_Chat::Tab;

  explicit ChatChannels(Client& client) : client_(client) {}

  void subscribeAfterLogin();  // replaces the channels and lines of the previous login
  // Subscribes to all channels whose subscription is missing. The clan's channel changes with the clan.
  void updateSubscriptions();
  // From the first call after a login on, the dialog stores the lines.
  void moveLinesToDialog();

  void fetchHistory(Tab tab);   // requests the latest lines, and shows those that are missing
  void reloadHistory(Tab tab);  // replaces all lines, because other ones are visible now
  std::string addressForPosting(Tab tab) const;  // where the server receives the players' lines

 private:
  struct Channel {
    std::string name;  // "" if the player has no such channel
    net::Subscription subscription = {};
    // The newest line as it was received; null until the history is known. When the history is fetched again,
    // all lines after this one were missed.
    runtime::RecordPtr newest = {};
    Dialog_Chat::History history = {};  // the newest lines, stored here until the chat is first shown
  };
  void subscribe(Tab tab);
  void updateHistory(Tab tab, std::span<const runtime::Record> lines,
                     const runtime::RecordPtr& newest_before_fetch);
  void replaceHistory(Tab tab, std::span<const runtime::Record> lines);
  void addNewLine(Tab tab, const runtime::Record& line);
  void storeLine(Tab tab, const ChatMessage& message);
  std::optional<ChatMessage> readVisible(const runtime::Record& line) const;  // not set if the line is hidden

  Client& client_;
  std::array<Channel, 3> channels_;
  bool lines_are_in_dialog_ = false;  // true once the player has opened the chat
  runtime::Listener reconnections_;
};

}  // namespace lobby
