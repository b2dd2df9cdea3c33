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
static double timeAfter(const Player& player, double minutes) { return player.now * 0.001 + minutes * 60; }

static void demandOwned(const Player& player, const std::string& id) {
  rejectUnless(player.amountOf(id) > 0, "the player doesn't own this item");
}

// Returns the item's values, by ItemKey. Throws a Refusal if the player doesn't own it.
static Record& itemOf(Player& player, const std::string& id) {
  demandOwned(player, id);
  return player.user()[UserKey::INV_ITEMS]["items"][id];
}

// Whether a mine is still working, or a chest locked. Loading the player resets timers whose time is up to 0.
static bool isTimerRunning(const Record& item) { return toUnsigned(member(item, ItemKey::TIMER_END)) > 0; }

// Throws a Refusal if the player lacks the building, or is upgrading it.
static void demandIdleBuilding(const Player& player, const std::string& id) {
  const bool isUpgrading = player.itemValue(id, ItemKey::UPGRADE_END) > 0;
  rejectUnless(!isUpgrading, "the building is being upgraded");
  demandOwned(player, id);
}

// Returns the building's values, by ItemKey.
static Record& idleBuilding(Player& player, const std::string& id) {
  demandIdleBuilding(player, id);
  return itemOf(player, id);
}

// Buildings

// Begins to upgrade a building. No building can have a higher level than the castle.
static Record upgradeBuilding(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  Record& building = idleBuilding(player, id);
  const std::uint32_t level = toUnsigned(member(building, ItemKey::LEVEL));
  const lobby::BuildingUpgradeInfo* upgrade = player.rules.variables.buildingUpgrade(id, level);
  rejectUnless(upgrade && upgrade->time_minutes > 0, "there is no higher level");
  const bool isCastle = id == BuildingType::CASTLE;
  const std::uint32_t castleLevel = player.itemValue(BuildingType::CASTLE, ItemKey::LEVEL);
  rejectUnless(isCastle || castleLevel > level, "the castle's level is too low");

  const std::uint32_t coinsLeft = player.pay("softcurrency", upgrade->price);
  const double end = timeAfter(player, upgrade->time_minutes);
  building[ItemKey::UPGRADE_END] = end;
  Record answer = {{"upgrade_end_time", end}, {"softcurrency", coinsLeft}};
  maybeFindTrophyChest(request.game, player, "building_upgrade", answer);
  return answer;
}

// Completes an upgrade for emeralds. This is free if it was completed in the meantime.
static Record speedUpUpgrade(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  const Record& building = itemOf(player, id);
  const double end = runtime::toNumber(member(building, ItemKey::UPGRADE_END));
  const bool isUpgrading = end > 0;
  if (isUpgrading) {
    const std::uint32_t level = toUnsigned(member(building, ItemKey::LEVEL));
    const lobby::BuildingUpgradeInfo* upgrade = player.rules.variables.buildingUpgrade(id, level);
    rejectUnless(upgrade, "there is no such level");
    const double secondsLeft = end - player.now * 0.001;
    const std::uint32_t price =
        ServerVariables::speedupPrice(upgrade->speedup_price, upgrade->time_minutes, secondsLeft);
    player.pay("hardcurrency", price);
    player.completeUpgrade(id);
  }
  return {{"hardcurrency", player.total("hardcurrency")}};
}

// Mines. Robots and the player's friends work in their slots.

// Returns the mine with its level and its slots.
static InventoryBuildingMine mineOf(const Player& player, const std::string& id) {
  const bool isMine = runtime::holds(player.rules.items.mines, id);
  rejectUnless(isMine, "not a mine");
  const auto* kind = player.rules.items.find<lobby::InventoryBuildingSKU>(id);
  const std::uint32_t level = player.itemValue(id, ItemKey::LEVEL);
  const unsigned levelCount = player.rules.variables.buildingRows(id);
  InventoryBuildingMine mine(*kind, level, levelCount);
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
  const double end = timeAfter(player, minutes);
  building[ItemKey::TIMER_END] = end;

  const char* resource = lobby::BuildingKind::of(id).mine.resource;
  const std::uint32_t yield = variables.mineYield(id, mine.level(), mine.occupied_slots());
  const std::uint32_t gain = player.earn(resource, yield);  // with the player's bonuses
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

// Returns how many of the player's robots work in mines. Records call them miners. Friends don't count.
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

// Returns the slots as they are saved, such as "m;-;12345;": a robot, an empty slot, and a friend.
static std::string joinSlots(const InventoryBuildingMine& mine) {
  std::string joined;
  for (const std::string& worker : mine.slots) {
    const bool isEmpty = worker.empty();
    joined += isEmpty ? "-" : worker;
    joined += ";";
  }
  return joined;
}

// Puts a friend into a mine's slot or, if the request names none, one of the player's robots.
static Record assignMiner(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["building_id"]);
  InventoryBuildingMine mine = mineOf(player, id);
  demandIdleBuilding(player, id);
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
  } else {  // records call the robots "miners"
    const bool hasIdleRobot = workingRobots(player) < player.total("miners");
    rejectUnless(hasIdleRobot, "all robots are already working");
    mine.assignSlot(slot, std::string(InventoryBuildingMine::MINER));
  }
  player.session()[id] = joinSlots(mine);
  return Record::object();
}

// Trophy chests

// Throws a Refusal if the id isn't that of a chest, or if the warehouse can't be used now.
static void demandUsableChest(const Player& player, const std::string& id) {
  const bool isChest = runtime::holds(player.rules.items.trophies, id);
  rejectUnless(isChest, "not a chest");
  demandIdleBuilding(player, BuildingType::WAREHOUSE);
}

