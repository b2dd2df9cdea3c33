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

static Record& itemOf(Player& player, const std::string& id) {
  demand(player.itemNumber(id) > 0, "the player doesn't own this item");
  return player.user()[UserKey::INV_ITEMS]["items"][id];
}

static Record& idleBuilding(Player& player, const std::string& id) {
  demand(player.itemNumber(id, ItemKey::UPGRADE_END) == 0, "the building is being upgraded");
  return itemOf(player, id);
}

// Buildings

static Record upgradeBuilding(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  const std::uint32_t level = toUnsigned(member(idleBuilding(player, id), ItemKey::LEVEL));
  const lobby::BuildingUpgradeInfo* upgrade = player.rules.variables.buildingUpgrade(id, level);
  demand(upgrade && upgrade->time_minutes > 0, "there is no higher level");
  demand(id == BuildingType::CASTLE || player.itemNumber(BuildingType::CASTLE, ItemKey::LEVEL) > level,
         "the castle's level is too low");
  const std::uint32_t coins = player.pay("softcurrency", upgrade->price);
  const Record ends = itemOf(player, id)[ItemKey::UPGRADE_END] = endOf(player, upgrade->time_minutes);
  Record answer = {{"upgrade_end_time", ends}, {"softcurrency", coins}};
  maybeFindTrophyChest(request.game, player, "building_upgrade", answer);
  return answer;
}

static Record speedUpUpgrade(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  const Record& building = itemOf(player, id);
  if (const double end = runtime::toNumber(member(building, ItemKey::UPGRADE_END)); end > 0) {
    const ServerVariables& variables = player.rules.variables;
    const auto* upgrade = variables.buildingUpgrade(id, toUnsigned(member(building, ItemKey::LEVEL)));
    demand(upgrade, "there is no such level");
    player.pay("hardcurrency", ServerVariables::speedupPrice(upgrade->speedup_price, upgrade->time_minutes,
                                                             end - player.now * 0.001));
    player.completeUpgrade(id);
  }
  return {{"hardcurrency", player.total("hardcurrency")}};
}

// Mines

static InventoryBuildingMine mineOf(const Player& player, const std::string& id) {
  demand(runtime::holds(player.rules.items.mines, id), "not a mine");
  InventoryBuildingMine mine(*player.rules.items.find<lobby::InventoryBuildingSKU>(id),
                             player.itemNumber(id, ItemKey::LEVEL), player.rules.variables.buildingRows(id));
  mine.deserialize(toText(member(player.session(), id.c_str())));
  return mine;
}

static Record collectFromMine(const Request& request) {
  Player& player = request.player();
  const ServerVariables& variables = player.rules.variables;
  const std::string id = toText(request["building_id"]);
  const InventoryBuildingMine mine = mineOf(player, id);
  Record& building = idleBuilding(player, id);
  demand(toUnsigned(member(building, ItemKey::TIMER_END)) == 0, "the mine is still working");
  demand(variables.buildingValue(id, mine.level(), 1) > 0, "the mine produces nothing at this level");
  building[ItemKey::TIMER_END] =
      endOf(player, variables.mineMinutes(id, mine.level(), player.clanBuilding(ClanBuildingType::MASONRY)));
  const char* resource = lobby::BuildingKind::of(id).mine.resource;
  const std::uint32_t gain =
      player.earn(resource, variables.mineYield(id, mine.level(), mine.occupied_slots()));
  return {
      {"gain", gain}, {resource, player.total(resource)}, {"regen_end_time", building[ItemKey::TIMER_END]}};
}

// Rejects ids that can't be saved, and friends who are already working in a mine. Ids come from the friends'
// networks; a mine's slots are saved as one string, in which some characters have a meaning.
static void demandFriend(const Player& player, const std::string& uid) {
  static constexpr std::size_t longest = 64;
  demand(!uid.empty() && uid != "-" && uid != InventoryBuildingMine::MINER && uid.size() <= longest &&
             uid.find(';') == std::string::npos,
         "not a player's id");
  for (const std::string& id : player.rules.items.mines) {
    demand(!runtime::holds(mineOf(player, id).slots, uid), "this friend is already working here");
  }
}

static Record assignMiner(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["building_id"]);
  InventoryBuildingMine mine = mineOf(player, id);
  idleBuilding(player, id);
  const std::uint32_t slot = toUnsigned(request["index"]), row = platform::StaticConfig::MINERS_PER_TIER;
  const auto open = static_cast<std::uint32_t>(player.rules.variables.buildingValue(id, mine.level(), 2));
  demand(slot < open / row * row && slot < mine.slots.size(), "the slot isn't open");
  demand(mine.slots[slot] == InventoryBuildingMine::EMPTY, "the slot is already taken");
  std::string worker(InventoryBuildingMine::MINER);
  if (const Record& uid = request["uid"]; !uid.is_null()) {
    worker = toText(uid);
    demandFriend(player, worker);
    demand(request.game.database.find(Database::Table::players, request.idOf(uid)).has_value(),
           "this friend doesn't play the game");
  } else {
    std::uint32_t assigned = 0;
    for (const std::string& other : player.rules.items.mines)
      assigned += mineOf(player, other).assigned_miners();
    demand(assigned < player.total("miners"), "all robots are already working");
  }
  mine.assignSlot(slot, worker);
  std::string slots;
  for (const std::string& content : mine.slots) slots += (content.empty() ? "-" : content) + ";";
  player.session()[id] = slots;
  return Record::object();
}

// Trophy chests

