#include "server/store.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "platform/inapp_purchase.h"
#include "platform/static_config.h"
#include "runtime/file.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/operations.h"

using lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// This category of the price list contains subscriptions, which aren't sold as products.
static constexpr std::string_view subscriptionCategory = "vip";

namespace {

struct Product {
  std::string category;
  std::size_t place;
  const Record& entry;  // in the price list; null if it isn't sold
  std::uint32_t amount() const {
    return toUnsigned(member(entry, "amount")) + toUnsigned(member(entry, "bonus"));
  }
};

}  // namespace

// The id of a product or subscription, such as "emeralds.2": its category, and its place in that price list
static std::string productId(std::string_view category, std::size_t place) {
  return std::string(category) + "." + std::to_string(place);
}

// The place in an id such as "emeralds.2"; 0 if there is none
static std::size_t placeInId(const std::string& id) {
  const std::size_t point = id.find('.');
  return point == std::string::npos ? 0 : toUnsigned(Record(id.substr(point + 1)));
}

// The product with an id such as "emeralds.2". Subscriptions aren't products: see `changeSubscription`.
static Product productOf(const Rules& rules, const std::string& id) {
  static const Record notSold;
  const std::string category = id.substr(0, id.find('.'));
  const std::size_t place = placeInId(id);
  const Record& entries = member(*rules.variables.inapp_pricelist, category);
  const bool isSold =
      category != subscriptionCategory && place < entries.size() && id == productId(category, place);
  return {category, place, isSold ? entries[place] : notSold};
}

Record storePrices(const Rules& rules) {
  Record list = Record::array();
  for (const auto& [category, entries] : rules.variables.inapp_pricelist->items()) {
    for (std::size_t place = 0; place < entries.size(); ++place) {
      const Record& entry = entries[place];
      const std::uint32_t price = toUnsigned(member(entry, "price"));
      list.push_back({{"id", productId(category, place)},
                      {"display_price", platform::formatDisplayPrice(price)},
                      {"price_x100", price},
                      {"amount", Product{category, place, entry}.amount()},
                      {"description", member(entry, "description")}});
    }
  }
  return {{"currency_code", "USD"}, {"pricelist", std::move(list)}};
}

std::vector<std::string> drawBooster(Game& game, const std::string& booster) {
  const auto& [amount, choice] = game.rules.variables.boosters.at(booster);
  std::vector<std::string> cards(amount);
  for (std::string& card : cards) card = choice.at(game.randomBelow(choice.size()));
  return cards;
}

// Returns the player who has paid. The payload begins with the two parts of the player's id.
static Player& payerOf(Game& game, const Record& purchase) {
  const std::vector<std::string> payload = runtime::split(toText(member(purchase, "payload")), ";");
  rejectUnless(payload.size() == 4, "the payment names no player");
  return game.player(payload[0] + "@" + payload[1]);
}

// Subscriptions

static void beginSubscription(Player& player, const std::string& itemId) {
  const Record& prices = member(*player.rules.variables.inapp_pricelist, subscriptionCategory);
  const std::size_t place = placeInId(itemId);
  const bool exists = place < prices.size() && itemId == productId(subscriptionCategory, place);
  Record& subscription = player.record["subscription"];  // null if the player has none
  rejectUnless(subscription.is_null() && exists, "no such subscription");

  const std::uint32_t days = toUnsigned(member(prices[place], "amount"));
  subscription = {{"id", "sub" + std::to_string(static_cast<std::int64_t>(player.now))},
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
    rejectUnless(subscription.is_object() && subscription["id"] == id, "no such subscription");
    subscription["pending_cancel"] = action == Action::CANCEL;
  }
  return toText(member(member(player.record, "subscription"), "id"));
}

Record subscriptionsOf(const Player& player) {
  Record answer{{"subscriptions", Record::object()}};
  const Record& subscription = member(player.record, "subscription");
  if (subscription.is_object()) {
    const double end = toNumber(subscription["ends_ms"]);  // since the registration (REG_DATE)
    answer["subscriptions"][toText(subscription["id"])] = {
        {"item_id", subscription["item_id"]},
        {"period_days", subscription["period_days"]},
        {"period_end_gametime_ms", end},
        {"period_end_unixtime_ms", end + toNumber(member(player.user(), UserKey::REG_DATE))},
        {"pending_cancel", subscription["pending_cancel"]}};
  }
  const Record& vipEnd = member(player.session(), UserKey::VIP_ENDS_MS);
  if (toNumber(vipEnd) > player.now) answer["vip_ends_ms"] = vipEnd;
  return answer;
}

// Videos

static constexpr char watchedVideo[] = "video";

