#include "battle/dungeon/dungeon.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "battle/card_info.h"
#include "battle/checked_reader.h"
#include "battle/random_numbers.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr std::array classElements{"fire", "water", "earth", "air"};  // by class of the hero
constexpr int usualHealth = 1000;

}  // namespace

// clang-format off
const std::array<DungeonStat, 4> Dungeon::enemiesStats{{
    // hp  mult  damage speed range crit evasion block  cards
    {20,   2,    5,     1,    1,    5,   0,      5,     {"c_red_dwarf", "c_blue_naga", "c_green_golem", "c_yellow_revenant"}},
    {20,   1.25, 15,    1,    2,    2,   0,      0,     {"c_red_goblin", "c_blue_sprite", "c_green_druid", "c_yellow_posessed"}},
    {20,   1.75, 7,     1,    3,    15,  0,      0,     {"c_red_pirate", "c_blue_titan", "c_green_kentaur", "c_yellow_lich"}},
    {20,   1.5,  10,    2,    1,    25,  5,      0,     {"c_red_duelist", "c_blue_valkyrie", "c_green_lizard", "c_yellow_mummy"}},
}};

const std::array<std::array<DungeonStat, 4>, 5> Dungeon::bossesStats{{
    // hp  mult  damage speed range crit evasion block  card
    {{{50,  2,    10,   1,    1,    5,   0,      5,     {"c_red_cerberus"}},
      {50,  1.25, 30,   1,    2,    2,   0,      0,     {"c_blue_unicorn"}},
      {50,  1.75, 15,   1,    3,    15,  0,      0,     {"c_green_cobra"}},
      {50,  1.5,  20,   2,    1,    25,  5,      0,     {"c_yellow_skeleton"}}}},
    {{{110, 2,    11,   1,    1,    6,   0,      7,     {"c_blue_captain"}},
      {110, 1.25, 33,   1,    2,    3,   0,      0,     {"c_red_pyroman"}},
      {110, 1.75, 16,   1,    3,    18,  0,      0,     {"c_green_fetish"}},
      {110, 1.5,  22,   2,    1,    28,  7,      0,     {"c_yellow_faceless"}}}},
    {{{175, 2,    12,   1,    1,    7,   0,      10,    {"c_green_berserk"}},
      {175, 1.25, 36,   1,    2,    3,   0,      0,     {"c_red_ifrit"}},
      {175, 1.75, 18,   1,    3,    20,  0,      0,     {"c_blue_spymaster"}},
      {175, 1.5,  24,   2,    1,    30,  10,     0,     {"c_yellow_succubus"}}}},
    {{{240, 2,    13,   1,    1,    8,   0,      12,    {"c_yellow_viking"}},
      {240, 1.25, 39,   1,    2,    4,   0,      0,     {"c_blue_poseidon"}},
      {240, 1.75, 20,   1,    3,    21,  0,      0,     {"c_green_sentinel"}},
      {240, 1.5,  26,   2,    1,    33,  12,     0,     {"c_red_blacksmith"}}}},
    {{{300, 2,    14,   1,    1,    9,   0,      15,    {"c_green_kong"}},
      {300, 1.25, 42,   1,    2,    5,   0,      0,     {"c_yellow_queen"}},
      {300, 1.75, 21,   1,    3,    23,  0,      0,     {"c_red_phoenix"}},
      {300, 1.5,  28,   2,    1,    35,  15,     0,     {"c_blue_angel"}}}},
}};

// `hp` is the heroes' basic health, which their classes multiply.
static std::array<DungeonStat, 4> heroesStats(int hp) {
  return {{
      // hp mult  damage speed range crit evasion block  card
      {hp,  2,    15,    1,    1,    5,   0,      5,     {"c_red_knight_hero"}},
      {hp,  1.75, 30,    1,    2,    2,   0,      0,     {"c_blue_mage_hero"}},
      {hp,  1.25, 10,    1,    3,    15,  0,      0,     {"c_green_ranger_hero"}},
      {hp,  1.5,  20,    2,    1,    25,  5,      0,     {"c_yellow_assassin_hero"}},
  }};
}
// clang-format on

// Adds the ids of all cards that have these values.
static void addCards(std::vector<std::string>& cards, const std::array<DungeonStat, 4>& classes) {
  for (const DungeonStat& stat : classes) {
    for (const std::string& card : stat.listIDs) cards.push_back(card);
  }
}

std::vector<std::string> Dungeon::heroes() {
  std::vector<std::string> cards;
  addCards(cards, heroesStats(usualHealth));  // the health doesn't affect the ids
  return cards;
}

