// Every shipped map follows the rules that its battle mode relies on.

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <pugixml.hpp>
#include <regex>
#include <set>
#include <string>
#include <vector>

#include "tests/folders.h"

namespace {

using testing::IsEmpty;

constexpr int PITCH = 360;            // distance between neighbouring unit cells
constexpr int PLAYER = 0, ENEMY = 1;  // the sides to which unit cells belong

struct Position {
  int y, x;
  auto operator<=>(const Position&) const = default;  // sorts positions row by row, from left to right
};

struct Map {
  std::vector<Position> units, supports;  // cells for units, and support cells for spells
  std::vector<int> teams;                 // the side of each unit cell; PLAYER if both may use it
  bool hasElements = false;

  std::vector<Position> unitsOf(int team) const {
    std::vector<Position> found;
    for (size_t i = 0; i < units.size(); ++i) {
      if (teams[i] == team) found.push_back(units[i]);
    }
    return found;
  }
};

const std::filesystem::path folder = applicationFolder() / "assets/maps";
constexpr const char* duelMaps = "l\\d_.*|mode_(practice|arena|boss\\d?)";  // a pattern for `mapNames`

Map load(const std::string& name) {
  pugi::xml_document document;
  EXPECT_TRUE(document.load_file((folder / (name + ".xml")).c_str()));
  Map map;
  for (const pugi::xml_node cell : document.document_element().child("cells").children("cell")) {
    // A missing coordinate becomes 1, which is on no map's grid.
    const Position position{.y = cell.attribute("y").as_int(1), .x = cell.attribute("x").as_int(1)};
    const std::string type = cell.attribute("type").value();
    const bool isUnitCell = type == "0", isSupportCell = type == "1";
    EXPECT_TRUE(isUnitCell || isSupportCell) << "type " << type;
    if (isUnitCell) {
      map.units.push_back(position);
      map.teams.push_back(cell.attribute("team").as_int());
    } else {
      map.supports.push_back(position);
    }
    if (cell.attribute("element")) map.hasElements = true;
  }
  EXPECT_FALSE(map.units.empty());
  return map;
}

// The names of all maps that match a regular expression
std::vector<std::string> mapNames(const std::string& pattern) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    const std::string name = entry.path().stem();
    if (std::regex_match(name, std::regex(pattern))) names.push_back(name);
  }
  EXPECT_FALSE(names.empty()) << pattern;
  return names;
}

// All possible support cells: every point with at least three unit cells around it.
std::vector<Position> pointsBetween(const std::vector<Position>& units) {
  constexpr int half = PITCH / 2;
  std::map<Position, int> unitsAround;  // the number of unit cells around each of their corners
  for (const Position& unit : units) {
    ++unitsAround[{unit.y - half, unit.x - half}];
    ++unitsAround[{unit.y - half, unit.x + half}];
    ++unitsAround[{unit.y + half, unit.x - half}];
    ++unitsAround[{unit.y + half, unit.x + half}];
  }
  std::vector<Position> supports;
  for (const auto& [position, count] : unitsAround) {
    if (count >= 3) supports.push_back(position);
  }
  return supports;
}

bool areNeighbours(const Position& one, const Position& other) {
  return std::abs(one.x - other.x) + std::abs(one.y - other.y) == PITCH;
}

// Counts the unit cells that can be reached from a cell by steps to neighbouring cells. This is a
// breadth-first search: the loop also visits the cells that it adds.
size_t countReachableFrom(const Position& start, const std::vector<Position>& units) {
  std::vector<Position> reached{start};
  for (size_t i = 0; i < reached.size(); ++i) {
    for (const Position& unit : units) {
      const bool isReachedAlready = std::ranges::find(reached, unit) != reached.end();
      if (areNeighbours(reached[i], unit) && !isReachedAlready) reached.push_back(unit);
    }
  }
  return reached.size();
}

