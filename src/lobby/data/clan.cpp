/*
 * Turns the server's record of a clan into the state that the lobby works with, and answers
 * questions about it. `Clan::init` reads the plain values, members and buildings into temporary
 * objects and collects faults on the way; only a record without faults replaces the current state.
 * The questions about capacity and discounts all go through `valueOf`, which combines a building's
 * level with the server's settings, so their answers change with the next record.
 */
#include "lobby/data/clan.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "core/fields.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/faults.h"
#include "lobby/rules/user_keys.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;

// Used for both the snapshot and the realtime record, so either of them can supply any of these
// values.
static constexpr core::Field<ClanRecord> clan_fields[] = {
    {"leader_qvuid", &ClanRecord::leader_qvuid},
    {"leader_name", &ClanRecord::leader_name},
    {"reg_date", &ClanRecord::reg_date},
    {"last_leader_visit", &ClanRecord::last_leader_visit},
    {"members_count", &ClanRecord::members_count},
    {"points", &ClanRecord::points},
    {"score", &ClanRecord::score},
    {"insignia", &ClanRecord::insignia},
    {"faction", &ClanRecord::faction},
    {"flags", &ClanRecord::flags},
    {"softcurrency", &ClanRecord::softcurrency},
    {"honor_x100", &ClanRecord::honor_x100},
    {"active_wars", &ClanRecord::active_wars},
};
static constexpr core::Field<ClanStats> clan_stats_fields[] = {
    {"clanwars", &ClanStats::clanwars},
    {"clanwars_victories", &ClanStats::clanwars_victories},
    {"treasury_income", &ClanStats::treasury_income},
    {"treasury_expenses", &ClanStats::treasury_expenses},
    {"joins", &ClanStats::joins},
    {"disjoins", &ClanStats::disjoins},
    {"buildings", &ClanStats::buildings},
    {"upgrades", &ClanStats::upgrades},
    {"citadel", &ClanStats::citadel},
};

// Reads a text that has one line for each member, such as their names.
static std::vector<std::string> textsOfMembers(const Record& snapshot, const char* key,
                                               std::size_t num_members) {
  // The lines belong to members only by their position. A line break within a name would shift all
  // later names, so the count has to match exactly.
  const std::string text = runtime::toText(member(snapshot, key));
  std::vector<std::string> lines = runtime::split(text, "\n");
  if (lines.size() != num_members) throw std::runtime_error(std::string(key) + ": not one for each member");
  return lines;
}

// Returns a list that has one number for each member, such as their donations.
static const Record& numbersOfMembers(const Record& snapshot, const char* key, std::size_t num_members) {
  // Unlike the texts, this list may be longer than needed, since `readMembers` ignores what
  // follows the last member. The result is a reference and no copy, so the snapshot has to stay
  // alive while it is used.
  const Record& numbers = member(snapshot, key);
  const bool is_complete = numbers.is_array() && numbers.size() >= num_members;
  if (!is_complete) throw std::runtime_error(std::string(key) + ": not one for each member");
  return numbers;
}

// Reads the clan's members. The record contains one list for each of their properties, all in the same order.
static std::vector<ClanMember> readMembers(const Record& snapshot, std::size_t num_members) {
  // All five lists are checked before the loop, which can then use the same index in each of them.
  const std::vector<std::string> qvuids = textsOfMembers(snapshot, "member_qvuids", num_members);
  const std::vector<std::string> names = textsOfMembers(snapshot, "member_names", num_members);
  const std::vector<std::string> avatars = textsOfMembers(snapshot, "member_avatars", num_members);
  const Record& all_flags = numbersOfMembers(snapshot, "member_flags", num_members);
  const Record& deposits = numbersOfMembers(snapshot, "member_deposits", num_members);

  std::vector<ClanMember> members;
  for (std::size_t i = 0; i < num_members; ++i) {
    ClanMember clan_member;
    clan_member.qvuid = qvuids[i];
    clan_member.name = names[i];
    clan_member.avatar_url = avatars[i];

    std::uint32_t flags = 0;
    core::read(all_flags[i], "member_flags", flags);
    core::read(deposits[i], "member_deposits", clan_member.deposit);
    // The rank is packed into the flags. An unknown one fails the whole record instead of just
    // leaving out this member.
    clan_member.rank = ClanMember::ExtractMemberRank(flags);
    const bool is_known_rank = clan_member.rank < MilitaryRankType::NUM_RANKS;
    if (!is_known_rank) throw std::runtime_error("member_flags: no such rank");
    members.push_back(clan_member);
  }
  return members;
}

