// Raids: a player robs another one, who needn't be online.
#include <algorithm>
#include <cstdlib>
#include <nlohmann/json.hpp>

#include "core/duel_signature.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/user_keys.h"
#include "server/first_clans.h"
#include "server/operations.h"
#include "server/secret.h"
#include "server/trophies.h"

using lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::size_t numSlots = 3;

// Attempts. When the last one is used up, a waiting time begins, after which all are restored.

static std::uint32_t mostAttempts(const Player& player) {
  const lobby::ServerVariables& variables = player.rules.variables;
  return static_cast<std::uint32_t>(variables.RAID_MAX_TRIALS *
                                    (player.vip() ? variables.vip_params.cap_mult : 1));
}

// How many attempts were given back after lost answers, since all attempts were restored
static constexpr char givenBack[] = "raids_given_back";
static constexpr std::uint32_t mostGivenBack = 2;

void refillRaids(Player& player) {
  player.record.erase(givenBack);
  player.user()[UserKey::RAID_TRIALS] = mostAttempts(player);
  player.user().erase(UserKey::RAID_TRIALS_RESET_MS);
}

static void refillInTime(Player& player) {
  const Record& reset = member(player.user(), UserKey::RAID_TRIALS_RESET_MS);
  if (reset.is_number() && player.now + clockTolerance >= toNumber(reset)) refillRaids(player);
}

static void takeAttempt(Player& player) {
  refillInTime(player);
  Record& user = player.user();
  const std::uint32_t left = toUnsigned(user[UserKey::RAID_TRIALS]);
  demand(left > 0, "no attempts left");
  user[UserKey::RAID_TRIALS] = left - 1;
  if (left == 1)
    user[UserKey::RAID_TRIALS_RESET_MS] = player.now + player.rules.variables.RAID_RENEWAL_PERIOD * 60e3;
}

// A lost answer costs no attempt. But players who lose a raid could claim that, too, so only a few are given
// back.
static void giveAttemptBack(Player& player, const std::string&) {
  Record& raid = player.record["raid"];
  if (!raid.contains("salt")) return;
  raid.erase("salt");
  if (increase(player.record[givenBack], 1) > mostGivenBack) return;
  const std::uint32_t left = toUnsigned(player.user()[UserKey::RAID_TRIALS]);
  player.user()[UserKey::RAID_TRIALS] = std::min(left + 1, mostAttempts(player));
  if (left == 0) player.user().erase(UserKey::RAID_TRIALS_RESET_MS);
}

// Restores all attempts for emeralds. This is free if the waiting time is already over.
static Record renewRaids(const Request& request) {
  Player& player = request.player();
  const lobby::ServerVariables& variables = player.rules.variables;
  refillInTime(player);
  const Record& reset = member(player.user(), UserKey::RAID_TRIALS_RESET_MS);
  if (!reset.is_number()) return {{"hardcurrency", player.total("hardcurrency")}};
  const std::uint32_t emeralds = player.pay(
      "hardcurrency",
      lobby::ServerVariables::speedupPrice(static_cast<std::uint32_t>(variables.RAID_TRIAL_SPEEDUP_PRICE),
                                           static_cast<std::uint32_t>(variables.RAID_RENEWAL_PERIOD),
                                           (toNumber(reset) - player.now) * 0.001));
  refillRaids(player);
  return {{"hardcurrency", emeralds}};
}

// Victims

static Record describe(const Game& game, const Player& player) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  Record units = Record::array(), levels = Record::object();
  for (const std::string& card : items.unit_cards) {
    const auto* kind = items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->tierless()) continue;
    if (kind->fused && player.ownsCard(card)) units.push_back(card);
    if (const std::uint32_t level = player.itemNumber(card, ItemKey::LEVEL)) levels[card] = level;
  }
  Record record = {{"qvuid", player.id},
                   {"rating", toUnsigned(member(player.user(), UserKey::RATING))},
                   {"league", player.league()},
                   {"units", units},
                   {"grinds", levels}};
  const Record& shown = member(player.session(), UserKey::PERSONAL_DATA);
  if (const std::string name = toText(member(shown, "name"));
      !name.empty() && name != lobby::UserPersonalData::EMPTY)
    record["name"] = name;
  record["avatar"] = game.pictures.shown(toText(member(shown, "avatar_url")));
  return record;
}

// Loads only those values of another player that `describe` needs.
static Player victim(Game& game, const std::string& id) {
  static constexpr const char* paths[] = {"user.rating", "user.league", "user.inv_items",
                                          "session.personal_data"};
  Record values = game.database.values(Database::Table::players, id, paths);
  Record record = {
      {"user", {{UserKey::RATING, values[0]}, {UserKey::LEAGUE, values[1]}, {UserKey::INV_ITEMS, values[2]}}},
      {"session", {{UserKey::PERSONAL_DATA, values[3]}}}};
  return {game.rules, id, std::move(record), game.clock.unixTime()};
}

// Percentage points that are added to the share of better cards of the next victims. They grow with victories
// and fall with defeats, so that everybody wins about two of three raids.
static constexpr char edge[] = "raid_edge";

