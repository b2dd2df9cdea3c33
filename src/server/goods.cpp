#include "server/goods.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/text.h"
#include "server/counters.h"
#include "server/game.h"
#include "server/new_cards.h"
#include "server/products.h"
#include "server/raid_attempts.h"

using lobby::ServerVariables, lobby::UserKey;
using platform::StaticConfig::STARTER_PACK_SKU_ID;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

// For each kind of goods, one function describes them in a record, and the next one gives them to the player.
// The latter is called for all goods, so it has to ignore missing fields. Bought coins and emeralds are saved
// apart from others: they don't count as earned, and are spent last.

static std::uint32_t goodsAmount(const Record& goods, const char* field) {
  return toUnsigned(member(goods, field));
}

// Gifts, which some purchases of emeralds include

// Adds shards of a card that the player lacks, or emeralds if no card is missing.
static void addGift(Game& game, const Player& player, std::size_t size, Record& goods) {
  const ServerVariables& variables = game.rules.variables;
  goods["lootbox_type"] = size;
  const std::vector<std::string> missingCards = player.missingTierlessUnits();  // these are made of shards
  if (missingCards.empty()) {
    goods["lootbox_hardcurrency"] = ServerVariables::itemOrZero(variables.LOOTBOX_EMERALDS, size);
    return;
  }

  const std::string& card = missingCards[game.randomBelow(missingCards.size())];
  const std::uint32_t shards = ServerVariables::itemOrZero(variables.LOOTBOX_SHARDS, size);
  const std::uint32_t ownedShards = player.amountOf(lobby::AllItemsDatabase::ExtractShardId(card));
  goods["lootbox_card_id"] = card;
  goods["lootbox_card_shards"] = shards;
  goods["lootbox_card_complete"] = ownedShards + shards >= variables.CONQUEST_CARD_SHARDS_REQUIRED;
}

static void giveGift(Game& game, Player& player, const Record& goods) {
  increase(player.user()["paid_hard_currency"], goodsAmount(goods, "lootbox_hardcurrency"));
  const std::string card = toText(member(goods, "lootbox_card_id"));
  if (card.empty() || player.ownsCard(card)) return;  // the player may have got the card since
  giveShards(game, player, card, goodsAmount(goods, "lootbox_card_shards"));
}

// Emeralds and lottery tickets

static Record emeraldsWithGift(Game& game, const Player& player, const Product& product) {
  Record goods{{"pkg_emeralds", product.amount()}};
  const std::vector<std::int32_t>& giftSizes =
      game.rules.variables.lootbox_mapping;  // by the product's place
  if (product.place >= giftSizes.size()) return goods;
  const std::int32_t giftSize = giftSizes[product.place];
  const bool hasGift = giftSize >= 0;  // -1 for products without one
  if (hasGift) addGift(game, player, static_cast<std::size_t>(giftSize), goods);
  return goods;
}

static void giveBoughtAmounts(Player& player, const Record& goods) {
  increase(player.user()["paid_hard_currency"], goodsAmount(goods, "pkg_emeralds"));
  increase(player.user()[UserKey::LOTTERY_TICKETS], goodsAmount(goods, "lottery_tickets"));
}

// Starter packs

static Record starterPack(Game& game, const Player& player) {
  const ServerVariables& variables = game.rules.variables;
  const std::vector<std::string> cards = drawBooster(game, variables.STARTERPACK_BOOSTER);
  const std::uint32_t scrollsPerCard = game.rules.number("rules.scrolls_per_card");
  std::uint32_t scrolls = 0;
  for (const std::string& card : cards) {
    const bool becomesScrolls = player.hasBlack(card);  // a black card is permanent, so one is enough
    if (becomesScrolls) scrolls += scrollsPerCard;
  }
  return {{"starterpack", true},
          {"starterpack_coins", variables.STARTERPACK_COINS},
          {"starterpack_catalysts", variables.STARTERPACK_CATALYSTS},
          {"starterpack_special_cards", runtime::join(cards, ",")},
          {"starterpack_scrolls", scrolls}};
}

static void giveStarterPack(Player& player, const Record& goods) {
  increase(player.user()["paid_soft_currency"], goodsAmount(goods, "starterpack_coins"));
  player.gain("catalysts", goodsAmount(goods, "starterpack_catalysts"));
  const bool isStarterPack = member(goods, "starterpack") == true;
  if (isStarterPack) player.addItem(STARTER_PACK_SKU_ID);  // so that it isn't offered again
  const std::string goldenCards = toText(member(goods, "starterpack_special_cards"));  // joined by commas
  if (goldenCards.empty()) return;
  Record ignored;  // scrolls for duplicates, which clients read from "starterpack_scrolls"
  player.addGoldenCards(runtime::split(goldenCards, ","), ignored);
}

// Rewards for videos

Record goodsForVideo(const Rules& rules, const Record& type) {
  const ServerVariables& variables = rules.variables;
  if (type == "emeralds") return {{"rv_emeralds", variables.REWADS_EMERALDS_REWARD}};
  if (type == "catalysts") return {{"rv_catalysts", variables.REWADS_CATALYSTS_REWARD}};
  if (type == "scrolls") return {{"rv_scrolls", variables.REWADS_SCROLLS_REWARD}};
  if (type == "bosscoins") return {{"rv_coins", variables.REWADS_BOSSCOINS_REWARD}};
  if (type == "raids") return {{"raid_trials", 1}};
  return Record::object();
}

static void giveVideoReward(Player& player, const Record& goods) {
  player.gain("hardcurrency", goodsAmount(goods, "rv_emeralds"));
  player.gain("catalysts", goodsAmount(goods, "rv_catalysts"));
  player.gain("scrolls", goodsAmount(goods, "rv_scrolls"));
  player.gain("softcurrency", goodsAmount(goods, "rv_coins"));
  const bool restoresRaids = member(goods, "raid_trials") == 1;
  if (restoresRaids) refillRaids(player);
}

// All goods

Record goodsOf(Game& game, const Player& player, const Product& product) {
  if (product.category == "lottery") return {{"lottery_tickets", product.amount()}};
  if (product.category == "emeralds") return emeraldsWithGift(game, player, product);
  if (product.category == STARTER_PACK_SKU_ID) return starterPack(game, player);
  return Record::object();
}

void giveGoods(Game& game, Player& player, const Record& goods) {
  giveVideoReward(player, goods);
  giveStarterPack(player, goods);
  giveBoughtAmounts(player, goods);
  giveGift(game, player, goods);
}

}  // namespace server
