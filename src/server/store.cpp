#include "server/store.h"

#include <algorithm>
#include <nlohmann/json.hpp>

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
static constexpr std::string_view subscriptions = "vip";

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

static Product productOf(const Rules& rules, const std::string& id) {
  const std::size_t point = id.find('.');
  const std::string category = id.substr(0, point), number = id.substr(std::min(point, id.size()));
  const Record& entries = member(*rules.variables.inapp_pricelist, category);
  const std::size_t place = toUnsigned(Record(number.empty() ? "" : number.substr(1)));
  const bool isSold =
      category != subscriptions && place < entries.size() && number == "." + std::to_string(place);
  return {category, place, isSold ? entries[place] : member(entries, "")};
}

Record storePrices(const Rules& rules) {
  Record list = Record::array();
  for (const auto& [category, entries] : rules.variables.inapp_pricelist->items()) {
    for (std::size_t i = 0; i < entries.size(); ++i) {
      const std::uint32_t price = toUnsigned(member(entries[i], "price"));
      list.push_back({{"id", category + "." + std::to_string(i)},
                      {"display_price", platform::formatDisplayPrice(price)},
                      {"price_x100", price},
                      {"amount", Product{category, i, entries[i]}.amount()},
                      {"description", member(entries[i], "description")}});
    }
  }
  return {{"currency_code", "USD"}, {"pricelist", std::move(list)}};
}

std::vector<std::string> drawBooster(Game& game, const std::string& booster) {
  const auto& [amount, choice] = game.rules.variables.boosters.at(booster);
  std::vector<std::string> cards(amount);
  for (std::string& card : cards) card = choice.at(game.pick(choice.size()));
  return cards;
}

// Returns the player who has paid, whose id is in the payload of the purchase.
static Player& payerOf(Game& game, const Record& told) {
  const std::vector<std::string> payload = runtime::split(toText(member(told, "payload")), ";");
  demand(payload.size() == 4, "the payment names no player");
  return game.player(payload[0] + "@" + payload[1]);
}

// Subscriptions

std::string changeSubscription(Game& game, const Record& change) {
  using Action = platform::InappSubscriptionAction;
  Player& player = payerOf(game, change);
  const auto action = static_cast<Action>(runtime::toInteger(member(change, "action")));
  const std::string id = toText(member(change, "id"));
  Record& subscription = player.record["subscription"];
  if (action == Action::CREATE) {
    const Record& products = member(*game.rules.variables.inapp_pricelist, subscriptions);
    const std::size_t point = id.find('.');
    const std::size_t place =
        point == std::string::npos ? products.size() : toUnsigned(Record(id.substr(point + 1)));
    demand(subscription.is_null() && place < products.size() &&
               id == std::string(subscriptions) + "." + std::to_string(place),
           "no such subscription");
    const std::uint32_t days = toUnsigned(member(products[place], "amount"));
    subscription = {{"id", "sub" + std::to_string(static_cast<std::int64_t>(player.now))},
                    {"item_id", id},
                    {"period_days", days},
                    {"ends_ms", player.now + days * 86400e3},
                    {"pending_cancel", false}};
    player.prolongVip(days);
  } else {
    demand(subscription.is_object() && subscription["id"] == id, "no such subscription");
    subscription["pending_cancel"] = action == Action::CANCEL;
  }
  return toText(member(member(player.record, "subscription"), "id"));
}

Record subscriptionsOf(const Player& player) {
  Record answer{{"subscriptions", Record::object()}};
  const Record& subscription = member(player.record, "subscription");
  if (subscription.is_object()) {
    const double ends = toNumber(subscription["ends_ms"]);
    answer["subscriptions"][toText(subscription["id"])] = {
        {"item_id", subscription["item_id"]},
        {"period_days", subscription["period_days"]},
        {"period_end_gametime_ms", ends},
        {"period_end_unixtime_ms", ends + toNumber(member(player.user(), UserKey::REG_DATE))},
        {"pending_cancel", subscription["pending_cancel"]}};
  }
  const Record& vip = member(player.session(), UserKey::VIP_ENDS_MS);
  if (toNumber(vip) > player.now) answer["vip_ends_ms"] = vip;
  return answer;
}

// Videos

static constexpr char watchedVideo[] = "video";

void startVideo(Player& player, const std::string& type) {
  static constexpr std::string_view types[] = {"emeralds", "catalysts", "scrolls", "bosscoins", "raids"};
  demand(runtime::holds(types, type), "no such reward");
  const lobby::ServerVariables& variables = player.rules.variables;
  const lobby::RegeneratingPool::Rate rate{static_cast<std::uint32_t>(variables.REWADS_BASE_CAP),
                                           static_cast<double>(variables.REWADS_REGEN_SEC)};
  expect(player.points("rewads", rate) > 0, "no_points");
  player.spend("rewads", 1, rate, player.now);
  player.record["video"] = {{"type", type}, {"time", player.now}};
}

