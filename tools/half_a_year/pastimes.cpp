// Battles aren't simulated: they are won as often as real players have won them against the same opponents.
#include "bot.h"
#include "core/cell.h"
#include "core/duel_signature.h"
#include "lobby/rules/enums.h"
#include "lobby/worldmap/places.h"
#include "server/duel_rewards.h"
#include "server/operations.h"

using core::Cell, core::CellWord;
using runtime::member, runtime::Record, runtime::toText;
using server::Player;

// Begins a duel against the computer opponent, which has the same deck.
static std::shared_ptr<server::Duel> beginDuel(Bot& bot) {
  std::shared_ptr<server::Duel> duel;
  bot.game.runTransaction([&] {
    const std::string deck = bot.game.player(bot.id).deck().serialize();
    const Record side = {{"name", ""}, {"rating", 0}, {"deck", deck}, {"hand", Record::array()}};
    const Record battle = {{"session_uuid", "duel"},
                           {"players", {bot.id, "ai"}},
                           {"first_turn_player_index", 0},
                           {bot.id, side},
                           {"ai", side}};
    const server::Duel::Setup setup{
        .battle = runtime::share(battle), .salt = "", .againstBot = true, .version = 0};
    duel = std::make_shared<server::Duel>(bot.game, setup, [](const std::string& /*result*/) {});
  });
  return duel;
}

void duel(Bot& bot) {
  constexpr double minutes = 2.5, chanceOnTheFirstDay = 0.9, laterChance = 0.62;
  const double chance = bot.days() == 1 ? chanceOnTheFirstDay : laterChance;
  const bool isWon = bot.succeeds(chance + bot.habits.skill);
  const std::shared_ptr<server::Duel> duel = beginDuel(bot);
  duel->playedCards[0] = {"c_red_musketer"};  // players who place no card earn nothing
  bot.passTime(minutes);
  bot.changePlayer(isWon ? "duels won" : "duels lost", [&](Player&) {
    server::payForDuel(bot.game, *duel, isWon ? "P1_VICTORY" : "P2_VICTORY", /*bet=*/0);
  });
  bot.countBattle("duels", isWon);
}

bool raid(Bot& bot) {
  constexpr std::size_t index = 2;  // this candidate pays most, even if the player is weak
  constexpr double minutes = 1.2, chance = 0.6;
  const Record found = bot.request("raid: search_candidates", {}, "raids");
  const Record& opponent = found["candidates"][index];
  const Record battle =
      bot.request("raid: choose_opponent", {{"index", index}, {"qvuid", opponent["qvuid"]}}, "raids");
  if (battle.is_null()) return false;
  bot.passTime(minutes);
  const bool isWon = bot.succeeds(chance + bot.habits.skill);
  constexpr bool hasRetreated = false;
  const std::string signature = core::calcSignature({isWon, hasRetreated, battle["salt"]});
  bot.perform("raid: finish", {{"victory", isWon}, {"signature", signature}}, "raids");
  bot.countBattle("raids", isWon);
  return true;
}

void takeTrials(Bot& bot) {
  constexpr double minutes = 2.5, chance = 0.6;
  constexpr int defeatedEnemies = 12;  // in the last trial
  for (const int trial : {2, 1, 0}) {
    if (bot.minutesLeft() < minutes) return;
    const bool isWon = bot.succeeds(chance + bot.habits.skill);
    const Record result = {{"challenge_idx", trial}, {"victory", isWon}, {"extra", defeatedEnemies}};
    const bool wasPossible = bot.perform("portal: challenge_result", result, "portal");
    if (wasPossible) bot.passTime(minutes);
  }
}

// Returns the first card that the player doesn't own, or "".
static std::string firstMissing(Bot& bot, const lobby::ItemIds& cards) {
  for (const std::string& id : cards)
    if (bot.level(id) == 0) return id;
  return "";
}

static void solveGoblinRiddles(Bot& bot) {
  constexpr double chance = 0.6;
  constexpr int riddles = 60;  // in the client's list, from which the server chooses one
  const std::string card = firstMissing(bot, bot.rules.items.goblin_cards);
  if (card.empty()) return;
  const bool hasBegun = bot.perform("misc: start_weeklyevent_goblin_session", {{"nq", riddles}}, "events");
  if (hasBegun && bot.succeeds(chance))
    bot.perform("misc: weeklyevent_goblin_commit_prize", {{"possible_cards", {card}}}, "events");
}

