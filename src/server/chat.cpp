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
  const std::uint32_t rank = std::min(player.amountOf(platform::StaticConfig::MILITARY_RANK_ID),
                                      lobby::MilitaryRankType::NUM_RANKS - 1);
  return Record::array({type, player.id, player.name(), rank, unixTime});
}

// News

void Chat::publishNews(const Player& player, ChatMessage::Type type, std::initializer_list<Record> facts) {
  if (type == ChatMessage::TYPE_CARDUPGRADE) {
    const Record& level = facts.begin()[1];  // the facts are the card and its new level
    if (runtime::toUnsigned(level) < game_.rules.number("rules.chat.upgrade_news_from")) return;
  }
  Record line = lineOf(player, type, game_.clock.unixTime());
  for (const Record& fact : facts) line.push_back(fact);
  add(events, std::move(line));
}

bool giveShards(Game& game, Player& player, const std::string& card, std::uint32_t amount) {
  const bool completed = player.addShards(card, amount);
  if (completed) game.chat.publishNews(player, ChatMessage::TYPE_SHARDCARD, {card});
  return completed;
}

// Messages between players

bool Chat::mayRead(const Player& player, std::string_view channel) const {
  if (!channel.starts_with(channelPrefix)) return false;
  const std::string_view name = channel.substr(channelPrefix.size());
  const Clan* clan = player.clan();
  return name == "global_ru" || name == "global_en" || name == events || (clan && name == clan->tag());
}

Record Chat::handleMessage(Player& player, std::string_view path, const Record& data) {
  const std::size_t lastSlash = path.rfind('/');  // such as in "/chat/global_en/say"
  const std::string_view channel = path.substr(0, lastSlash), action = path.substr(lastSlash);
  rejectUnless(mayRead(player, channel), "the player isn't in this channel");
  const std::string name(channel.substr(channelPrefix.size()));
  if (action == "/say") return say(player, name, data);
  rejectUnless(action == "/fetch", "unknown channel");
  return game_.database.find(Database::Table::chats, name).value_or(Record::array()).dump();
}

Record Chat::say(Player& player, const std::string& name, const Record& data) {
  rejectUnless(name != events, "only the server writes to this channel");
  const std::string text = cleaned(toText(member(data, "text")), longestText);
  rejectUnless(runtime::length(text) >= shortestText, "too short");

  const std::string lineNumber = cleaned(toText(member(data, "number")), longestLineNumber);
  if (!lineNumber.empty() && hasSaid(name, player.id, lineNumber)) return Record::object();
  rejectUnless(spendAllowance(player.id), "too many messages at once");
  if (isMuted(player)) return Record::object();

  const std::string repliesTo = cleaned(toText(member(data, "reply")), longestName);  // name of a player
  Record line = lineOf(player, ChatMessage::TYPE_TALK, game_.clock.unixTime());
  line.push_back(text);
  line.push_back(repliesTo.empty() ? Record() : Record(repliesTo));
  if (!lineNumber.empty()) line.push_back(lineNumber);
  add(name, std::move(line));
  return Record::object();
}

// Whether the player has already said the line with this number, which is its last field. Clients repeat a
// line with the same number if they get no answer.
bool Chat::hasSaid(const std::string& name, const std::string& player, const std::string& lineNumber) const {
  const Record lines = game_.database.find(Database::Table::chats, name).value_or(Record::array());
  return std::ranges::any_of(lines, [&](const Record& line) {
    const Record& sender = line[1];
    return sender == player && line.back() == lineNumber;
  });
}

// Limits each player to one line per second. Three lines may arrive at once, since the network may delay
// lines that were sent a second apart.
bool Chat::spendAllowance(const std::string& player) {
  static constexpr double mostAtOnce = 3;
  const double now = game_.clock.unixTime();
  Allowance& allowance = allowances_.try_emplace(player, mostAtOnce, now).first->second;
  const double secondsPassed = (now - allowance.countedAt) * 0.001;
  allowance.lines = std::min(allowance.lines + secondsPassed, mostAtOnce);
  allowance.countedAt = now;
  if (allowance.lines < 1) return false;
  --allowance.lines;
  return true;
}

void Chat::add(const std::string& name, Record line) {
  game_.publish(std::string(channelPrefix) + name, {{"msg", line.dump()}});
  Record lines = game_.database.find(Database::Table::chats, name).value_or(Record::array());
  if (lines.size() >= keptLines) lines.erase(0);
  lines.push_back(std::move(line));
  game_.database.save(Database::Table::chats, name, lines);
}

}  // namespace server