std::vector<std::string> Dungeon::enemies() {
  std::vector<std::string> cards;
  addCards(cards, enemiesStats);
  for (const auto& tier : bossesStats) addCards(cards, tier);
  return cards;
}

// Whether this is the id of a boss's card
static bool isBoss(const std::string& card) {
  for (const auto& tier : Dungeon::bossesStats) {
    for (const DungeonStat& boss : tier) {
      if (boss.onlyCard() == card) return true;
    }
  }
  return false;
}

// Reads the classes of heroes from a list of their elements, such as ["fire", "air"]. Skips unknown elements.
static std::vector<int> classesOfElements(const runtime::Record& elements) {
  std::vector<int> classes;
  for (const runtime::Record& element : elements) {
    const std::string elementName = runtime::toText(element);
    for (int heroClass = knight; heroClass <= assassin; ++heroClass) {
      if (classElements[heroClass] == elementName) runtime::addOnce(classes, heroClass);
    }
  }
  return classes;
}

// Reads the configuration that the lobby has sent. All values are optional.
Dungeon::Dungeon(const runtime::Record& configuration, const Cards& cards, runtime::Log& log) {
  const CheckedReader reader("dungeon_config");
  const auto value = [&](const char* key) -> const runtime::Record& {
    return runtime::member(configuration, key);  // null if there is no such value
  };
  const auto integerOr = [&](int fallback, const char* key, int least, int most) {
    const bool isSet = !value(key).is_null();
    return isSet ? reader.integer(key, value(key), least, most) : fallback;
  };
  constexpr int mostRooms = 1'000'000, mostHealth = 1'000'000, mostDifficulty = 1000;
  constexpr int noRoom = -1;

  const int heroesHealth = integerOr(usualHealth, "hp", 0, mostHealth);
  playerStats = heroesStats(heroesHealth);
  isTest = runtime::toBoolean(value("test_mode"));
  firstRoom = reader.text("first_room", value("first_room"));
  bossRoom = integerOr(noRoom, "boss_encounter_room", noRoom, mostRooms);
  treasureRoom = integerOr(noRoom, "chest_encounter_room", noRoom, mostRooms);

  const std::string boss = reader.text("boss", value("boss"));
  const bool hasBossRoom = bossRoom != noRoom || isTest;  // in test runs, every room is the boss's
  if (!boss.empty() && hasBossRoom) {
    const bool isKnown = isBoss(boss) && cards.find(boss);
    if (isKnown) {
      bossName = boss;
    } else {
      log.write("There is no boss " + boss + "; the dungeon has no boss");
    }
  }
  if (!bossName.empty()) {
    const std::string reward = reader.text("boss_reward", value("boss_reward"));
    if (reward == "recipe") bossReward = recipe;
  }

  if (!value("difficulty").is_null()) {
    difficulty = runtime::toNumber(value("difficulty"));
    const bool isInRange = difficulty > 0 && difficulty <= mostDifficulty;  // false if it isn't a number
    if (!isInRange) reader.fail("difficulty", "out of range");
  }
  if (value("heroes").is_array()) classesAvailable = classesOfElements(value("heroes"));
}

runtime::RecordPtr Dungeon::RandomConfiguration(RandomNumbers& random) {
  const int tierIndex = random.RandomIndex(bossesStats.size());
  const std::array<DungeonStat, 4>& tier = bossesStats[tierIndex];
  const int bossClass = random.RandomIndex(tier.size());
  const DungeonStat& boss = tier[bossClass];
  const bool isRecipe = random.wholeBetween(0, 1) == 1;

  int treasureRoom = -1;  // there is none; rooms count from 0
  const bool hasTreasureRoom = random.RandomSign() > 0;
  if (hasTreasureRoom) treasureRoom = random.wholeBetween(0, 5);
  return runtime::share({{"boss", boss.onlyCard()},
                         {"boss_encounter_room", 1},
                         {"boss_reward", isRecipe ? "recipe" : "chest"},
                         {"chest_encounter_room", treasureRoom}});
}

double Dungeon::healthScale(int room) const {
  const double roomNumber = 1 + room;  // from 1
  const double evenGrowth = 0.5 * roomNumber;
  const double additionalGrowth = std::pow(0.2 * roomNumber, 2.55);  // matters in later rooms
  return difficulty * (evenGrowth + additionalGrowth);
}

// The factor by which the damage of enemies grows. Rooms count from 0.
double Dungeon::powerScale(int room) const {
  const double evenGrowth = 1 + room;
  const double additionalGrowth = std::pow(0.25 * room, 2.1);  // matters in later rooms
  return difficulty * (evenGrowth + additionalGrowth);
}

}  // namespace battle
