// Buildings, mines, trophy chests and the library. What is being upgraded can't be used.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/building_kinds.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/operations.h"
#include "server/trophies.h"

using lobby::BuildingType, lobby::ClanBuildingType, lobby::InventoryBuildingMine, lobby::ResourceType,
    lobby::ServerVariables;
using lobby::ItemKey, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr double secondsInDay = 86400;

// Returns the time that is `minutes` from now, in seconds of the player's game clock.
static double endOf(const Player& player, double minutes) { return player.now * 0.001 + minutes * 60; }

static void demandOwned(const Player& player, const std::string& id) {
  rejectUnless(player.amountOf(id) > 0, "the player doesn't own this item");
}

static Record& itemOf(Player& player, const std::string& id) {
  demandOwned(player, id);
  return player.user()[UserKey::INV_ITEMS]["items"][id];
}

// Whether a mine is still working, or a chest locked. Loading the player resets timers whose time is up to 0.
static bool isTimerRunning(const Record& item) { return toUnsigned(member(item, ItemKey::TIMER_END)) > 0; }

static void demandIdleBuilding(const Player& player, const std::string& id) {
  rejectUnless(player.itemValue(id, ItemKey::UPGRADE_END) == 0, "the building is being upgraded");
  demandOwned(player, id);
}

static Record& idleBuilding(Player& player, const std::string& id) {
  demandIdleBuilding(player, id);
  return itemOf(player, id);
}

// Buildings

static Record upgradeBuilding(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  const std::uint32_t level = toUnsigned(member(idleBuilding(player, id), ItemKey::LEVEL));
  const lobby::BuildingUpgradeInfo* upgrade = player.rules.variables.buildingUpgrade(id, level);
  rejectUnless(upgrade && upgrade->time_minutes > 0, "there is no higher level");
  rejectUnless(id == BuildingType::CASTLE || player.itemValue(BuildingType::CASTLE, ItemKey::LEVEL) > level,
               "the castle's level is too low");
  const std::uint32_t coins = player.pay("softcurrency", upgrade->price);
  const double end = endOf(player, upgrade->time_minutes);
  itemOf(player, id)[ItemKey::UPGRADE_END] = end;
  Record answer = {{"upgrade_end_time", end}, {"softcurrency", coins}};
  maybeFindTrophyChest(request.game, player, "building_upgrade", answer);
  return answer;
}

// Completes an upgrade for emeralds. This is free if it was completed in the meantime.
static Record speedUpUpgrade(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  const Record& building = itemOf(player, id);
  const double end = runtime::toNumber(member(building, ItemKey::UPGRADE_END));  // 0 if there is no upgrade
  if (end > 0) {
    const ServerVariables& variables = player.rules.variables;
    const auto* upgrade = variables.buildingUpgrade(id, toUnsigned(member(building, ItemKey::LEVEL)));
    rejectUnless(upgrade, "there is no such level");
    const double secondsLeft = end - player.now * 0.001;
    player.pay("hardcurrency",
               ServerVariables::speedupPrice(upgrade->speedup_price, upgrade->time_minutes, secondsLeft));
    player.completeUpgrade(id);
  }
  return {{"hardcurrency", player.total("hardcurrency")}};
}

// Mines. These are columns in the table of a mine's levels.
static constexpr unsigned minutesColumn = 1, openSlotsColumn = 2;

static InventoryBuildingMine mineOf(const Player& player, const std::string& id) {
  rejectUnless(runtime::holds(player.rules.items.mines, id), "not a mine");
  InventoryBuildingMine mine(*player.rules.items.find<lobby::InventoryBuildingSKU>(id),
                             player.itemValue(id, ItemKey::LEVEL), player.rules.variables.buildingRows(id));
  mine.deserialize(toText(member(player.session(), id.c_str())));
  return mine;
}

static Record collectFromMine(const Request& request) {
  Player& player = request.player();
  const ServerVariables& variables = player.rules.variables;
  const std::string id = toText(request["building_id"]);
  const InventoryBuildingMine mine = mineOf(player, id);
  Record& building = idleBuilding(player, id);
  rejectUnless(!isTimerRunning(building), "the mine is still working");
  rejectUnless(variables.buildingValue(id, mine.level(), minutesColumn) > 0,
               "the mine produces nothing at this level");
  const double end = endOf(
      player, variables.mineMinutes(id, mine.level(), player.clanBuildingLevel(ClanBuildingType::MASONRY)));
  building[ItemKey::TIMER_END] = end;
  const char* resource = lobby::BuildingKind::of(id).mine.resource;
  const std::uint32_t gain =
      player.earn(resource, variables.mineYield(id, mine.level(), mine.occupied_slots()));
  return {{"gain", gain}, {resource, player.total(resource)}, {"regen_end_time", end}};
}

