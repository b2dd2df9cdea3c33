// Trophy chests, which wait in the warehouse until they can be opened, and the keys that open them at once.
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/operations.h"
#include "server/owned_items.h"

using lobby::BuildingType, lobby::ResourceType, lobby::ServerVariables;
using lobby::ItemKey, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// Chests

// Returns the chest's values, by ItemKey. Throws a Refusal if the player doesn't have this chest, or if the
// warehouse can't be used now.
static Record& usableChest(Player& player, const std::string& id) {
  const bool isChest = runtime::holds(player.rules.items.trophies, id);
  rejectUnless(isChest, "not a chest");
  idleBuilding(player, BuildingType::WAREHOUSE);
  return ownedItem(player, id);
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
  const Record chest = usableChest(player, id);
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
    player.gainWithBonuses(content, amount);
    answer[content] = player.total(content);
  }
  player.increment(StatisticKey::TROPHIES_OPENED);
  return answer;
}

// Unlocks a chest for keys. This is free if it was unlocked in the meantime.
static Record speedUpChest(const Request& request) {
  Player& player = request.player();
  const std::string id = toText(request["sku_id"]);
  Record& chest = usableChest(player, id);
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
  idleBuilding(player, BuildingType::WAREHOUSE);  // throws a Refusal if it can't be used now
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

// Keys

// Limits how many keys a player can receive from friends, and remembers the new one. Throws a Refusal if the
// limit is reached.
static void countReceivedKey(Player& receiver, const std::string& sender) {
  static constexpr double secondsInDay = 86400;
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

static constexpr OperationRow chestRows[] = {
    {"trophy.open", openChest},
    {"trophy.speedup", speedUpChest},
    {"trophy.unlock_slot", unlockPlace},
    {"misc: send_chestkey", sendKey},
};
const std::span<const OperationRow> chestOperations = chestRows;

}  // namespace server
