#include "lobby/data/clan.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/fields.h"
#include "core/formats.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/faults.h"
#include "lobby/rules/user_keys.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;

static constexpr core::Field<ClanRecord> clanFields[] = {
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
static constexpr core::Field<ClanStats> clanStatsFields[] = {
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

// The record contains one list for each property of the members, all in the same order.
static std::vector<ClanMember> readMembers(const Record& snapshot, std::int32_t count) {
  const auto textsIn = [&](const char* key) {
    std::vector<std::string> list = runtime::split(runtime::toText(member(snapshot, key)), "\n");
    if (list.size() != static_cast<std::size_t>(count)) {
      throw std::runtime_error(std::string(key) + ": not one for each member");
    }
    return list;
  };
  const auto numbersIn = [&](const char* key) -> const Record& {
    const Record& list = member(snapshot, key);
    if (!list.is_array() || list.size() < static_cast<std::size_t>(count)) {
      throw std::runtime_error(std::string(key) + ": not one for each member");
    }
    return list;
  };
  const std::vector<std::string> qvuids = textsIn("member_qvuids"), names = textsIn("member_names"),
                                 avatars = textsIn("member_avatars");
  const Record &all_flags = numbersIn("member_flags"), &deposits = numbersIn("member_deposits");

  std::vector<ClanMember> members;
  for (std::size_t i = 0; i < qvuids.size(); ++i) {
    std::uint32_t flags = 0, deposit = 0;
    core::read(all_flags[i], "member_flags", flags);
    core::read(deposits[i], "member_deposits", deposit);
    const std::uint32_t rank = ClanMember::ExtractMemberRank(flags);
    if (rank >= MilitaryRankType::NUM_RANKS) throw std::runtime_error("member_flags: no such rank");
    members.push_back({qvuids[i], names[i], avatars[i], rank, deposit});
  }
  return members;
}

namespace {

struct ClanBuildingRecord {
  const InventoryBuildingSKU* sku;
  std::uint32_t level, amount;
};

// Adds a fault for each broken building, and leaves it out.
std::vector<ClanBuildingRecord> readClanBuildings(const Record& items, const GameSession& session,
                                                  Faults& faults) {
  std::vector<ClanBuildingRecord> buildings;
  for (const auto& [id, entry] : items.items()) {
    const InventorySKU* item = session.items.find(id);
    if (!item) {
      session.log.once("loadInventory: unknown item '" + id + "' found");
      continue;
    }
    faults.addIfThrows("clan, inv_items, " + id, [&, &entry = entry] {
      const auto* sku = dynamic_cast<const InventoryBuildingSKU*>(item);
      if (!sku) throw std::runtime_error("no building");
      ClanBuildingRecord building{sku, 0, 0};
      core::read(member(entry, ItemKey::LEVEL), ItemKey::LEVEL, building.level);
      core::read(member(entry, ItemKey::AMOUNT), ItemKey::AMOUNT, building.amount);
      if (building.amount == 0) throw std::runtime_error("the amount isn't above 0");
      buildings.push_back(building);
    });
  }
  return buildings;
}

}  // namespace

// Keeps the values that neither record contains.
static void updateRecord(ClanRecord& clan, const Record& snapshot, const Record& realtime) {
  core::readFields<ClanRecord>(clan, snapshot, clanFields);
  core::readFields<ClanRecord>(clan, realtime, clanFields);
  if (clan.faction >= ClanFactionType::FACTIONS_NUM) throw std::runtime_error("faction: no such one");
  const bool hasMembersAndStats = core::find(snapshot, "member_qvuids");  // only in detailed records
  if (hasMembersAndStats) {
    clan.members = readMembers(snapshot, clan.members_count);
    core::readFields<ClanStats>(clan.clan_stats.emplace(), member(snapshot, "stats"), clanStatsFields);
  }
}

// Reads everything into copies first, so that a broken record changes nothing.
void Clan::init(const Record& raw) {
  const Record &tag = member(raw, "tag"), &snapshot = member(raw, "snapshot"),
               &realtime = member(raw, "realtime");
  Faults faults;
  if (runtime::toText(tag).empty()) faults.add("clan, tag", "missing");
  if (!snapshot.is_object()) faults.add("clan, snapshot", "missing");
  if (!realtime.is_null() && !realtime.is_object()) faults.add("clan, realtime", "of the wrong type");
  faults.throwIfAny();

  ClanRecord record = *this;
  record.tag = runtime::toText(tag);
  faults.addIfThrows("clan", [&] { updateRecord(record, snapshot, realtime); });
  const Record& items = member(member(snapshot, UserKey::INV_ITEMS), "items");
  if (!items.is_null() && !items.is_object()) faults.add("clan, inv_items", "of the wrong type");
  faults.throwIfAny();
  const std::vector<ClanBuildingRecord> buildings = readClanBuildings(items, session_, faults);
  faults.throwIfAny();

  static_cast<ClanRecord&>(*this) = std::move(record);
  for (const ClanBuildingRecord& building : buildings) {
    if (!buildings_.contains(building.sku->id)) putNewInventoryBuilding(*building.sku);
    InventoryBuilding& owned = *buildings_[building.sku->id];
    owned.setLevel(building.level);
    owned.amount = building.amount;
  }
  update_time = session_.device.unixTime();
}

ClanMember* Clan::findMember(std::string_view qvuid) {
  if (!members) return nullptr;
  const auto found = std::ranges::find(*members, qvuid, &ClanMember::qvuid);
  return found == members->end() ? nullptr : &*found;
}

bool Clan::leaderAbsentTooLong() const {
  const double absence = session_.serverTime() - last_leader_visit;
  return absence >= session_.server_vars.CLAN_LEADER_MAX_ABSENSE_DAYS * core::MS_IN_DAY;
}

std::uint32_t Clan::valueOf(std::string_view id) const {
  const InventoryBuilding* building = inventoryBuilding(id);
  if (!building) return 0;
  const std::int32_t value = session_.server_vars.buildingValue(id, building->level());
  return static_cast<std::uint32_t>(std::max(value, 0));
}
std::uint32_t Clan::membersCapacity() const { return valueOf(ClanBuildingType::CITADEL); }
std::uint32_t Clan::catalystExtraPercents() const { return valueOf(ClanBuildingType::OBELISK); }
std::uint32_t Clan::clanshopDiscountPercents() const { return valueOf(ClanBuildingType::SHOP); }
std::uint32_t Clan::clanaltarDiscountPercents() const { return valueOf(ClanBuildingType::ALTAR); }

InventoryBuilding* Clan::inventoryBuilding(std::string_view id) const {
  const auto building = buildings_.find(id);
  return building == buildings_.end() ? nullptr : building->second.get();
}

void Clan::putNewInventoryBuilding(const InventoryBuildingSKU& sku) {
  buildings_[sku.id] = std::make_unique<InventoryBuilding>(sku);
}

void Clan::onNewClanWar(const std::string& id) { active_wars = active_wars ? id + ";" + *active_wars : id; }

}  // namespace lobby