// Rejects ids that can't be saved, and friends who are already working in a mine. Ids come from the friends'
// networks; a mine's slots are saved as one string, in which some characters have a meaning.
static void demandFriend(const Player& player, const std::string& uid) {
  static constexpr std::size_t longest = 64;
  rejectUnless(!uid.empty() && uid != "-" && uid != InventoryBuildingMine::MINER && uid.size() <= longest &&
                   uid.find(';') == std::string::npos,
               "not a player's id");
  for (const std::string& id : player.rules.items.mines) {
    rejectUnless(!runtime::holds(mineOf(player, id).slots, uid), "this friend is already working here");
  }
}

// Records call the robots miners. Friends who work in a mine don't count.
static std::uint32_t workingRobots(const Player& player) {
  std::uint32_t working = 0;
  for (const std::string& mine : player.rules.items.mines) working += mineOf(player, mine).assigned_miners();
  return working;
}

// Puts a friend into a mine's slot or, if the request names none, one of the player's robots.
static Record assignMiner(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["building_id"]);
  InventoryBuildingMine mine = mineOf(player, id);
  demandIdleBuilding(player, id);

  // Slots are opened in whole rows.
  constexpr std::uint32_t rowLength = platform::StaticConfig::MINERS_PER_TIER;
  const std::uint32_t slot = toUnsigned(request["index"]);
  auto openSlots =
      static_cast<std::uint32_t>(player.rules.variables.buildingValue(id, mine.level(), openSlotsColumn));
  openSlots -= openSlots % rowLength;
  rejectUnless(slot < openSlots && slot < mine.slots.size(), "the slot isn't open");
  rejectUnless(mine.slots[slot] == InventoryBuildingMine::EMPTY, "the slot is already taken");

  std::string worker(InventoryBuildingMine::MINER);
  if (const Record& uid = request["uid"]; !uid.is_null()) {
    worker = toText(uid);
    demandFriend(player, worker);
    rejectUnless(request.game.database.find(Database::Table::players, request.idOf(uid)).has_value(),
                 "this friend doesn't play the game");
  } else {
    rejectUnless(workingRobots(player) < player.total("miners"), "all robots are already working");
  }
  mine.assignSlot(slot, worker);

  std::string slots;  // such as "m;-;12345;"
  for (const std::string& content : mine.slots) slots += (content.empty() ? "-" : content) + ";";
  player.session()[id] = slots;
  return Record::object();
}

// Trophy chests

static Record openChest(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  rejectUnless(runtime::holds(player.rules.items.trophies, id), "not a chest");
  demandIdleBuilding(player, BuildingType::WAREHOUSE);
  const Record chest = itemOf(player, id);
  rejectUnless(!isTimerRunning(chest), "the chest is still locked");
  player.user()[UserKey::INV_ITEMS]["items"].erase(id);

  const std::string content = toText(member(chest, ItemKey::CONTENT));
  const std::uint32_t amount = toUnsigned(member(chest, ItemKey::CONTENT_AMOUNT));
  Record answer = Record::object();
  if (content == lobby::InventoryTrophy::CONTENT_SPECIALCARD) {
    const lobby::ItemIds& goldenCards = player.rules.items.special_cards;
    std::vector<std::string> drawn;
    while (drawn.size() < amount) drawn.push_back(goldenCards[request.game.randomBelow(goldenCards.size())]);
    player.addGoldenCards(drawn, answer);
    answer["resulting_cards"] = runtime::join(drawn, ";");
  } else {
    rejectUnless(lobby::findResource(content), "the chest's content is an unknown resource");
    player.earn(content, amount);
    answer[content] = player.total(content);
  }
  player.increment(StatisticKey::TROPHIES_OPENED);
  return answer;
}

// Unlocks a chest for keys. This is free if it was unlocked in the meantime.
static Record speedUpChest(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  rejectUnless(runtime::holds(player.rules.items.trophies, id), "not a chest");
  demandIdleBuilding(player, BuildingType::WAREHOUSE);
  const Record& chest = itemOf(player, id);
  const double end = runtime::toNumber(member(chest, ItemKey::TIMER_END));  // 0 if it is unlocked
  if (end > 0) {
    const auto& kinds = player.rules.variables.trophy_chests_info;
    const auto kind = kinds.find(toText(member(chest, ItemKey::CHEST)));
    rejectUnless(kind != kinds.end(), "there is no such size");
    const auto& [minutes, price] = kind->second;
    const double secondsLeft = end - player.now * 0.001;
    player.pay("chestkeys", ServerVariables::speedupPrice(price, minutes, secondsLeft));
    itemOf(player, id)[ItemKey::TIMER_END] = 0;
  }
  return {{"chestkeys", player.total("chestkeys")}};
}

