#include "server/first_clans.h"

#include <map>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/text.h"
#include "server/bots.h"
#include "server/clan.h"
#include "server/clan_description.h"
#include "server/database.h"
#include "server/game.h"
#include "server/model_players.h"
#include "server/old_clans.h"

using lobby::ItemKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// The clans of server.json

// Returns the record of one of server.json's clans. The file lists the members by their names, the leader
// first: {"Vera": {"rank": 4, "deposit": 45000, "rating": 1800}, ...}
static Record clanOfFile(const Record& serverJson, const std::string& tag) {
  const Record& clanInFile = member(member(serverJson, "clans"), tag);
  Record members = Record::object();
  for (const auto& [name, memberInFile] : member(clanInFile, "members").items()) {
    members[botId(clanBotsPlatform, name)] = {{"deposit", toUnsigned(member(memberInFile, "deposit"))}};
  }
  // Unlike other JSON objects, records keep the order of the file, so the leader is still the first.
  const std::string leader = members.empty() ? "" : members.begin().key();

  Record clan = Clan::newRecord({.tag = tag, .leader = leader, .unixMs = 0});
  // What the file doesn't contain stays as in a new clan.
  for (const char* part : {"snapshot", "realtime"}) clan[part].merge_patch(member(clanInFile, part));
  clan["snapshot"]["leader_qvuid"] = leader;
  clan["members"] = std::move(members);
  return clan;
}

// Returns the league that players reach with this rating.
static std::uint32_t leagueOf(std::uint32_t rating, const Record& serverJson) {
  const Record& thresholds = member(member(serverJson, "session"), "league_thresholds");  // "500,1000"
  std::uint32_t league = 0;
  for (const std::string& text : runtime::split(toText(thresholds), ",")) {
    const int threshold = runtime::toInteger(std::string_view(text));
    const bool isReached = rating >= static_cast<std::uint32_t>(threshold);
    if (isReached) ++league;
  }
  return league;
}

// Returns the player record of a bot, which is a member of one of server.json's clans.
static Record memberOfFile(const Record& serverJson, const std::string& tag, const std::string& id,
                           double unixTime) {
  const std::string name = nameOfBot(id);
  const Record& clanInFile = member(member(serverJson, "clans"), tag);
  const Record& memberInFile = member(member(clanInFile, "members"), name);
  Record player = modelMergedWithBase(serverJson, "member");  // what all members have in common
  const double age = runtime::toNumber(member(player, "age_days")) * core::MS_IN_DAY;
  // These fields only matter at a login, and bots don't log in.
  for (const char* field : {"age_days", "mail"}) player.erase(field);

  Record& user = player["user"];
  const std::uint32_t rating = toUnsigned(member(memberInFile, "rating"));
  user[UserKey::REG_DATE] = unixTime - age;
  user[UserKey::LAST_LOGIN_MS] = age;  // the time from the registration until now
  user[UserKey::CLAN_TAG] = tag;
  user[UserKey::RATING] = rating;
  user[UserKey::RATING_ELO] = toUnsigned(member(memberInFile, "rating_elo"));
  user[UserKey::LEAGUE] = leagueOf(rating, serverJson);

  constexpr std::uint32_t ratingOfModel = 740;  // the rating that fits the model's statistics
  for (Record& number : user[UserKey::STATS]) {
    const std::uint32_t modelsNumber = toUnsigned(number);
    number = modelsNumber * rating / ratingOfModel;
  }

  // A player's military rank is saved as the amount of an item.
  const std::uint32_t rank = toUnsigned(member(memberInFile, "rank"));
  if (rank > 0) {
    Record& items = user[UserKey::INV_ITEMS]["items"];
    items[platform::StaticConfig::MILITARY_RANK_ID] = {{ItemKey::AMOUNT, rank}};
  }

  Record& personalData = player["session"][UserKey::PERSONAL_DATA];
  personalData["name"] = name;
  personalData["avatar_url"] = platform::StaticConfig::GenerateDefaultAvatarUrl(id);
  return player;
}

// The first start of a server

// Returns the record of one of server.json's clans. Saves its members as players, and adds the clan and them
// to the ranking.
static Record createClanOfFile(const Record& serverJson, const std::string& tag, Database& database,
                               double unixTime) {
  Record clan = clanOfFile(serverJson, tag);
  replaceRelativeDates(clan, unixTime);  // such as {"days_ago": 30}
  for (const auto& [id, entry] : clan["members"].items()) {
    const Record player = memberOfFile(serverJson, tag, id, unixTime);
    database.save(Database::Table::players, id, player);
    updateRatings(database, id, player);
  }
  const std::uint32_t points = toUnsigned(member(clan["snapshot"], "points"));
  database.setScore(lobby::ScoreTableType::CLAN, {.id = tag, .name = tag, .value = points});
  return clan;
}

void beginClans(const Rules& rules, Database& database, double unixTime) {
  if (!database.isEmpty(Database::Table::clans)) return;
  const Record& serverJson = *rules.file;
  database.runTransaction([&] {
    auto clans = moveClansOutOfPlayers(database, unixTime);  // by `Clan::keyOf`; empty in new databases
    for (const auto& [tag, ignored] : member(serverJson, "clans").items()) {
      const std::string key = Clan::keyOf(tag);
      if (!clans.contains(key)) clans[key] = createClanOfFile(serverJson, tag, database, unixTime);
    }
    for (auto& [key, clan] : clans) {
      Clan(rules.variables, std::move(clan)).save(database);
    }
  });
}

// New players

void joinInitialClan(Game& game, Player& player) {
  const std::string tag = toText(member(player.user(), UserKey::CLAN_TAG));
  // Only clans store how much each member has given. The copy of the model player still contains it.
  const std::uint32_t coinsGivenToClan = toUnsigned(member(player.record, "deposit"));
  player.record.erase("deposit");
  if (tag.empty()) return;  // the model player has no clan

  Clan* clan = game.clan(tag);
  const bool canJoin = clan && clan->freePlaces() > 0;
  if (!canJoin) {
    player.user().erase(UserKey::CLAN_TAG);
    return;
  }
  clan->add(player.id, coinsGivenToClan);
  const bool isFirstPlayer = isBot(clan->leader());
  if (isFirstPlayer) clan->setLeader(player.id);
}

// Model players

static PublicProfile profileOf(const Record& player) {
  const Record values = valuesAt(PublicProfile::paths, player);
  return PublicProfile(values);
}

Record clanOfModelPlayer(const Record& serverJson, const Record& modelPlayer, const std::string& leaderId) {
  const std::string tag = toText(member(member(modelPlayer, "user"), UserKey::CLAN_TAG));
  const bool hasClan = member(serverJson, "clans").contains(tag);
  if (!hasClan) return nullptr;

  Record clan = clanOfFile(serverJson, tag);  // its members are bots
  clan["snapshot"]["leader_qvuid"] = leaderId;
  clan["members"][leaderId] = {{"deposit", toUnsigned(member(modelPlayer, "deposit"))}};
  const auto findProfile = [&](const std::string& id) {
    if (id == leaderId) return profileOf(modelPlayer);
    return profileOf(memberOfFile(serverJson, tag, id, /*unixTime=*/0));
  };
  Record clanForClients = describeClan(clan, findProfile, ClanDetail::withMembers);
  // The model player has never logged in. `loginRecord` converts this to a Unix time.
  clanForClients["realtime"]["last_leader_visit"] = {{"days_ago", 1}};
  return clanForClients;
}

}  // namespace server
