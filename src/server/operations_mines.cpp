// Mines, in whose slots the player's robots and friends work. Records call the robots "miners".
#include <nlohmann/json.hpp>

#include "lobby/rules/building_kinds.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "server/operations.h"
#include "server/owned_items.h"

using lobby::ClanBuildingType, lobby::InventoryBuildingMine, lobby::ItemKey, lobby::ServerVariables;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Returns the mine with its level and its slots.
static InventoryBuildingMine mineOf(const Player& player, const std::string& id) {
  const bool isMine = runtime::holds(player.rules.items.mines, id);
  rejectUnless(isMine, "not a mine");
  const auto* kind = player.rules.items.find<lobby::InventoryBuildingSKU>(id);
  const unsigned levelCount = player.rules.variables.buildingRows(id);
  InventoryBuildingMine mine(*kind, levelCount);
  mine.setLevel(player.itemValue(id, ItemKey::LEVEL));
  const Record& slots = member(player.session(), id);  // such as "m;-;12345;": a robot, nobody, a friend
  mine.deserialize(toText(slots));
  return mine;
}

// Gives the player what the mine has produced, and begins the next load.
static Record collectFromMine(const Request& request) {
  Player& player = request.player();
  const ServerVariables& variables = player.rules.variables;
  const std::string id = toText(request["building_id"]);
  const InventoryBuildingMine mine = mineOf(player, id);
  Record& building = idleBuilding(player, id);
  rejectUnless(!isTimerRunning(building), "the mine is still working");
  const bool isProductive = variables.buildingValue(id, mine.level(), ServerVariables::MINE_MINUTES) > 0;
  rejectUnless(isProductive, "the mine produces nothing at this level");

  // The clan's masonry shortens the wait.
  const std::optional<std::uint32_t> masonryLevel = player.clanBuildingLevel(ClanBuildingType::MASONRY);
  const double minutes = variables.mineMinutes(id, mine.level(), masonryLevel);
  const double end = player.now * 0.001 + minutes * 60;  // in seconds
  building[ItemKey::TIMER_END] = end;

  const char* resource = lobby::BuildingKind::of(id).mine.resource;
  const std::uint32_t yield = variables.mineYield(id, mine.level(), mine.occupied_slots());
  const std::uint32_t gain = player.gainWithBonuses(resource, yield);
  return {{"gain", gain}, {resource, player.total(resource)}, {"regen_end_time", end}};
}

// Rejects ids that can't be saved, and friends who are already working in a mine. Ids come from the friends'
// networks; a mine's slots are saved as one string, in which some characters have a meaning.
static void demandFriend(const Player& player, const std::string& uid) {
  static constexpr std::size_t longest = 64;
  const bool hasAllowedLength = !uid.empty() && uid.size() <= longest;
  const bool hasMeaningInSlots = uid == "-" || uid == InventoryBuildingMine::MINER;
  const bool hasSeparator = uid.find(';') != std::string::npos;
  rejectUnless(hasAllowedLength && !hasMeaningInSlots && !hasSeparator, "not a player's id");

  for (const std::string& id : player.rules.items.mines) {
    const InventoryBuildingMine mine = mineOf(player, id);
    const bool isWorkingHere = runtime::holds(mine.slots, uid);
    rejectUnless(!isWorkingHere, "this friend is already working here");
  }
}

// Returns how many of the player's robots work in mines. Friends don't count.
static std::uint32_t workingRobots(const Player& player) {
  std::uint32_t working = 0;
  for (const std::string& mine : player.rules.items.mines) working += mineOf(player, mine).assigned_miners();
  return working;
}

// Returns how many of the mine's slots can be used. They are opened in whole rows.
static std::uint32_t openSlotsOf(const Player& player, const InventoryBuildingMine& mine) {
  constexpr std::uint32_t rowLength = platform::StaticConfig::MINERS_PER_TIER;
  const std::int32_t value =
      player.rules.variables.buildingValue(mine.sku().id, mine.level(), ServerVariables::MINE_SLOTS);
  const auto slots = static_cast<std::uint32_t>(value);
  const std::uint32_t rows = slots / rowLength;
  return rows * rowLength;
}

// Puts a friend into a mine's slot or, if the request names none, one of the player's robots.
static Record assignWorker(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["building_id"]);
  InventoryBuildingMine mine = mineOf(player, id);
  idleBuilding(player, id);  // throws a Refusal if the mine can't be used now
  const std::uint32_t slot = toUnsigned(request["index"]);
  const bool isOpen = slot < openSlotsOf(player, mine) && slot < mine.slots.size();
  rejectUnless(isOpen, "the slot isn't open");
  rejectUnless(mine.slots[slot] == InventoryBuildingMine::EMPTY, "the slot is already taken");

  const Record& requestedFriend = request["uid"];
  const bool isFriend = !requestedFriend.is_null();
  if (isFriend) {
    const std::string idInNetwork = toText(requestedFriend);  // such as "12345"; slots contain this id
    demandFriend(player, idInNetwork);
    const std::string idInDatabase = request.idOf(requestedFriend);  // with the platform, such as "fb@12345"
    const bool playsGame = request.game.database.find(Database::Table::players, idInDatabase).has_value();
    rejectUnless(playsGame, "this friend doesn't play the game");
    mine.assignSlot(slot, idInNetwork);
  } else {
    const bool hasIdleRobot = workingRobots(player) < player.total("miners");
    rejectUnless(hasIdleRobot, "all robots are already working");
    mine.assignSlot(slot, std::string(InventoryBuildingMine::MINER));
  }
  player.session()[id] = mine.serialize();
  return Record::object();
}

static constexpr OperationRow mineRows[] = {
    {"building.mine_collect", collectFromMine},
    {"building.mine_assign_slot", assignWorker},
};
const std::span<const OperationRow> mineOperations = mineRows;

}  // namespace server
