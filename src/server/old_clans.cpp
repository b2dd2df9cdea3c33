#include "server/old_clans.h"

#include <nlohmann/json.hpp>
#include <vector>

#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "server/clan.h"
#include "server/database.h"
#include "server/model_players.h"

using lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText;

namespace server {

// Fills a new clan's record with the copy that a member's record contained. Data about other members is
// dropped, since it was never correct in these copies. `players` are the ids of all players who are in a
// clan.
static void copyOldClan(Record oldClan, Record& clan, const std::string& firstMember,
                        const std::vector<std::string>& players, double unixTime) {
  replaceRelativeDates(oldClan, unixTime);  // such as {"days_ago": 30}
  for (const char* part : {"snapshot", "realtime"}) clan[part].merge_patch(member(oldClan, part));
  for (const char* field : {"leader_name", "members_count", "member_qvuids", "member_names", "member_avatars",
                            "member_flags", "member_deposits"}) {
    clan["snapshot"].erase(field);
  }

  std::string leader = toText(member(member(oldClan, "snapshot"), "leader_qvuid"));
  const bool isLeaderMember = runtime::holds(players, leader);
  if (!isLeaderMember) leader = firstMember;
  clan["snapshot"]["leader_qvuid"] = leader;
}

std::map<std::string, Record> moveClansOutOfPlayers(Database& database, double unixTime) {
  std::map<std::string, Record> clans;
  const std::vector<std::string> players = database.idsWithValue(Database::Table::players, "user.clan_tag");
  for (const std::string& id : players) {
    Record player = database.find(Database::Table::players, id).value();
    const Record oldClan = member(player["session"], "clan");
    player["session"].erase("clan");

    const std::string tag = toText(player["user"][UserKey::CLAN_TAG]);
    Record& clan = clans[Clan::keyOf(tag)];  // null before the first member
    if (clan.is_null()) clan = Clan::newRecord({.tag = tag, .leader = id, .unixMs = unixTime});
    const bool isFirstMember = clan["members"].empty();
    // Replaces the new record's default values, but adds no members: each one is added below.
    if (isFirstMember && oldClan.is_object()) copyOldClan(oldClan, clan, id, players, unixTime);
    clan["members"][id] = {{"deposit", 0}};  // old databases don't say reliably what each member has given

    database.save(Database::Table::players, id, player);
  }
  return clans;
}

}  // namespace server
