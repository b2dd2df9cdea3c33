#include "server/bots.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "server/game.h"

using lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::string_view mark = "@~";  // between a bot's platform and its name

std::string botId(const std::string& platform, const std::string& name) {
  return platform + std::string(mark) + name;
}

std::string nameOfBot(const std::string& id) { return id.substr(id.find(mark) + mark.size()); }

bool isBot(const std::string& id) { return id.find(mark) != std::string::npos; }

static constexpr char latestOpponents[] = "last_met";  // field of a player's record: ids, oldest first

void rememberOpponent(Player& player, const std::string& opponent) {
  static constexpr std::size_t mostRemembered = 3;
  Record& opponents = player.record[latestOpponents];
  if (!opponents.is_array()) opponents = Record::array();
  opponents.push_back(opponent);
  if (opponents.size() > mostRemembered) opponents.erase(0);  // the oldest one
}

bool looksLike(const Player& player, const std::string& id) {
  using platform::StaticConfig::GenerateDefaultAvatarUrl;
  const Record& personalData = member(player.session(), UserKey::PERSONAL_DATA);
  std::string picture = toText(member(personalData, "avatar_url"));
  const bool hasChosenPicture = picture.size() > 1;  // otherwise it is "?" or ""
  if (!hasChosenPicture) picture = GenerateDefaultAvatarUrl(player.id);
  return picture == GenerateDefaultAvatarUrl(id);
}

// Returns the ids of the bots whose rating is nearest to this one, the nearest first.
static std::vector<std::string> botsRatedLike(std::uint32_t rating, const Record& serverJson) {
  static constexpr std::size_t mostCandidates = 10;
  std::vector<std::pair<std::uint32_t, std::string>> bots;  // difference of ratings, and id
  for (const auto& [tag, clan] : member(serverJson, "clans").items()) {
    for (const auto& [name, bot] : member(clan, "members").items()) {
      const std::uint32_t botsRating = toUnsigned(member(bot, "rating"));
      const std::uint32_t difference = std::max(botsRating, rating) - std::min(botsRating, rating);
      bots.emplace_back(difference, botId(clanBotsPlatform, name));
    }
  }
  std::ranges::sort(bots);  // by difference
  if (bots.size() > mostCandidates) bots.resize(mostCandidates);

  std::vector<std::string> ids;
  for (const auto& [difference, id] : bots) ids.push_back(id);
  return ids;
}

std::string drawClanBot(Game& game, Player& player) {
  const std::uint32_t rating = toUnsigned(member(player.user(), UserKey::RATING));
  const Record& opponents = member(player.record, latestOpponents);
  std::vector<std::string> choices;
  for (const std::string& id : botsRatedLike(rating, *game.rules.file)) {
    const bool wasMetLately = runtime::holds(opponents, Record(id));
    if (wasMetLately || looksLike(player, id)) continue;
    // Bots that were added to server.json later aren't in the database.
    const bool exists = game.database.find(Database::Table::players, id).has_value();
    if (exists) choices.push_back(id);
  }
  if (choices.empty()) return "";
  const std::string chosen = choices[game.randomBelow(choices.size())];
  rememberOpponent(player, chosen);
  return chosen;
}

}  // namespace server