static Record rewardOf(Player& player, const std::string& id) {
  // Milliseconds in which a video must be reported. It is long because the device may be on standby
  // meanwhile.
  static constexpr double longest = 24 * 3600e3;
  const Record video = member(player.record, "video");
  demand(video.is_object() && player.now <= toNumber(video["time"]) + longest, "no video was started");
  player.record.erase("video");
  const lobby::ServerVariables& variables = player.rules.variables;
  const std::tuple<const char*, const char*, std::uint32_t> rewards[] = {
      {"emeralds", "rv_emeralds", variables.REWADS_EMERALDS_REWARD},
      {"catalysts", "rv_catalysts", variables.REWADS_CATALYSTS_REWARD},
      {"scrolls", "rv_scrolls", variables.REWADS_SCROLLS_REWARD},
      {"bosscoins", "rv_coins", variables.REWADS_BOSSCOINS_REWARD},
      {"raids", "raid_trials", 1}};
  for (const auto& [type, field, amount] : rewards) {
    if (video["type"] == type) return {{field, amount}, {"id", id}};
  }
  return {{"id", id}};
}

// Orders

static std::string keyOfOrder(const std::string& txn) { return "order " + txn; }

Record openOrder(Game& game, Player& player, const std::string& product) {
  static constexpr std::size_t mostOpen = 10;
  demand(!productOf(game.rules, product).entry.is_null(), "no such product");
  const std::string txn = runtime::randomHexDigits(), order = runtime::randomHexDigits();
  Record& open = player.record["orders"];
  open.push_back({{"txn", txn}, {"product", product}});
  if (open.size() > mostOpen) {
    game.database.remove(Database::Table::payments, keyOfOrder(toText(open[0]["txn"])));
    open.erase(0);
  }
  game.database.save(Database::Table::payments, keyOfOrder(txn), {{"order", order}, {"paid", false}});
  return {{"txn_id", txn}, {"order_id", order}};
}

bool isPaid(Game& game, const std::string& txn, const std::string& order) {
  const auto known = game.database.find(Database::Table::payments, keyOfOrder(txn));
  return known && (*known)["order"] == order && (*known)["paid"] == true;
}

static void closeOrder(Game& game, Player& player, const std::string& product) {
  if (member(player.record, "orders").empty()) return;
  Record& open = player.record["orders"];
  // The payment is for the latest order of this product, since earlier ones may have been cancelled.
  const auto order = std::find_if(open.rbegin(), open.rend(),
                                  [&](const Record& order) { return order["product"] == product; });
  if (order == open.rend()) return;
  const std::string key = keyOfOrder(toText((*order)["txn"]));
  if (auto known = game.database.find(Database::Table::payments, key)) {
    (*known)["paid"] = true;
    game.database.save(Database::Table::payments, key, *known);
  }
  open.erase(std::next(order).base());
}

void bookPayment(Game& game, const Record& told) {
  static constexpr std::size_t longestId = 64;
  const std::string id = toText(member(told, "id")), product = toText(member(told, "product"));
  demand(!id.empty() && id.size() <= longestId, "a payment without an id");
  if (game.database.find(Database::Table::payments, id)) return;
  const bool isVideo = product == watchedVideo;
  demand(isVideo || !productOf(game.rules, product).entry.is_null(), "no such product");
  Player& player = payerOf(game, told);
  Record payment{{"id", id}, {"product", product}, {"time", player.now}};
  if (isVideo) payment["goods"] = rewardOf(player, id);
  player.record["payments"].push_back(std::move(payment));
  closeOrder(game, player, product);
  game.database.save(Database::Table::payments, id, {{"player", player.id}, {"product", product}});
}

// Transactions

static std::uint32_t amountOf(const std::vector<std::uint32_t>& amounts, std::size_t place) {
  return place < amounts.size() ? amounts[place] : 0;
}

// Adds a gift to a purchase: shards of a card that the player doesn't own, or emeralds if the player owns all
// cards.
static void addGift(Game& game, const Player& player, std::size_t size, Record& goods) {
  const lobby::ServerVariables& variables = game.rules.variables;
  std::vector<std::string> missing;
  for (const std::string& card : game.rules.items.cards_by_tier[0].units) {
    if (!player.ownsCard(card)) missing.push_back(card);
  }
  goods["lootbox_type"] = size;
  if (missing.empty()) {
    goods["lootbox_hardcurrency"] = amountOf(variables.LOOTBOX_EMERALDS, size);
    return;
  }
  const std::string& card = missing[game.pick(missing.size())];
  const std::uint32_t shards = amountOf(variables.LOOTBOX_SHARDS, size),
                      owned = player.itemNumber(lobby::AllItemsDatabase::ExtractShardId(card));
  goods["lootbox_card_id"] = card;
  goods["lootbox_card_shards"] = shards;
  goods["lootbox_card_complete"] = owned + shards >= variables.CONQUEST_CARD_SHARDS_REQUIRED;
}