namespace {

// `sku` points to an item that the session owns; `readClanBuilding` returns only records in which
// it is set.
struct ClanBuildingRecord {
  const InventoryBuildingSKU* sku = nullptr;
  std::uint32_t level = 0, amount = 0;
};

// Reads the level and the amount of a building. Throws if the entry is broken or `item` isn't a building.
ClanBuildingRecord readClanBuilding(const InventorySKU& item, const Record& entry) {
  ClanBuildingRecord building;
  // The cast of a pointer gives null for other kinds of items, where the cast of a reference would
  // throw a less telling exception.
  building.sku = dynamic_cast<const InventoryBuildingSKU*>(&item);
  if (!building.sku) throw std::runtime_error("no building");

  core::read(member(entry, ItemKey::LEVEL), ItemKey::LEVEL, building.level);
  core::read(member(entry, ItemKey::AMOUNT), ItemKey::AMOUNT, building.amount);
  if (building.amount == 0) throw std::runtime_error("the amount isn't above 0");
  return building;
}

// Reads the clan's buildings. Broken entries are left out, and added to `faults`.
std::vector<ClanBuildingRecord> readClanBuildings(const Record& items, const GameSession& session,
                                                  Faults& faults) {
  std::vector<ClanBuildingRecord> buildings;
  for (const auto& entry : items.items()) {
    const std::string& id = entry.key();
    const InventorySKU* item = session.items.find(id);
    // An unknown item is only logged and isn't a fault, so a clan still loads if the server names
    // items that this client doesn't know.
    if (item) {
      // The entry is read completely before `push_back` runs, so a broken one adds nothing to the
      // list.
      const auto add_building = [&] { buildings.push_back(readClanBuilding(*item, entry.value())); };
      faults.addIfThrows("clan, inv_items, " + id, add_building);
    } else {
      session.log.once("loadInventory: unknown item '" + id + "' found");
    }
  }
  return buildings;
}

}  // namespace

// Copies the records' values. Values that neither record contains stay unchanged.
static void updateRecord(ClanRecord& clan, const Record& snapshot, const Record& realtime) {
  // The order matters: the realtime record is read second, so its value wins where both contain
  // the same field.
  core::readFields<ClanRecord>(clan, snapshot, clan_fields);
  core::readFields<ClanRecord>(clan, realtime, clan_fields);
  // Checked after both reads, because either of them can set the faction.
  if (clan.faction >= ClanFactionType::FACTIONS_NUM) throw std::runtime_error("faction: no such one");

  const bool has_members_and_stats = core::find(snapshot, "member_qvuids");  // only in detailed records
  if (!has_members_and_stats) return;
  // Relies on the fields having been read above, since `members_count` tells how long the lists
  // must be.
  clan.members = readMembers(snapshot, static_cast<std::size_t>(clan.members_count));
  // Starts from a new object, so statistics missing from a detailed record don't keep their
  // earlier values, unlike the fields of the clan itself.
  ClanStats stats;
  core::readFields<ClanStats>(stats, member(snapshot, "stats"), clan_stats_fields);
  clan.clan_stats = stats;
}

