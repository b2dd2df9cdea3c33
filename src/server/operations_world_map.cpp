// The player's world map. The server keeps the cells that he has changed, as words in numbered slots; a
// cell's last slot counts.
#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/cell.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"
#include "server/operations.h"
#include "server/trophies.h"

using core::Cell, core::CellWord, runtime::member, runtime::Record, runtime::toInteger, runtime::toNumber,
    runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::size_t mostWords = 1 << 16;

using Words = std::vector<std::uint32_t>;

static Words wordsOf(const Player& player) {
  const Record& words = member(player.record, "worldmap");
  return words.is_array() ? words.get<Words>() : Words();
}

// The last slot of a word's cell, or none
static std::uint32_t* find(Words& words, std::uint32_t word) {
  const auto found = std::find_if(words.rbegin(), words.rend(), [&](std::uint32_t other) {
    return ((other ^ word) & CellWord::COORD_BITS_MASK) == 0;
  });
  return found == words.rend() ? nullptr : &*found;
}

// From here on the client finds things, and tells them with its next commit.
static void beginExploring(Player& player, Record commit = nullptr) {
  player.record["explores"] = {{"since", player.now}, {"last_commit", std::move(commit)}};
}

static Record loadWorldMap(const Request& request) {
  beginExploring(request.player());
  const Words words = wordsOf(request.player());
  if (words.empty()) return Record::object();
  return {{"storage", CellWord::pack(words)}};
}

static Record resetWorldMap(const Request& request) {
  request.player().record.erase("worldmap");
  return Record::object();
}

static lobby::RegeneratingPool::Rate explorationRate(const Player& player) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const int factor = player.vip() ? variables.vip_params.cap_mult : 1;
  return {static_cast<std::uint32_t>(variables.EXPLORATION_POINTS_CAP * factor),
          static_cast<double>(variables.EXPLORATION_POINTS_REGEN_SEC)};
}

// His clan's fountain says how many there can be.
static lobby::RegeneratingPool::Rate revivalRate(const Player& player) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const std::optional<std::uint32_t> level = player.clanBuilding("bld_clanfountain");
  return {level ? static_cast<std::uint32_t>(variables.buildingValue("bld_clanfountain", *level)) : 0,
          static_cast<double>(variables.RESSURECTION_POINTS_REGEN_SEC)};
}

static Record commitWorldMap(const Request& request) {
  Player& player = request.player();
  const std::string changes = toText(request["queue"]);
  std::uint32_t explored = toUnsigned(request["expts_used"]);
  bool revives = request["respt_used"] == true;
  // If an answer got lost, its changes come again, before those that were made since.
  const Record explores = member(player.record, "explores"), &last = member(explores, "last_commit");
  if (last.is_object() && (changes + ";").starts_with(toText(last["queue"]) + ";")) {
    explored -= std::min(explored, toUnsigned(last["expts_used"]));
    revives = revives && last["respt_used"] != true;
  }

  Words words = wordsOf(player);
  std::uint32_t found = 0;  // encounters
  const std::vector<std::string> queue = runtime::split(changes, ";");
  demand(queue.size() % 2 == 0, "a slot without a word");
  for (std::size_t i = 0; i < queue.size(); i += 2) {
    const auto number = [&](std::size_t place) {
      return static_cast<std::uint32_t>(toInteger(std::string_view(queue[place])));
    };
    const std::uint32_t slot = number(i), word = number(i + 1);
    demand(slot <= words.size() && slot < mostWords, "no such slot");
    if (Cell::DecodeContent(CellWord::cell(word)) == Cell::CONTENT_ENCOUNTER) {
      const std::uint32_t* last = find(words, word);
      const std::uint32_t cell = last ? CellWord::cell(*last) : 0;
      if (Cell::DecodeContent(cell) != Cell::CONTENT_ENCOUNTER) {
        demand(Cell::DecodeState(cell) != Cell::STATE_DISCOVERED, "nothing is there any more");
        ++found;
      }
    }
    if (slot == words.size()) {
      words.push_back(word);
    } else {
      words[slot] = word;
    }
  }
  demand(found <= explored, "not enough exploration points");
  const Record& since = member(explores, "since");
  player.spend("expts", explored, explorationRate(player), since.is_null() ? player.now : toNumber(since));
  if (revives) {
    const lobby::RegeneratingPool::Rate revivals = revivalRate(player);
    demand(player.points("respts", revivals) > 0, "no revival points");
    player.spend("respts", 1, revivals, player.now);
    player.count("ressurections");
    Record& revived = player.record["revived_bosses"];
    revived = toUnsigned(revived) + 1;
  }
  player.record["worldmap"] = words;
  beginExploring(
      player,
      {{"queue", changes}, {"expts_used", request["expts_used"]}, {"respt_used", request["respt_used"]}});
  return Record::object();
}

// What lies on the map

// A value between the two of a rule, by the boss's power
static std::uint32_t byPower(const Rules& rules, const char* rule, const Record& power) {
  const Record& range = rules.of(rule);
  const double share = std::clamp(toNumber(power), 0.0, 1.0);
  return static_cast<std::uint32_t>(toNumber(range[0]) + (toNumber(range[1]) - toNumber(range[0])) * share);
}

