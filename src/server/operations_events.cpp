// Weekly events, in which players can win shards of rare cards, and the secret chest
#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "server/new_cards.h"
#include "server/operations.h"

using lobby::LoginKey, lobby::UserKey, lobby::WeeklyEventType;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// The goblins and the warlock: weekly events that share one waiting time

// Throws a Refusal if the player can't begin an attempt now, because there is another event or none, or
// because this one ends in a minute.
static void rejectUnlessEventRuns(const Game& game, std::string_view type) {
  const double unixMs = game.clock.unixTime();
  const Calendar::Event event = game.calendar.eventAt(unixMs);
  const double lastStart = event.endUnixMs - Calendar::attemptMs;  // a minute earlier, to finish the attempt
  const bool canBegin = event.type == type && unixMs < lastStart;
  rejectUnless(canBegin, "no such event now");
}

// Begins an attempt if there is such an event and no waiting time. Returns an answer with the end of the next
// waiting time.
static Record beginAttempt(const Request& request, std::string_view eventType) {
  rejectUnlessEventRuns(request.game, eventType);
  Player& player = request.player();
  const double waitEnd = toNumber(member(player.user(), UserKey::WEEKLYEVENT_CD_END_MS));
  rejectUnless(player.now + clockTolerance > waitEnd, "too early");

  const double waitSeconds = toNumber(request.game.rules.value("rules.events.wait"));
  const double nextWaitEnd = player.now + waitSeconds * 1000;
  player.user()[UserKey::WEEKLYEVENT_CD_END_MS] = nextWaitEnd;
  return {{"new_cd_ms", nextWaitEnd}};
}

// Whether the card is in this list, and the player doesn't own it
static bool canWin(const Player& player, const lobby::ItemIds& cards, const std::string& card) {
  return runtime::holds(cards, card) && !player.ownsCard(card);
}

// The goblins ask the player a riddle. Clients know the riddles; the server only chooses one by its index.
static Record askRiddle(const Request& request) {
  Player& player = request.player();
  const lobby::ItemIds& cards = request.game.rules.items.goblin_cards;
  const bool ownsAll =
      std::ranges::all_of(cards, [&](const std::string& card) { return player.ownsCard(card); });
  rejectUnless(!ownsAll, "nothing left to win");
  const std::uint32_t riddleCount = toUnsigned(request["nq"]);
  rejectUnless(riddleCount > 0, "no riddles");

  const std::uint32_t riddle = request.game.randomBelow(riddleCount);
  Record answer = beginAttempt(request, WeeklyEventType::GOBLINS);
  answer["qidx"] = riddle;
  player.record["event_attempt"] = {{"prize", true}};  // lets `rewardRiddle` give one prize
  return answer;
}

// Called if the answer of `askRiddle` got lost. Allows another attempt, unless the prize was taken.
static void giveRiddleBack(Game&, Player& player, const std::string&) {
  const bool isPrizeWaiting = member(player.record, "event_attempt").contains("prize");
  if (!isPrizeWaiting) return;
  player.record.erase("event_attempt");
  player.user().erase(UserKey::WEEKLYEVENT_CD_END_MS);
}

// Gives the player shards of the card that the client names. The server can't check that the riddle was
// solved, and relies on the client.
static Record rewardRiddle(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  const bool isPrizeWaiting = member(player.record, "event_attempt").contains("prize");
  rejectUnless(isPrizeWaiting, "no prize is waiting");
  const Record& cards = request["possible_cards"];
  rejectUnless(cards.is_array() && cards.size() == 1, "exactly one card is needed");
  const std::string card = toText(cards[0]);
  rejectUnless(canWin(player, game.rules.items.goblin_cards, card), "no such prize");
  const std::uint32_t shards = game.rules.number("rules.events.goblins.shards");
  player.record.erase("event_attempt");
  giveShards(game, player, card, shards);
  return {{"card_id", card}, {"shards_gain", shards}};
}

// The warlock hides a card under one of three cups. The server decides at random whether the player finds it,
// so the cups on the screen only show the result.
static Record playWarlock(const Request& request) {
  static constexpr std::size_t cups = 3;
  Player& player = request.player();
  Game& game = request.game;
  const std::string card = toText(request["target_card_id"]);
  rejectUnless(canWin(player, game.rules.items.warlock_cards, card), "no such prize");
  const std::uint32_t price = game.rules.variables.WEEKLYEVENT_WARLOCK_CATALYSTS_PRICE;
  const std::uint32_t catalystsLeft = player.pay("catalysts", price);  // undone if the attempt is rejected
  const bool wins = game.randomBelow(cups) == 0;
  Record answer = beginAttempt(request, WeeklyEventType::WARLOCK);
  answer["catalysts"] = catalystsLeft;
  if (wins) {
    const std::uint32_t shards = game.rules.number("rules.events.warlock.shards");
    answer["card_id"] = card;
    answer["shards_gain"] = shards;
    giveShards(game, player, card, shards);
  }
  return answer;
}

// The secret chest

// Each week, players get a chest that they can open after a while.
static Record openSecretChest(const Request& request) {
  Player& player = request.player();
  const Record& waitEnd = member(player.user(), LoginKey::SECRET_END_TIME_MS);
  rejectUnless(waitEnd.is_number(), "there is no chest to open");
  rejectUnless(player.now + clockTolerance >= toNumber(waitEnd), "too early");
  player.user().erase(LoginKey::SECRET_END_TIME_MS);  // removes the chest
  const std::uint32_t reward = player.rules.number("rules.events.secret_chest.coins");
  const std::uint32_t coins = player.gainWithBonuses("softcurrency", reward);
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
};
const std::span<const OperationRow> eventOperations = eventRows;

}  // namespace server
