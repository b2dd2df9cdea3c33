#include "server/store.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "platform/inapp_purchase.h"
#include "platform/static_config.h"
#include "runtime/bytes.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/counters.h"
#include "server/operations.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// The price list has a list of products for each category, such as "emeralds". This category contains
// subscriptions, which aren't sold as products.
static constexpr std::string_view subscriptionCategory = "vip";

namespace {

struct Product {
  std::string category;
  std::size_t place;    // in the category's list, from 0
  const Record& entry;  // in the price list; null if the product isn't sold
  std::uint32_t amount() const {
    const std::uint32_t regular = toUnsigned(member(entry, "amount"));
    const std::uint32_t bonus = toUnsigned(member(entry, "bonus"));
    return regular + bonus;
  }
};

}  // namespace

// Returns the id of a product or subscription, such as "emeralds.2".
static std::string productId(std::string_view category, std::size_t place) {
  return std::string(category) + "." + std::to_string(place);
}

// Returns the place in an id such as "emeralds.2"; 0 if it contains none.
static std::size_t placeInId(const std::string& id) {
  const std::size_t point = id.find('.');
  if (point == std::string::npos) return 0;
  const std::string place = id.substr(point + 1);
  return toUnsigned(Record(place));  // reads the number from the text
}

// Returns the product with an id such as "emeralds.2". Subscriptions aren't products: see
// `changeSubscription`.
static Product productOf(const Rules& rules, const std::string& id) {
  static const Record notSold;
  const std::string category = id.substr(0, id.find('.'));
  const std::size_t place = placeInId(id);
  const Record& entries = member(*rules.variables.inapp_pricelist, category);

  const bool isSubscription = category == subscriptionCategory;
  // Comparing the whole id also rejects ids such as "emeralds.2x".
  const bool isInList = place < entries.size() && id == productId(category, place);
  const bool isSold = isInList && !isSubscription;
  return {category, place, isSold ? entries[place] : notSold};
}

static bool existsProduct(const Rules& rules, const std::string& id) {
  return !productOf(rules, id).entry.is_null();
}

Record storePrices(const Rules& rules) {
  Record list = Record::array();
  for (const auto& [category, entries] : rules.variables.inapp_pricelist->items()) {
    for (std::size_t place = 0; place < entries.size(); ++place) {
      const Record& entry = entries[place];
      const Product product{category, place, entry};
      const std::uint32_t cents = toUnsigned(member(entry, "price"));
      list.push_back({{"id", productId(category, place)},
                      {"display_price", platform::formatDisplayPrice(cents)},
                      {"price_x100", cents},
                      {"amount", product.amount()},
                      {"description", member(entry, "description")}});
    }
  }
  return {{"currency_code", "USD"}, {"pricelist", std::move(list)}};
}

std::vector<std::string> drawBooster(Game& game, const std::string& booster) {
  const auto& [cardCount, possibleCards] = game.rules.variables.boosters.at(booster);
  std::vector<std::string> cards;
  while (cards.size() < cardCount) {
    const std::size_t drawn = game.randomBelow(possibleCards.size());
    cards.push_back(possibleCards.at(drawn));
  }
  return cards;
}

// Returns the player who has paid. The payload begins with the two parts of the player's id: "fb;12345;...".
static Player& payerOf(Game& game, const Record& purchase) {
  const std::string payload = toText(member(purchase, "payload"));
  const std::vector<std::string> parts = runtime::split(payload, ";");
  rejectUnless(parts.size() == 4, "the payment names no player");
  const std::string id = parts[0] + "@" + parts[1];
  return game.player(id);
}

// Subscriptions

