// Raids: a player robs another one, who needn't be online.
#include <nlohmann/json.hpp>

#include "core/duel_signature.h"
#include "lobby/rules/user_keys.h"
#include "server/bots.h"
#include "server/operations.h"
#include "server/raid_attempts.h"
#include "server/raid_victims.h"
#include "server/secret.h"
#include "server/trophies.h"

using lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

// Restores all attempts for emeralds. This is free if the waiting time is already over.
static Record renewRaids(const Request& request) {
  Player& player = request.player();
  const lobby::ServerVariables& variables = player.rules.variables;
  refillRaidsIfDue(player);
  const Record& waitEnd = member(player.user(), UserKey::RAID_TRIALS_RESET_MS);
  const bool isWaiting = waitEnd.is_number();
  if (!isWaiting) return {{"hardcurrency", player.total("hardcurrency")}};

  const auto fullPrice = static_cast<std::uint32_t>(variables.RAID_TRIAL_SPEEDUP_PRICE);
  const auto minutes = static_cast<std::uint32_t>(variables.RAID_RENEWAL_PERIOD);
  const double secondsLeft = (toNumber(waitEnd) - player.now) * 0.001;
  const std::uint32_t price = lobby::ServerVariables::speedupPrice(fullPrice, minutes, secondsLeft);
  const std::uint32_t emeraldsLeft = player.pay("hardcurrency", price);
  refillRaids(player);
  return {{"hardcurrency", emeraldsLeft}};
}

// Offers the player some victims.
static Record searchRaid(const Request& request) {
  Player& player = request.player();
  const std::vector<Record> victims = findVictims(request.game, player);
  Record ids = Record::array();
  for (const Record& victim : victims) ids.push_back(victim["qvuid"]);
  player.record["raid"] = {{"victims", std::move(ids)}};  // `beginRaid` only accepts these
  return {{"candidates", victims}};
}

// The raid. Leaving it costs the attempt, too.

// Called if the client reports that the answer to this request got lost, or that its raid was interrupted.
// Does nothing if another device has begun a new raid since.
static void cancelRaid(Game& game, Player& player, const std::string& requestNumber) {
  Record& raid = player.record["raid"];
  const bool isRunning = raid.contains("salt");
  // In older records, raids have no number.
  const bool isOtherRaid = raid.contains("number") && raid["number"] != requestNumber;
  if (!isRunning || isOtherRaid) return;
  raid.erase("salt");
  refundRaid(game, player);
}

// Begins a raid on one of the victims that `searchRaid` has offered.
static Record beginRaid(const Request& request) {
  Player& player = request.player();
  Record& raid = player.record["raid"];
  const std::uint32_t slot = toUnsigned(request["index"]);
  const Record& victims = member(raid, "victims");
  const bool wasOffered = slot < victims.size() && victims[slot] == request["qvuid"];
  rejectUnless(wasOffered, "the player wasn't offered this opponent");
  payRaid(player);
  raid["slot"] = slot;
  raid["salt"] = randomSecret();  // for the signature of the result
  raid["since"] = player.now;
  raid["number"] = request.number();
  const Record own = describeForRaid(request.game, player);  // "grinds" has the levels of the player's cards
  const Record answer = {{"units", own["units"]}, {"grinds", own["grinds"]}, {"salt", raid["salt"]}};
  rememberOpponent(player, toText(request["qvuid"]));
  return answer;
}

// Pays for the raid. The client signs the result with the "salt" that it got when the raid began.
static Record endRaid(const Request& request) {
  Player& player = request.player();
  Record& raid = player.record["raid"];
  rejectUnless(raid.contains("salt"), "there is no raid");
  const bool victory = request["victory"] == true;
  const bool isDraw = false;  // raids have no draws
  const std::string signature = core::calcSignature({victory, isDraw, raid["salt"]});
  rejectUnless(request["signature"] == signature, "wrong signature");

  // Milliseconds. A raid has two rounds, but the first one may already decide it.
  constexpr double shortestRaid = 8000;
  const double earliestVictory = toNumber(member(raid, "since")) + shortestRaid;
  rejectUnless(!victory || player.now >= earliestVictory, "nobody can win this fast");
  raid.erase("salt");  // ends the raid

  const std::uint32_t slot = toUnsigned(raid["slot"]);
  const std::uint32_t loot = lobby::ServerVariables::itemOrZero(player.rules.variables.REWARD_RAID, slot);
  const std::uint32_t coins = victory ? player.gainWithBonuses("softcurrency", loot) : 0;
  Record answer = {{"softcurrency_gain", coins}, {"softcurrency", player.total("softcurrency")}};
  updateRaidDifficulty(player, victory);
  player.increment(StatisticKey::RAIDS_MADE);
  if (victory) maybeFindTrophyChest(request.game, player, "raid", answer);
  return answer;
}

static constexpr OperationRow raidRows[] = {
    {"raid: search_candidates", searchRaid, OnRepeat::runAgain},
    {"raid: choose_opponent", beginRaid, OnRepeat::sendFirstAnswer, cancelRaid},
    {"raid: finish", endRaid},
    {"raid: speedup_renewal", renewRaids},
};
const std::span<const OperationRow> raidOperations = raidRows;

}  // namespace server
