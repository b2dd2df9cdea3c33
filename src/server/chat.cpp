#include "server/chat.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "platform/static_config.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/game.h"
#include "server/restrictions.h"

using lobby::ChatMessage, runtime::member, runtime::Record, runtime::toText;

namespace server {

static constexpr std::size_t shortestText = 2, longestText = 100, longestName = 40, longestLineNumber = 40,
                             keptLines = 50;

// A line begins with its type, sender and time. None of this comes from the client, which could forge it.
static Record lineOf(const Player& player, ChatMessage::Type type, double unixTime) {
  const std::uint32_t rank = std::min(player.itemNumber(platform::StaticConfig::MILITARY_RANK_ID),
                                      lobby::MilitaryRankType::NUM_RANKS - 1);
  return Record::array({type, player.id, player.name(), rank, unixTime});
}

// News

void Chat::publishNews(const Player& player, ChatMessage::Type type, std::initializer_list<Record> facts) {
  Record line = lineOf(player, type, game_.clock.unixTime());
  for (const Record& fact : facts) line.push_back(fact);
  const bool isNews = type != ChatMessage::TYPE_CARDUPGRADE ||
                      runtime::toUnsigned(line[6]) >= game_.rules.number("rules.chat.upgrade_news_from");
  if (isNews) add(events, std::move(line));
}

bool giveShards(Game& game, Player& player, const std::string& card, std::uint32_t amount) {
  const bool completed = player.giveShards(card, amount);
  if (completed) game.chat.publishNews(player, ChatMessage::TYPE_SHARDCARD, {card});
  return completed;
}

// Messages between players

bool Chat::mayRead(const Player& player, std::string_view channel) const {
  if (!channel.starts_with(channels)) return false;
  const std::string_view name = channel.substr(channels.size());
  const Clan* clan = player.clan();
  return name == "global_ru" || name == "global_en" || name == events || (clan && name == clan->tag());
}

Record Chat::handleMessage(Player& player, std::string_view channel, const Record& data) {
  const std::size_t end = channel.rfind('/');
  const std::string_view verb = channel.substr(end);
  channel = channel.substr(0, end);
  demand(mayRead(player, channel), "the player isn't in this channel");
  const std::string name(channel.substr(channels.size()));
  if (verb == "/say") return say(player, name, data);
  demand(verb == "/fetch", "unknown channel");
  return game_.database.find(Database::Table::chats, name).value_or(Record::array()).dump();
}

Record Chat::say(Player& player, const std::string& name, const Record& data) {
  demand(name != events, "only the server writes to this channel");
  const std::string text = cleaned(toText(member(data, "text")), longestText);
  demand(runtime::length(text) >= shortestText, "too short");
  const std::string number = cleaned(toText(member(data, "number")), longestLineNumber);
  if (!number.empty() && isSaid(name, player.id, number)) return Record::object();
  demand(spendAllowance(player.id), "too many messages at once");
  if (isMuted(player)) return Record::object();
  const std::string reply = cleaned(toText(member(data, "reply")), longestName);
  Record line = lineOf(player, ChatMessage::TYPE_TALK, game_.clock.unixTime());
  line.push_back(text);
  line.push_back(reply.empty() ? Record() : Record(reply));
  if (!number.empty()) line.push_back(number);
  add(name, std::move(line));
  return Record::object();
}

// Whether the player has already said the line with this number, which is its last field. Clients repeat a
// line with the same number if they get no answer.
bool Chat::isSaid(const std::string& name, const std::string& player, const std::string& number) const {
  const Record lines = game_.database.find(Database::Table::chats, name).value_or(Record::array());
  return std::ranges::any_of(lines,
                             [&](const Record& line) { return line[1] == player && line.back() == number; });
}

// Limits each player to one line per second. Three lines may arrive at once, since the network may delay
// lines that were sent a second apart.
bool Chat::spendAllowance(const std::string& player) {
  static constexpr double reserve = 3;
  const double now = game_.clock.unixTime();
  Allowance& allowance = speakers_.try_emplace(player, reserve, now).first->second;
  allowance.lines = std::min(allowance.lines + (now - allowance.at) * 0.001, reserve);
  allowance.at = now;
  if (allowance.lines < 1) return false;
  --allowance.lines;
  return true;
}

void Chat::add(const std::string& name, Record line) {
  game_.publish(std::string(channels) + name, {{"msg", line.dump()}});
  Record lines = game_.database.find(Database::Table::chats, name).value_or(Record::array());
  if (lines.size() >= keptLines) lines.erase(0);
  lines.push_back(std::move(line));
  game_.database.save(Database::Table::chats, name, lines);
}

}  // namespace server