static void playWithWarlock(Bot& bot) {
  const std::string card = firstMissing(bot, bot.rules.items.warlock_cards);
  if (card.empty()) return;
  bot.perform("misc: start_weeklyevent_warlock_session", {{"target_card_id", card}}, "events");
}

void joinEvent(Bot& bot) {
  const std::string type = bot.readPlayer(
      [](const Player& player) { return toText(member(member(player.session(), "weeklyevent"), "type")); });
  if (type == lobby::WeeklyEventType::GOBLINS) solveGoblinRiddles(bot);
  if (type == lobby::WeeklyEventType::WARLOCK) playWithWarlock(bot);
}

bool enterDungeon(Bot& bot) {
  constexpr double minutes = 8, bossChance = 0.35, treasureChance = 0.65;
  constexpr int defeatedEnemies = 15;
  if (!bot.perform("misc: enter_dungeon", {}, "dungeon")) return false;
  bot.passTime(minutes);
  const bool isWon = bot.succeeds(bossChance + bot.habits.skill), hasChest = bot.succeeds(treasureChance);
  bot.perform("misc: exit_dungeon",
              {{"mobs_defeated", defeatedEnemies}, {"boss_defeated", isWon}, {"chest_received", hasChest}},
              "dungeon");
  bot.countBattle("dungeon", isWon);
  return true;
}

// The world map

namespace {

class Exploration {
 public:
  // The first random generator decides what is discovered, the second one only which pictures bosses have.
  explicit Exploration(Bot& bot)
      : bot_(bot),  // `| 1` because a generator with the seed 0 only returns zeros
        encounterRandom_(static_cast<std::uint32_t>(bot.random() | 1)),
        map_(bot.worldMapClock, encounterRandom_,
             runtime::PRNG(static_cast<std::uint32_t>(bot.random() | 1))) {
    std::vector<std::uint32_t> storedCells = load();
    constexpr double nearlyAll = 0.97;
    if (lobby::WorldMap::CountKnownCells(storedCells) >= nearlyAll * map_.size() * map_.size()) {
      bot.perform("worldmap: reset", {}, "world map");
      storedCells = load();
    }
    constexpr std::uint32_t landSeed = 4711;  // fixed, so that each visit finds the same land
    map_.fillup(landSeed, bot.extraChances, storedCells);
  }

  void exploreFor(double minutes) {
    const double minutesLeftAtEnd = bot_.minutesLeft() - minutes;
    discoverCells(minutesLeftAtEnd);
    retryEncounters(minutesLeftAtEnd);
  }

 private:
  // Discovers the nearest cells first. Each costs an exploration point.
  void discoverCells(double minutesLeftAtEnd) {
    const lobby::ServerVariables& variables = bot_.rules.variables;
    const lobby::RegeneratingPool::Rate rate{static_cast<std::uint32_t>(variables.EXPLORATION_POINTS_CAP),
                                             double(variables.EXPLORATION_POINTS_REGEN_SEC)};
    std::uint32_t points =
        bot_.readPlayer([&](const Player& player) { return player.points("expts", rate); });
    for (; points > 0 && bot_.minutesLeft() > minutesLeftAtEnd; --points) {
      const std::optional<core::OffsetCoord> place = nearestDiscoverable();
      if (!place) return;
      discover(*place);
    }
  }

  // Retries bosses that were too strong, and chests for which there was no place.
  void retryEncounters(double minutesLeftAtEnd) {
    for (int row = 0; row < map_.size(); ++row)
      for (int column = 0; column < map_.size(); ++column) {
        if (bot_.minutesLeft() <= minutesLeftAtEnd) return;
        const core::OffsetCoord place{column, row};
        if (hasEncounter(cellAt(place))) visitEncounter(place);
      }
  }

  std::vector<std::uint32_t> load() {
    const Record answer = bot_.request("worldmap: load", {}, "world map");
    const std::string storage = toText(member(answer, "storage"));
    return storage.empty() ? std::vector<std::uint32_t>() : CellWord::unpack(storage);
  }
  Cell cellAt(core::OffsetCoord place) const { return Cell::Decode(map_.storageCell(place.col, place.row)); }
  static bool hasEncounter(const Cell& cell) {
    return cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_ENCOUNTER;
  }