static void noteEdge(Player& player, bool victory) {
  const Record& rule = player.rules.value("rules.raid_edge");
  const int now = runtime::toInteger(member(player.record, edge)),
            change = runtime::toInteger(rule[victory ? "victory" : "defeat"]);
  player.record[edge] =
      std::clamp(now + change, runtime::toInteger(rule["limits"][0]), runtime::toInteger(rule["limits"][1]));
}

// Gives a bot the player's own cards. `percent` of them are a level higher; if it is negative, they are a
// level lower.
static void arm(Record& victim, const Record& me, Game& game, int percent) {
  victim["league"] = me["league"];
  victim["units"] = me["units"];
  victim["grinds"] = me["grinds"];
  for (const std::string& card : game.rules.items.unit_cards) {
    const auto* kind = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->tierless() || static_cast<int>(game.pick(100)) >= std::abs(percent)) continue;
    const std::uint32_t level = toUnsigned(member(me["grinds"], card));
    if (percent > 0 && level < lobby::altarMaxLevel(game.rules.variables)) {
      victim["grinds"][card] = level + 1;
    } else if (percent < 0 && level > 0) {
      victim["grinds"][card] = level - 1;
    }
  }
}

static Record searchRaid(const Request& request) {
  static constexpr std::uint32_t reach = 300;  // largest difference between the ratings
  Player& player = request.player();
  Game& game = request.game;
  const Record me = describe(game, player);
  const std::uint32_t rating = toUnsigned(me["rating"]), least = rating - std::min(rating, reach);
  std::vector<Record> victims;
  for (const std::string& id : game.database.playersRated(least, rating + reach, 2 * numSlots)) {
    const bool isDouble = isBot(id) && looksLike(player, id);
    if (id == player.id || isDouble || victims.size() == numSlots) continue;
    victims.push_back(describe(game, victim(game, id)));
  }
  Record names = game.rules.value("rules.opponents");
  // Fills the remaining slots with bots that have no record. Each has a different name.
  while (victims.size() < numSlots) {
    const std::size_t drawn = game.pick(names.size());
    const std::string name = toText(names[drawn]);
    names.erase(drawn);
    const std::string id = player.id.substr(0, player.id.find('@')) + "@~" + name;  // no player has this id
    if (looksLike(player, id) && victims.size() + names.size() >= numSlots) continue;
    Record victim = me;
    victim["name"] = name;
    victim["qvuid"] = id;
    victim["avatar"] = lobby::UserPersonalData::EMPTY;
    victim["rating"] = least + game.pick(2 * reach);
    victims.push_back(std::move(victim));
  }
  // Better victims are in later slots, where there is more to take.
  std::ranges::sort(victims, {}, [](const Record& victim) { return toUnsigned(victim["rating"]); });
  for (std::size_t slot = 0; slot < victims.size(); ++slot) {
    if (toText(victims[slot]["qvuid"]).find("@~") == std::string::npos) continue;
    arm(victims[slot], me, game,
        runtime::toInteger(game.rules.value("rules.raid_stand_ins").at(slot)) +
            runtime::toInteger(member(player.record, edge)));
  }
  player.record["raid"] = {{"victims", Record::array()}};
  for (const Record& victim : victims) player.record["raid"]["victims"].push_back(victim["qvuid"]);
  return {{"candidates", victims}};
}

// The raid. Leaving it costs the attempt, too.

static Record beginRaid(const Request& request) {
  Player& player = request.player();
  Record& raid = player.record["raid"];
  const std::uint32_t slot = toUnsigned(request["index"]);
  const Record& victims = member(raid, "victims");
  demand(slot < victims.size() && victims[slot] == request["qvuid"],
         "the player wasn't offered this opponent");
  if (toUnsigned(member(player.record, givenBack)) == mostGivenBack + 1) {
    increase(player.record[givenBack], 1);  // so that the message is logged only once
    request.game.log.write(
        player.id +
        " has interrupted more raids than a bad connection explains; the attempts aren't refunded");
  }
  takeAttempt(player);
  raid["slot"] = slot;
  raid["salt"] = secretText();
  raid["since"] = player.now;
  const Record me = describe(request.game, player);
  const Record answer = {{"units", me["units"]}, {"grinds", me["grinds"]}, {"salt", raid["salt"]}};
  rememberOpponent(player, toText(request["qvuid"]));
  return answer;
}

static Record endRaid(const Request& request) {
  Player& player = request.player();
  Record& raid = player.record["raid"];
  demand(raid.contains("salt"), "there is no raid");
  const bool victory = request["victory"] == true;
  demand(request["signature"] == core::calcSignature({victory, false, raid["salt"]}), "wrong signature");
  // Milliseconds. A raid has two rounds, but the first one may already decide it.
  constexpr double shortestRaid = 8000;
  demand(!victory || player.now >= toNumber(member(raid, "since")) + shortestRaid,
         "nobody can win this fast");
  raid.erase("salt");
  const std::uint32_t loot =
      lobby::ServerVariables::at(player.rules.variables.REWARD_RAID, toUnsigned(raid["slot"]));
  const std::uint32_t coins = victory ? player.earn("softcurrency", loot) : 0;
  Record answer = {{"softcurrency_gain", coins}, {"softcurrency", player.total("softcurrency")}};
  noteEdge(player, victory);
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