// Whether all cells are multiples of PITCH away from `origin`, both across and down
bool areWholeStepsFrom(const Position& origin, const std::vector<Position>& cells) {
  for (const Position& cell : cells) {
    const bool isInColumn = (cell.x - origin.x) % PITCH == 0;
    const bool isInRow = (cell.y - origin.y) % PITCH == 0;
    if (!isInColumn || !isInRow) return false;
  }
  return true;
}

}  // namespace

TEST(Maps, cellsAreOnAGridAroundTheCentre) {
  for (const std::string& name : mapNames(".*")) {
    SCOPED_TRACE(name);
    const Map map = load(name);
    std::vector<Position> cells = map.units;
    cells.insert(cells.end(), map.supports.begin(), map.supports.end());
    const std::set<Position> differentPositions(cells.begin(), cells.end());
    EXPECT_EQ(differentPositions.size(), cells.size()) << "a position is used twice";

    const auto [left, right] = std::ranges::minmax(cells, {}, &Position::x);
    const auto [top, bottom] = std::ranges::minmax(cells, {}, &Position::y);
    EXPECT_EQ(left.x + right.x, 0) << "the map's centre should be at x = 0";
    EXPECT_EQ(top.y + bottom.y, 0) << "the map's centre should be at y = 0";

    const Position unit = map.units[0];
    const Position betweenUnits{.y = unit.y + PITCH / 2, .x = unit.x + PITCH / 2};
    EXPECT_TRUE(areWholeStepsFrom(unit, map.units));
    EXPECT_TRUE(areWholeStepsFrom(betweenUnits, map.supports))
        << "support cells should be halfway between unit cells";
  }
}

// Both players place units on the same unit cells, and cards that support them on the cells in between.
TEST(Maps, duelMapsAreConnectedAndFitTheScreen) {
  for (const std::string& name : mapNames(duelMaps)) {
    SCOPED_TRACE(name);
    const Map map = load(name);
    EXPECT_TRUE(std::ranges::is_sorted(map.units))
        << "cells should be in reading order, since their order gives their ids";
    EXPECT_EQ(map.supports, pointsBetween(map.units))
        << "there should be a support cell wherever three or four unit cells meet";
    EXPECT_EQ(countReachableFrom(map.units[0], map.units), map.units.size())
        << "all unit cells should be connected";

    const auto [left, right] = std::ranges::minmax(map.units, {}, &Position::x);
    const int width = right.x - left.x;
    const int height = map.units.back().y - map.units.front().y;
    EXPECT_LE(height, 5 * PITCH) << "a duel map should have six rows at most";
    EXPECT_LE(width, height) << "screens are wider than high; the rest of their width is for the hands";
  }
}

TEST(Maps, duelMapsAreFair) {
  for (const std::string& name : mapNames(duelMaps)) {
    SCOPED_TRACE(name);
    const Map map = load(name);
    EXPECT_THAT(map.teams, testing::Each(PLAYER)) << "no cell should be reserved for the enemy";
    EXPECT_FALSE(map.hasElements) << "all cells should admit units of every element";
    // On a map with an odd number of cells, a full board can't end in a tie, which the player would lose
    // against the computer.
    const bool isOdd = map.units.size() % 2 == 1;
    const bool isExempt = name.ends_with("4x4") || name == "l4_hashtag";  // their shapes need an even number
    EXPECT_TRUE(isOdd || isExempt) << map.units.size() << " cells";
  }
}

// The enemies stand in a vertical line on one map (v), and in a horizontal line on the other (h).
TEST(Maps, raidMapsPutEachEnemyBetweenTwoCellsOfThePlayer) {
  const Map vertical = load("mode_raid_v"), horizontal = load("mode_raid_h");
  EXPECT_EQ(vertical.teams, (std::vector{PLAYER, ENEMY, PLAYER,  //
                                         PLAYER, ENEMY, PLAYER,  //
                                         PLAYER, ENEMY, PLAYER}));
  EXPECT_EQ(horizontal.teams, (std::vector{PLAYER, PLAYER, PLAYER,  //
                                           ENEMY, ENEMY, ENEMY,     //
                                           PLAYER, PLAYER, PLAYER}));
  for (const Map& map : {vertical, horizontal}) {
    EXPECT_TRUE(std::ranges::is_sorted(map.units)) << "the cells should be listed row by row";
    EXPECT_EQ(countReachableFrom(map.units[0], map.units), 9u) << "all nine cells should be connected";
    EXPECT_THAT(map.supports, IsEmpty()) << "raids have no spells, so they need no cells for them";
  }
}

