#include "server/first_clans.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/clan.h"
#include "server/database.h"
#include "server/game.h"
#include "server/login_record.h"

using lobby::ItemKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::string_view botPrefix = "se@~";  // bots' ids begin like this, players' ids don't

bool isBot(const std::string& player) { return player.starts_with(botPrefix); }

// Returns the record of one of server.json's clans. The file lists the members by their names, the leader
// first: {"Vera": {"rank": 4, "deposit": 45000, "rating": 1800}, ...}
static Record clanOfFile(const Record& serverJson, const std::string& tag) {
  const Record& clanInFile = member(member(serverJson, "clans"), tag);
  Record clan = Clan::newRecord(tag, /*leader=*/"", /*unixMs=*/0), members = Record::object();
  for (const auto& [name, memberInFile] : member(clanInFile, "members").items()) {
    members[std::string(botPrefix) + name] = {{"deposit", toUnsigned(member(memberInFile, "deposit"))}};
  }
  // What the file doesn't contain stays as in a new clan.
  for (const char* part : {"snapshot", "realtime"}) clan[part].merge_patch(member(clanInFile, part));
  // Unlike other JSON objects, records keep the order of the file, so the leader is still the first.
  clan["snapshot"]["leader_qvuid"] = members.empty() ? "" : members.begin().key();
  clan["members"] = std::move(members);
  return clan;
}

static std::uint32_t leagueOf(std::uint32_t rating, const Record& serverJson) {
  const Record& thresholds = member(member(serverJson, "session"), "league_thresholds");  // "500,1000"
  std::uint32_t league = 0;
  for (const std::string& threshold : runtime::split(toText(thresholds), ",")) {
    if (rating >= static_cast<std::uint32_t>(runtime::toInteger(std::string_view(threshold)))) ++league;
  }
  return league;
}

static Record memberOfFile(const Record& serverJson, const std::string& tag, const std::string& id,
                           double unixTime) {
  const std::string name = id.substr(botPrefix.size());
  const Record& memberInFile = member(member(member(member(serverJson, "clans"), tag), "members"), name);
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
  if (const std::uint32_t rank = toUnsigned(member(memberInFile, "rank"))) {
    user[UserKey::INV_ITEMS]["items"][platform::StaticConfig::MILITARY_RANK_ID] = {{ItemKey::AMOUNT, rank}};
  }
  player["session"][UserKey::PERSONAL_DATA].update(
      {{"name", name}, {"avatar_url", platform::StaticConfig::GenerateDefaultAvatarUrl(id)}});
  return player;
}

static constexpr char latestOpponents[] = "last_met";

void rememberOpponent(Player& player, const std::string& opponent) {
  static constexpr std::size_t mostRemembered = 3;
  Record& opponents = player.record[latestOpponents];
  if (!opponents.is_array()) opponents = Record::array();
  opponents.push_back(opponent);
  if (opponents.size() > mostRemembered) opponents.erase(0);
}

bool looksLike(const Player& player, const std::string& id) {
  using platform::StaticConfig::GenerateDefaultAvatarUrl;
  const std::string chosenPicture =
      toText(member(member(player.session(), UserKey::PERSONAL_DATA), "avatar_url"));
  const bool hasChosenPicture = chosenPicture.size() > 1;  // otherwise it is "?" or ""
  const std::string picture = hasChosenPicture ? chosenPicture : GenerateDefaultAvatarUrl(player.id);
  return picture == GenerateDefaultAvatarUrl(id);
}

std::string drawClanBot(Game& game, Player& player) {
  static constexpr std::size_t mostCandidates = 10;
  const std::uint32_t rating = toUnsigned(member(player.user(), UserKey::RATING));
  std::vector<std::pair<std::uint32_t, std::string>> bots;  // by difference of ratings, the smallest first
  for (const auto& [tag, clan] : member(*game.rules.file, "clans").items()) {
    for (const auto& [name, bot] : member(clan, "members").items()) {
      const std::uint32_t botsRating = toUnsigned(member(bot, "rating"));
      const std::uint32_t difference = std::max(botsRating, rating) - std::min(botsRating, rating);
      bots.emplace_back(difference, std::string(botPrefix) + name);
    }
  }
  std::ranges::sort(bots);
  bots.resize(std::min(bots.size(), mostCandidates));

  const Record& opponents = member(player.record, latestOpponents);
  std::erase_if(bots, [&](const auto& bot) {
    const std::string& id = bot.second;
    const bool wasMetLately = std::ranges::find(opponents, Record(id)) != opponents.end();
    return wasMetLately || looksLike(player, id) || !game.database.find(Database::Table::players, id);
  });
  if (bots.empty()) return "";
  const std::string chosen = bots[game.randomBelow(bots.size())].second;
  rememberOpponent(player, chosen);
  return chosen;
}

