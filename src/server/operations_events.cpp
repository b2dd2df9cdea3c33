#include "server/operations.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"

using lobby::LoginKey, lobby::UserKey, lobby::WeeklyEventType;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// Gives shards of the first loyalty card that the player lacks. Returns the answer, or null if all are owned.
static Record giveLoyaltyShards(Game& game, Player& player, std::uint32_t shards) {
  for (const std::string& card : game.rules.items.cards_by_tier[0].units) {
    const auto* kind = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->subtier != lobby::CardSubtierType::SUBTIER_LOYALTY || player.ownsCard(card)) continue;
    giveShards(game, player, card, shards);
    return {{"card_id", card}, {"shards_gain", shards}};
  }
  return nullptr;
}

// Pays the daily bonus: in emeralds if it is a card's shards, but the player has all possible cards.
static Record collectDailyBonus(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  const Record slot = member(player.session(), LoginKey::DAILYBONUS_SLOT);
  rejectUnless(!slot.is_null(), "no bonus today");
  player.session().erase(LoginKey::DAILYBONUS_SLOT);
  player.record["bonuses"] = toUnsigned(slot) + 1;
  const auto& [kind, amount] = game.rules.variables.dailybonus_tab.at(toUnsigned(slot));
  if (kind == "SOFTCURRENCY") {
    return {{"softcurrency_gain", amount}, {"softcurrency", player.gain("softcurrency", amount)}};
  }
  if (kind == "LOYALTY_CARD_SHARDS") {
    const Record answer = giveLoyaltyShards(game, player, amount);
    if (!answer.is_null()) return answer;
  }
  return {{"hardcurrency_gain", amount}, {"hardcurrency", player.gain("hardcurrency", amount)}};
}

static Record collectQuest(const Request& request) {
  const std::string quest = toText(request["id"]);
  // Clients add a price if the click may be based on outdated data, such as when a new day has begun. Then
  // the reward was already paid. Other errors than "other_price" would be shown to the player as a failure.
  const bool mayBePaidAlready = !request["__price"].is_null();
  if (mayBePaidAlready) answerErrorUnless(request.player().canCollectQuest(quest), "other_price");
  return request.player().collectQuest(quest);
}

// Weekly events. They all share one waiting time.

// Begins an attempt if there is such an event and no waiting time. Adds the next waiting time to the answer.
static Record beginAttempt(const Request& request, std::string_view type, Record answer) {
  Player& player = request.player();
  // Events have Unix times, and waiting times are on the player's game clock. Both are in milliseconds.
  const double unixTime = request.game.clock.unixTime();
  const Calendar::Event event = request.game.calendar.eventAt(unixTime);
  rejectUnless(event.type == type && unixTime < event.endUnixMs - Calendar::attemptMs, "no such event now");
  rejectUnless(player.now + clockTolerance > toNumber(member(player.user(), UserKey::WEEKLYEVENT_CD_END_MS)),
               "too early");
  const double waitEnd = player.now + toNumber(request.game.rules.value("rules.events.wait")) * 1000;
  player.user()[UserKey::WEEKLYEVENT_CD_END_MS] = waitEnd;
  answer["new_cd_ms"] = waitEnd;
  return answer;
}

// Whether the card is in this list, and the player doesn't own it
static bool canWin(const Player& player, const lobby::ItemIds& cards, const std::string& card) {
  return runtime::holds(cards, card) && !player.ownsCard(card);
}

// Chooses one of the client's riddles.
static Record askRiddle(const Request& request) {
  Player& player = request.player();
  const lobby::ItemIds& cards = request.game.rules.items.goblin_cards;
  rejectUnless(
      std::ranges::any_of(cards, [&](const std::string& card) { return canWin(player, cards, card); }),
      "nothing left to win");
  const std::uint32_t riddleCount = toUnsigned(request["nq"]);
  rejectUnless(riddleCount > 0, "no riddles");
  Record answer =
      beginAttempt(request, WeeklyEventType::GOBLINS, {{"qidx", request.game.randomBelow(riddleCount)}});
  player.record["event_attempt"] = {{"prize", true}};  // lets `rewardRiddle` give one prize
  return answer;
}

// Called if the client hasn't got the riddle. Allows another attempt, unless the prize was taken.
static void giveRiddleBack(Player& player, const std::string&) {
  const bool isPrizeWaiting = member(player.record, "event_attempt").contains("prize");
  if (!isPrizeWaiting) return;
  player.record.erase("event_attempt");
  player.user().erase(UserKey::WEEKLYEVENT_CD_END_MS);
}

// The server can't check that the riddle was solved, and relies on the client.
static Record rewardRiddle(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  rejectUnless(member(player.record, "event_attempt").contains("prize"), "no prize is waiting");
  const Record& cards = request["possible_cards"];
  rejectUnless(cards.is_array() && cards.size() == 1, "exactly one card is needed");
  const std::string card = toText(cards[0]);
  rejectUnless(canWin(player, game.rules.items.goblin_cards, card), "no such prize");
  const std::uint32_t shards = game.rules.number("rules.events.goblins.shards");
  player.record.erase("event_attempt");
  giveShards(game, player, card, shards);
  return {{"card_id", card}, {"shards_gain", shards}};
}

// The server decides at random whether the player wins. The cups on the screen only show the result.
static Record playWarlock(const Request& request) {
  static constexpr std::size_t cups = 3;
  Player& player = request.player();
  Game& game = request.game;
  const std::string card = toText(request["target_card_id"]);
  rejectUnless(canWin(player, game.rules.items.warlock_cards, card), "no such prize");
  Record answer = {
      {"catalysts", player.pay("catalysts", game.rules.variables.WEEKLYEVENT_WARLOCK_CATALYSTS_PRICE)}};
  if (game.randomBelow(cups) == 0) {
    answer["card_id"] = card;
    answer["shards_gain"] = game.rules.number("rules.events.warlock.shards");
    giveShards(game, player, card, toUnsigned(answer["shards_gain"]));
  }
  // Throws if there is no such event now, which also undoes the payment.
  return beginAttempt(request, WeeklyEventType::WARLOCK, std::move(answer));
}

static Record openSecretChest(const Request& request) {
  Player& player = request.player();
  const Record& waitEnd = member(player.user(), LoginKey::SECRET_END_TIME_MS);
  rejectUnless(waitEnd.is_number(), "there is no chest to open");
  rejectUnless(player.now + clockTolerance >= toNumber(waitEnd), "too early");
  player.user().erase(LoginKey::SECRET_END_TIME_MS);  // removes the chest
  const auto coins = player.earn("softcurrency", player.rules.number("rules.events.secret_chest.coins"));
  request.game.calendar.updateEvents(player);  // adds this week's chest, if the opened one was older
  const Record& nextWaitEnd = member(player.user(), LoginKey::SECRET_END_TIME_MS);  // null: no new chest
  return {{"softcurrency_gain", coins},
          {"softcurrency", player.total("softcurrency")},
          {LoginKey::SECRET_END_TIME_MS, nextWaitEnd}};
}

static constexpr OperationRow eventRows[] = {
    {"misc: start_weeklyevent_goblin_session", askRiddle, OnRepeat::sendFirstAnswer, giveRiddleBack},
    {"misc: weeklyevent_goblin_commit_prize", rewardRiddle},
    {"misc: start_weeklyevent_warlock_session", playWarlock},
    {"misc: consume_secret_chest", openSecretChest},
    {"misc: consume_quest_reward", collectQuest},
    {"misc: collect_dailybonus", collectDailyBonus},
};
const std::span<const OperationRow> eventOperations = eventRows;

}  // namespace server
