// The buildings of a player's kingdom, and the library, which sells goods for scrolls. Mines and trophy
// chests have files of their own.
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "server/operations.h"
#include "server/owned_items.h"
#include "server/trophies.h"

using lobby::BuildingType, lobby::ItemKey, lobby::ServerVariables, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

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
  const double end = player.now * 0.001 + upgrade->time_minutes * 60;  // in seconds
  building[ItemKey::UPGRADE_END] = end;
  Record answer = {{"upgrade_end_time", end}, {"softcurrency", coinsLeft}};
  maybeFindTrophyChest(request.game, player, "building_upgrade", answer);
  return answer;
}

// Completes an upgrade for emeralds. This is free if it was completed in the meantime.
static Record speedUpUpgrade(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  const Record& building = ownedItem(player, id);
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
  const std::string id = BuildingType::LIBRARY;
  const Record& library = idleBuilding(player, id);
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
    {"library.use", useLibrary},
};
const std::span<const OperationRow> kingdomOperations = kingdomRows;

}  // namespace server
