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

static constexpr std::string_view noLogin = "se@~";  // bots' ids begin like this, players' ids don't

bool isBot(const std::string& player) { return player.starts_with(noLogin); }

// The file names a clan's members, the leader first: {"Vera": {"rank": 4, "deposit": 45000, "rating": 1800}}

static Record clanOfFile(const Record& file, const std::string& tag) {
  const Record& given = member(member(file, "clans"), tag);
  Record clan = Clan::newRecord(tag, "", 0), members = Record::object();
  for (const auto& [name, of] : member(given, "members").items()) {
    members[std::string(noLogin) + name] = {{"deposit", toUnsigned(member(of, "deposit"))}};
  }
  for (const char* part : {"snapshot", "realtime"}) clan[part].merge_patch(member(given, part));
  clan["snapshot"]["leader_qvuid"] = members.empty() ? "" : members.begin().key();
  clan["members"] = std::move(members);
  return clan;
}

static Record memberOfFile(const Record& file, const std::string& tag, const std::string& id,
                           double unixTime) {
  const std::string name = id.substr(noLogin.size());
  const Record& of = member(member(member(member(file, "clans"), tag), "members"), name);
  Record player = modelWithoutClan(file, "member");
  const double age = runtime::toNumber(member(player, "age_days")) * core::MS_IN_DAY;
  for (const char* ofLogins : {"age_days", "mail"}) player.erase(ofLogins);
  Record& user = player["user"];
  user[UserKey::REG_DATE] = unixTime - age;
  user[UserKey::LAST_LOGIN_MS] = age;
  user[UserKey::CLAN_TAG] = tag;
  const std::uint32_t rating = toUnsigned(member(of, "rating"));
  user[UserKey::RATING] = rating;
  user[UserKey::RATING_ELO] = toUnsigned(member(of, "rating_elo"));
  std::uint32_t league = 0;
  for (const std::string& least :
       runtime::split(toText(member(member(file, "session"), "league_thresholds")), ",")) {
    if (rating >= static_cast<std::uint32_t>(runtime::toInteger(std::string_view(least)))) ++league;
  }
  user[UserKey::LEAGUE] = league;
  if (const std::uint32_t rank = toUnsigned(member(of, "rank"))) {
    user[UserKey::INV_ITEMS]["items"][platform::StaticConfig::MILITARY_RANK_ID] = {{ItemKey::AMOUNT, rank}};
  }
  player["session"][UserKey::PERSONAL_DATA].update(
      {{"name", name}, {"avatar_url", platform::StaticConfig::GenerateDefaultAvatarUrl(id)}});
  return player;
}

static constexpr char lastMet[] = "last_met";

void rememberOpponent(Player& player, const std::string& opponent) {
  static constexpr std::size_t most = 3;
  Record& met = player.record[lastMet];
  if (!met.is_array()) met = Record::array();
  met.push_back(opponent);
  if (met.size() > most) met.erase(0);
}

bool looksLike(const Player& player, const std::string& id) {
  using platform::StaticConfig::GenerateDefaultAvatarUrl;
  const std::string chosen = toText(member(member(player.session(), UserKey::PERSONAL_DATA), "avatar_url"));
  return GenerateDefaultAvatarUrl(id) == (chosen.size() > 1 ? chosen : GenerateDefaultAvatarUrl(player.id));
}

std::string drawClanBot(Game& game, Player& player) {
  static constexpr std::size_t most = 10;
  const std::uint32_t rating = toUnsigned(member(player.user(), UserKey::RATING));
  std::vector<std::pair<std::uint32_t, std::string>> others;  // by difference of ratings, the smallest first
  for (const auto& [tag, clan] : member(*game.rules.file, "clans").items()) {
    for (const auto& [name, of] : member(clan, "members").items()) {
      const std::uint32_t his = toUnsigned(member(of, "rating"));
      others.emplace_back(std::max(his, rating) - std::min(his, rating), std::string(noLogin) + name);
    }
  }
  std::ranges::sort(others);
  others.resize(std::min(others.size(), most));
  const Record& met = member(player.record, lastMet);
  std::erase_if(others, [&](const auto& other) {
    const std::string& id = other.second;
    return std::ranges::find(met, Record(id)) != met.end() || looksLike(player, id) ||
           !game.database.find(Database::Table::players, id);
  });
  if (others.empty()) return "";
  const std::string chosen = others[game.pick(others.size())].second;
  rememberOpponent(player, chosen);
  return chosen;
}

