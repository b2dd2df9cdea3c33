// The channels of the chat. Their lines are received from the login on, even if the player never opens the
// chat: the lobby shows a mark for new ones. Lines that were missed during a lost connection are fetched.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "lobby/people/chat_lines.h"
#include "net/bayeux_server_backend.h"

namespace lobby {

class Client;
class GameSession;

class ChatChannels {
 public:
  using Tab = Dialog_Chat::Tab;  // the list of banned players is no channel

  ChatChannels(Client& client, ChatLines& lines) : client_(client), lines_(lines) {}

  // Subscribes to the clan's channel, and to all others whose subscription is missing, such as after a login.
  void updateSubscriptions();
  void fetchHistory(Tab tab);   // requests the latest lines, and shows those that are missing
  void reloadHistory(Tab tab);  // replaces all lines, because other ones are visible now
  std::string addressForPosting(Tab tab) const;  // where the server receives the players' lines

 private:
  using enum Dialog_Chat::Tab;
  struct Channel {
    std::string name;  // "" if the player has no such channel
    net::Subscription subscription = {};
    // The newest line as it was received; null until the history is known. When the history is fetched again,
    // all lines after this one were missed.
    runtime::RecordPtr newest = {};
  };
  void beginSession();
  void subscribe(Tab tab);
  void updateHistory(Tab tab, std::span<const runtime::Record> lines,
                     const runtime::RecordPtr& newest_before_fetch);
  void replaceHistory(Tab tab, std::span<const runtime::Record> lines);
  void addNewLine(Tab tab, const runtime::Record& line);
  std::optional<ChatMessage> readVisible(const runtime::Record& line) const;  // not set if the line is hidden

  Client& client_;
  ChatLines& lines_;
  std::weak_ptr<const GameSession> session_;  // the login to which the channels belong
  std::array<Channel, 3> channels_;           // by tab
  runtime::Listener reconnections_;
};

}  // namespace lobby
