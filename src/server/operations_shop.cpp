// The shop, which sells items for coins and emeralds, and purchases for real money
#include <nlohmann/json.hpp>
#include <optional>

#include "lobby/rules/enums.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/counters.h"
#include "server/new_cards.h"
#include "server/operations.h"
#include "server/orders.h"
#include "server/store.h"
#include "server/subscriptions.h"
#include "server/trophies.h"

using lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText;

namespace server {

// Giving items to players who have paid for them. Each function returns the fields of the answer.

// Whether the player buys a booster in a lesson, which needs a certain card from it. If the player already
// has the card or has finished the lesson, the booster is a normal one.
static bool needsTutorialCard(const Request& request) {
  static const std::string card = lobby::AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
  const Player& player = request.player();
  const bool hasCard = player.amountOf(card) > 0;
  const bool hasFinishedLesson = player.amountOf(lobby::TutorialStages::STAGE_COMPLEX) > 0;
  return request["tutorial_mode"] == card && !hasCard && !hasFinishedLesson;
}

// Gives the player the cards of a booster. In a lesson, one of them is replaced by the card that it needs.
static Record giveBooster(const Request& request, const std::string& item) {
  Player& player = request.player();
  std::vector<std::string> cards = drawBooster(request.game, item);
  if (needsTutorialCard(request)) cards.at(0) = lobby::AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
  Record answer{{"resulting_cards", runtime::join(cards, ";")}};
  player.addGoldenCards(cards, answer);
  player.increment(StatisticKey::BOOSTERS_GOT);
  return answer;
}

// Returns how much such an item contains, such as 10 for "catalyst_2".
static std::uint32_t amountIn(const Request& request, const std::string& pack) {
  return request.game.rules.variables.pack_amounts.at(pack);
}

// Gives the player a pack of catalysts, which make upgrades of cards more likely to succeed.
static Record giveCatalysts(const Request& request, const std::string& item) {
  const std::uint32_t amount = amountIn(request, item);
  request.player().gain("catalysts", amount);
  return {{"resulting_catalysts", amount}};  // in spite of its name, clients add it to the total
}

static Record giveCoins(const Request& request, const std::string& item) {
  const std::uint32_t amount = amountIn(request, item);
  request.player().gainUnearned("softcurrency", amount);  // the clan gets no share of bought coins
  return {{"softcurrency_gain", amount}};
}

// An elixir adds points for exploring the world map.
static Record giveElixir(const Request& request, const std::string& item) {
  const std::uint32_t amount = amountIn(request, item);
  increase(request.player().user()[UserKey::EXPTS_EXTRA], amount);
  return {{"exploration_points_gain", amount}};
}

// Gives the player VIP for some days, or prolongs it.
static Record giveVip(const Request& request, const std::string& item) {
  const std::uint32_t days = amountIn(request, item);
  const double endMs = request.player().prolongVip(days);
  return {{"vip_ends_sec", endMs / 1000}};
}

// Builds a building in the player's kingdom, at its lowest level.
static Record giveBuilding(const Request& request, const std::string& item) {
  Player& player = request.player();
  rejectUnless(player.amountOf(item) == 0, "the building already exists");
  Record& building = player.user()[UserKey::INV_ITEMS]["items"][item];
  building = {{ItemKey::AMOUNT, 1}, {ItemKey::LEVEL, 0}, {ItemKey::UPGRADE_END, 0}};
  const bool isMine = runtime::holds(request.game.rules.items.mines, item);
  if (isMine) building[ItemKey::TIMER_END] = 0;  // clients recognise mines by this field
  return Record::object();
}

// Packages, which are only sold to players who lack their contents

// Raises the player's rating to the threshold of the highest league.
static Record giveTopRating(const Request& request, const std::string&) {
  Player& player = request.player();
  const auto top = static_cast<std::int32_t>(request.game.rules.variables.league_thresholds.back());
  const std::int32_t rating = runtime::toInteger(member(player.user(), UserKey::RATING));
  rejectUnless(rating < top, "the player's rating is already as high");
  player.changeRating(top - rating);
  return {{"rating", top}, {"league", player.league()}};
}

// Gives the player all cards that can be fused with simple recipes, or all with advanced ones, and unlocks
// their skills.
static Record giveFusedCards(const Request& request, const std::string& item) {
  Player& player = request.player();
  const lobby::AllItemsDatabase& items = request.game.rules.items;
  const bool isFirstPack = item == platform::StaticConfig::FUSE1PACK_ID;
  const lobby::ItemIds& cards = isFirstPack ? items.fuse1_cards : items.fuse2_cards;
  bool wasAnyMissing = false;
  for (const std::string& card : cards) {
    if (!player.ownsCard(card)) {
      wasAnyMissing = true;
      player.addItem(card);
    }
    player.user()[UserKey::INV_ITEMS]["items"][card][ItemKey::SKILL] = 1;
  }
  // A refusal also undoes the changes above.
  rejectUnless(wasAnyMissing, "the player already has all of these cards");
  return Record::object();
}

// Selling

struct Goods {
  Record (*give)(const Request& request, const std::string& item);  // returns the fields of the answer
  bool canAddTrophyChest = false;                                   // at random, as the client expects
};

// Not set if the shop doesn't sell the item.
static std::optional<Goods> findGoods(const lobby::AllItemsDatabase& items, const std::string& item) {
  using namespace platform::StaticConfig;
  if (item == RATINGPACK_ID) return Goods{giveTopRating};
  if (item == FUSE1PACK_ID || item == FUSE2PACK_ID) return Goods{giveFusedCards};

  const auto isIn = [&](const lobby::ItemIds& ids) { return runtime::holds(ids, item); };
  if (isIn(items.allowed_buildings)) return Goods{giveBuilding};
  if (isIn(items.boosters)) return Goods{giveBooster};
  if (isIn(items.catalysts)) return Goods{giveCatalysts, /*canAddTrophyChest=*/true};
  if (isIn(items.chests)) return Goods{giveCoins, /*canAddTrophyChest=*/true};  // chests full of coins
  if (isIn(items.elixirs)) return Goods{giveElixir, /*canAddTrophyChest=*/true};
  if (isIn(items.vips)) return Goods{giveVip, /*canAddTrophyChest=*/true};
  return std::nullopt;
}

// Sells an item of the shop.
static Record purchase(const Request& request) {
  const std::string item = toText(request["sku_id"]);
  const std::optional<Goods> goods = findGoods(request.game.rules.items, item);
  const auto& prices = request.game.rules.variables.shop_pricelist;
  const auto price = prices.find(item);
  rejectUnless(goods && price != prices.end(), "not for sale");

  Player& player = request.player();
  const bool isInCoins = price->second.currency == lobby::CurrencyType::CURRENCY_COINS;
  player.pay(isInCoins ? "softcurrency" : "hardcurrency", price->second.price);
  Record answer = goods->give(request, item);
  if (goods->canAddTrophyChest) maybeFindTrophyChest(request.game, player, "purchase", answer);
  answer["softcurrency"] = player.total("softcurrency");
  answer["hardcurrency"] = player.total("hardcurrency");
  return answer;
}

// Purchases in the stores of phones, for real money

// Gives the player the goods that the client has received, and returns those of the next payment.
static Record deliver(const Request& request) {
  Player& player = request.player();
  const std::string received = toText(request["received"]);  // the payment's id
  confirmGoods(request.game, player, received);
  const Record next = nextGoods(request.game, player);
  if (next.is_null()) return Record::object();
  return {{"inapp_txn", next}};
}

// Opens an order, which some stores need before a purchase.
static Record bootstrapPayment(const Request& request) {
  return openOrder(request.game, request.player(), toText(request["sku_id"]));
}

static Record fetchSubscriptions(const Request& request) { return subscriptionsOf(request.player()); }

static constexpr OperationRow shopRows[] = {
    {"shop.purchase", purchase},
    {"payment.bootstrap", bootstrapPayment},
    {"user.poll_pending_transactions", deliver},
    {"user.fetch_inapp_subscriptions", fetchSubscriptions, OnRepeat::runAgain},
};
const std::span<const OperationRow> shopOperations = shopRows;

}  // namespace server