static PublicProfile profileOf(const Record& player) {
  Record values = Record::array();
  for (const char* path : PublicProfile::paths) {
    const Record* value = &player;
    for (const std::string& name : runtime::split(path, ".")) value = &member(*value, name);
    values.push_back(*value);
  }
  return PublicProfile(values);
}

Record clanOfModel(const Record& file, const Record& player, const std::string& qvuid) {
  const std::string tag = toText(member(member(player, "user"), UserKey::CLAN_TAG));
  if (!member(file, "clans").contains(tag)) return nullptr;
  Record clan = clanOfFile(file, tag);
  clan["snapshot"]["leader_qvuid"] = qvuid;
  clan["members"][qvuid] = {{"deposit", toUnsigned(member(player, "deposit"))}};
  Record login = describeClan(
      clan,
      [&](const std::string& id) { return profileOf(id == qvuid ? player : memberOfFile(file, tag, id, 0)); },
      ClanDetail::withMembers);
  login["realtime"]["last_leader_visit"] = {{"days_ago", 1}};
  return login;
}

void joinClanOfModel(Game& game, Player& player) {
  const std::string tag = toText(member(player.user(), UserKey::CLAN_TAG));
  const std::uint32_t deposit = toUnsigned(member(player.record, "deposit"));
  player.record.erase("deposit");
  if (tag.empty()) return;
  Clan* clan = game.clan(tag);
  if (!clan || clan->freePlaces() == 0) {
    player.user().erase(UserKey::CLAN_TAG);
    return;
  }
  clan->add(player.id, deposit);
  if (isBot(clan->leader())) clan->change()["snapshot"]["leader_qvuid"] = player.id;
}

// Converts old databases, in which each player's record has its own copy of the clan. Data about other
// members is dropped, since it was never correct in these copies.
static void shareOldClans(Database& database, std::map<std::string, Record>& clans, double unixTime) {
  const std::vector<std::string> players = database.idsWithValue(Database::Table::players, "user.clan_tag");
  for (const std::string& id : players) {
    Record player = database.find(Database::Table::players, id).value();
    Record old = member(player["session"], "clan");
    player["session"].erase("clan");
    const std::string tag = toText(player["user"][UserKey::CLAN_TAG]);
    Record& clan = clans[Clan::keyOf(tag)];
    if (clan.is_null()) clan = Clan::newRecord(tag, id, unixTime);
    if (clan["members"].empty() && old.is_object()) {
      setDates(old, unixTime);
      const std::string leader = toText(member(member(old, "snapshot"), "leader_qvuid"));
      for (const char* part : {"snapshot", "realtime"}) clan[part].merge_patch(member(old, part));
      for (const char* stale : {"leader_name", "members_count", "member_qvuids", "member_names",
                                "member_avatars", "member_flags", "member_deposits"}) {
        clan["snapshot"].erase(stale);
      }
      clan["snapshot"]["leader_qvuid"] = runtime::holds(players, leader) ? leader : id;
    }
    clan["members"][id] = {{"deposit", 0}};
    database.save(Database::Table::players, id, player);
  }
}

void beginClans(const Rules& rules, Database& database, double unixTime) {
  if (!database.isEmpty(Database::Table::clans)) return;
  const Record& file = *rules.file;
  std::map<std::string, Record> clans;
  database.change([&] {
    shareOldClans(database, clans, unixTime);
    for (const auto& [tag, given] : member(file, "clans").items()) {
      if (clans.contains(Clan::keyOf(tag))) continue;
      Record clan = clanOfFile(file, tag);
      setDates(clan, unixTime);
      for (const auto& [id, entry] : clan["members"].items()) {
        const Record player = memberOfFile(file, tag, id, unixTime);
        database.save(Database::Table::players, id, player);
        updateRatings(database, id, player);
      }
      clans[Clan::keyOf(tag)] = std::move(clan);
    }
    for (auto& [key, clan] : clans) {
      clan["room"] = Clan(rules.variables, clan).freePlaces();
      database.save(Database::Table::clans, key, clan);
    }
  });
}

}  // namespace server
