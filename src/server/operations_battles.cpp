#include "server/operations.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "runtime/text.h"

using lobby::ItemKey, lobby::LoginKey, lobby::StatisticKey, lobby::UserKey;
using platform::StaticConfig::PORTAL_SEAL2_ID, platform::StaticConfig::PORTAL_SEAL3_ID,
    platform::StaticConfig::PORTAL_SEAL_SHARDS;
using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

namespace server {

static Record payCoins(Player& player, std::uint32_t coins) {
  const std::uint32_t earned = player.earn("softcurrency", coins);
  return {{"softcurrency_gain", earned}, {"softcurrency", player.total("softcurrency")}};
}

// Rewards a victory against the computer, unless there wasn't enough time for it. Up to `longestAbsence`
// without a victory counts as such time, since a client may report several victories at once after the server
// was down. If the last victory is in the future, it was saved while the system clock was ahead.
static Record rewardPractice(const Request& request) {
  constexpr double longestAbsence = 5 * 60e3;  // milliseconds
  Player& player = request.player();
  Record& last = player.record["practice_won"];
  const double earliest = player.now - longestAbsence,
               since = last.is_number() && toNumber(last) <= player.now ? std::max(toNumber(last), earliest)
                                                                        : earliest,
               won = since + shortestBattle * 1000;
  demand(won <= player.now, "nobody can win this fast");
  last = won;
  return payCoins(player, request.game.rules.number("rules.practice.coins"));
}

// The dungeon. A run and its treasures are saved until the client reports the exit. The player can have
// beaten at most one enemy per second, and can't have a treasure if the run was shorter than a battle.

// The player can enter this run again for free, unless another device has begun a new one since.
static void keepRun(Player& player, const std::string& number) {
  const Record& run = member(player.record, "dungeon");
  if (member(run, "number") == number) player.session()[LoginKey::DUNGEON_IS_PAID] = true;
}

// The total power of the player's units. The lobby computes the same sum for the health of heroes.
static double powerOfUnits(const Player& player) {
  const lobby::AllItemsDatabase& items = player.rules.items;
  double power = 0;
  for (const std::string& id : items.unit_cards) {
    const auto* kind = items.find<lobby::InventoryUnitCardSKU>(id);
    if (!player.ownsCard(id) || kind->tier > player.league() + 1) continue;
    lobby::InventoryUnitCard card(*kind);
    card.setLevel(player.itemNumber(id, ItemKey::LEVEL));
    power += card.cornersPower();
  }
  return power;
}

// The strength of enemies, for the strongest hero that the player can send. It grows more slowly than the
// hero's health, since the hero's attacks don't get stronger. It has a minimum, since fights against very
// weak enemies might never end.
static double dungeonDifficulty(const Player& player) {
  static constexpr double growth = 0.45;
  const auto rule = [&](const std::string& name) {
    return toNumber(player.rules.value("rules.dungeon." + name));
  };
  double strongest = 0;
  for (std::size_t element = 0; element < lobby::CardElementType::MAX_ELEMENTS; ++element) {
    const std::string name(lobby::CardElementType::names[element].en);
    if (player.clan()->faction() == element || player.itemNumber("dhero_" + name) > 0)
      strongest = std::max(strongest, rule("difficulty." + name));
  }
  return std::max(rule("least_difficulty"), strongest * std::pow(powerOfUnits(player), growth));
}

static Record enterDungeon(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  demand(player.clan(), "only for members of a clan");
  if (player.session().erase(LoginKey::DUNGEON_IS_PAID) > 0 && player.record.contains("dungeon")) {
    player.record["dungeon"]["number"] = request["__once"];
    Record run = player.record["dungeon"];
    run["hardcurrency"] = player.total("hardcurrency");
    return run;
  }
  const std::vector<std::string> known =
      runtime::split(toText(member(player.user(), UserKey::FUSE2_RECIPES)), ";");
  std::vector<std::string> recipes;
  std::ranges::copy_if(game.rules.items.fuse2_cards, std::back_inserter(recipes),
                       [&](const std::string& card) { return !runtime::holds(known, card); });
  const int first = static_cast<int>(game.rules.number("rules.dungeon.first_room")),
            last = static_cast<int>(game.rules.number("rules.dungeon.last_room"));
  const auto anyRoom = [&] { return first + static_cast<int>(game.pick(last - first + 1)); };
  const auto holds = [&](const char* chance) {
    return game.pick(100) < game.rules.number(std::string("rules.dungeon.") + chance);
  };
  // There is a boss, a chest or both, but never in the same room.
  const int boss = !recipes.empty() && holds("boss_chance") ? anyRoom() : -1;
  int chest = boss < 0 || holds("chest_chance") ? anyRoom() : -1;
  if (chest == boss) chest = chest == last ? first : chest + 1;
  const std::uint32_t emeralds = player.pay("hardcurrency", game.rules.variables.DUNGEON_PRICE);
  Record run = {{"boss_encounter_room", boss},
                {"chest_encounter_room", chest},
                {"boss_reward", "recipe"},
                {"target_recipe", recipes.empty() ? "" : recipes[game.pick(recipes.size())]},
                {"difficulty", dungeonDifficulty(player)}};
  player.record["dungeon"] = run;
  player.record["dungeon"]["since"] = player.now;
  player.record["dungeon"]["number"] = request["__once"];
  run["hardcurrency"] = emeralds;
  return run;
}

static Record exitDungeon(const Request& request) {
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  const Record run = member(player.record, "dungeon");
  demand(run.is_object(), "not in the dungeon");
  player.record.erase("dungeon");
  player.session().erase(LoginKey::DUNGEON_IS_PAID);

  const double seconds = (player.now - toNumber(member(run, "since"))) * 0.001;
  const auto most =
      static_cast<std::uint32_t>(std::clamp<double>(seconds, 0, rules.number("rules.dungeon.most_mobs")));
  const std::uint32_t beaten = request.amount("mobs_defeated", most);
  const bool hadTime = seconds >= shortestBattle,
             hasTreasure = request["boss_defeated"] == true || request["chest_received"] == true;
  if (toNumber(request["mobs_defeated"]) > most || (hasTreasure && !hadTime)) {
    request.game.log.write(player.id + " reports more loot from the dungeon than can be found in " +
                           std::to_string(static_cast<int>(seconds)) + " s");
  }
  Record answer = {
      {"mobs_reward", player.earn("softcurrency", beaten * rules.number("rules.dungeon.coins_per_mob"))}};
  if (hadTime && request["boss_defeated"] == true && toInteger(run["boss_encounter_room"]) >= 0) {
    const std::string recipe = toText(run["target_recipe"]),
                      known = toText(member(player.user(), UserKey::FUSE2_RECIPES));
    player.user()[UserKey::FUSE2_RECIPES] = known.empty() ? recipe : known + ";" + recipe;
    answer["recipe_reward"] = recipe;
  }
  if (hadTime && request["chest_received"] == true && toInteger(run["chest_encounter_room"]) >= 0) {
    const std::uint32_t scrolls = rules.number("rules.dungeon.chest_scrolls");
    answer["chest_reward_type"] = "scrolls";
    answer["chest_reward_amount"] = scrolls;
    answer["scrolls"] = player.gain("scrolls", scrolls);
  }
  answer["softcurrency"] = player.total("softcurrency");
  return answer;
}

// The portal. Each trial uses up a seal, and a victory gives a shard of the next one.

static constexpr const char* seals[] = {"", PORTAL_SEAL2_ID,
                                        PORTAL_SEAL3_ID};  // the first seal regenerates by itself

static lobby::RegeneratingPool::Rate whiteShards(const Rules& rules) {
  return {PORTAL_SEAL_SHARDS, static_cast<double>(rules.variables.PORTAL_SHARD_REGEN_PERIOD)};
}

static bool isWhole(const Player& player, std::uint32_t trial) {
  if (trial == 0) return player.points("portal_shard", whiteShards(player.rules)) >= PORTAL_SEAL_SHARDS;
  return player.itemNumber(seals[trial]) >= PORTAL_SEAL_SHARDS;
}

static Record rewardTrial(const Request& request, std::uint32_t trial) {
  Player& player = request.player();
  Game& game = request.game;
  // The reward of the last trial depends on how far the player got. This is the whole way, past twenty
  // enemies.
  constexpr std::uint32_t path = 21;
  const std::uint32_t gone = trial < 2 ? path : std::max(request.amount("extra", path), 1u);
  const auto earned = [&](std::uint32_t whole) { return std::max(whole * gone / path, 1u); };
  Record answer = payCoins(player, earned(toUnsigned(game.rules.value("rules.trials.coins").at(trial))));
  if (trial < 2) {
    player.give(seals[trial + 1]);
    return answer;
  }
  player.increment(StatisticKey::PORTALS_COMPLETED);
  std::vector<std::string> cards;  // cards that the player can still win
  for (const std::string& card : game.rules.items.cards_by_tier[0].units) {
    const auto* kind = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->subtier == lobby::CardSubtierType::SUBTIER_PORTAL && !player.ownsCard(card))
      cards.push_back(card);
  }
  if (cards.empty()) return answer;
  const std::string card = cards[game.pick(cards.size())];
  const std::uint32_t shards = earned(game.rules.number("rules.trials.shards"));
  answer["reward_card_id"] = card;
  if (!giveShards(game, player, card, shards)) {
    answer["reward_shard_id"] = lobby::AllItemsDatabase::ExtractShardId(card);
    answer["reward_shards"] = shards;
  }
  return answer;
}