// The player's titan is in the centre, on the first cell. The enemies form a square around it, two cells
// away.
TEST(Maps, titanMapSurroundsTheTitanWithEnemies) {
  const Map map = load("mode_titan");
  EXPECT_EQ(map.units[0], (Position{0, 0}));
  EXPECT_EQ(map.unitsOf(PLAYER).size(), 1u);
  const std::vector<Position> enemies = map.unitsOf(ENEMY);
  EXPECT_EQ(enemies.size(), 16u);
  for (const Position& enemy : enemies) {
    const int distanceFromCentre = std::max(std::abs(enemy.x), std::abs(enemy.y));
    EXPECT_EQ(distanceFromCentre, 2 * PITCH);
  }
  EXPECT_TRUE(map.supports.empty());
}

// Neighbours of the same side would strengthen each other, which takes the game a long time to show.
TEST(Maps, neighboursOnTheMortalMapBelongToDifferentSides) {
  const Map map = load("mode_mortal");
  ASSERT_EQ(map.units.size(), 16u);
  for (size_t i = 0; i < map.units.size(); ++i) {
    const auto [y, x] = map.units[i];
    const int steps = (x - map.units[0].x + y - map.units[0].y) / PITCH;  // from the first cell
    EXPECT_EQ(map.teams[i], steps % 2 == 0 ? PLAYER : ENEMY) << "x " << x << ", y " << y;
  }
  EXPECT_TRUE(std::ranges::is_sorted(map.units)) << "the cells should be listed row by row";
  EXPECT_EQ(map.supports, pointsBetween(map.units))
      << "there should be a support cell wherever three or four unit cells meet";
}

// The player fights 20 enemies, one after another. The pairs of cells form a column, the first one at the
// bottom.
TEST(Maps, powerMapPairsTheCellsFromTheBottomUp) {
  const Map map = load("mode_power");
  const std::vector<Position> players = map.unitsOf(PLAYER), enemies = map.unitsOf(ENEMY);
  ASSERT_EQ(players.size(), 20u);
  ASSERT_EQ(enemies.size(), 20u);
  for (int fight = 0; fight < 20; ++fight) {
    const Position& player = players[fight];
    EXPECT_EQ(enemies[fight], (Position{.y = player.y, .x = player.x + PITCH}))
        << "to the right of the player's cell";
    EXPECT_EQ(player, (Position{.y = players[0].y - fight * PITCH, .x = players[0].x}))
        << "above the previous fight";
  }
  EXPECT_THAT(map.supports, IsEmpty()) << "this mode has no spells, so it needs no cells for them";
}

// The tutorial places an imp, a pirate and a duelist on the first three unit cells. Then the player casts a
// spark on the support cell.
TEST(Maps, tutorialMapHasTheCellsThatItsStepsNeed) {
  const Map map = load("tutorial");
  ASSERT_EQ(map.units.size(), 5u) << "tests that play on this map expect the support cell after cells 0 to 4";
  ASSERT_EQ(map.supports.size(), 1u);
  const Position imp = map.units[0], pirate = map.units[1], duelist = map.units[2], spark = map.supports[0];
  const auto distance = [](const Position& a, const Position& b) { return std::hypot(a.x - b.x, a.y - b.y); };
  EXPECT_EQ(pirate, (Position{.y = imp.y + PITCH, .x = imp.x})) << "the pirate should be below the imp";
  EXPECT_EQ(duelist, (Position{.y = pirate.y, .x = pirate.x + PITCH}))
      << "the duelist should be to the right of the pirate";
  const int reach = 400;  // of spells in the game, from centre to centre
  EXPECT_LE(distance(spark, pirate), reach) << "the spark should reach the pirate";
  EXPECT_GT(distance(spark, duelist), reach) << "the spark shouldn't reach the duelist";
}