static PublicProfile profileOf(const Record& player) {
  return PublicProfile(valuesAt(PublicProfile::paths, player));
}

Record clanOfModelPlayer(const Record& serverJson, const Record& modelPlayer, const std::string& leaderId) {
  const std::string tag = toText(member(member(modelPlayer, "user"), UserKey::CLAN_TAG));
  if (!member(serverJson, "clans").contains(tag)) return nullptr;
  Record clan = clanOfFile(serverJson, tag);  // its members are bots
  clan["snapshot"]["leader_qvuid"] = leaderId;
  clan["members"][leaderId] = {{"deposit", toUnsigned(member(modelPlayer, "deposit"))}};
  const auto findProfile = [&](const std::string& id) {
    return profileOf(id == leaderId ? modelPlayer : memberOfFile(serverJson, tag, id, /*unixTime=*/0));
  };
  Record clanForClients = describeClan(clan, findProfile, ClanDetail::withMembers);
  // The model player has never logged in. `loginRecord` converts this to a Unix time.
  clanForClients["realtime"]["last_leader_visit"] = {{"days_ago", 1}};
  return clanForClients;
}

void joinInitialClan(Game& game, Player& player) {
  const std::string tag = toText(member(player.user(), UserKey::CLAN_TAG));
  const std::uint32_t coinsGivenToClan = toUnsigned(member(player.record, "deposit"));
  player.record.erase("deposit");  // the clan's record will contain it
  if (tag.empty()) return;
  Clan* clan = game.clan(tag);
  if (!clan || clan->freePlaces() == 0) {
    player.user().erase(UserKey::CLAN_TAG);
    return;
  }
  clan->add(player.id, coinsGivenToClan);
  if (isBot(clan->leader())) clan->mutableRecord()["snapshot"]["leader_qvuid"] = player.id;
}

// Fills a new clan's record with the copy that a member's record contained. Data about other members is
// dropped, since it was never correct in these copies.
static void copyOldClan(Record oldClan, Record& clan, const std::string& firstMember,
                        const std::vector<std::string>& players, double unixTime) {
  replaceRelativeDates(oldClan, unixTime);
  for (const char* part : {"snapshot", "realtime"}) clan[part].merge_patch(member(oldClan, part));
  for (const char* field : {"leader_name", "members_count", "member_qvuids", "member_names", "member_avatars",
                            "member_flags", "member_deposits"}) {
    clan["snapshot"].erase(field);
  }
  const std::string leader = toText(member(member(oldClan, "snapshot"), "leader_qvuid"));
  clan["snapshot"]["leader_qvuid"] = runtime::holds(players, leader) ? leader : firstMember;
}

// Converts old databases, in which each player's record has its own copy of the clan: removes the copies and
// returns the clans, by their keys. The first member's copy is used.
static std::map<std::string, Record> clansOfOldPlayers(Database& database, double unixTime) {
  std::map<std::string, Record> clans;
  const std::vector<std::string> players = database.idsWithValue(Database::Table::players, "user.clan_tag");
  for (const std::string& id : players) {
    Record player = database.find(Database::Table::players, id).value();
    const Record oldClan = member(player["session"], "clan");
    player["session"].erase("clan");
    const std::string tag = toText(player["user"][UserKey::CLAN_TAG]);
    Record& clan = clans[Clan::keyOf(tag)];
    if (clan.is_null()) clan = Clan::newRecord(tag, id, unixTime);
    const bool isFirstMember = clan["members"].empty();
    if (isFirstMember && oldClan.is_object()) copyOldClan(oldClan, clan, id, players, unixTime);
    clan["members"][id] = {{"deposit", 0}};
    database.save(Database::Table::players, id, player);
  }
  return clans;
}

void beginClans(const Rules& rules, Database& database, double unixTime) {
  if (!database.isEmpty(Database::Table::clans)) return;
  const Record& serverJson = *rules.file;
  std::map<std::string, Record> clans;
  const auto addClanOfFile = [&](const std::string& tag) {
    Record clan = clanOfFile(serverJson, tag);
    replaceRelativeDates(clan, unixTime);
    for (const auto& [id, entry] : clan["members"].items()) {
      const Record player = memberOfFile(serverJson, tag, id, unixTime);
      database.save(Database::Table::players, id, player);
      updateRatings(database, id, player);
    }
    clans[Clan::keyOf(tag)] = std::move(clan);
  };
  database.runTransaction([&] {
    clans = clansOfOldPlayers(database, unixTime);
    for (const auto& [tag, ignored] : member(serverJson, "clans").items()) {
      if (!clans.contains(Clan::keyOf(tag))) addClanOfFile(tag);
    }
    for (auto& [key, clan] : clans) {
      clan["room"] = Clan(rules.variables, clan).freePlaces();
      database.save(Database::Table::clans, key, clan);
    }
  });
}

}  // namespace server