// Begins a subscription with an id such as "vip.0".
static void beginSubscription(Player& player, const std::string& itemId) {
  const Record& prices = member(*player.rules.variables.inapp_pricelist, subscriptionCategory);
  const std::size_t place = placeInId(itemId);
  const bool exists = place < prices.size() && itemId == productId(subscriptionCategory, place);
  Record& subscription = player.record["subscription"];  // null if the player has none
  rejectUnless(subscription.is_null() && exists, "no such subscription");

  const std::uint32_t days = toUnsigned(member(prices[place], "amount"));
  const auto milliseconds = static_cast<std::int64_t>(player.now);
  subscription = {{"id", "sub" + std::to_string(milliseconds)},
                  {"item_id", itemId},
                  {"period_days", days},
                  {"ends_ms", player.now + days * core::MS_IN_DAY},
                  {"pending_cancel", false}};
  player.prolongVip(days);
}

std::string changeSubscription(Game& game, const Record& change) {
  using Action = platform::InappSubscriptionAction;
  Player& player = payerOf(game, change);
  const auto action = static_cast<Action>(runtime::toInteger(member(change, "action")));
  const std::string id = toText(member(change, "id"));  // of the item to subscribe to, or of a subscription
  if (action == Action::CREATE) {
    beginSubscription(player, id);
  } else {
    Record& subscription = player.record["subscription"];
    const bool exists = subscription.is_object() && subscription["id"] == id;
    rejectUnless(exists, "no such subscription");
    const bool isCancelled = action == Action::CANCEL;  // otherwise it is resumed
    subscription["pending_cancel"] = isCancelled;
  }
  const Record& subscription = member(player.record, "subscription");
  return toText(member(subscription, "id"));
}

Record subscriptionsOf(const Player& player) {
  Record answer{{"subscriptions", Record::object()}};
  const Record& subscription = member(player.record, "subscription");
  if (subscription.is_object()) {
    const double endOnGameClock = toNumber(subscription["ends_ms"]);
    const double endInUnixTime = player.gameClockStart() + endOnGameClock;
    const std::string id = toText(subscription["id"]);
    answer["subscriptions"][id] = {{"item_id", subscription["item_id"]},
                                   {"period_days", subscription["period_days"]},
                                   {"period_end_gametime_ms", endOnGameClock},
                                   {"period_end_unixtime_ms", endInUnixTime},
                                   {"pending_cancel", subscription["pending_cancel"]}};
  }

  const Record& vipEnd = member(player.session(), UserKey::VIP_ENDS_MS);
  const bool hasVip = toNumber(vipEnd) > player.now;
  if (hasVip) answer["vip_ends_ms"] = vipEnd;
  return answer;
}

// Videos

static constexpr char watchedVideo[] = "video";  // as the product of a payment

void startVideo(Player& player, const std::string& type) {
  static constexpr std::string_view types[] = {"emeralds", "catalysts", "scrolls", "bosscoins", "raids"};
  rejectUnless(runtime::holds(types, type), "no such reward");

  // Each video costs a point, which regenerates. In records, these points are called "rewads".
  const lobby::ServerVariables& variables = player.rules.variables;
  const lobby::RegeneratingPool::Rate rate{.cap = static_cast<std::uint32_t>(variables.REWADS_BASE_CAP),
                                           .period = static_cast<double>(variables.REWADS_REGEN_SEC)};
  answerErrorUnless(player.points("rewads", rate) > 0, "no_points");
  player.spendPoints("rewads", /*amount=*/1, rate, /*since=*/player.now);
  player.record["video"] = {{"type", type}, {"time", player.now}};
}

// Returns the reward for a video of this type, as the goods of a payment: such as {"rv_emeralds": 1}, with
// the payment's id.
static Record goodsForVideo(const Rules& rules, const Record& type, const std::string& paymentId) {
  struct Reward {
    const char* type;
    const char* field;  // of the goods
    std::uint32_t amount;
  };
  const lobby::ServerVariables& variables = rules.variables;
  const Reward rewards[] = {{"emeralds", "rv_emeralds", variables.REWADS_EMERALDS_REWARD},
                            {"catalysts", "rv_catalysts", variables.REWADS_CATALYSTS_REWARD},
                            {"scrolls", "rv_scrolls", variables.REWADS_SCROLLS_REWARD},
                            {"bosscoins", "rv_coins", variables.REWADS_BOSSCOINS_REWARD},
                            {"raids", "raid_trials", 1}};
  for (const Reward& reward : rewards) {
    if (type == reward.type) return {{reward.field, reward.amount}, {"id", paymentId}};
  }
  return {{"id", paymentId}};
}