void startVideo(Player& player, const std::string& type) {
  static constexpr std::string_view types[] = {"emeralds", "catalysts", "scrolls", "bosscoins", "raids"};
  rejectUnless(runtime::holds(types, type), "no such reward");
  const lobby::ServerVariables& variables = player.rules.variables;
  // Each video costs a point, which regenerates. In records, these points are called "rewads".
  const lobby::RegeneratingPool::Rate rate{static_cast<std::uint32_t>(variables.REWADS_BASE_CAP),
                                           static_cast<double>(variables.REWADS_REGEN_SEC)};
  answerErrorUnless(player.points("rewads", rate) > 0, "no_points");
  player.spendPoints("rewads", 1, rate, player.now);
  player.record["video"] = {{"type", type}, {"time", player.now}};
}

// Ends the video that the player has started, and returns its reward as the goods of a payment.
static Record takeVideoReward(Player& player, const std::string& paymentId) {
  // Milliseconds in which a video must be reported; long, since the device may be on standby meanwhile
  static constexpr double longest = 24 * 3600e3;
  const Record video = member(player.record, "video");
  rejectUnless(video.is_object() && player.now <= toNumber(video["time"]) + longest, "no video was started");
  player.record.erase("video");

  const lobby::ServerVariables& variables = player.rules.variables;
  const std::tuple<const char*, const char*, std::uint32_t> rewards[] = {
      {"emeralds", "rv_emeralds", variables.REWADS_EMERALDS_REWARD},
      {"catalysts", "rv_catalysts", variables.REWADS_CATALYSTS_REWARD},
      {"scrolls", "rv_scrolls", variables.REWADS_SCROLLS_REWARD},
      {"bosscoins", "rv_coins", variables.REWADS_BOSSCOINS_REWARD},
      {"raids", "raid_trials", 1}};
  for (const auto& [type, field, amount] : rewards) {
    if (video["type"] == type) return {{field, amount}, {"id", paymentId}};
  }
  return {{"id", paymentId}};
}

// Orders

static std::string keyOfTransaction(const std::string& txn) { return "order " + txn; }

Record openOrder(Game& game, Player& player, const std::string& product) {
  static constexpr std::size_t mostOpen = 10;
  rejectUnless(!productOf(game.rules, product).entry.is_null(), "no such product");
  const std::string txn = runtime::randomHexDigits(), order = runtime::randomHexDigits();
  Record& openOrders = player.record["orders"];  // oldest first
  openOrders.push_back({{"txn", txn}, {"product", product}});
  if (openOrders.size() > mostOpen) {
    game.database.remove(Database::Table::payments, keyOfTransaction(toText(openOrders[0]["txn"])));
    openOrders.erase(0);
  }
  game.database.save(Database::Table::payments, keyOfTransaction(txn), {{"order", order}, {"paid", false}});
  return {{"txn_id", txn}, {"order_id", order}};
}

bool isPaid(Game& game, const std::string& txn, const std::string& order) {
  const auto saved = game.database.find(Database::Table::payments, keyOfTransaction(txn));
  return saved && (*saved)["order"] == order && (*saved)["paid"] == true;
}

// Marks the player's order for this product as paid. Not all stores need orders, so there may be none.
static void closeOrder(Game& game, Player& player, const std::string& product) {
  if (member(player.record, "orders").empty()) return;
  Record& openOrders = player.record["orders"];
  // The payment is for the latest order of this product, since earlier ones may have been cancelled.
  const auto latest = std::find_if(openOrders.rbegin(), openOrders.rend(),
                                   [&](const Record& order) { return order["product"] == product; });
  if (latest == openOrders.rend()) return;
  const std::string key = keyOfTransaction(toText((*latest)["txn"]));
  if (auto saved = game.database.find(Database::Table::payments, key)) {
    (*saved)["paid"] = true;
    game.database.save(Database::Table::payments, key, *saved);
  }
  openOrders.erase(std::next(latest).base());  // the same order as a forward iterator
}

void bookPayment(Game& game, const Record& payment) {
  static constexpr std::size_t longestId = 64;
  const std::string id = toText(member(payment, "id")), product = toText(member(payment, "product"));
  rejectUnless(!id.empty() && id.size() <= longestId, "a payment without an id");
  if (game.database.find(Database::Table::payments, id)) return;  // the store repeats it

  const bool isVideo = product == watchedVideo;
  rejectUnless(isVideo || !productOf(game.rules, product).entry.is_null(), "no such product");
  Player& player = payerOf(game, payment);
  Record transaction{{"id", id}, {"product", product}, {"time", player.now}};
  if (isVideo) transaction["goods"] = takeVideoReward(player, id);
  player.record["payments"].push_back(std::move(transaction));
  closeOrder(game, player, product);
  game.database.save(Database::Table::payments, id, {{"player", player.id}, {"product", product}});
}

// Transactions

static std::uint32_t amountForSize(const std::vector<std::uint32_t>& amounts, std::size_t size) {
  return size < amounts.size() ? amounts[size] : 0;
}

