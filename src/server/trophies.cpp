#include "server/trophies.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "server/game.h"

using lobby::BuildingType, runtime::Record, runtime::toUnsigned;
using lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;

namespace server {

// A better warehouse shortens the wait.
static double secondsToOpen(const Player& player, const std::string& size) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const auto kind = variables.trophy_chests_info.find(size);
  if (kind == variables.trophy_chests_info.end()) return 0;
  static constexpr unsigned savedPercent = 1;  // column in the warehouse's table
  const std::uint32_t level = player.itemValue(BuildingType::WAREHOUSE, ItemKey::LEVEL);
  const std::int32_t saved = variables.buildingValue(BuildingType::WAREHOUSE, level, savedPercent);
  return kind->second.time_to_open_minutes * 60.0 * (100 - std::clamp(saved, 0, 100)) / 100;
}

bool giveTrophyChest(Game& game, Player& player, const std::string& size, Record& answer) {
  using namespace platform::StaticConfig;
  const Record& contents = game.rules.value("rules.chests." + size);
  const Record& content = contents[game.randomBelow(contents.size())];  // such as ["coins", 150]
  const Record &type = content[0], &amount = content[1];
  const double end = player.now * 0.001 + secondsToOpen(player, size);
  Record chest = {
      {"size", size}, {"content_type", type}, {"content_amount", amount}, {"timer_end_time", end}};

  const auto idInSlot = [](std::uint32_t slot) {
    return lobby::AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(slot);
  };
  std::uint32_t slot = 1;
  while (player.amountOf(idInSlot(slot)) > 0) ++slot;
  const bool hasWarehouse = player.amountOf(BuildingType::WAREHOUSE) > 0;
  const bool isFull = slot > FREE_TROPHY_CHEST_SLOTS + player.amountOf(WAREHOUSE_SLOT_ID);
  if (!hasWarehouse || isFull) {
    chest["error"] = hasWarehouse ? "no_free_slot" : "missing_building";
    answer["trophy_chest"] = std::move(chest);
    return false;
  }

  player.user()[UserKey::INV_ITEMS]["items"][idInSlot(slot)] = {{ItemKey::AMOUNT, 1},
                                                                {ItemKey::CHEST, size},
                                                                {ItemKey::CONTENT, type},
                                                                {ItemKey::CONTENT_AMOUNT, amount},
                                                                {ItemKey::TIMER_END, end}};
  player.increment(StatisticKey::TROPHIES_GOT);
  answer["trophy_sku_id"] = idInSlot(slot);
  answer["trophy_chest"] = std::move(chest);
  return true;
}

void maybeFindTrophyChest(Game& game, Player& player, const std::string& occasion, Record& answer) {
  const Record& chances =
      game.rules.value("rules.finds." + occasion);  // percent, such as {"SMALL": 15, "BIG": 3}
  std::uint32_t roll = game.randomBelow(100);
  for (const auto& [size, chance] : chances.items()) {
    if (roll < toUnsigned(chance)) {
      giveTrophyChest(game, player, size, answer);
      return;
    }
    roll -= toUnsigned(chance);
  }
}

}  // namespace server
