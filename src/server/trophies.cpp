#include "server/trophies.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "server/game.h"

using lobby::BuildingType, lobby::ResourceType, runtime::Record, runtime::toUnsigned;
using lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;

namespace server {

// Returns how long a new chest stays locked. A better warehouse shortens the wait.
static double secondsToOpen(const Player& player, const std::string& size) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const auto chest = variables.trophy_chests_info.find(size);
  if (chest == variables.trophy_chests_info.end()) return 0;

  const std::uint32_t level = player.itemValue(BuildingType::WAREHOUSE, ItemKey::LEVEL);
  const std::int32_t savedPercent =
      variables.buildingValue(BuildingType::WAREHOUSE, level, lobby::ServerVariables::CHEST_TIME_SAVED);
  const int remainingPercent = 100 - std::clamp(savedPercent, 0, 100);
  return chest->second.time_to_open_minutes * 60.0 * remainingPercent / 100;
}

// Each chest is an item whose id contains its slot in the warehouse, such as "tr_1".
static std::string chestIdInSlot(std::uint32_t slot) {
  return lobby::AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(slot);
}

// Returns the first slot without a chest. The player may not have bought this slot yet.
static std::uint32_t firstEmptySlot(const Player& player) {
  std::uint32_t slot = 1;
  while (player.amountOf(chestIdInSlot(slot)) > 0) ++slot;
  return slot;
}

// Returns why the player can't keep a chest in this slot, as a code for clients; "" if it is possible.
static std::string faultOfSlot(const Player& player, std::uint32_t slot) {
  using namespace platform::StaticConfig;
  const bool hasWarehouse = player.amountOf(BuildingType::WAREHOUSE) > 0;
  if (!hasWarehouse) return "missing_building";
  const std::uint32_t slotCount = FREE_TROPHY_CHEST_SLOTS + player.amountOf(WAREHOUSE_SLOT_ID);
  if (slot > slotCount) return "no_free_slot";
  return "";
}

// Draws what a chest of this size contains, such as ["coins", 150]. Players who have enough miners get coins
// instead.
static const Record& drawContent(Game& game, const Player& player, const std::string& size) {
  const Record& possibleContents = game.rules.value("rules.chests." + size);
  const Record& content = possibleContents[game.randomBelow(possibleContents.size())];
  const bool isUseless = content[0] == ResourceType::MINERS && !player.canUseAnotherMiner();
  if (!isUseless) return content;
  for (const Record& other : possibleContents) {
    if (other[0] == ResourceType::COINS) return other;
  }
  return content;  // the rules have no coins for this size
}

bool giveTrophyChest(Game& game, Player& player, const std::string& size, Record& answer) {
  const Record& content = drawContent(game, player, size);
  const Record& type = content[0];
  const Record& amount = content[1];
  const double unlockTime = player.now * 0.001 + secondsToOpen(player, size);  // seconds of the game clock
  Record chest = {
      {"size", size}, {"content_type", type}, {"content_amount", amount}, {"timer_end_time", unlockTime}};

  const std::uint32_t slot = firstEmptySlot(player);
  const std::string fault = faultOfSlot(player, slot);
  if (!fault.empty()) {
    chest["error"] = fault;
    answer["trophy_chest"] = std::move(chest);  // the client shows it with the error
    return false;
  }

  const std::string id = chestIdInSlot(slot);
  player.user()[UserKey::INV_ITEMS]["items"][id] = {{ItemKey::AMOUNT, 1},
                                                    {ItemKey::CHEST, size},
                                                    {ItemKey::CONTENT, type},
                                                    {ItemKey::CONTENT_AMOUNT, amount},
                                                    {ItemKey::TIMER_END, unlockTime}};
  player.increment(StatisticKey::TROPHIES_GOT);
  answer["trophy_sku_id"] = id;
  answer["trophy_chest"] = std::move(chest);
  return true;
}

void maybeFindTrophyChest(Game& game, Player& player, const std::string& occasion, Record& answer) {
  // The chance of each size in percent, such as {"SMALL": 15, "BIG": 3}. In this example, the player gets a
  // small chest with a roll of 0 to 14, and a big one with 15 to 17.
  const Record& chances = game.rules.value("rules.finds." + occasion);
  std::uint32_t roll = game.randomBelow(100);
  for (const auto& [size, value] : chances.items()) {
    const std::uint32_t chance = toUnsigned(value);
    if (roll < chance) {
      giveTrophyChest(game, player, size, answer);
      return;
    }
    roll -= chance;
  }
}

}  // namespace server