// Adds a gift to a purchase: shards of a card that the player lacks, or emeralds if no card is missing.
static void addGift(Game& game, const Player& player, std::size_t size, Record& goods) {
  const lobby::ServerVariables& variables = game.rules.variables;
  const auto& tierlessCards = game.rules.items.cards_by_tier[0].units;
  std::vector<std::string> missing;
  for (const std::string& card : tierlessCards) {
    if (!player.ownsCard(card)) missing.push_back(card);
  }
  goods["lootbox_type"] = size;
  if (missing.empty()) {
    goods["lootbox_hardcurrency"] = amountForSize(variables.LOOTBOX_EMERALDS, size);
    return;
  }
  const std::string& card = missing[game.randomBelow(missing.size())];
  const std::uint32_t shards = amountForSize(variables.LOOTBOX_SHARDS, size),
                      owned = player.amountOf(lobby::AllItemsDatabase::ExtractShardId(card));
  goods["lootbox_card_id"] = card;
  goods["lootbox_card_shards"] = shards;
  goods["lootbox_card_complete"] = owned + shards >= variables.CONQUEST_CARD_SHARDS_REQUIRED;
}

static Record emeraldsWithGift(Game& game, const Player& player, const Product& product) {
  Record goods{{"pkg_emeralds", product.amount()}};
  const auto& giftSizes = game.rules.variables.lootbox_mapping;  // by product; -1 for those without a gift
  const int giftSize = product.place < giftSizes.size() ? giftSizes[product.place] : -1;
  if (giftSize >= 0) addGift(game, player, static_cast<std::size_t>(giftSize), goods);
  return goods;
}

static Record starterPack(Game& game, const Player& player) {
  const lobby::ServerVariables& variables = game.rules.variables;
  const std::vector<std::string> cards = drawBooster(game, variables.STARTERPACK_BOOSTER);
  // Cards that the player has as black ones become scrolls.
  const auto dissolved =
      std::ranges::count_if(cards, [&](const std::string& card) { return player.hasBlack(card); });
  return {{"starterpack", true},
          {"starterpack_coins", variables.STARTERPACK_COINS},
          {"starterpack_catalysts", variables.STARTERPACK_CATALYSTS},
          {"starterpack_special_cards", runtime::join(cards, ",")},
          {"starterpack_scrolls", dissolved * game.rules.number("rules.scrolls_per_card")}};
}

// What the player gets for a product, as clients read it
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
  if (!oldest.contains("goods")) {
    oldest["goods"] = goodsOf(game, player, productOf(game.rules, toText(oldest["product"])));
    oldest["goods"]["id"] = oldest["id"];
  }
  return oldest["goods"];
}

// Remembers that the player has paid with real money, and how much.
static void countDonation(const Rules& rules, Player& player, const Record& payment) {
  static constexpr std::uint32_t payerFlag = 1 << 2;
  Record& user = player.user();
  user[UserKey::FLAGS] = toUnsigned(member(user, UserKey::FLAGS)) | payerFlag;
  user[LoginKey::LAST_DONATION_MS] = payment["time"];
  const Product product = productOf(rules, toText(payment["product"]));
  const std::uint32_t price = toUnsigned(member(product.entry, "price"));
  if (price > 0) increase(player.record["donation_value"], price);
}

// Gives the player what `goodsOf` or `takeVideoReward` has written into a transaction, such as
// {"pkg_emeralds": 50} for a purchase, or {"rv_emeralds": 2} as the reward for a video.
static void giveGoods(Game& game, Player& player, const Record& goods) {
  const auto amount = [&](const char* field) { return toUnsigned(member(goods, field)); };
  static constexpr std::pair<const char*, const char*> gains[] = {{"starterpack_catalysts", "catalysts"},
                                                                  {"rv_emeralds", "hardcurrency"},
                                                                  {"rv_catalysts", "catalysts"},
                                                                  {"rv_scrolls", "scrolls"},
                                                                  {"rv_coins", "softcurrency"}};
  for (const auto& [field, resource] : gains) player.gain(resource, amount(field));
  if (member(goods, "raid_trials") == 1) refillRaids(player);

  // Bought coins and emeralds are saved apart: they don't count as earned, and are spent last.
  Record& user = player.user();
  increase(user["paid_soft_currency"], amount("starterpack_coins"));
  increase(user["paid_hard_currency"], amount("pkg_emeralds"));
  increase(user["paid_hard_currency"], amount("lootbox_hardcurrency"));
  increase(user[UserKey::LOTTERY_TICKETS], amount("lottery_tickets"));

  if (member(goods, "starterpack") == true) player.addItem(platform::StaticConfig::STARTER_PACK_SKU_ID);
  const std::string goldenCards = toText(member(goods, "starterpack_special_cards"));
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
  const auto found = std::ranges::find_if(payments, [&](const Record& payment) {
    const bool wasSent = payment.contains("goods");  // `nextTransaction` adds them when it sends them
    return payment["id"] == id && wasSent;
  });
  if (found == payments.end()) return;
  const Record payment = std::move(*found);
  payments.erase(found);

  if (payment["product"] != watchedVideo) countDonation(game.rules, player, payment);
  giveGoods(game, player, payment["goods"]);
}

}  // namespace server