static Record unlockPlace(const Request& request) {
  using namespace platform::StaticConfig;
  Player& player = request.player();
  demandIdleBuilding(player, BuildingType::WAREHOUSE);
  // Most columns of the warehouse's table have a row for each level, but this one for every two slots.
  constexpr unsigned priceColumn = 2;
  const std::uint32_t bought = player.amountOf(WAREHOUSE_SLOT_ID), priceRow = bought / 2;
  const std::int32_t price =
      player.rules.variables.buildingValue(BuildingType::WAREHOUSE, priceRow, priceColumn);
  rejectUnless(bought < MAX_TROPHY_CHEST_SLOTS - FREE_TROPHY_CHEST_SLOTS && price > 0,
               "no more slots can be bought");
  const std::uint32_t emeralds = player.pay("hardcurrency", static_cast<std::uint32_t>(price));
  player.addItem(WAREHOUSE_SLOT_ID);
  return {{"hardcurrency", emeralds}};
}

// Costs the sender nothing. The receiver gets the key at once, and the sender's name at the next login.
static Record sendKey(const Request& request) {
  const std::size_t platformLength = request.sender.find('@') + 1;  // ids are such as "fb@12345"
  const std::string platform = request.sender.substr(0, platformLength),
                    sender = request.sender.substr(platformLength), target = toText(request["target_uid"]);
  rejectUnless(target != sender, "players can't send keys to themselves");
  Player& receiver = request.game.player(platform + target);
  const double now = receiver.now * 0.001;
  Record keysOfLastDay = Record::object();  // when they were received, by sender
  for (const auto& [formerSender, time] : member(receiver.record, "keys_from").items()) {
    if (now - runtime::toNumber(time) < secondsInDay) keysOfLastDay[formerSender] = time;
  }
  rejectUnless(!keysOfLastDay.contains(sender), "only one key a day for each friend");
  rejectUnless(keysOfLastDay.size() < request.game.rules.number("rules.friends_keys_a_day"),
               "this friend has already received enough keys today");
  keysOfLastDay[sender] = now;
  receiver.record["keys_from"] = std::move(keysOfLastDay);

  const std::uint32_t total = receiver.gain("chestkeys", 1);  // clients set their balance to it
  request.game.push(receiver.id,
                    {{"__cmd", "resource.add"}, {"resource", ResourceType::CHESTKEYS}, {"amount", total}});
  receiver.session()[LoginKey::CHESTKEY_SENDERS].push_back(sender);
  return Record::object();
}

// The library

// Turns a random golden card into a black one, which isn't used up when it is played.
static Record blackenCard(const Request& request) {
  Player& player = request.player();
  std::vector<std::string> candidates;
  for (const std::string& card : player.rules.items.special_cards) {
    if (!player.hasBlack(card)) candidates.push_back(card);
  }
  rejectUnless(!candidates.empty(), "all golden cards are already black");
  const std::string& card = candidates[request.game.randomBelow(candidates.size())];
  Record answer{{"card_id", card}};
  player.blacken(card, answer);
  return answer;
}

// Sells one of the library's goods for scrolls. Each level of the library adds one of them.
static Record useLibrary(const Request& request) {
  enum Good : std::uint32_t { health, tome, rune, blackCard, numGoods };
  Player& player = request.player();
  const std::uint32_t level = toUnsigned(member(idleBuilding(player, BuildingType::LIBRARY), ItemKey::LEVEL)),
                      good = toUnsigned(request["sku_idx"]);
  const bool exists = request["sku_idx"].is_number_unsigned() && good < numGoods;
  rejectUnless(exists && good <= level, "not for sale");
  const std::uint32_t priceRow = good;  // the library's table has a row for each of its goods
  const std::int32_t price = player.rules.variables.buildingValue(BuildingType::LIBRARY, priceRow);
  rejectUnless(price > 0, "not for sale");
  player.pay("scrolls", static_cast<std::uint32_t>(price));  // undone if the request is rejected below

  Record answer = Record::object();
  if (good == health) {
    rejectUnless(toUnsigned(member(player.user(), UserKey::BONUS_HP)) == 0, "the player already has one");
    player.user()[UserKey::BONUS_HP] = 1;
  } else if (good == blackCard) {
    answer = blackenCard(request);
  } else {
    const char* resource = good == tome ? "tomes" : "runes";
    answer[resource] = player.gain(resource, 1);
  }
  answer["scrolls"] = player.total("scrolls");
  return answer;
}

static constexpr OperationRow kingdomRows[] = {
    {"building.upgrade", upgradeBuilding},
    {"building.speedup_upgrade", speedUpUpgrade},
    {"building.mine_collect", collectFromMine},
    {"building.mine_assign_slot", assignMiner},
    {"trophy.open", openChest},
    {"trophy.speedup", speedUpChest},
    {"trophy.unlock_slot", unlockPlace},
    {"misc: send_chestkey", sendKey},
    {"library.use", useLibrary},
};
const std::span<const OperationRow> kingdomOperations = kingdomRows;

}  // namespace server
