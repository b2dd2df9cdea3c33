// The chat's channels: everybody who plays in this language, the player's clan, and events.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "core/ids.h"
#include "lobby/dialogs/dialog_chat.h"
#include "net/bayeux_server_backend.h"

namespace core {
class ChatBadwordsFilter;
}

namespace lobby {

class Client;
class PersonalData;

class Chat {
 public:
  Chat(Client& client, PersonalData& people);
  ~Chat();

  // `only_subscribe` replaces the previous player's subscriptions, after each login. Otherwise the chat is
  // shown.
  enum Purpose { only_subscribe, show_chat };
  void subscribeAndAhowChat(Purpose purpose);

 private:
  enum Tab : std::size_t { CHAT_GLOBAL, CHAT_CLAN, CHAT_EVENTS, CHAT_BANLIST };
  struct Channel {
    std::string name;  // "" if the player has no such channel
    net::Subscription subscription = {};
    // The newest line as it was received; null until the history is known. When the history is fetched again,
    // all lines after this one were missed.
    runtime::RecordPtr newest = {};
    Dialog_Chat::History history = {};  // the newest lines, stored here until the chat is first shown
  };

  // Receiving
  void subscribeAfterLogin();
  void updateSubscriptions();
  void subscribe(Tab tab);
  void fetchHistory(Tab tab);
  void updateHistory(Tab tab, std::span<const runtime::Record> lines,
                     const runtime::RecordPtr& newest_before_fetch);
  void replaceHistory(Tab tab, std::span<const runtime::Record> lines);
  void addNewLine(Tab tab, const runtime::Record& line);
  void storeLine(Tab tab, const ChatMessage& message);
  std::optional<ChatMessage> readVisible(const runtime::Record& line) const;  // not set if the line is hidden

  // Showing the dialog and sending
  void show();
  Dialog_Chat::Handlers dialogHandlers();
  void moveLinesToDialog();
  void open(Tab tab);
  void post();
  struct Line;
  Line composeLine(Tab tab, const std::string& typed);
  void send(const std::shared_ptr<const Line>& line, bool is_retry);
  void onPosted(const std::shared_ptr<const Line>& line, bool is_retry);
  void returnText(const Line& line);

  // Other players
  void banSender(const ChatMessage& message);
  void ban(const std::string& qvuid);
  void onBanned(const std::string& qvuid);
  void showBanlist();
  void askAndUnban(const std::string& qvuid);
  void unban(const std::string& qvuid);
  void onUnbanned(const std::string& qvuid);
  void watchDuel(const ChatMessage& message);

  Client& client_;
  PersonalData& people_;
  std::unique_ptr<core::ChatBadwordsFilter> filter_;
  std::array<Channel, 3> channels_;
  Dialog_Chat::History banlist_;
  core::Guids line_ids_;
  std::shared_ptr<const Line> unanswered_line_;  // the player's last line, until there is an answer
  bool lines_are_in_dialog_ = false;             // true once the player has opened the chat
  runtime::Listener reconnections_;
};

}  // namespace lobby