  // Returns the cell that is nearest to the castle, in the middle of the map.
  std::optional<core::OffsetCoord> nearestDiscoverable() const {
    std::optional<core::OffsetCoord> nearest;
    double shortest = std::numeric_limits<double>::infinity();
    for (int row = 0; row < map_.size(); ++row)
      for (int column = 0; column < map_.size(); ++column) {
        const core::OffsetCoord place{column, row};
        if (cellAt(place).state != Cell::STATE_DISCOVERABLE) continue;
        const double distance = lobby::distanceFromCenterWorldspace(place);
        if (distance >= shortest) continue;
        nearest = place;
        shortest = distance;
      }
    return nearest;
  }

  void discover(core::OffsetCoord place) {
    constexpr double minutes = 0.12;
    map_.discoverTile(place.col, place.row);
    bot_.extraChances = map_.extraChances();
    bot_.passTime(minutes);
    sendChanges();
    if (hasEncounter(cellAt(place))) visitEncounter(place);
  }

  void sendChanges() {
    if (map_.storageQueue().empty()) return;
    bot_.perform("worldmap: commit_queue",
                 {{"expts_used", map_.explorationPointsUsed()}, {"queue", map_.storageQueueText()}},
                 "world map");
    map_.flushStorageQueue();
  }

  // Collects a chest or a resource, or fights a boss.
  void visitEncounter(core::OffsetCoord place) {
    const Cell cell = cellAt(place);
    const bool isBoss = cell.encounter == Cell::ENCOUNTER_BOSS;
    if (isBoss) {
      if (!fightBoss(lobby::bossPower(place))) return;
      map_.unlockBossNeighbors(place.col, place.row);
      sendChanges();
    }
    Cell emptied = cell;
    emptied.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
    Record request = descriptionOf(cell, place);
    request["index"] = map_.findEncounterCellIndex(place.col, place.row);
    request["cell"] = CellWord::PackCellWithCoords(emptied.storageValue(), place.col, place.row);
    const Record answer =
        bot_.request("worldmap: consume_encounter", request, isBoss ? "bosses" : "world map");
    const bool isRejected = answer.is_null() || answer.contains("error");
    const bool lacksPlaceForChest = member(answer, "trophy_chest").contains("error");
    if (isRejected || lacksPlaceForChest) return;
    map_.putStorageCellUnsafe(place.col, place.row, emptied.storageValue());  // as on the server
  }

  // Describes an encounter as the server expects it.
  Record descriptionOf(const Cell& cell, core::OffsetCoord place) {
    static constexpr const char *chests[] = {"SMALL", "MEDIUM", "BIG"},
                                *resources[] = {"coins", "catalysts", "emeralds"};
    if (cell.encounter == Cell::ENCOUNTER_CHEST)
      return {{"encounter_type", "chest"}, {"chest_type", chests[cell.encounter_value]}};
    if (cell.encounter == Cell::ENCOUNTER_RESOURCE)
      return {{"encounter_type", "resource"}, {"resource_type", resources[cell.encounter_value]}};
    return {
        {"encounter_type", "boss"}, {"reward", bossRewardOf(cell)}, {"boss_power", lobby::bossPower(place)}};
  }

  // Returns true if the boss is defeated. Avoids bosses that are much too strong.
  bool fightBoss(double power) {
    constexpr double minutes = 2, worthATry = 0.3;
    const double chance = std::clamp(0.85 + (bot_.strength() - 1.2 * power) * 2, 0.05, 0.95);
    if (chance < worthATry) return false;
    bot_.passTime(minutes);
    const bool isWon = bot_.succeeds(chance);
    bot_.countBattle("bosses", isWon);
    return isWon;
  }

  // Returns the resource that the boss gives, or the id of its card. Players who have the card get a key.
  std::string bossRewardOf(const Cell& cell) {
    static constexpr const char* resources[] = {"runes", "chestkeys", "tomes"};
    if (cell.bossReward() < std::size(resources)) return resources[cell.bossReward()];
    const std::string card(map_.getPossibleBossCards(cell.setting_id)[0]);
    return bot_.level(card) > 0 ? "chestkeys" : card;
  }

  Bot& bot_;
  runtime::PRNG encounterRandom_;
  lobby::WorldMap map_;
};

}  // namespace

void explore(Bot& bot, double minutes) { Exploration(bot).exploreFor(minutes); }
