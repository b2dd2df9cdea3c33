// Battles aren't simulated: they are won as often as real players have won them against the same opponents.
#include "bot.h"
#include "core/cell.h"
#include "core/duel_signature.h"
#include "lobby/rules/enums.h"
#include "lobby/worldmap/places.h"
#include "server/duel_rewards.h"
#include "server/operations.h"
#include "server/regenerating_points.h"

using core::Cell, core::CellWord;
using runtime::member, runtime::Record, runtime::toText;
using server::Player;

// Begins a duel against the computer opponent, which has the same deck. The player has already placed a card,
// since those who place none earn nothing.
static std::shared_ptr<server::Duel> beginDuel(Bot& bot) {
  static const Record state = {{"seconds", 0},      {"turn", 0},
                               {"mover", 0},        {"log", "0,0,turn,c_red_musketer,0,0,;"},
                               {"moves", {"", ""}}, {"ends", {nullptr, nullptr}}};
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
    const auto ignoreEnd = [](const std::string& /*result*/) {};  // this file decides who wins
    duel = std::make_shared<server::Duel>(bot.game, setup, ignoreEnd, state);
  });
  return duel;
}

void duel(Bot& bot) {
  constexpr double minutes = 2.5;
  constexpr double chanceOnTheFirstDay = 0.9;
  constexpr double laterChance = 0.62;
  const double chance = bot.days() == 1 ? chanceOnTheFirstDay : laterChance;
  const bool isWon = bot.succeeds(chance + bot.habits.skill);

  const std::shared_ptr<server::Duel> duel = beginDuel(bot);
  bot.passTime(minutes);
  const char* const purpose = isWon ? "duels won" : "duels lost";
  const char* const result = isWon ? "P1_VICTORY" : "P2_VICTORY";  // the bot is player 1
  bot.changePlayer(purpose, [&](Player&) { server::payForDuel(bot.game, *duel, result, /*bet=*/0); });
  bot.countBattle("duels", isWon);
}

// Plays a raid. The bot adds up its gains and costs for each purpose, here "raids".
bool raid(Bot& bot) {
  const Record found = bot.request("raid: search_candidates", {}, /*purpose=*/"raids");
  constexpr std::size_t index = 2;  // this candidate pays most, even if the player is weak
  const Record& opponent = found["candidates"][index];
  const Record choice = {{"index", index}, {"qvuid", opponent["qvuid"]}};
  const Record battle = bot.request("raid: choose_opponent", choice, /*purpose=*/"raids");
  const bool isPossible = !battle.is_null();
  if (!isPossible) return false;

  constexpr double minutes = 1.2;
  constexpr double chance = 0.6;
  bot.passTime(minutes);
  const bool isWon = bot.succeeds(chance + bot.habits.skill);
  constexpr bool hasRetreated = false;
  const std::string signature = core::calcSignature({isWon, hasRetreated, battle["salt"]});
  bot.perform("raid: finish", {{"victory", isWon}, {"signature", signature}}, /*purpose=*/"raids");
  bot.countBattle("raids", isWon);
  return true;
}

void takeTrials(Bot& bot) {
  constexpr double minutes = 2.5;
  constexpr double chance = 0.6;
  constexpr int defeatedEnemies = 12;  // only counts in the last trial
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
  for (const std::string& id : cards) {
    const bool isOwned = bot.level(id) > 0;
    if (!isOwned) return id;
  }
  return "";
}

// Answers a riddle for shards of a card that the player lacks.
static void solveGoblinRiddles(Bot& bot) {
  const std::string card = firstMissing(bot, bot.rules.items.goblin_cards);
  if (card.empty()) return;
  constexpr int riddles = 60;  // in the client's list, from which the server chooses one
  const bool hasBegun = bot.perform("misc: start_weeklyevent_goblin_session", {{"nq", riddles}}, "events");
  if (!hasBegun) return;

  constexpr double chance = 0.6;
  const bool isSolved = bot.succeeds(chance);
  if (!isSolved) return;
  bot.perform("misc: weeklyevent_goblin_commit_prize", {{"possible_cards", {card}}}, "events");
}

// Plays for shards of a card that the player lacks.
static void playWithWarlock(Bot& bot) {
  const std::string card = firstMissing(bot, bot.rules.items.warlock_cards);
  if (card.empty()) return;
  bot.perform("misc: start_weeklyevent_warlock_session", {{"target_card_id", card}}, "events");
}