void Clan::init(const Record& raw) {
  const Record& snapshot = member(raw, "snapshot");
  const Record& realtime = member(raw, "realtime");  // optional
  const std::string new_tag = runtime::toText(member(raw, "tag"));
  Faults faults;
  if (new_tag.empty()) faults.add("clan, tag", "missing");
  if (!snapshot.is_object()) faults.add("clan, snapshot", "missing");
  if (!realtime.is_null() && !realtime.is_object()) faults.add("clan, realtime", "of the wrong type");
  // Stops here because the steps below need a snapshot that is an object.
  faults.throwIfAny();

  // Reads everything into copies first, so that a broken record changes nothing.
  ClanRecord record = *this;
  // The tag is outside of the snapshot and not in `clan_fields`, so it is set separately.
  record.tag = new_tag;
  faults.addIfThrows("clan", [&] { updateRecord(record, snapshot, realtime); });
  // A missing list is allowed and counts as having no entries.
  const Record& items = member(member(snapshot, UserKey::INV_ITEMS), "items");
  if (!items.is_null() && !items.is_object()) faults.add("clan, inv_items", "of the wrong type");
  // Has to come before the buildings are read, as the loop over entries expects an object or null.
  faults.throwIfAny();
  const std::vector<ClanBuildingRecord> buildings = readClanBuildings(items, session_, faults);
  // A single broken building rejects the whole record. Up to here, the clan itself is unchanged.
  faults.throwIfAny();

  // The explicit call assigns only the inherited part, so `buildings_` and `session_` stay as they
  // are. It replaces the list of members too, so earlier pointers from `findMember` become
  // invalid.
  ClanRecord::operator=(std::move(record));  // replaces all values that this class inherits
  for (const ClanBuildingRecord& building : buildings) {
    const std::string& id = building.sku->id;
    // Known buildings are updated in place, so pointers to them stay valid. Buildings that the
    // record doesn't mention are kept.
    if (!buildings_.contains(id)) putNewInventoryBuilding(*building.sku);
    InventoryBuilding& owned = *buildings_[id];
    owned.setLevel(building.level);
    owned.amount = building.amount;
  }
  update_time = session_.device.unixTime();
}

// The result points into the list of members and must not be kept beyond the next successful
// `init`.
ClanMember* Clan::findMember(std::string_view qvuid) {
  if (!members) return nullptr;
  for (ClanMember& clan_member : *members) {
    if (clan_member.qvuid == qvuid) return &clan_member;
  }
  return nullptr;
}

bool Clan::leaderAbsentTooLong() const {
  // Compares with the server's time, since the visit comes from the server's record; `update_time`
  // uses the device's clock instead. With a maximum of 2 days, the limit is 172,800,000 ms, and
  // reaching it exactly is enough.
  const double absence = session_.serverTime() - last_leader_visit;  // milliseconds
  const double longest_absence = session_.server_vars.CLAN_LEADER_MAX_ABSENSE_DAYS * core::MS_IN_DAY;
  return absence >= longest_absence;
}

std::uint32_t Clan::valueOf(std::string_view id) const {
  const InventoryBuilding* building = inventoryBuilding(id);
  if (!building) return 0;
  const std::int32_t value = session_.server_vars.buildingValue(id, building->level());
  // Negative values become 0 before the cast, which would otherwise turn -1 into 4,294,967,295.
  return static_cast<std::uint32_t>(std::max(value, 0));
}

// Gives 0 as long as the citadel isn't built.
std::uint32_t Clan::membersCapacity() const { return valueOf(ClanBuildingType::CITADEL); }
std::uint32_t Clan::catalystExtraPercents() const { return valueOf(ClanBuildingType::OBELISK); }
std::uint32_t Clan::clanshopDiscountPercents() const { return valueOf(ClanBuildingType::SHOP); }
std::uint32_t Clan::clanaltarDiscountPercents() const { return valueOf(ClanBuildingType::ALTAR); }

// The clan keeps ownership of the result, which can be modified even though this method is const.
InventoryBuilding* Clan::inventoryBuilding(std::string_view id) const {
  const auto building = buildings_.find(id);
  if (building == buildings_.end()) return nullptr;
  return building->second.get();
}

// Would destroy an existing building with the same ID and leave pointers to it dangling, so `init`
// checks first whether there is one. Level and amount are left to the caller.
void Clan::putNewInventoryBuilding(const InventoryBuildingSKU& sku) {
  buildings_[sku.id] = std::make_unique<InventoryBuilding>(sku);
}

// Keeps the IDs in one text, separated by semicolons: adding "b" to "a" gives "b;a". A later
// record that contains `active_wars` replaces the whole text.
void Clan::onNewClanWar(const std::string& id) {
  if (active_wars) {
    active_wars = id + ";" + *active_wars;  // the newest comes first
  } else {
    active_wars = id;
  }
}

}  // namespace lobby
