#include "server/clan_description.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/clan_record.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/game.h"

using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::size_t longestProfileField = 300;  // characters of a name or an address

PublicProfile::PublicProfile(const Record& values)
    : name(cleaned(toText(values[NAME]), longestProfileField)),
      avatar(cleaned(toText(values[AVATAR]), longestProfileField)),
      rank(toUnsigned(values[RANK])),
      lastVisit(toNumber(values[REGISTERED_AT]) + toNumber(values[MS_FROM_REGISTRATION_TO_LOGIN])) {}

PublicProfile profileOf(Game& game, const std::string& player) {
  // Much faster than loading the whole player, since clans have many members.
  const Record values = game.database.values(Database::Table::players, player, PublicProfile::paths);
  PublicProfile profile(values);
  profile.avatar = game.pictures.allowedOrDefault(profile.avatar);
  return profile;
}

using ProfileFinder = std::function<PublicProfile(const std::string& player)>;

// Adds the members to the clan's snapshot, the leader first. Each field lists one value of all members.
static void addMembers(Record& snapshot, const Record& clan, const PublicProfile& leaderProfile,
                       const ProfileFinder& findProfile) {
  const Record& members = member(clan, "members");
  const std::string leader = toText(snapshot["leader_qvuid"]);
  std::vector<std::string> ids;
  if (members.contains(leader)) ids.push_back(leader);
  for (const auto& [id, entry] : members.items()) {
    if (id != leader) ids.push_back(id);
  }

  std::vector<std::string> names, avatars;
  Record flags = Record::array(), deposits = Record::array();
  for (const std::string& id : ids) {
    const PublicProfile profile = id == leader ? leaderProfile : findProfile(id);
    names.push_back(profile.name);
    avatars.push_back(profile.avatar);
    flags.push_back(lobby::ClanMember::EmbedMemberRank(/*flags=*/0, profile.rank));
    deposits.push_back(toUnsigned(member(members[id], "deposit")));
  }
  snapshot["member_qvuids"] = runtime::join(ids, "\n");
  snapshot["member_names"] = runtime::join(names, "\n");
  snapshot["member_avatars"] = runtime::join(avatars, "\n");
  snapshot["member_flags"] = std::move(flags);
  snapshot["member_deposits"] = std::move(deposits);
}

Record describeClan(const Record& clan, const ProfileFinder& findProfile, ClanDetail detail) {
  Record snapshot = member(clan, "snapshot");
  const std::string leader = toText(snapshot["leader_qvuid"]);
  const PublicProfile leaderProfile = findProfile(leader);
  snapshot["leader_name"] = leaderProfile.name;
  snapshot["members_count"] = member(clan, "members").size();

  Record realtime = member(clan, "realtime");
  realtime["last_leader_visit"] = leaderProfile.lastVisit;
  if (detail == ClanDetail::withMembers) addMembers(snapshot, clan, leaderProfile, findProfile);
  return {{"tag", member(clan, "tag")}, {"snapshot", std::move(snapshot)}, {"realtime", std::move(realtime)}};
}

Record describeClan(Game& game, const Clan& clan, ClanDetail detail) {
  const auto findProfile = [&](const std::string& player) { return profileOf(game, player); };
  return describeClan(clan.record(), findProfile, detail);
}

}  // namespace server
