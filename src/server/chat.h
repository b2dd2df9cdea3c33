// What players say to each other, and the news that the game tells all of them. Each channel keeps its newest
// lines.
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

  // News for everybody, within a change of the game: what this player has won. The facts are those that the
  // lobby's ChatMessage reads after the time. Upgrades below a level of the rules are no news.
  //   game.chat.tell(player, lobby::ChatMessage::TYPE_LOTTERYBIGWIN, {card});
  void publishNews(const Player& player, lobby::ChatMessage::Type type,
                   std::initializer_list<runtime::Record> facts);

  // Players. A channel is "/chat/" and a name: "global_ru", "global_en", `events`, or the tag of a clan.
  static constexpr std::string_view channels = "/chat/";
  static constexpr char events[] = "events";
  bool mayHear(const Player& player, std::string_view channel) const;
  // What somebody publishes on ".../fetch" and ".../say"
  runtime::Record handleMessage(Player& player, std::string_view channel, const runtime::Record& data);

 private:
  struct Allowance {
    double lines, at;  // that he may still say, and when that was counted
  };
  runtime::Record say(Player& player, const std::string& name, const runtime::Record& data);
  bool isSaid(const std::string& name, const std::string& player, const std::string& number) const;
  bool spendAllowance(const std::string& player);
  void add(const std::string& name, runtime::Record line);

  Game& game_;
  std::map<std::string, Allowance> speakers_;
};

// True: they completed the card, and everybody hears of it.
bool giveShards(Game& game, Player& player, const std::string& card, std::uint32_t amount);

}  // namespace server
