// Raids: a player robs another one, who needn't be online.
#include <algorithm>
#include <cstdlib>
#include <nlohmann/json.hpp>

#include "core/duel_signature.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/user_keys.h"
#include "server/bots.h"
#include "server/counters.h"
#include "server/operations.h"
#include "server/secret.h"
#include "server/trophies.h"

using lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::size_t numSlots = 3;

// Attempts. When the last one is used up, a waiting time begins, after which all are restored.

// Returns how many raids the player can begin before a waiting time. VIP raises this number.
static std::uint32_t mostAttempts(const Player& player) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const std::int32_t factor = player.vip() ? variables.vip_params.cap_mult : 1;
  return static_cast<std::uint32_t>(variables.RAID_MAX_TRIALS * factor);
}

// How often an answer got lost since the last refill, as clients claim. Only the first ones are refunded.
static constexpr char refundClaimsKey[] = "raids_given_back";
static constexpr std::uint32_t mostRefunds = 2;

void refillRaids(Player& player) {
  player.record.erase(refundClaimsKey);  // `giveAttemptBack` counts its few refunds from 0 again
  player.user()[UserKey::RAID_TRIALS] = mostAttempts(player);
  player.user().erase(UserKey::RAID_TRIALS_RESET_MS);
}

// Restores all attempts if the waiting time is over.
static void refillIfDue(Player& player) {
  const Record& waitEnd = member(player.user(), UserKey::RAID_TRIALS_RESET_MS);
  const bool isWaiting = waitEnd.is_number();
  const bool isDue = isWaiting && player.now + clockTolerance >= toNumber(waitEnd);
  if (isDue) refillRaids(player);
}

// Uses up an attempt. If it was the last one, a waiting time begins. Throws a Refusal if there is none.
static void takeAttempt(Player& player) {
  refillIfDue(player);
  Record& user = player.user();
  const std::uint32_t before = toUnsigned(user[UserKey::RAID_TRIALS]);
  rejectUnless(before > 0, "no attempts left");
  const std::uint32_t left = before - 1;
  user[UserKey::RAID_TRIALS] = left;
  const bool wasLast = left == 0;
  if (wasLast) {
    const double wait = player.rules.variables.RAID_RENEWAL_PERIOD * 60e3;  // from minutes to milliseconds
    user[UserKey::RAID_TRIALS_RESET_MS] = player.now + wait;
  }
}

// Called if the client reports that the answer to `beginRaid` got lost. Gives the player the attempt back.
// Players who are losing a raid could make their client report this, too, so only a few are given back.
static void giveAttemptBack(Player& player, const std::string&) {
  Record& raid = player.record["raid"];
  const bool isRunning = raid.contains("salt");
  if (!isRunning) return;
  raid.erase("salt");
  const std::uint32_t claims = increase(player.record[refundClaimsKey], 1);
  if (claims > mostRefunds) return;

  const std::uint32_t left = toUnsigned(player.user()[UserKey::RAID_TRIALS]);
  player.user()[UserKey::RAID_TRIALS] = std::min(left + 1, mostAttempts(player));
  if (left == 0) player.user().erase(UserKey::RAID_TRIALS_RESET_MS);  // no need to wait any more
}

// Restores all attempts for emeralds. This is free if the waiting time is already over.
static Record renewRaids(const Request& request) {
  Player& player = request.player();
  const lobby::ServerVariables& variables = player.rules.variables;
  refillIfDue(player);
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

// Victims

// Returns a player as clients read their opponents in raids. "grinds" has the levels of the cards.
static Record describeForRaid(const Game& game, const Player& player) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  Record fusedUnits = Record::array();
  Record levels = Record::object();
  for (const std::string& card : items.unit_cards) {
    const auto* kind = items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->tierless()) continue;
    if (kind->fused && player.ownsCard(card)) fusedUnits.push_back(card);  // everybody has the others
    const std::uint32_t level = player.itemValue(card, ItemKey::LEVEL);
    if (level > 0) levels[card] = level;
  }
  Record description = {{"qvuid", player.id},
                        {"rating", toUnsigned(member(player.user(), UserKey::RATING))},
                        {"league", player.league()},
                        {"units", fusedUnits},
                        {"grinds", levels}};
  const Record& personalData = member(player.session(), UserKey::PERSONAL_DATA);
  const std::string name = toText(member(personalData, "name"));
  const bool hasName = !name.empty() && name != lobby::UserPersonalData::EMPTY;
  if (hasName) description["name"] = name;
  const std::string picture = toText(member(personalData, "avatar_url"));
  description["avatar"] = game.pictures.allowedOrDefault(picture);
  return description;
}