static Record beatBoss(const Request& request, const Cell& cell) {
  static constexpr const char* rewards[] = {"runes", "chestkeys", "tomes"};
  Player& player = request.player();
  const Rules& rules = request.game.rules;
  const std::uint32_t coins = byPower(rules, "rules.bosses.coins", request["boss_power"]);
  Record answer = {{"softcurrency_gain", coins}, {"softcurrency", player.gain("softcurrency", coins)}};
  std::string reward = toText(request["reward"]);
  if (cell.bossReward() < Cell::ENCOUNTERVALUE_BOSS_CARD_SHARD) {
    demand(reward == rewards[cell.bossReward()], "another reward");
  } else if (reward != "chestkeys") {  // those are for who has the card already
    const auto* card = rules.items.find<lobby::InventoryUnitCardSKU>(reward);
    demand(card && card->subtier == lobby::CardSubtierType::SUBTIER_BOSS && !player.ownsCard(reward),
           "no such card");
    if (giveShards(request.game, player, reward, 1)) answer["card_id"] = reward;
    reward.clear();
  }
  if (!reward.empty()) answer[reward] = player.gain(reward, rules.number("rules.bosses." + reward));
  player.user()["bonus_hp"] = 0;
  player.count("boss_kills");
  if (Record quest = player.progress("daily_boss_fights"); !quest.is_null()) answer["quest_update"] = quest;
  return answer;
}

static Record takeResource(const Request& request, const Cell& cell) {
  static constexpr std::pair<const char*, const char*> resources[] = {
      {"coins", "softcurrency"}, {"catalysts", "catalysts"}, {"emeralds", "hardcurrency"}};
  Player& player = request.player();
  Game& game = request.game;
  demand(cell.encounter_value < std::size(resources), "no such resource");
  const auto& [kind, total] = resources[cell.encounter_value];
  demand(request["resource_type"] == kind, "another resource");
  const Record& range = game.rules.of(std::string("rules.resources.") + kind);
  const std::uint32_t least = toUnsigned(range[0]),
                      gain = least + game.pick(toUnsigned(range[1]) - least + 1);
  Record answer = {{"resource_gain", gain}, {total, player.gain(total, gain)}, {"new_miners", 0}};
  if (game.pick(100) < game.rules.number("rules.resources.miner_chance")) {
    answer["new_miners"] = 1;
    answer["miners"] = player.gain("miners", 1);
  }
  return answer;
}

// Without a place in the warehouse it stays where it is.
static Record takeChest(const Request& request, const Cell& cell, bool& taken) {
  static constexpr const char* sizes[] = {"SMALL", "MEDIUM", "BIG"};
  demand(cell.encounter_value < std::size(sizes), "no such chest");
  const char* size = sizes[cell.encounter_value];
  demand(request["chest_type"] == size, "another chest");
  Record answer = {{"worldmap_chest", true}};
  taken = giveTrophyChest(request.game, request.player(), size, answer);
  return answer;
}

static Record consumeEncounter(const Request& request) {
  Player& player = request.player();
  Words words = wordsOf(player);
  const std::uint32_t slot = toUnsigned(request["index"]);
  demand(slot < words.size() && find(words, words[slot]) == &words[slot], "no such slot");
  const std::uint32_t word = words[slot];
  const Cell cell = Cell::Decode(CellWord::cell(word));
  const std::uint32_t consumed = CellWord::PackCellWithCoords(
      Cell::EncodeContent(CellWord::cell(word), Cell::CONTENT_CONSUMED_ENCOUNTER), CellWord::x(word),
      CellWord::y(word));
  demand(cell.content == Cell::CONTENT_ENCOUNTER && toUnsigned(request["cell"]) == consumed,
         "nothing is there");

  Record answer;
  bool taken = true;
  const Record& type = request["encounter_type"];
  if (cell.encounter == Cell::ENCOUNTER_BOSS && type == "boss") {
    answer = beatBoss(request, cell);
  } else if (cell.encounter == Cell::ENCOUNTER_RESOURCE && type == "resource") {
    answer = takeResource(request, cell);
  } else {
    demand(cell.encounter == Cell::ENCOUNTER_CHEST && type == "chest", "something else is there");
    taken = false;
    answer = takeChest(request, cell, taken);
  }
  if (taken) player.record["worldmap"][slot] = consumed;
  return answer;
}

static Record consumeRessurectedBoss(const Request& request) {
  Player& player = request.player();
  const std::uint32_t revived = toUnsigned(member(player.record, "revived_bosses"));
  demand(revived > 0, "no boss was revived");
  player.record["revived_bosses"] = revived - 1;
  const std::uint32_t honor = byPower(request.game.rules, "rules.bosses.honor", request["boss_power"]);
  player.user()["bonus_hp"] = 0;
  player.count("resboss_kills");
  return {{"honor", player.gain("honor", honor)}, {"honor_gain", honor}};
}

static constexpr OperationRow worldMapRows[] = {
    {"worldmap: load", loadWorldMap},
    {"worldmap: reset", resetWorldMap},
    {"worldmap: commit_queue", commitWorldMap},
    {"worldmap: consume_encounter", consumeEncounter},
    {"worldmap: consume_ressurected_boss", consumeRessurectedBoss},
};
const std::span<const OperationRow> worldMapOperations = worldMapRows;

}  // namespace server
