#include "server/store.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/all_items_database.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/text.h"
#include "server/counters.h"
#include "server/game.h"
#include "server/orders.h"
#include "server/products.h"
#include "server/raid_attempts.h"
#include "server/videos.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

std::vector<std::string> drawBooster(Game& game, const std::string& booster) {
  const auto& [cardCount, possibleCards] = game.rules.variables.boosters.at(booster);
  std::vector<std::string> cards;
  while (cards.size() < cardCount) {
    const std::size_t drawn = game.randomBelow(possibleCards.size());
    cards.push_back(possibleCards.at(drawn));
  }
  return cards;
}

Player& payerOf(Game& game, const Record& report) {
  const std::string payload = toText(member(report, "payload"));  // such as "fb;12345;...", for "fb@12345"
  const std::vector<std::string> parts = runtime::split(payload, ";");
  rejectUnless(parts.size() == 4, "the payment names no player");
  const std::string id = parts[0] + "@" + parts[1];
  return game.player(id);
}

void bookPayment(Game& game, const Record& payment) {
  static constexpr std::size_t longestId = 64;
  const std::string id = toText(member(payment, "id"));
  const std::string product = toText(member(payment, "product"));
  rejectUnless(!id.empty() && id.size() <= longestId, "a payment without an id");
  const bool isRepeated = game.database.find(Database::Table::payments, id).has_value();
  if (isRepeated) return;

  const bool isVideo = product == watchedVideo;
  rejectUnless(isVideo || findProduct(game.rules, product).isForSale(), "no such product");
  Player& player = payerOf(game, payment);
  Record transaction{{"id", id}, {"product", product}, {"time", player.now}};
  // For purchases, `nextTransaction` adds the goods when the client asks for them.
  if (isVideo) transaction["goods"] = takeVideoReward(player, id);
  player.record["payments"].push_back(std::move(transaction));
  closeOrder(game, player, product);
  game.database.save(Database::Table::payments, id, {{"player", player.id}, {"product", product}});
}

// Transactions

// Adds a gift to a purchase: shards of a card that the player lacks, or emeralds if no card is missing.
static void addGift(Game& game, const Player& player, std::size_t size, Record& goods) {
  const lobby::ServerVariables& variables = game.rules.variables;
  goods["lootbox_type"] = size;
  const std::vector<std::string> missingCards = player.missingTierlessUnits();  // these are made of shards
  if (missingCards.empty()) {
    goods["lootbox_hardcurrency"] = lobby::ServerVariables::itemOrZero(variables.LOOTBOX_EMERALDS, size);
    return;
  }

  const std::string& card = missingCards[game.randomBelow(missingCards.size())];
  const std::uint32_t shards = lobby::ServerVariables::itemOrZero(variables.LOOTBOX_SHARDS, size);
  const std::uint32_t ownedShards = player.amountOf(lobby::AllItemsDatabase::ExtractShardId(card));
  goods["lootbox_card_id"] = card;
  goods["lootbox_card_shards"] = shards;
  goods["lootbox_card_complete"] = ownedShards + shards >= variables.CONQUEST_CARD_SHARDS_REQUIRED;
}

// Returns the goods for a purchase of emeralds. Some products include a gift.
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

// Returns the contents of a starter pack, with cards that are drawn for this player.
static Record starterPack(Game& game, const Player& player) {
  const lobby::ServerVariables& variables = game.rules.variables;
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

// Returns what the player gets for a product, as clients read it.
static Record goodsOf(Game& game, const Player& player, const Product& product) {
  if (product.category == "lottery") return {{"lottery_tickets", product.amount()}};
  if (product.category == "emeralds") return emeraldsWithGift(game, player, product);
  if (product.category == platform::StaticConfig::STARTER_PACK_SKU_ID) return starterPack(game, player);
  return Record::object();
}

Record nextTransaction(Game& game, Player& player) {
  if (member(player.record, "payments").empty()) return nullptr;
  Record& oldest = player.record["payments"][0];
  // Random contents are drawn only once, even if they are delivered several times.
  const bool isDrawn = oldest.contains("goods");
  if (!isDrawn) {
    const Product product = findProduct(game.rules, toText(oldest["product"]));
    oldest["goods"] = goodsOf(game, player, product);
    oldest["goods"]["id"] = oldest["id"];
  }
  return oldest["goods"];
}

// Remembers that the player has paid with real money, and how much.
static void countDonation(const Rules& rules, Player& player, const Record& payment) {
  static constexpr std::uint32_t payerFlag = 1 << 2;
  Record& user = player.user();
  const std::uint32_t flags = toUnsigned(member(user, UserKey::FLAGS));
  user[UserKey::FLAGS] = flags | payerFlag;
  user[LoginKey::LAST_DONATION_MS] = payment["time"];

  const Product product = findProduct(rules, toText(payment["product"]));
  const std::uint32_t cents = toUnsigned(member(product.entry, "price"));
  if (cents > 0) increase(player.record["donation_value"], cents);
}

// Gives the player what `goodsOf` or `goodsForVideo` has written into a transaction, such as
// {"pkg_emeralds": 50} for a purchase, or {"rv_emeralds": 2} as the reward for a video.
static void giveGoods(Game& game, Player& player, const Record& goods) {
  const auto amount = [&](const char* field) { return toUnsigned(member(goods, field)); };  // 0 if missing
  player.gain("catalysts", amount("starterpack_catalysts"));
  player.gain("hardcurrency", amount("rv_emeralds"));
  player.gain("catalysts", amount("rv_catalysts"));
  player.gain("scrolls", amount("rv_scrolls"));
  player.gain("softcurrency", amount("rv_coins"));
  const bool restoresRaids = member(goods, "raid_trials") == 1;
  if (restoresRaids) refillRaids(player);

  // Bought coins and emeralds are saved apart: they don't count as earned, and are spent last.
  Record& user = player.user();
  increase(user["paid_soft_currency"], amount("starterpack_coins"));
  increase(user["paid_hard_currency"], amount("pkg_emeralds"));
  increase(user["paid_hard_currency"], amount("lootbox_hardcurrency"));
  increase(user[UserKey::LOTTERY_TICKETS], amount("lottery_tickets"));

  const bool isStarterPack = member(goods, "starterpack") == true;
  if (isStarterPack) player.addItem(platform::StaticConfig::STARTER_PACK_SKU_ID);
  const std::string goldenCards = toText(member(goods, "starterpack_special_cards"));  // joined by commas
  if (!goldenCards.empty()) {
    Record ignored;  // scrolls for duplicates, which clients read from "starterpack_scrolls"
    player.addGoldenCards(runtime::split(goldenCards, ","), ignored);
  }
  const std::string giftedCard = toText(member(goods, "lootbox_card_id"));
  if (!giftedCard.empty() && !player.ownsCard(giftedCard)) {
    giveShards(game, player, giftedCard, amount("lootbox_card_shards"));
  }
}

void endTransaction(Game& game, Player& player, const std::string& id) {
  if (member(player.record, "payments").empty()) return;
  Record& payments = player.record["payments"];
  const auto isConfirmed = [&](const Record& payment) {
    const bool wasSent = payment.contains("goods");  // `nextTransaction` adds them when it sends them
    return payment["id"] == id && wasSent;
  };
  const auto confirmed = std::ranges::find_if(payments, isConfirmed);
  if (confirmed == payments.end()) return;
  const Record payment = std::move(*confirmed);
  payments.erase(confirmed);

  const bool isPurchase = payment["product"] != watchedVideo;
  if (isPurchase) countDonation(game.rules, player, payment);
  giveGoods(game, player, payment["goods"]);
}

}  // namespace server
