#include "server/clan.h"

#include <algorithm>

#include "core/formats.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "lobby/rules/user_keys.h"
#include "runtime/text.h"
#include "server/clean_text.h"
#include "server/database.h"
#include "server/first_clans.h"
#include "server/game.h"
#include "server/mail.h"

using lobby::ClanBuildingType, runtime::member, runtime::Record, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;
using lobby::ItemKey, lobby::UserKey;

namespace server {

static constexpr std::size_t longestField = 300;  // characters of a name or an address

Clan::Clan(const lobby::ServerVariables& variables, Record record)
    : variables_(variables), record_(std::move(record)) {}

Record Clan::newRecord(const std::string& tag, const std::string& leader, double unixMs) {
  Record buildings = Record::object();
  for (const lobby::BuildingKind& kind : lobby::BuildingKind::all) {
    if (kind.is(lobby::BuildingKind::CLAN) && !kind.is(lobby::BuildingKind::FOR_SALE))
      buildings[std::string(kind.id)] = {{ItemKey::AMOUNT, 1}, {ItemKey::LEVEL, 0}};
  }
  return {{"tag", tag},
          {"snapshot",
           {{"leader_qvuid", leader},
            {"reg_date", unixMs},
            {"points", 0},
            {"insignia", 0},
            {"faction", 0},
            {"flags", 0},
            {"score", 0},
            {"stats", Record::object()},
            {UserKey::INV_ITEMS, {{"items", buildings}}}}},
          {"realtime", {{"softcurrency", 0}, {"honor_x100", 0}, {"active_wars", nullptr}}},
          {"members", Record::object()},
          {"requests", Record::object()},
          {"log", Record::array()}};
}

const char* Clan::faultOf(std::string_view tag) {
  static constexpr std::size_t shortest = 5, longest = 15;
  if (runtime::length(tag) < shortest || runtime::length(tag) > longest) return "invalid_tag_length";
  const auto isPlain = [](unsigned char letter) { return letter < 128 && std::isalnum(letter); };
  for (std::size_t i = 0; i < tag.size(); ++i) {
    const bool isFirst = i == 0, isLast = i + 1 == tag.size();
    const bool isSingleSpace = tag[i] == ' ' && !isFirst && !isLast && tag[i - 1] != ' ';
    if (!isPlain(static_cast<unsigned char>(tag[i])) && !isSingleSpace) return "invalid_tag_chars";
  }
  // A clan with this tag would share its chat channel with the news.
  return keyOf(tag) == "EVENTS" ? "tag_exists" : "";
}

std::string Clan::keyOf(std::string_view tag) { return runtime::toUpper(tag); }

Record& Clan::mutableRecord() {
  changed_ = true;
  return record_;
}

static const Record& snapshotOf(const Record& clan) { return member(clan, "snapshot"); }

std::string Clan::tag() const { return toText(member(record_, "tag")); }
std::string Clan::leader() const { return toText(member(snapshotOf(record_), "leader_qvuid")); }
std::uint32_t Clan::faction() const { return toUnsigned(member(snapshotOf(record_), "faction")); }
std::uint32_t Clan::insignia() const { return toUnsigned(member(snapshotOf(record_), "insignia")); }
bool Clan::inviteOnly() const {
  return toUnsigned(member(snapshotOf(record_), "flags")) & lobby::ClanRecord::FLAG_INVITEONLY;
}

// Members

const Record& Clan::members() const { return member(record_, "members"); }

std::uint32_t Clan::freePlaces() const {
  const std::uint32_t places = valueOf(ClanBuildingType::CITADEL);
  return places - std::min<std::uint32_t>(places, static_cast<std::uint32_t>(members().size()));
}

void Clan::add(const std::string& player, std::uint32_t deposit) {
  Record& record = mutableRecord();
  record["members"][player] = {{"deposit", deposit}};
  record["requests"].erase(player);
  increment("joins");
}

void Clan::remove(const std::string& player) {
  mutableRecord()["members"].erase(player);
  increment("disjoins");
}

double Clan::requestExpires(const std::string& player) const {
  return toNumber(member(member(record_, "requests"), player));
}

// Buildings

std::optional<std::uint32_t> Clan::building(std::string_view id) const {
  const Record& entry = member(member(member(snapshotOf(record_), UserKey::INV_ITEMS), "items"), id);
  if (entry.is_null()) return std::nullopt;
  return toUnsigned(member(entry, ItemKey::LEVEL));
}

std::uint32_t Clan::valueOf(std::string_view id) const {
  const std::optional<std::uint32_t> level = building(id);
  return level ? static_cast<std::uint32_t>(std::max(variables_.buildingValue(id, *level), 0)) : 0;
}

std::uint32_t Clan::discounted(std::uint32_t price, std::string_view building) const {
  const std::uint32_t discountPercent = std::min(valueOf(building), 100u);
  return price * (100 - discountPercent) / 100;
}

void Clan::build(const std::string& id, std::uint32_t level) {
  mutableRecord()["snapshot"][UserKey::INV_ITEMS]["items"][id] = {{ItemKey::AMOUNT, 1},
                                                                  {ItemKey::LEVEL, level}};
  increment(level == 0 ? "buildings" : "upgrades");
  if (id == ClanBuildingType::CITADEL) record_["snapshot"]["stats"]["citadel"] = level;
}

// The treasury

std::uint32_t Clan::treasury() const {
  return toUnsigned(member(member(record_, "realtime"), "softcurrency"));
}

void Clan::gain(std::uint32_t coins) {
  if (coins == 0) return;
  Record& record = mutableRecord();
  increase(record["realtime"]["softcurrency"], coins);
  increase(record["snapshot"]["stats"]["treasury_income"], coins);
}

void Clan::pay(std::uint32_t coins) {
  answerErrorUnless(treasury() >= coins, "not_enough");
  Record& record = mutableRecord();
  record["realtime"]["softcurrency"] = treasury() - coins;
  increase(record["snapshot"]["stats"]["treasury_expenses"], coins);
}

// Wars

static constexpr char activeWars[] = "active_wars";  // ids joined by semicolons, the newest first

void Clan::beginWar(const std::string& id) {
  Record& wars = mutableRecord()["realtime"][activeWars];
  wars = wars.is_null() ? id : id + ";" + toText(wars);
}

void Clan::endWar(const std::string& id) {
  Record& wars = mutableRecord()["realtime"][activeWars];
  std::vector<std::string> remaining = runtime::split(toText(wars), ";");
  std::erase(remaining, id);
  wars = remaining.empty() ? Record() : Record(runtime::join(remaining, ";"));
}

void Clan::gainPoints(std::uint32_t points) { increase(mutableRecord()["snapshot"]["points"], points); }

// Statistics and log

void Clan::increment(const char* statistic) { increase(mutableRecord()["snapshot"]["stats"][statistic], 1); }

void Clan::addToLog(const char* type, const Player& player, double unixMs, const Record& more) {
  Record entry = {{"qvuid", player.id}, {"dispname", cleaned(player.name(), longestField)}};
  if (!more.is_null()) entry.update(more);
  addToLog(type, unixMs, entry);
}

void Clan::addToLog(const char* type, double unixMs, const Record& more) {
  static constexpr std::size_t longest = 100;
  Record entry = {{"type", type}, {"unixtime_ms", unixMs}};
  entry.update(more);
  Record& log = mutableRecord()["log"];
  log.insert(log.begin(), std::move(entry));
  if (log.size() > longest) log.erase(longest);
}

// Records for clients

PublicProfile::PublicProfile(const Record& values)
    : name(cleaned(toText(values[NAME]), longestField)),
      avatar(cleaned(toText(values[AVATAR]), longestField)),
      rank(toUnsigned(values[RANK])),
      lastVisit(toNumber(values[REGISTERED_AT]) + toNumber(values[MS_FROM_REGISTRATION_TO_LOGIN])) {}

PublicProfile profileOf(Game& game, const std::string& player) {
  PublicProfile profile(game.database.values(Database::Table::players, player, PublicProfile::paths));
  profile.avatar = game.pictures.allowedOrDefault(profile.avatar);
  return profile;
}

using ProfileFinder = std::function<PublicProfile(const std::string& player)>;

// Adds the members to the clan's snapshot, the leader first. Each field lists one value of all members.
static void addMembers(Record& snapshot, const Record& clan, const PublicProfile& leaderProfile,
                       const ProfileFinder& findProfile) {
  const Record& members = member(clan, "members");
  std::vector<std::string> ids, names, avatars;
  Record flags = Record::array(), deposits = Record::array();
  const auto add = [&](const std::string& id, const PublicProfile& profile) {
    ids.push_back(id);
    names.push_back(profile.name);
    avatars.push_back(profile.avatar);
    flags.push_back(lobby::ClanMember::EmbedMemberRank(/*flags=*/0, profile.rank));
    deposits.push_back(toUnsigned(member(member(members, id), "deposit")));
  };
  const std::string leader = toText(snapshot["leader_qvuid"]);
  if (members.contains(leader)) add(leader, leaderProfile);
  for (const auto& [id, entry] : members.items()) {
    if (id != leader) add(id, findProfile(id));
  }
  snapshot["member_qvuids"] = runtime::join(ids, "\n");
  snapshot["member_names"] = runtime::join(names, "\n");
  snapshot["member_avatars"] = runtime::join(avatars, "\n");
  snapshot["member_flags"] = std::move(flags);
  snapshot["member_deposits"] = std::move(deposits);
}

Record describeClan(const Record& clan, const ProfileFinder& findProfile, ClanDetail detail) {
  Record snapshot = snapshotOf(clan), realtime = member(clan, "realtime");
  const PublicProfile leaderProfile = findProfile(toText(snapshot["leader_qvuid"]));
  snapshot["leader_name"] = leaderProfile.name;
  snapshot["members_count"] = member(clan, "members").size();
  realtime["last_leader_visit"] = leaderProfile.lastVisit;
  if (detail == ClanDetail::withMembers) addMembers(snapshot, clan, leaderProfile, findProfile);
  return {{"tag", member(clan, "tag")}, {"snapshot", std::move(snapshot)}, {"realtime", std::move(realtime)}};
}

Record Clan::describe(Game& game, ClanDetail detail) const {
  return describeClan(
      record_, [&](const std::string& player) { return profileOf(game, player); }, detail);
}

// Membership

static void expectCanJoin(const Player& player, const Clan& clan) {
  answerErrorUnless(player.amountOf(lobby::BuildingType::CLANHALL) > 0, "no_clanhall");
  answerErrorUnless(!player.clan(), "has_clan");
  answerErrorUnless(clan.freePlaces() > 0, "no_room");
}

static void addRequestToJoin(Clan& clan, const std::string& player, double unixMs, double expires) {
  Record requests = Record::object();
  for (const auto& [id, otherExpires] : member(clan.record(), "requests").items()) {
    if (clan.hasPendingRequest(id, unixMs)) requests[id] = otherExpires;
  }
  requests[player] = expires;
  clan.mutableRecord()["requests"] = std::move(requests);
}

void askToJoin(Game& game, Player& player, Clan& clan) {
  const double nowMs = game.clock.unixTime();
  expectCanJoin(player, clan);
  answerErrorUnless(!clan.hasPendingRequest(player.id, nowMs), "antispam_triggered");
  const double expirationMs = game.rules.variables.CLAN_JOINREQUEST_EXPIRATION * core::MS_IN_HOUR;
  addRequestToJoin(clan, player.id, nowMs, /*expires=*/nowMs + expirationMs);

  if (isBot(clan.leader())) {  // bots accept every request; the player then joins by accepting this mail
    writeMail(
        game, player.id,
        {.kind = "CLAN_JOIN_ALLOWED", .sender = senderOf(game.player(clan.leader())), .clan = clan.tag()});
  } else {
    writeMail(game, clan.leader(),
              {.kind = "CLAN_JOIN_REQUEST", .sender = senderOf(player), .clan = clan.tag()});
  }
}

void joinClan(Game& game, Player& player, Clan& clan) {
  expectCanJoin(player, clan);
  clan.add(player.id);
  clan.addToLog("MEMBER_JOIN", player, game.clock.unixTime());
  player.user()[UserKey::CLAN_TAG] = clan.tag();
}

void leaveClan(Game& game, Player& player, const char* logType) {
  Clan& clan = *player.clan();
  game.wars.cancelRegistration(player, clan);
  clan.remove(player.id);
  clan.addToLog(logType, player, game.clock.unixTime());
  player.user().erase(UserKey::CLAN_TAG);
}

}  // namespace server
