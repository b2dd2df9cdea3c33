// The chat between players, and news about them for everybody. Each channel keeps its latest lines.
#pragma once

#include <initializer_list>
#include <map>
#include <string>
#include <string_view>

#include "lobby/rules/chat_message.h"
#include "runtime/record.h"

namespace server {

class Game;
class Player;

class Chat {
 public:
  explicit Chat(Game& game) : game_(game) {}

  // Publishes to everybody what a player has achieved. Call it within Game::runTransaction. The facts are the
  // fields that the lobby's ChatMessage reads after the time.
  //   game.chat.publishNews(player, lobby::ChatMessage::TYPE_LOTTERYBIGWIN, {card});
  void publishNews(const Player& player, lobby::ChatMessage::Type type,
                   std::initializer_list<runtime::Record> facts);

  // Chat between players. A channel's name is "/chat/" followed by "global_ru", "global_en", `events` or the
  // tag of a clan.
  static constexpr std::string_view channelPrefix = "/chat/";
  static constexpr char events[] = "events";
  // Everybody may read the public channels, but only members that of a clan.
  bool mayRead(const Player& player, std::string_view channel) const;
  // Handles a message from a player. On "CHANNEL/say" it is a new line for the channel; on "CHANNEL/fetch"
  // the answer contains the channel's latest lines.
  runtime::Record handleMessage(Player& player, std::string_view path, const runtime::Record& data);

 private:
  struct Allowance {
    double lines, countedAt;  // lines that the player may still send, and when they were counted
  };
  runtime::Record latestLines(const std::string& name) const;
  runtime::Record say(Player& player, const std::string& name, const runtime::Record& data);
  bool hasSaid(const std::string& name, const std::string& player, const std::string& lineNumber) const;
  bool tryToSpendAllowance(const std::string& player);
  void add(const std::string& name, runtime::Record line);

  Game& game_;
  std::map<std::string, Allowance> allowances_;  // by player
};

}  // namespace server
