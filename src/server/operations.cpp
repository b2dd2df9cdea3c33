#include "server/operations.h"

#include <algorithm>
#include <map>
#include <nlohmann/json.hpp>

#include "lobby/data/achievements_set.h"
#include "lobby/data/enums.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "server/login_record.h"

using runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber, runtime::toText,
    runtime::toUnsigned;

namespace server {

static Record nothing(const Request&) { return Record::object(); }

// The player and his account

static Record fetchOwnData(const Request& request) {
  Player& player = request.player();
  Record answer =
      loginRecord(*request.game.rules.file, player.record, player.id, request.game.clock.unixTime(), true);
  answer["first_session"] = member(player.record, "logins") == 1;
  return answer;
}

// Others see these.
static std::string address(const std::string& url) {
  static constexpr std::size_t longest = 300;
  static constexpr char own[] = "default://";
  const bool fromWeb = url.starts_with("https://") || url.starts_with("http://");
  const bool shipped = url.starts_with(own) && url.find_first_of("/\\", sizeof own - 1) == std::string::npos;
  return url.size() <= longest && (fromWeb || shipped) ? url : "?";
}

static Record updatePersonalData(const Request& request) {
  static constexpr std::size_t longestName = 40, longestCode = 10;
  Player& player = request.player();
  Record& data = player.session()["personal_data"];
  const bool fixate = request["fixate"] == true;
  const bool isFixed = player.session().contains("last_pdata_set_ms");
  if (const Record& name = request["name"]; name.is_string() && (fixate || !isFixed)) {
    data["name"] = runtime::cut(toText(name), 0, longestName);
  }
  if (request["age"].is_number()) data["age"] = toUnsigned(request["age"]);
  if (!request["gender_woman"].is_null()) data["gender_woman"] = runtime::toBoolean(request["gender_woman"]);
  if (request["lang"].is_string()) data["lang"] = runtime::cut(toText(request["lang"]), 0, longestCode);
  for (const char* url : {"avatar_url", "profile_url"}) {
    if (request[url].is_string()) data[url] = address(toText(request[url]));
  }
  if (fixate) player.session()["last_pdata_set_ms"] = player.now;
  return Record::object();
}

// What anybody may know about a player
static Record fetchPlayer(const Request& request) {
  const std::string id = toText(request["qvuid"]);
  if (!request.game.database.find(Database::Table::players, id)) return {{"error", "unknown_player"}};
  const Player& player = request.game.player(id);
  Record user = Record::object();
  for (const char* key : {"reg_date", "last_login_ms", "rating", "rating_elo", "league", "achievements",
                          "bonus_hp", "clan_tag", "stats", "inv_items"}) {
    if (const Record& value = member(player.user(), key); !value.is_null()) user[key] = value;
  }
  Record answer = {{"user", user.dump()}, {"pdata", member(player.session(), "personal_data").dump()}};
  if (player.vip()) {  // by the clock of the one who asks
    answer["vip_ends_ms"] =
        toNumber(member(player.session(), "vip_ends_ms")) - player.now + request.player().now;
  }
  Record clan = member(player.session(), "clan");
  setDates(clan, request.game.clock.unixTime());
  if (request["fetch_clan"] == true && !clan.is_null()) answer["clan"] = clan.dump();
  return answer;
}

static Record takeTicket(const Request& request) {
  request.game.log.write(request.sender + " asks for help: " + request["text"].dump());
  request.player().user()["last_ticket_sent_ms"] = request.player().now;
  return Record::object();
}

static Record reportError(const Request& request) {
  static constexpr std::size_t longest = 4000;
  request.game.log.write(request.sender +
                         " reports an error: " + runtime::cut(request.data.dump(), 0, longest));
  return Record::object();
}

// What he can't have any more comes in emeralds.
static Record collectDailyBonus(const Request& request) {
  Player& player = request.player();
  const Game& game = request.game;
  const Record slot = member(player.session(), "dailybonus_slot");
  demand(!slot.is_null(), "no bonus today");
  player.session().erase("dailybonus_slot");
  player.record["bonuses"] = toUnsigned(slot) + 1;
  const auto& [kind, amount] = game.rules.variables.dailybonus_tab.at(toUnsigned(slot));
  if (kind == "SOFTCURRENCY") {
    return {{"softcurrency_gain", amount}, {"softcurrency", player.gain("softcurrency", amount)}};
  }
  if (kind == "LOYALTY_CARD_SHARDS") {
    for (const std::string& card : game.rules.items.cards_by_tier[0].units) {
      const auto* unit = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
      if (unit->subtier != lobby::CardSubtierType::SUBTIER_LOYALTY || player.ownsCard(card)) continue;
      player.giveShards(card, amount);
      return {{"card_id", card}, {"shards_gain", amount}};
    }
  }
  return {{"hardcurrency_gain", amount}, {"hardcurrency", player.gain("hardcurrency", amount)}};
}

static Record collectQuest(const Request& request) { return request.player().collect(toText(request["id"])); }

static Record collectAchievements(const Request& request) {
  using lobby::AchievementsSet;
  Player& player = request.player();
  const auto& rewards = request.game.rules.variables.ACHIEVEMENT_REWARDS;
  const std::uint32_t row = toUnsigned(request["row_index"]);
  const Record& slots = request["reward_slots"];
  demand(row < rewards.size() && !slots.empty(), "nothing to collect");
  const std::uint32_t earned = toUnsigned(member(player.user(), "achievements"));
  for (const Record& slot : slots) {
    const std::string reward = AchievementsSet::rewardID(row, toUnsigned(slot));
    std::uint32_t bit = 0;
    while (bit < AchievementsSet::ACHIEVEMENTS_NUM && AchievementsSet::rewardOf(bit) != reward) ++bit;
    demand(bit < AchievementsSet::ACHIEVEMENTS_NUM && earned >> bit & 1, "not earned");
    demand(player.itemNumber(reward) == 0, "paid already");
    player.give(reward);
  }
  const std::uint32_t emeralds = rewards[row] * static_cast<std::uint32_t>(slots.size());
  return {{"hardcurrency_gain", emeralds}, {"hardcurrency", player.gain("hardcurrency", emeralds)}};
}

static Record saveDecks(const Request& request) {
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  for (const char* number : {"1", "2", "3"}) {
    const Record& text = request[("deck_preset" + std::string(number)).c_str()];
    if (text.is_null()) continue;
    lobby::DeckPreset deck(rules.items);
    deck.deserialize(toText(text));
    for (const auto& [id, copies] : deck.allIds()) {
      const auto* card = rules.items.find<lobby::InventoryCardSKU>(id);
      demand(card && player.ownsCard(id), "a card that you don't own");
      demand(copies <= card->limit + player.itemNumber(id, "M"), "too many copies of a card");
    }
    demand(deck.unit_cards_num() <= lobby::DeckPreset::MAX_UNIT_CARDS &&
               deck.total_base_cards_num() <= lobby::DeckPreset::MAX_BASE_CARDS &&
               deck.special_cards_num() <= lobby::DeckPreset::MAX_EXTRA_SPECIAL_CARDS,
           "too many cards");
    player.user()["deck" + std::string(number)] = deck.serialize();
  }
  if (const Record& current = request["curr_deck_preset"]; !current.is_null()) {
    demand(toUnsigned(current) < 3, "no such deck");
    player.user()["curr_deck_preset"] = toUnsigned(current);
  }
  return Record::object();
}

// Tutorial and practice

static Record finalizeTutorial(const Request& request) {
  static const std::map<std::string, int> steps = {{"tut_fd", 15}, {"tut_goldmine", 8}, {"tut_complex", 46}};
  Player& player = request.player();
  const auto stage = steps.find(toText(request["sku_id"]));
  demand(stage != steps.end() && player.itemNumber(stage->first) == 0, "no such stage to finish");
  player.give(stage->first);
  const int done = std::clamp(toInteger(request["steps_done"]), -1, stage->second);  // -1: it was skipped
  const int reward = (done + 1) * request.game.rules.variables.TUTORIAL_STEP_REWARD;
  return {{"softcurrency", player.gain("softcurrency", static_cast<std::uint32_t>(reward))}};
}

static Record payCoins(Player& player, std::uint32_t coins) {
  return {{"softcurrency_gain", coins}, {"softcurrency", player.gain("softcurrency", coins)}};
}

static Record rewardPractice(const Request& request) {
  return payCoins(request.player(), request.game.rules.number("rules.practice.coins"));
}

// The dungeon. Its entry is kept until the exit, with what the run holds.

static Record enterDungeon(const Request& request) {
  Player& player = request.player();
  Game& game = request.game;
  demand(!toText(member(player.user(), "clan_tag")).empty(), "only for clans");
  const std::vector<std::string> known = runtime::split(toText(member(player.user(), "fuse2_recipes")), ";");
  std::vector<std::string> recipes;
  std::ranges::copy_if(game.rules.items.fuse2_cards, std::back_inserter(recipes),
                       [&](const std::string& card) { return !runtime::holds(known, card); });
  const auto room = [&](const char* chance) {
    const std::uint32_t first = game.rules.number("rules.dungeon.first_room");
    const std::uint32_t last = game.rules.number("rules.dungeon.last_room");
    const bool held = game.pick(100) < game.rules.number(std::string("rules.dungeon.") + chance);
    return held ? static_cast<int>(first + game.pick(last - first + 1)) : -1;
  };
  const std::uint32_t emeralds = player.pay("hardcurrency", game.rules.variables.DUNGEON_PRICE);
  Record run = {{"boss_encounter_room", recipes.empty() ? -1 : room("boss_chance")},
                {"chest_encounter_room", room("chest_chance")},
                {"boss_reward", "recipe"},
                {"target_recipe", recipes.empty() ? "" : recipes[game.pick(recipes.size())]},
                {"difficulty", game.rules.of("rules.dungeon.difficulty")}};
  player.record["dungeon"] = run;
  run["hardcurrency"] = emeralds;
  return run;
}

static Record exitDungeon(const Request& request) {
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  const Record run = member(player.record, "dungeon");
  demand(run.is_object(), "not in the dungeon");
  player.record.erase("dungeon");

  const std::uint32_t beaten =
      std::min(toUnsigned(request["mobs_defeated"]), rules.number("rules.dungeon.most_mobs"));
  const std::uint32_t coins = beaten * rules.number("rules.dungeon.coins_per_mob");
  Record answer = {{"mobs_reward", coins}};
  player.gain("softcurrency", coins);
  if (request["boss_defeated"] == true && toInteger(run["boss_encounter_room"]) >= 0) {
    const std::string recipe = toText(run["target_recipe"]),
                      known = toText(member(player.user(), "fuse2_recipes"));
    player.user()["fuse2_recipes"] = known.empty() ? recipe : known + ";" + recipe;
    answer["recipe_reward"] = recipe;
  }
  if (request["chest_received"] == true && toInteger(run["chest_encounter_room"]) >= 0) {
    const std::uint32_t scrolls = rules.number("rules.dungeon.chest_scrolls");
    answer["chest_reward_type"] = "scrolls";
    answer["chest_reward_amount"] = scrolls;
    answer["scrolls"] = player.gain("scrolls", scrolls);
  }
  answer["softcurrency"] = player.total("softcurrency");
  return answer;
}

// The portal. Each trial uses up a seal of four pieces and gives one to the next.

static constexpr std::uint32_t piecesOfSeal = 4;

static lobby::RegeneratingPool::Rate whiteShards(const Rules& rules) {
  return {piecesOfSeal, static_cast<double>(rules.variables.PORTAL_SHARD_REGEN_PERIOD)};
}

static Record endTrial(const Request& request) {
  static constexpr const char* seals[] = {"", "seal2", "seal3"};
  Player& player = request.player();
  Game& game = request.game;
  const std::uint32_t trial = toUnsigned(request["challenge_idx"]);
  demand(trial < std::size(seals), "no such trial");
  if (trial == 0) {
    demand(player.points("portal_shard", whiteShards(game.rules)) >= piecesOfSeal, "the seal isn't whole");
    player.user()["portal_shard_regen_start_ms"] = player.now;
  } else {
    demand(player.itemNumber(seals[trial]) >= piecesOfSeal, "the seal isn't whole");
    player.user()["inv_items"]["items"].erase(seals[trial]);
  }
  if (request["victory"] != true) return Record::object();

  // The last trial pays by how far he came: past twenty enemies, if he beat them all.
  constexpr std::uint32_t path = 21;
  const std::uint32_t gone = trial < 2 ? path : std::clamp(toUnsigned(request["extra"]), 1u, path);
  const auto earned = [&](std::uint32_t whole) { return std::max(whole * gone / path, 1u); };
  Record answer = payCoins(player, earned(toUnsigned(game.rules.of("rules.trials.coins").at(trial))));
  if (trial < 2) {
    player.give(seals[trial + 1]);
    return answer;
  }
  player.count("portals_completed");
  std::vector<std::string> cards;  // that can still be won
  for (const std::string& card : game.rules.items.cards_by_tier[0].units) {
    const auto* kind = game.rules.items.find<lobby::InventoryUnitCardSKU>(card);
    if (kind->subtier == lobby::CardSubtierType::SUBTIER_PORTAL && !player.ownsCard(card))
      cards.push_back(card);
  }
  if (cards.empty()) return answer;
  const std::string card = cards[game.pick(cards.size())];
  const std::uint32_t shards = earned(game.rules.number("rules.trials.shards"));
  answer["reward_card_id"] = card;
  if (!player.giveShards(card, shards)) {
    answer["reward_shard_id"] = lobby::AllItemsDatabase::ExtractShardId(card);
    answer["reward_shards"] = shards;
  }
  return answer;
}

static Record completeWhiteSeal(const Request& request) {
  Player& player = request.player();
  const std::uint32_t price = request.game.rules.variables.PORTAL_WHITE_SHARD_SPEEDUP_PRICE;
  const std::uint32_t emeralds = player.pay("hardcurrency", price);
  player.user().erase("portal_shard_regen_start_ms");
  return {{"hardcurrency", emeralds}};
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

// Replays. Whoever knows a duel's id may see it.
static Record fetchDuel(const Request& request) {
  const auto duel = request.game.database.find(Database::Table::duels, toText(request["uuid"]));
  demand(duel.has_value(), "no such duel");
  return {{"duel", duel->dump()}};
}

Operation findOperation(const std::string& name) {
  static const std::map<std::string, Operation> operations = {
      {"users.fetch_own_data", fetchOwnData},
      {"users.fetch", fetchPlayer},
      {"time.sync", nothing},
      {"push_id.store", nothing},
      {"personal_data.update", updatePersonalData},
      {"misc: support_ticket", takeTicket},
      {"misc: client.uncaught_error", reportError},
      {"misc: consume_quest_reward", collectQuest},
      {"misc: collect_dailybonus", collectDailyBonus},
      {"misc: collect_achievement_reward", collectAchievements},
      {"deck.save", saveDecks},
      {"misc: finalize_tutorial", finalizeTutorial},
      {"misc: practice_reward", rewardPractice},
      {"misc: enter_dungeon", enterDungeon},
      {"misc: exit_dungeon", exitDungeon},
      {"portal: challenge_result", endTrial},
      {"portal: speedup_white_seal", completeWhiteSeal},
      {"worldmap: load", loadWorldMap},
      {"worldmap: reset", resetWorldMap},
      {"worldmap: commit_queue", commitWorldMap},
      {"worldmap: consume_encounter", consumeEncounter},
      {"worldmap: consume_ressurected_boss", consumeRessurectedBoss},
      {"matchmaker.enqueue", enqueue},
      {"matchmaker.leave_queue", leaveQueue},
      {"arena: createoffer", createOffer},
      {"arena: acceptoffer", acceptOffer},
      {"arena: deleteoffer", leaveQueue},
      {"/arena/command", fetchRoom},
      {"raid: search_candidates", searchRaid},
      {"raid: choose_opponent", beginRaid},
      {"raid: finish", endRaid},
      {"raid: speedup_renewal", renewRaids},
      {"misc: fetch_duel", fetchDuel},
  };
  if (name.starts_with("duel: ")) {
    return [](const Request& request) { return request.game.duels.command(request.sender, request.data); };
  }
  const auto found = operations.find(name);
  return found == operations.end() ? nullptr : found->second;
}

}  // namespace server
