// Rewards for battles against the computer, which only the client computes, and how players find opponents.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "server/new_cards.h"
#include "server/operations.h"
#include "server/regenerating_points.h"

using lobby::StatisticKey, lobby::UserKey;
using platform::StaticConfig::PORTAL_SEAL2_ID, platform::StaticConfig::PORTAL_SEAL3_ID,
    platform::StaticConfig::PORTAL_SEAL_SHARDS;
using runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// Practice

// Gives the player a reward, and returns the fields of the answer.
static Record rewardCoins(Player& player, std::uint32_t coins) {
  const std::uint32_t earned = player.gainWithBonuses("softcurrency", coins);
  return {{"softcurrency_gain", earned}, {"softcurrency", player.total("softcurrency")}};
}

// Milliseconds before now in which the player may have won battles that aren't rewarded yet
static double usablePracticeTime(const Player& player) {
  constexpr double anHour = 60 * 60e3;
  // New players begin with little time, since anybody can create many players for their rewards.
  constexpr double timeOfNewPlayers = 5 * 60e3;
  const double sinceRegistration = player.gameClockStart() + player.now - player.registrationTime();
  return std::clamp(timeOfNewPlayers + sinceRegistration, timeOfNewPlayers, anHour);
}

// Rewards a victory against the computer. Each uses up 15 s of the player's last hour, since nobody wins
// faster. After an hour without a connection, a client may report many at once: at 10:00, the first one uses
// the time from 9:00:00 to 9:00:15, and the second one the time from there to 9:00:30.
static Record rewardPractice(const Request& request) {
  Player& player = request.player();
  Record& usedUntil = player.record["practice_won"];
  double battleStart = player.now - usablePracticeTime(player);
  // A time in the future was saved while the system clock was ahead.
  const bool isPlausible = usedUntil.is_number() && toNumber(usedUntil) <= player.now;
  if (isPlausible) battleStart = std::max(battleStart, toNumber(usedUntil));

  const double battleEnd = battleStart + shortestBattle * 1000;
  rejectUnless(battleEnd <= player.now, "nobody can win this fast");
  usedUntil = battleEnd;
  return rewardCoins(player, request.game.rules.number("rules.practice.coins"));
}

// The portal has three trials. Each uses up a seal, and a victory gives a shard of the next one.

enum Trial : std::uint32_t { firstTrial, secondTrial, lastTrial };

// Returns the item that a player has for each shard of a later trial's seal. The first seal's shards aren't
// items, since they regenerate.
static const char* sealShards(Trial trial) {
  return trial == secondTrial ? PORTAL_SEAL2_ID : PORTAL_SEAL3_ID;
}

static std::uint32_t shardsOfFirstSeal(const Player& player) {
  const double secondsPerShard = player.rules.variables.PORTAL_SHARD_REGEN_PERIOD;
  return pointsOf(player, "portal_shard", {.cap = PORTAL_SEAL_SHARDS, .period = secondsPerShard});
}

// Whether the seal that opens this trial has all shards
static bool isSealComplete(const Player& player, Trial trial) {
  const bool isFirst = trial == firstTrial;
  const std::uint32_t shards = isFirst ? shardsOfFirstSeal(player) : player.amountOf(sealShards(trial));
  return shards >= PORTAL_SEAL_SHARDS;
}

static void useUpSeal(Player& player, Trial trial) {
  if (trial == firstTrial) {
    player.user()[UserKey::PORTAL_SHARD_REGEN_START_MS] = player.now;  // regenerates from now on
  } else {
    player.user()[UserKey::INV_ITEMS]["items"].erase(sealShards(trial));
  }
}

// Gives the player shards of a random portal card, and adds them to the answer. Players who own all of these
// cards get nothing.
static void giveCardShards(Game& game, Player& player, std::uint32_t shards, Record& answer) {
  const std::vector<std::string> missing =
      player.missingTierlessUnits(lobby::CardSubtierType::SUBTIER_PORTAL);
  if (missing.empty()) return;

  const std::string card = missing[game.randomBelow(missing.size())];
  answer["reward_card_id"] = card;
  const bool isCardComplete = giveShards(game, player, card, shards);
  if (!isCardComplete) {
    answer["reward_shard_id"] = lobby::AllItemsDatabase::ExtractShardId(card);
    answer["reward_shards"] = shards;
  }
}

