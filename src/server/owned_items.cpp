#include "server/owned_items.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "server/player.h"

using lobby::ItemKey, lobby::UserKey;
using runtime::Record;

namespace server {

Record& ownedItem(Player& player, const std::string& id) {
  rejectUnless(player.amountOf(id) > 0, "the player doesn't own this item");
  return player.user()[UserKey::INV_ITEMS]["items"][id];
}

Record& idleBuilding(Player& player, const std::string& id) {
  const bool isUpgrading = player.itemValue(id, ItemKey::UPGRADE_END) > 0;
  rejectUnless(!isUpgrading, "the building is being upgraded");
  return ownedItem(player, id);
}

bool isTimerRunning(const Record& item) {
  return runtime::toUnsigned(runtime::member(item, ItemKey::TIMER_END)) > 0;
}

}  // namespace server
