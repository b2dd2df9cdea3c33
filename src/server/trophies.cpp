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

bool giveTrophyChest(Game& game, Player& player, const std::string& size, Record& answer) {
  using namespace platform::StaticConfig;
  const Record& contents = game.rules.value("rules.chests." + size);
  const Record& content = contents[game.pick(contents.size())];
  const lobby::ServerVariables& variables = game.rules.variables;
  const auto kind = variables.trophy_chests_info.find(size);
  const double wait =
      kind == variables.trophy_chests_info.end() ? 0 : kind->second.time_to_open_minutes * 60.0;
  const std::int32_t percent = variables.buildingValue(
      BuildingType::WAREHOUSE, player.itemNumber(BuildingType::WAREHOUSE, ItemKey::LEVEL), 1);
  const double end = player.now * 0.001 + wait * (100 - std::clamp(percent, 0, 100)) / 100;

  Record chest = {
      {"size", size}, {"content_type", content[0]}, {"content_amount", content[1]}, {"timer_end_time", end}};
  const auto idAt = [](std::uint32_t place) {
    return lobby::AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(place);
  };
  std::uint32_t place = 1;
  while (player.itemNumber(idAt(place)) > 0) ++place;
  if (player.itemNumber(BuildingType::WAREHOUSE) == 0) {
    chest["error"] = "missing_building";
  } else if (place > FREE_TROPHY_CHEST_SLOTS + player.itemNumber(WAREHOUSE_SLOT_ID)) {
    chest["error"] = "no_free_slot";
  } else {
    const std::string id = idAt(place);
    player.user()[UserKey::INV_ITEMS]["items"][id] = {{ItemKey::AMOUNT, 1},
                                                      {ItemKey::CHEST, size},
                                                      {ItemKey::CONTENT, content[0]},
                                                      {ItemKey::CONTENT_AMOUNT, content[1]},
                                                      {ItemKey::TIMER_END, end}};
    player.increment(StatisticKey::TROPHIES_GOT);
    answer["trophy_sku_id"] = id;
  }
  const bool isStored = !chest.contains("error");
  answer["trophy_chest"] = std::move(chest);
  return isStored;
}

void maybeFindTrophyChest(Game& game, Player& player, const std::string& occasion, Record& answer) {
  std::uint32_t roll = game.pick(100);
  for (const auto& [size, chance] : game.rules.value("rules.finds." + occasion).items()) {
    if (roll < toUnsigned(chance)) {
      giveTrophyChest(game, player, size, answer);
      return;
    }
    roll -= toUnsigned(chance);
  }
}

}  // namespace server