static Record endTrial(const Request& request) {
  Player& player = request.player();
  const std::uint32_t trial = toUnsigned(request["challenge_idx"]);
  demand(trial < std::size(seals), "no such trial");
  demand(isWhole(player, trial), "the seal isn't complete");
  if (trial == 0) {
    player.user()[UserKey::PORTAL_SHARD_REGEN_START_MS] = player.now;
  } else {
    player.user()[UserKey::INV_ITEMS]["items"].erase(seals[trial]);
  }
  return request["victory"] == true ? rewardTrial(request, trial) : Record::object();
}

// Completes the first seal for emeralds. This is free if the seal has regenerated in the meantime.
static Record completeWhiteSeal(const Request& request) {
  Player& player = request.player();
  if (!isWhole(player, 0)) {
    player.pay("hardcurrency", player.rules.variables.PORTAL_WHITE_SHARD_SPEEDUP_PRICE);
    player.user().erase(UserKey::PORTAL_SHARD_REGEN_START_MS);
  }
  return {{"hardcurrency", player.total("hardcurrency")}};
}

// Duels

static Record enqueue(const Request& request) {
  return request.game.duels.enqueue(request.sender, request.data);
}

static Record leaveQueue(const Request& request) {
  request.game.duels.leave(request.sender);
  return Record::object();
}

// The arena

static Record createOffer(const Request& request) {
  return request.game.arena.create(request.sender, request.data);
}

static Record acceptOffer(const Request& request) {
  return request.game.arena.accept(request.sender, request.data);
}

static Record fetchRoom(const Request& request) { return request.game.arena.room(); }

// Replays. Everybody who knows a duel's id may watch it.
static Record fetchDuel(const Request& request) {
  auto duel = request.game.database.find(Database::Table::duels, toText(request["uuid"]));
  demand(duel.has_value(), "no such duel");
  for (Record& avatar : (*duel)["gamestart"]["av"]) avatar = request.game.pictures.shown(toText(avatar));
  return {{"duel", duel->dump()}};
}

static constexpr OperationRow battleRows[] = {
    {"misc: practice_reward", rewardPractice},
    {"misc: enter_dungeon", enterDungeon, OnRepeat::sendFirstAnswer, keepRun},
    {"misc: exit_dungeon", exitDungeon},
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