static Record goodsOf(Game& game, const Player& player, const Product& product) {
  const lobby::ServerVariables& variables = game.rules.variables;
  if (product.category == "lottery") return {{"lottery_tickets", product.amount()}};
  if (product.category == "emeralds") {
    Record goods{{"pkg_emeralds", product.amount()}};
    const auto& gifts = variables.lootbox_mapping;
    if (product.place < gifts.size() && gifts[product.place] >= 0) {
      addGift(game, player, static_cast<std::size_t>(gifts[product.place]), goods);
    }
    return goods;
  }
  if (product.category != platform::StaticConfig::STARTER_PACK_SKU_ID) return Record::object();
  const std::vector<std::string> cards = drawBooster(game, variables.STARTERPACK_BOOSTER);
  const auto black =
      std::ranges::count_if(cards, [&](const std::string& card) { return player.hasBlack(card); });
  return {{"starterpack", true},
          {"starterpack_coins", variables.STARTERPACK_COINS},
          {"starterpack_catalysts", variables.STARTERPACK_CATALYSTS},
          {"starterpack_special_cards", runtime::join(cards, ",")},
          {"starterpack_scrolls", black * game.rules.number("rules.scrolls_per_card")}};
}

Record nextTransaction(Game& game, Player& player) {
  if (member(player.record, "payments").empty()) return nullptr;
  Record& payment = player.record["payments"][0];
  // Random contents are drawn only once, even if they are delivered several times.
  if (!payment.contains("goods")) {
    payment["goods"] = goodsOf(game, player, productOf(game.rules, toText(payment["product"])));
    payment["goods"]["id"] = payment["id"];
  }
  return payment["goods"];
}

void endTransaction(Game& game, Player& player, const std::string& id) {
  if (member(player.record, "payments").empty()) return;
  Record& payments = player.record["payments"];
  const auto payment = std::ranges::find_if(payments, [&](const Record& payment) {
    return payment["id"] == id && payment.contains("goods");  // only what was delivered can be confirmed
  });
  if (payment == payments.end()) return;
  const Record goods = (*payment)["goods"];
  std::uint32_t price = 0;
  Record& user = player.user();
  const auto amount = [&](const char* name) -> const Record& { return member(goods, name); };

  if ((*payment)["product"] != watchedVideo) {
    static constexpr std::uint32_t payer = 1 << 2;
    user[UserKey::FLAGS] = toUnsigned(member(user, UserKey::FLAGS)) | payer;
    user[LoginKey::LAST_DONATION_MS] = (*payment)["time"];
    price = toUnsigned(member(productOf(game.rules, toText((*payment)["product"])).entry, "price"));
  }
  static constexpr std::pair<const char*, const char*> gains[] = {{"starterpack_catalysts", "catalysts"},
                                                                  {"rv_emeralds", "hardcurrency"},
                                                                  {"rv_catalysts", "catalysts"},
                                                                  {"rv_scrolls", "scrolls"},
                                                                  {"rv_coins", "softcurrency"}};
  for (const auto& [field, resource] : gains) player.gain(resource, toUnsigned(amount(field)));
  if (amount("raid_trials") == 1) refillRaids(player);
  increase(user["paid_soft_currency"], toUnsigned(amount("starterpack_coins")));
  increase(user["paid_hard_currency"], toUnsigned(amount("pkg_emeralds")));
  increase(user["paid_hard_currency"], toUnsigned(amount("lootbox_hardcurrency")));
  increase(user[UserKey::LOTTERY_TICKETS], toUnsigned(amount("lottery_tickets")));
  if (amount("starterpack") == true) player.give(platform::StaticConfig::STARTER_PACK_SKU_ID);
  if (const std::string cards = toText(amount("starterpack_special_cards")); !cards.empty()) {
    Record told;  // unused, since the transaction already names the scrolls
    player.giveGolden(runtime::split(cards, ","), told);
  }
  if (const std::string card = toText(amount("lootbox_card_id")); !card.empty() && !player.ownsCard(card)) {
    giveShards(game, player, card, toUnsigned(amount("lootbox_card_shards")));
  }
  payments.erase(payment);
  if (price > 0) increase(player.record["donation_value"], price);
}

}  // namespace server