void joinEvent(Bot& bot) {
  const std::string type = bot.readPlayer([](const Player& player) {
    const Record& event = member(player.session(), "weeklyevent");  // null if there is none
    return toText(member(event, "type"));
  });
  if (type == lobby::WeeklyEventType::GOBLINS) solveGoblinRiddles(bot);
  if (type == lobby::WeeklyEventType::WARLOCK) playWithWarlock(bot);
}

bool enterDungeon(Bot& bot) {
  const bool isPossible = bot.perform("misc: enter_dungeon", {}, "dungeon");
  if (!isPossible) return false;

  constexpr double minutes = 8;
  constexpr double bossChance = 0.35;
  constexpr double treasureChance = 0.65;
  constexpr int defeatedEnemies = 15;
  bot.passTime(minutes);
  const bool isWon = bot.succeeds(bossChance + bot.habits.skill);
  const bool hasChest = bot.succeeds(treasureChance);
  const Record result = {
      {"mobs_defeated", defeatedEnemies}, {"boss_defeated", isWon}, {"chest_received", hasChest}};
  bot.perform("misc: exit_dungeon", result, "dungeon");
  bot.countBattle("dungeon", isWon);
  return true;
}

// The world map

namespace {

// One visit to the player's own world
class Exploration {
 public:
  // The first random generator decides what is discovered, the second one only which pictures bosses have.
  explicit Exploration(Bot& bot)
      : bot_(bot),  // `| 1` because a generator with the seed 0 only returns zeros
        encounterRandom_(static_cast<std::uint32_t>(bot.random() | 1)),
        map_(bot.worldMapClock, encounterRandom_,
             runtime::PRNG(static_cast<std::uint32_t>(bot.random() | 1))) {
    std::vector<std::uint32_t> storedCells = load();
    const int allCells = map_.size() * map_.size();
    const bool isNearlyExplored = lobby::WorldChanges::CountKnownCells(storedCells) >= 0.97 * allCells;
    if (isNearlyExplored) {  // begins a new world
      bot.perform("worldmap: reset", {}, "world map");
      storedCells = load();
    }
    constexpr std::uint32_t landSeed = 4711;  // fixed, so that each visit finds the same land
    map_.fillup(landSeed, bot.extraChances, storedCells);
  }

  void exploreFor(double minutes) {
    const double minutesLeftAtEnd = bot_.minutesLeft() - minutes;  // of the player's visit to the game
    discoverCells(minutesLeftAtEnd);
    retryEncounters(minutesLeftAtEnd);
  }

 private:
  // Discovers the nearest cells first. Each costs an exploration point.
  void discoverCells(double minutesLeftAtEnd) {
    std::uint32_t points = explorationPoints();
    while (points > 0 && bot_.minutesLeft() > minutesLeftAtEnd) {
      const std::optional<core::OffsetCoord> place = nearestDiscoverable();
      if (!place) return;
      discover(*place);
      --points;
    }
  }

  std::uint32_t explorationPoints() {
    const lobby::ServerVariables& variables = bot_.rules.variables;
    const lobby::RegeneratingPool::Rate rate{
        .cap = static_cast<std::uint32_t>(variables.EXPLORATION_POINTS_CAP),
        .period = static_cast<double>(variables.EXPLORATION_POINTS_REGEN_SEC)};
    return bot_.readPlayer([&](const Player& player) { return server::pointsOf(player, "expts", rate); });
  }

  // Retries bosses that were too strong, and chests for which there was no place.
  void retryEncounters(double minutesLeftAtEnd) {
    for (int row = 0; row < map_.size(); ++row) {
      for (int column = 0; column < map_.size(); ++column) {
        if (bot_.minutesLeft() <= minutesLeftAtEnd) return;
        const core::OffsetCoord place{column, row};
        if (hasEncounter(cellAt(place))) visitEncounter(place);
      }
    }
  }

  // Returns the cells that the server has stored, each with its coordinates.
  std::vector<std::uint32_t> load() {
    const Record answer = bot_.request("worldmap: load", {}, "world map");
    const std::string storage = toText(member(answer, "storage"));
    if (storage.empty()) return {};  // a new world
    return CellWord::unpack(storage);
  }
  Cell cellAt(core::OffsetCoord place) const { return Cell::Decode(map_.storageCell(place.col, place.row)); }
  // Whether there is a boss, a chest or a resource that the player hasn't taken yet
  static bool hasEncounter(const Cell& cell) {
    return cell.state == Cell::STATE_DISCOVERED && cell.content == Cell::CONTENT_ENCOUNTER;
  }

