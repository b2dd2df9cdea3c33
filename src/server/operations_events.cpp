// What players are given from time to time: the daily bonus, rewards for quests and achievements, and the
// prizes of weekly events.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/achievements_set.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "runtime/lists.h"
#include "server/operations.h"

using lobby::AchievementsSet, lobby::LoginKey, lobby::UserKey, lobby::WeeklyEventType;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// Gives shards of the first loyalty card that the player lacks. Returns the answer, or null if all are owned.
static Record giveLoyaltyShards(Game& game, Player& player, std::uint32_t shards) {
  const std::vector<std::string> missing =
      player.missingTierlessUnits(lobby::CardSubtierType::SUBTIER_LOYALTY);
  if (missing.empty()) return nullptr;
  const std::string& card = missing.front();
  giveShards(game, player, card, shards);
  return {{"card_id", card}, {"shards_gain", shards}};
}

// Pays the daily bonus: in emeralds if it is a card's shards, but the player has all possible cards.
static Record collectDailyBonus(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  const Record& savedSlot = member(player.session(), LoginKey::DAILYBONUS_SLOT);
  rejectUnless(!savedSlot.is_null(), "no bonus today");
  const std::uint32_t slot = toUnsigned(savedSlot);  // index of the bonus in the list of six days
  player.session().erase(LoginKey::DAILYBONUS_SLOT);
  player.record["bonuses"] = slot + 1;  // by which the next day's slot is chosen

  const auto& [kind, amount] = game.rules.variables.dailybonus_tab.at(slot);
  if (kind == "SOFTCURRENCY") {
    return {{"softcurrency_gain", amount}, {"softcurrency", player.gain("softcurrency", amount)}};
  }
  if (kind == "LOYALTY_CARD_SHARDS") {
    const Record answer = giveLoyaltyShards(game, player, amount);
    if (!answer.is_null()) return answer;
  }
  return {{"hardcurrency_gain", amount}, {"hardcurrency", player.gain("hardcurrency", amount)}};
}

// Pays the reward of a daily quest. If the player may have seen outdated data, the request contains a price:
// for example, a new day may have begun, at which all completed quests were paid. Clients then expect the
// error "other_price", after which they only update what they show. Any other error would be shown as a
// failure.
static Record collectQuest(const Request& request) {
  DailyQuests& quests = request.player().quests;
  const std::string quest = toText(request["id"]);
  const bool mayBeOutdated = !request["__price"].is_null();
  if (mayBeOutdated) answerErrorUnless(quests.canCollect(quest), "other_price");
  return quests.collect(quest);
}

// Whether the player has earned the achievement with this reward
static bool hasEarned(const Player& player, const std::string& reward) {
  const std::uint32_t earned = toUnsigned(member(player.user(), UserKey::ACHIEVEMENTS));  // a bit for each
  for (std::uint32_t achievement = 0; achievement < AchievementsSet::ACHIEVEMENTS_NUM; ++achievement) {
    const std::uint32_t bit = 1u << achievement;
    if (AchievementsSet::rewardOf(achievement) == reward) return (earned & bit) != 0;
  }
  return false;  // there is no such achievement
}

// Pays the rewards of some achievements. The client shows achievements in rows, and the request names a row
// and the columns in it.
static Record collectAchievements(const Request& request) {
  Player& player = request.player();
  const auto& emeraldsByRow = request.game.rules.variables.ACHIEVEMENT_REWARDS;
  const std::uint32_t row = toUnsigned(request["row_index"]);
  const Record& columns = request["reward_slots"];
  rejectUnless(row < emeraldsByRow.size() && !columns.empty(), "nothing to collect");
  for (const Record& column : columns) {
    const std::string reward = AchievementsSet::rewardID(row, toUnsigned(column));
    rejectUnless(hasEarned(player, reward), "not earned");
    rejectUnless(player.amountOf(reward) == 0, "already rewarded");
    player.addItem(reward);  // this item marks it as collected; the emeralds are paid below
  }
  const auto count = static_cast<std::uint32_t>(columns.size());
  const std::uint32_t emeralds = count * emeraldsByRow[row];
  return {{"hardcurrency_gain", emeralds}, {"hardcurrency", player.gain("hardcurrency", emeralds)}};
}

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
  const std::uint32_t coins = player.earn("softcurrency", reward);  // with the player's bonuses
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
    {"misc: collect_achievement_reward", collectAchievements},
    {"misc: collect_dailybonus", collectDailyBonus},
};
const std::span<const OperationRow> eventOperations = eventRows;

}  // namespace server
