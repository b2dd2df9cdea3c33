#include "server/operations.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/counters.h"
#include "server/lottery.h"
#include "server/orders.h"
#include "server/store.h"
#include "server/subscriptions.h"
#include "server/trophies.h"
#include "server/videos.h"

using lobby::ItemKey, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// The shop. Each kind of item has a function that gives it to the player, and returns the answer's fields.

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
  request.player().receive("softcurrency", amount);  // the clan gets no share of bought coins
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

// Items that the shop sells, and the function that gives them to the player
struct Goods {
  lobby::ItemIds ids;
  Record (*give)(const Request& request, const std::string& item);
  bool canAddTrophyChest = false;  // at random, as the client expects
};

// Returns the goods that contain this item, or null.
static const Goods* findGoods(std::span<const Goods> all, const std::string& item) {
  for (const Goods& goods : all) {
    if (runtime::holds(goods.ids, item)) return &goods;
  }
  return nullptr;
}

// Sells an item of the shop. The table contains the function that gives the player each kind of item.
static Record purchase(const Request& request) {
  using namespace platform::StaticConfig;
  const lobby::AllItemsDatabase& items = request.game.rules.items;
  const Goods all[] = {{items.boosters, giveBooster},
                       {items.catalysts, giveCatalysts, /*canAddTrophyChest=*/true},
                       {items.chests, giveCoins, /*canAddTrophyChest=*/true},  // chests full of coins
                       {items.elixirs, giveElixir, /*canAddTrophyChest=*/true},
                       {items.vips, giveVip, /*canAddTrophyChest=*/true},
                       {{RATINGPACK_ID}, giveTopRating},
                       {{FUSE1PACK_ID, FUSE2PACK_ID}, giveFusedCards},
                       {items.allowed_buildings, giveBuilding}};
  const std::string item = toText(request["sku_id"]);
  const Goods* goods = findGoods(all, item);
  const auto& prices = request.game.rules.variables.shop_pricelist;
  const auto price = prices.find(item);
  rejectUnless(goods && price != prices.end(), "not for sale");

  Player& player = request.player();
  const bool isInCoins = price->second.currency == lobby::CurrencyType::CURRENCY_COINS;
  const char* currency = isInCoins ? "softcurrency" : "hardcurrency";
  player.pay(currency, price->second.price);
  Record answer = goods->give(request, item);
  if (goods->canAddTrophyChest) maybeFindTrophyChest(request.game, player, "purchase", answer);
  answer["softcurrency"] = player.total("softcurrency");
  answer["hardcurrency"] = player.total("hardcurrency");
  return answer;
}

// Store purchases, lottery, videos, and the dragon egg that players crack for coins

// Ends the transaction that the client has received, and returns the next one.
static Record deliver(const Request& request) {
  Player& player = request.player();
  const std::string received = toText(request["received"]);  // the transaction's id
  endTransaction(request.game, player, received);
  const Record next = nextTransaction(request.game, player);
  if (next.is_null()) return Record::object();
  return {{"inapp_txn", next}};
}

// Opens an order, which some stores need before a purchase.
static Record bootstrapPayment(const Request& request) {
  return openOrder(request.game, request.player(), toText(request["sku_id"]));
}

static Record showLottery(const Request& request) {
  return {{"slots", prepareLotterySlots(request.game, request.player())}};
}

static Record spin(const Request& request) { return spinLottery(request.game, request.player()); }

static Record fetchSubscriptions(const Request& request) { return subscriptionsOf(request.player()); }

static Record watchVideo(const Request& request) {
  startVideo(request.player(), toText(request["type"]));
  return Record::object();
}

// Gives the player the coins in the dragon egg. The next egg is ready some hours later.
static Record crackEgg(const Request& request) {
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  const double readyTime = toNumber(member(player.user(), LoginKey::DRAGONEGG_REGEN_TIME_MS));
  const bool isReady = player.now + clockTolerance >= readyTime;
  if (!isReady) return {{"error", "not_ready"}};

  const double wait = rules.number("rules.dragonegg.minutes") * 60e3;  // milliseconds
  const double nextReadyTime = player.now + wait;
  player.user()[LoginKey::DRAGONEGG_REGEN_TIME_MS] = nextReadyTime;
  const std::uint32_t coins = rules.number("rules.dragonegg.coins");
  return {{"softcurrency_gain", coins},
          {"softcurrency", player.gain("softcurrency", coins)},
          {"next_regen_time_ms", nextReadyTime}};
}

static constexpr OperationRow shopRows[] = {
    {"shop.purchase", purchase},
    {"payment.bootstrap", bootstrapPayment},
    {"user.poll_pending_transactions", deliver},
    {"user.fetch_inapp_subscriptions", fetchSubscriptions, OnRepeat::runAgain},
    {"misc: pickup_dragonegg", crackEgg},
    {"misc: generate_lottery_slots", showLottery},
    {"misc: spin_lottery", spin},
    {"misc: rewads_start_playback", watchVideo},
};
const std::span<const OperationRow> shopOperations = shopRows;

}  // namespace server