// Ends the video that the player has started, and returns its reward as the goods of a payment.
static Record takeVideoReward(Player& player, const std::string& paymentId) {
  // Milliseconds in which a video must be reported; long, since the device may be on standby meanwhile
  static constexpr double longest = core::MS_IN_DAY;
  const Record video = member(player.record, "video");
  const bool isRunning = video.is_object() && player.now <= toNumber(video["time"]) + longest;
  rejectUnless(isRunning, "no video was started");
  player.record.erase("video");
  return goodsForVideo(player.rules, video["type"], paymentId);
}

// Orders. The player's record lists the open ones. The table of payments contains whether each was paid.

// The transaction's key in the table of payments, which also contains the payments themselves
static std::string keyOfTransaction(const std::string& txn) { return "order " + txn; }

Record openOrder(Game& game, Player& player, const std::string& product) {
  static constexpr std::size_t mostOpen = 10;
  rejectUnless(existsProduct(game.rules, product), "no such product");
  const std::string txn = runtime::randomHexDigits();
  const std::string order = runtime::randomHexDigits();

  Record& openOrders = player.record["orders"];  // oldest first
  openOrders.push_back({{"txn", txn}, {"product", product}});
  if (openOrders.size() > mostOpen) {  // deletes the oldest one
    const std::string oldest = toText(openOrders[0]["txn"]);
    game.database.remove(Database::Table::payments, keyOfTransaction(oldest));
    openOrders.erase(0);
  }
  game.database.save(Database::Table::payments, keyOfTransaction(txn), {{"order", order}, {"paid", false}});
  return {{"txn_id", txn}, {"order_id", order}};
}

bool isPaid(Game& game, const std::string& txn, const std::string& order) {
  const auto saved = game.database.find(Database::Table::payments, keyOfTransaction(txn));
  if (!saved) return false;
  return (*saved)["order"] == order && (*saved)["paid"] == true;
}

// Saves that an order was paid, so that `isPaid` returns true for it.
static void markAsPaid(Game& game, const std::string& txn) {
  const std::string key = keyOfTransaction(txn);
  std::optional<Record> saved = game.database.find(Database::Table::payments, key);
  if (!saved) return;
  (*saved)["paid"] = true;
  game.database.save(Database::Table::payments, key, *saved);
}

// Marks the player's order for this product as paid. Not all stores need orders, so there may be none.
static void closeOrder(Game& game, Player& player, const std::string& product) {
  if (member(player.record, "orders").empty()) return;
  Record& openOrders = player.record["orders"];  // oldest first
  // The payment is for the latest order of this product, since earlier ones may have been cancelled.
  for (std::size_t end = openOrders.size(); end > 0; --end) {
    const std::size_t index = end - 1;
    const Record& order = openOrders[index];
    if (order["product"] != product) continue;
    markAsPaid(game, toText(order["txn"]));
    openOrders.erase(index);
    return;
  }
}

void bookPayment(Game& game, const Record& payment) {
  static constexpr std::size_t longestId = 64;
  const std::string id = toText(member(payment, "id"));
  const std::string product = toText(member(payment, "product"));
  rejectUnless(!id.empty() && id.size() <= longestId, "a payment without an id");
  const bool isRepeated = game.database.find(Database::Table::payments, id).has_value();
  if (isRepeated) return;

  const bool isVideo = product == watchedVideo;
  rejectUnless(isVideo || existsProduct(game.rules, product), "no such product");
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
    const Product product = productOf(game.rules, toText(oldest["product"]));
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

  const Product product = productOf(rules, toText(payment["product"]));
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