// Loads only those values of another player that `describeForRaid` needs.
static Player loadVictim(Game& game, const std::string& id) {
  constexpr const char* paths[] = {"user.rating", "user.league", "user.inv_items", "session.personal_data"};
  const Record values = game.database.values(Database::Table::players, id, paths);  // in the same order
  const Record& rating = values[0];
  const Record& league = values[1];
  const Record& items = values[2];
  const Record& personalData = values[3];
  Record record = {
      {"user", {{UserKey::RATING, rating}, {UserKey::LEAGUE, league}, {UserKey::INV_ITEMS, items}}},
      {"session", {{UserKey::PERSONAL_DATA, personalData}}}};
  return {game.rules, id, std::move(record), game.clock.unixTime()};
}

// Percentage points that are added to the share of better cards of the next victims
static constexpr char raidDifficultyKey[] = "raid_edge";

// Victories make the next raids harder, and defeats easier, so that everybody wins about two of three.
static void updateRaidDifficulty(Player& player, bool victory) {
  const Record& rule = player.rules.value("rules.raid_edge");
  const int lowest = runtime::toInteger(rule["limits"][0]);
  const int highest = runtime::toInteger(rule["limits"][1]);
  const int change = runtime::toInteger(rule[victory ? "victory" : "defeat"]);
  const int before = runtime::toInteger(member(player.record, raidDifficultyKey));
  player.record[raidDifficultyKey] = std::clamp(before + change, lowest, highest);
}

// Gives a bot the player's cards, `changedPercent` of them one level higher or, if it is negative, lower.
// Both are descriptions for clients.
static void copyCardsWithLevelChange(const Record& player, Record& bot, Game& game, int changedPercent) {
  for (const char* key : {"league", "units", "grinds"}) bot[key] = player[key];  // "grinds" has the levels
  const std::uint32_t highestLevel = lobby::altarMaxLevel(game.rules.variables);
  for (const std::string& card : game.rules.items.unit_cards) {
    const auto* kind = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->tierless()) continue;
    const int roll = static_cast<int>(game.randomBelow(100));
    const bool isChanged = roll < std::abs(changedPercent);
    if (!isChanged) continue;

    const std::uint32_t level = toUnsigned(member(player["grinds"], card));
    if (changedPercent > 0 && level < highestLevel) {
      bot["grinds"][card] = level + 1;
    } else if (changedPercent < 0 && level > 0) {
      bot["grinds"][card] = level - 1;
    }
  }
}

// Called if too few victims were found. Adds bots to them until each slot has one. These bots have different
// names, and the cards in the player's description. They aren't in the database. Their ratings are random,
// from `lowestRating` up to `ratingRange` points more.
static void addStandIns(Game& game, const Player& player, const Record& playersDescription,
                        std::uint32_t lowestRating, std::uint32_t ratingRange, std::vector<Record>& victims) {
  Record names = game.rules.value("rules.opponents");
  const std::string platform = player.id.substr(0, player.id.find('@'));
  while (victims.size() < numSlots) {
    const std::size_t drawn = game.randomBelow(names.size());
    const std::string name = toText(names[drawn]);
    const std::string id = botId(platform, name);
    names.erase(drawn);  // each name is drawn only once, even if it is skipped below
    const std::size_t emptySlots = numSlots - victims.size();
    const bool areOthersEnough = names.size() >= emptySlots;  // the remaining names
    const bool hasPlayersPicture = looksLike(player, id);
    if (hasPlayersPicture && areOthersEnough) continue;

    Record standIn = playersDescription;
    standIn["name"] = name;
    standIn["qvuid"] = id;
    standIn["avatar"] = lobby::UserPersonalData::EMPTY;
    standIn["rating"] = lowestRating + game.randomBelow(ratingRange);
    victims.push_back(std::move(standIn));
  }
}