static Record openChest(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  demand(runtime::holds(player.rules.items.trophies, id), "not a chest");
  idleBuilding(player, BuildingType::WAREHOUSE);
  const Record chest = itemOf(player, id);
  demand(toUnsigned(member(chest, ItemKey::TIMER_END)) == 0, "the chest is still locked");
  player.user()[UserKey::INV_ITEMS]["items"].erase(id);

  const std::string type = toText(member(chest, ItemKey::CONTENT));
  const std::uint32_t amount = toUnsigned(member(chest, ItemKey::CONTENT_AMOUNT));
  Record answer = Record::object();
  if (type == lobby::InventoryTrophy::CONTENT_SPECIALCARD) {
    const lobby::ItemIds& all = player.rules.items.special_cards;
    std::vector<std::string> cards;
    while (cards.size() < amount) cards.push_back(all[request.game.pick(all.size())]);
    player.giveGolden(cards, answer);
    answer["resulting_cards"] = runtime::join(cards, ";");
  } else {
    demand(lobby::findResource(type), "the chest's content is an unknown resource");
    player.earn(type, amount);
    answer[type] = player.total(type);
  }
  player.increment(StatisticKey::TROPHIES_OPENED);
  return answer;
}

static Record speedUpChest(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  demand(runtime::holds(player.rules.items.trophies, id), "not a chest");
  idleBuilding(player, BuildingType::WAREHOUSE);
  const Record& chest = itemOf(player, id);
  if (const double end = runtime::toNumber(member(chest, ItemKey::TIMER_END)); end > 0) {
    const auto& kinds = player.rules.variables.trophy_chests_info;
    const auto kind = kinds.find(toText(member(chest, ItemKey::CHEST)));
    demand(kind != kinds.end(), "there is no such size");
    const auto& [minutes, price] = kind->second;
    player.pay("chestkeys", ServerVariables::speedupPrice(price, minutes, end - player.now * 0.001));
    itemOf(player, id)[ItemKey::TIMER_END] = 0;
  }
  return {{"chestkeys", player.total("chestkeys")}};
}

static Record unlockPlace(const Request& request) {
  using namespace platform::StaticConfig;
  Player& player = request.player();
  idleBuilding(player, BuildingType::WAREHOUSE);
  const std::uint32_t bought = player.itemNumber(WAREHOUSE_SLOT_ID);
  const std::int32_t price =
      player.rules.variables.buildingValue(BuildingType::WAREHOUSE, bought / 2, 2);  // rises every two slots
  demand(bought < MAX_TROPHY_CHEST_SLOTS - FREE_TROPHY_CHEST_SLOTS && price > 0,
         "no more slots can be bought");
  const std::uint32_t emeralds = player.pay("hardcurrency", static_cast<std::uint32_t>(price));
  player.give(WAREHOUSE_SLOT_ID);
  return {{"hardcurrency", emeralds}};
}

// Costs the sender nothing. The receiver gets the key at once, and the sender's name at the next login.
static Record sendKey(const Request& request) {
  const std::string platform = request.sender.substr(0, request.sender.find('@') + 1),
                    sender = request.sender.substr(platform.size()), target = toText(request["target_uid"]);
  demand(target != sender, "players can't send keys to themselves");
  Player& receiver = request.game.player(platform + target);
  const double now = receiver.now * 0.001;
  Record keys = Record::object();  // times of the keys received in the last day, by sender
  for (const auto& [friendly, time] : member(receiver.record, "keys_from").items()) {
    if (now - runtime::toNumber(time) < secondsInDay) keys[friendly] = time;
  }
  demand(!keys.contains(sender), "only one key a day for each friend");
  demand(keys.size() < request.game.rules.number("rules.friends_keys_a_day"),
         "this friend has already received enough keys today");
  keys[sender] = now;
  receiver.record["keys_from"] = std::move(keys);
  const std::uint32_t total = receiver.gain("chestkeys", 1);
  request.game.push(receiver.id,
                    {{"__cmd", "resource.add"}, {"resource", ResourceType::CHESTKEYS}, {"amount", total}});
  receiver.session()[LoginKey::CHESTKEY_SENDERS].push_back(sender);
  return Record::object();
}

// The library

static Record blackenCard(const Request& request) {
  Player& player = request.player();
  std::vector<std::string> cards;
  for (const std::string& card : player.rules.items.special_cards) {
    if (!player.hasBlack(card)) cards.push_back(card);
  }
  demand(!cards.empty(), "all golden cards are already black");
  const std::string& card = cards[request.game.pick(cards.size())];
  Record answer{{"card_id", card}};
  player.blacken(card, answer);
  return answer;
}

static Record useLibrary(const Request& request) {
  enum Good : std::uint32_t { health, tome, rune, blackCard, numGoods };
  Player& player = request.player();
  const std::uint32_t level = toUnsigned(member(idleBuilding(player, BuildingType::LIBRARY), ItemKey::LEVEL)),
                      good = toUnsigned(request["sku_idx"]);
  const std::int32_t price = player.rules.variables.buildingValue(BuildingType::LIBRARY, good);
  demand(request["sku_idx"].is_number_unsigned() && good < numGoods && good <= level && price > 0,
         "not for sale");
  player.pay("scrolls", static_cast<std::uint32_t>(price));
  Record answer = Record::object();
  if (good == health) {
    demand(toUnsigned(member(player.user(), UserKey::BONUS_HP)) == 0, "the player already has one");
    player.user()[UserKey::BONUS_HP] = 1;
  } else if (good == blackCard) {
    answer = blackenCard(request);
  } else {
    const char* bought = good == tome ? "tomes" : "runes";
    answer[bought] = player.gain(bought, 1);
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