// Draws some golden cards at random, of which several may be the same.
static std::vector<std::string> drawGoldenCards(Game& game, std::uint32_t count) {
  const lobby::ItemIds& goldenCards = game.rules.items.special_cards;
  std::vector<std::string> drawn;
  while (drawn.size() < count) {
    const std::size_t index = game.randomBelow(goldenCards.size());
    drawn.push_back(goldenCards[index]);
  }
  return drawn;
}

// Gives the player what is in a chest.
static Record openChest(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  demandUsableChest(player, id);
  const Record chest = itemOf(player, id);
  rejectUnless(!isTimerRunning(chest), "the chest is still locked");
  player.user()[UserKey::INV_ITEMS]["items"].erase(id);

  const std::string content = toText(member(chest, ItemKey::CONTENT));  // golden cards or a resource
  const std::uint32_t amount = toUnsigned(member(chest, ItemKey::CONTENT_AMOUNT));
  Record answer = Record::object();
  if (content == lobby::InventoryTrophy::CONTENT_SPECIALCARD) {
    const std::vector<std::string> cards = drawGoldenCards(request.game, amount);
    player.addGoldenCards(cards, answer);
    answer["resulting_cards"] = runtime::join(cards, ";");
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
  demandUsableChest(player, id);
  Record& chest = itemOf(player, id);
  const double end = runtime::toNumber(member(chest, ItemKey::TIMER_END));
  const bool isLocked = end > 0;
  if (isLocked) {
    const auto& kinds = player.rules.variables.trophy_chests_info;
    const std::string size = toText(member(chest, ItemKey::CHEST));
    const auto kind = kinds.find(size);
    rejectUnless(kind != kinds.end(), "there is no such size");
    const auto& [minutes, fullPrice] = kind->second;
    const double secondsLeft = end - player.now * 0.001;
    player.pay("chestkeys", ServerVariables::speedupPrice(fullPrice, minutes, secondsLeft));
    chest[ItemKey::TIMER_END] = 0;
  }
  return {{"chestkeys", player.total("chestkeys")}};
}

// Sells a place for another chest in the warehouse.
static Record unlockPlace(const Request& request) {
  using namespace platform::StaticConfig;
  static constexpr std::uint32_t mostBought = MAX_TROPHY_CHEST_SLOTS - FREE_TROPHY_CHEST_SLOTS;
  Player& player = request.player();
  demandIdleBuilding(player, BuildingType::WAREHOUSE);
  const std::uint32_t bought = player.amountOf(WAREHOUSE_SLOT_ID);
  // The price is in the table of the warehouse's levels, but doesn't depend on the level: the first two
  // places have the price in the first row, the next two that in the second row, and so on.
  constexpr unsigned priceColumn = 2;
  const std::uint32_t priceRow = bought / 2;
  const std::int32_t price =
      player.rules.variables.buildingValue(BuildingType::WAREHOUSE, priceRow, priceColumn);
  rejectUnless(bought < mostBought && price > 0, "no more slots can be bought");

  const std::uint32_t emeraldsLeft = player.pay("hardcurrency", static_cast<std::uint32_t>(price));
  player.addItem(WAREHOUSE_SLOT_ID);
  return {{"hardcurrency", emeraldsLeft}};
}

// Limits how many keys a player can receive from friends, and remembers the new one. Throws a Refusal if the
// limit is reached.
static void countReceivedKey(Player& receiver, const std::string& sender) {
  const double now = receiver.now * 0.001;
  Record keysOfLastDay = Record::object();  // when they were received, by sender
  for (const auto& [formerSender, time] : member(receiver.record, "keys_from").items()) {
    const double age = now - runtime::toNumber(time);
    if (age < secondsInDay) keysOfLastDay[formerSender] = time;
  }
  rejectUnless(!keysOfLastDay.contains(sender), "only one key a day for each friend");
  const std::uint32_t most = receiver.rules.number("rules.friends_keys_a_day");
  rejectUnless(keysOfLastDay.size() < most, "this friend has already received enough keys today");
  keysOfLastDay[sender] = now;
  receiver.record["keys_from"] = std::move(keysOfLastDay);
}

// Sends a key for chests to a friend, which costs the sender nothing. The receiver gets the key at once, and
// the sender's name at the next login.
static Record sendKey(const Request& request) {
  const std::size_t platformLength = request.sender.find('@') + 1;  // ids are such as "fb@12345"
  const std::string platform = request.sender.substr(0, platformLength);
  const std::string sender = request.sender.substr(platformLength);
  const std::string target = toText(request["target_uid"]);
  rejectUnless(target != sender, "players can't send keys to themselves");
  Player& receiver = request.game.player(platform + target);
  countReceivedKey(receiver, sender);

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
  const Record& library = idleBuilding(player, BuildingType::LIBRARY);
  const std::uint32_t level = toUnsigned(member(library, ItemKey::LEVEL));
  const std::uint32_t good = toUnsigned(request["sku_idx"]);
  const bool exists = request["sku_idx"].is_number_unsigned() && good < numGoods;
  const bool isOffered = good <= level;
  rejectUnless(exists && isOffered, "not for sale");
  const std::uint32_t priceRow = good;  // the library's table has a row for each of its goods
  const std::int32_t price = player.rules.variables.buildingValue(BuildingType::LIBRARY, priceRow);
  rejectUnless(price > 0, "not for sale");
  player.pay("scrolls", static_cast<std::uint32_t>(price));  // undone if the request is rejected below

  Record answer = Record::object();
  if (good == health) {
    const bool hasBonus = toUnsigned(member(player.user(), UserKey::BONUS_HP)) > 0;
    rejectUnless(!hasBonus, "the player already has one");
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