  // Returns the discoverable cell that is nearest to the castle, in the middle of the map. Not set if there
  // is none.
  std::optional<core::OffsetCoord> nearestDiscoverable() const {
    std::optional<core::OffsetCoord> nearest;
    double shortest = std::numeric_limits<double>::infinity();
    for (int row = 0; row < map_.size(); ++row) {
      for (int column = 0; column < map_.size(); ++column) {
        const core::OffsetCoord place{column, row};
        const bool isDiscoverable = cellAt(place).state == Cell::STATE_DISCOVERABLE;
        if (!isDiscoverable) continue;
        const double distance = lobby::distanceFromCenterWorldspace(place);
        if (distance >= shortest) continue;
        nearest = place;
        shortest = distance;
      }
    }
    return nearest;
  }

  void discover(core::OffsetCoord place) {
    constexpr double minutes = 0.12;
    map_.discoverTile(place.col, place.row);
    bot_.extraChances = map_.extraChances();  // for the next visit
    bot_.passTime(minutes);
    sendChanges();
    if (hasEncounter(cellAt(place))) visitEncounter(place);
  }

  // Sends all cells that have changed since the last call to the server.
  void sendChanges() {
    if (map_.changes().storageQueue().empty()) return;
    const Record changes = {{"expts_used", map_.changes().explorationPointsUsed()},
                            {"queue", map_.changes().storageQueueText()}};
    bot_.perform("worldmap: commit_queue", changes, "world map");
    map_.flushStorageQueue();
  }

  // Collects a chest or a resource, or fights a boss.
  void visitEncounter(core::OffsetCoord place) {
    const Cell cell = cellAt(place);
    const bool isBoss = cell.encounter == Cell::ENCOUNTER_BOSS;
    if (isBoss) {
      const bool isDefeated = fightBoss(lobby::bossPower(place));
      if (!isDefeated) return;
      map_.unlockBossNeighbors(place.col, place.row);
      sendChanges();
    }

    Cell emptied = cell;
    emptied.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
    Record request = descriptionOf(cell, place);
    request["index"] = map_.changes().findEncounterCellIndex(place.col, place.row);
    request["cell"] = CellWord::PackCellWithCoords(emptied.storageValue(), place.col, place.row);
    const char* const purpose = isBoss ? "bosses" : "world map";
    const Record answer = bot_.request("worldmap: consume_encounter", request, purpose);
    const bool isRejected = answer.is_null() || answer.contains("error");
    const bool lacksPlaceForChest = member(answer, "trophy_chest").contains("error");
    if (isRejected || lacksPlaceForChest) return;
    map_.putStorageCellUnsafe(place.col, place.row, emptied.storageValue());  // as on the server
  }

  // Describes an encounter as the server expects it.
  Record descriptionOf(const Cell& cell, core::OffsetCoord place) {
    if (cell.encounter == Cell::ENCOUNTER_CHEST) {
      static constexpr const char* sizes[] = {"SMALL", "MEDIUM", "BIG"};
      return {{"encounter_type", "chest"}, {"chest_type", sizes[cell.encounter_value]}};
    }
    if (cell.encounter == Cell::ENCOUNTER_RESOURCE) {
      static constexpr const char* resources[] = {"coins", "catalysts", "emeralds"};
      return {{"encounter_type", "resource"}, {"resource_type", resources[cell.encounter_value]}};
    }
    return {
        {"encounter_type", "boss"}, {"reward", bossRewardOf(cell)}, {"boss_power", lobby::bossPower(place)}};
  }

  // Returns true if the boss is defeated. Avoids bosses that are much too strong. `power` is from 0 to 1.
  bool fightBoss(double power) {
    const double advantage = bot_.strength() - 1.2 * power;
    const double chance = std::clamp(0.85 + advantage * 2, 0.05, 0.95);
    constexpr double worthATry = 0.3;
    if (chance < worthATry) return false;

    constexpr double minutes = 2;
    bot_.passTime(minutes);
    const bool isWon = bot_.succeeds(chance);
    bot_.countBattle("bosses", isWon);
    return isWon;
  }

  // Returns the resource that the boss gives, or the id of its card. Players who have the card get a key.
  std::string bossRewardOf(const Cell& cell) {
    static constexpr const char* resources[] = {"runes", "chestkeys", "tomes"};
    const std::uint32_t reward = cell.bossReward();  // 3 for a card
    const bool isResource = reward < std::size(resources);
    if (isResource) return resources[reward];

    const std::string card(map_.getPossibleBossCards(cell.setting_id)[0]);
    const bool isOwned = bot_.level(card) > 0;
    return isOwned ? "chestkeys" : card;
  }

  Bot& bot_;
  runtime::PRNG encounterRandom_;
  lobby::WorldMap map_;
};

}  // namespace

void explore(Bot& bot, double minutes) { Exploration(bot).exploreFor(minutes); }