// Returns a victim for each slot, with a rating similar to the player's: other players, and bots.
static std::vector<Record> findVictims(Game& game, const Player& player, const Record& playersDescription) {
  static constexpr std::uint32_t reach = 300;  // largest difference between the ratings
  const std::uint32_t rating = toUnsigned(playersDescription["rating"]);
  const std::uint32_t lowest = rating - std::min(rating, reach);
  const std::uint32_t highest = rating + reach;
  constexpr std::size_t mostCandidates = 2 * numSlots;  // more than needed, since some are skipped
  std::vector<Record> victims;
  for (const std::string& id : game.database.playersRated(lowest, highest, mostCandidates)) {
    if (victims.size() == numSlots) break;
    const bool isPlayer = id == player.id;
    const bool isBotWithPlayersPicture = isBot(id) && looksLike(player, id);
    if (isPlayer || isBotWithPlayersPicture) continue;
    const Player victim = loadVictim(game, id);
    victims.push_back(describeForRaid(game, victim));
  }
  addStandIns(game, player, playersDescription, lowest, /*ratingRange=*/2 * reach, victims);
  return victims;
}

// Offers the player some victims. Better ones are in later slots, where there is more to take.
static Record searchRaid(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  const Record playersDescription = describeForRaid(game, player);
  std::vector<Record> victims = findVictims(game, player, playersDescription);
  const auto ratingOf = [](const Record& victim) { return toUnsigned(victim["rating"]); };
  std::ranges::sort(victims, /*comparison=*/{}, ratingOf);

  // All bots get the player's cards. More of these have a higher level in later slots, and after victories.
  const int percentForVictories = runtime::toInteger(member(player.record, raidDifficultyKey));
  Record ids = Record::array();
  for (std::size_t slot = 0; slot < victims.size(); ++slot) {
    const std::string id = toText(victims[slot]["qvuid"]);
    if (isBot(id)) {
      const Record& percentBySlot = game.rules.value("rules.raid_stand_ins");
      const int changedPercent = runtime::toInteger(percentBySlot.at(slot)) + percentForVictories;
      copyCardsWithLevelChange(playersDescription, victims[slot], game, changedPercent);
    }
    ids.push_back(id);
  }
  player.record["raid"] = {{"victims", std::move(ids)}};  // `beginRaid` only accepts these
  return {{"candidates", victims}};
}

// The raid. Leaving it costs the attempt, too.

// Logs once that `giveAttemptBack` has stopped refunding interrupted raids. The player's record contains how
// many refunds were claimed. After logging, this counter is raised by one, so that it isn't logged again.
static void logFirstDeniedRefund(const Request& request) {
  static constexpr std::uint32_t firstDenied = mostRefunds + 1, firstDeniedAndLogged = mostRefunds + 2;
  Player& player = request.player();
  if (toUnsigned(member(player.record, refundClaimsKey)) != firstDenied) return;
  player.record[refundClaimsKey] = firstDeniedAndLogged;
  request.game.log.write(
      player.id + " has interrupted more raids than a bad connection explains; the attempts aren't refunded");
}

// Begins a raid on one of the victims that `searchRaid` has offered.
static Record beginRaid(const Request& request) {
  Player& player = request.player();
  Record& raid = player.record["raid"];
  const std::uint32_t slot = toUnsigned(request["index"]);
  const Record& victims = member(raid, "victims");
  const bool wasOffered = slot < victims.size() && victims[slot] == request["qvuid"];
  rejectUnless(wasOffered, "the player wasn't offered this opponent");
  // If `giveAttemptBack` didn't refund an earlier, interrupted raid, this is logged here, since that function
  // has no access to the log.
  logFirstDeniedRefund(request);
  takeAttempt(player);
  raid["slot"] = slot;
  raid["salt"] = randomSecret();  // for the signature of the result
  raid["since"] = player.now;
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
  const std::uint32_t coins = victory ? player.earn("softcurrency", loot) : 0;
  Record answer = {{"softcurrency_gain", coins}, {"softcurrency", player.total("softcurrency")}};
  updateRaidDifficulty(player, victory);
  player.increment(StatisticKey::RAIDS_MADE);
  if (victory) maybeFindTrophyChest(request.game, player, "raid", answer);
  return answer;
}

static constexpr OperationRow raidRows[] = {
    {"raid: search_candidates", searchRaid, OnRepeat::runAgain},
    {"raid: choose_opponent", beginRaid, OnRepeat::sendFirstAnswer, giveAttemptBack},
    {"raid: finish", endRaid},
    {"raid: speedup_renewal", renewRaids},
};
const std::span<const OperationRow> raidOperations = raidRows;

}  // namespace server