// Rewards the last trial, in which the player meets twenty enemies. The reward depends on the progress, which
// the client sends as "extra": 1 if no enemy was beaten, 21 if all were.
static Record rewardLastTrial(const Request& request, std::uint32_t coinsForAll) {
  constexpr std::uint32_t mostProgress = 21;
  const std::uint32_t progress = std::max(request.amount("extra", mostProgress), 1u);
  const std::uint32_t shardsForAll = request.game.rules.number("rules.trials.shards");
  const std::uint32_t coins = std::max(coinsForAll * progress / mostProgress, 1u);
  const std::uint32_t shards = std::max(shardsForAll * progress / mostProgress, 1u);

  Player& player = request.player();
  Record answer = rewardCoins(player, coins);
  player.increment(StatisticKey::PORTALS_COMPLETED);
  giveCardShards(request.game, player, shards, answer);
  return answer;
}

// Rewards a victory with coins, and with a shard of the seal that opens the next trial.
static Record rewardTrial(const Request& request, Trial trial) {
  Player& player = request.player();
  const Record& coinsByTrial = request.game.rules.value("rules.trials.coins");
  const std::uint32_t coins = toUnsigned(coinsByTrial.at(trial));
  if (trial == lastTrial) return rewardLastTrial(request, coins);

  Record answer = rewardCoins(player, std::max(coins, 1u));
  const Trial nextTrial = trial == firstTrial ? secondTrial : lastTrial;
  player.addItem(sealShards(nextTrial));  // one of the four shards that open it
  return answer;
}

// Called after a trial. Uses up the seal that has opened it, and rewards a victory.
static Record endTrial(const Request& request) {
  Player& player = request.player();
  const std::uint32_t index = toUnsigned(request["challenge_idx"]);
  rejectUnless(index <= lastTrial, "no such trial");
  const auto trial = static_cast<Trial>(index);
  rejectUnless(request["victory"].is_boolean(), "neither a victory nor a defeat");
  rejectUnless(isSealComplete(player, trial), "the seal isn't complete");
  useUpSeal(player, trial);

  const bool hasWon = request["victory"] == true;
  if (!hasWon) return Record::object();
  return rewardTrial(request, trial);
}

// Completes the first seal for emeralds. This is free if the seal has regenerated in the meantime.
static Record completeWhiteSeal(const Request& request) {
  Player& player = request.player();
  if (!isSealComplete(player, firstTrial)) {
    player.pay("hardcurrency", player.rules.variables.PORTAL_WHITE_SHARD_SPEEDUP_PRICE);
    player.user().erase(UserKey::PORTAL_SHARD_REGEN_START_MS);  // without a start, the seal is complete
  }
  return {{"hardcurrency", player.total("hardcurrency")}};
}

// Duels

// Looks for an opponent.
static Record enqueue(const Request& request) {
  return request.game.duels.enqueue(request.sender, request.data);
}

// Leaves the queue, the arena and the current duel.
static Record leaveQueue(const Request& request) {
  request.game.duels.leave(request.sender);
  return Record::object();
}

// The arena, where players offer duels for a bet

static Record createOffer(const Request& request) {
  return request.game.arena.create(request.sender, request.data);
}

static Record acceptOffer(const Request& request) {
  return request.game.arena.accept(request.sender, request.data);
}

static Record fetchRoom(const Request& request) { return request.game.arena.room(); }

// Returns a saved duel, which the client replays. Everybody who knows a duel's id may watch it.
static Record fetchDuel(const Request& request) {
  auto duel = request.game.database.find(Database::Table::duels, toText(request["uuid"]));
  rejectUnless(duel.has_value(), "no such duel");
  for (Record& picture : (*duel)["gamestart"]["av"]) {  // the pictures of both players
    picture = request.game.pictures.allowedOrDefault(toText(picture));
  }
  return {{"duel", duel->dump()}};
}

static constexpr OperationRow battleRows[] = {
    {"misc: practice_reward", rewardPractice},
    {"portal: challenge_result", endTrial},
    {"portal: speedup_white_seal", completeWhiteSeal},
    {"matchmaker.enqueue", enqueue},
    {"matchmaker.leave_queue", leaveQueue},
    {"arena: createoffer", createOffer},
    {"arena: acceptoffer", acceptOffer},
    {"arena: deleteoffer", leaveQueue},
    {"/arena/command", fetchRoom, OnRepeat::runAgain},
    {"misc: fetch_duel", fetchDuel, OnRepeat::runAgain},
};
const std::span<const OperationRow> battleOperations = battleRows;

}  // namespace server
