// The dungeon's rooms can be completed, and are fair.

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <functional>
#include <map>
#include <pugixml.hpp>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "tests/folders.h"

namespace {

constexpr int ROOM_PITCH = 360;  // distance between neighbouring cells
constexpr int TRAP_REACH = 180;  // the distance at which a trap hits

const std::filesystem::path assets = applicationFolder() / "assets";

struct Point {
  int x, y;
  auto operator<=>(const Point&) const = default;
};
double distance(const Point& a, const Point& b) { return std::hypot(a.x - b.x, a.y - b.y); }
Point neighbour(const Point& cell, int side) {  // `side` is 0 for bottom, 1 right, 2 top, 3 left
  return {cell.x + std::array{0, ROOM_PITCH, 0, -ROOM_PITCH}[side],
          cell.y + std::array{ROOM_PITCH, 0, -ROOM_PITCH, 0}[side]};
}

// The shortest distance between a point and the path of an arrow
double distance(const Point& point, const Point& from, const Point& to) {
  const double length = distance(from, to);
  const double share =
      ((point.x - from.x) * double(to.x - from.x) + (point.y - from.y) * double(to.y - from.y)) /
      std::max(1.0, length * length);
  const double along = std::clamp(share, 0.0, 1.0);
  return std::hypot(from.x + along * (to.x - from.x) - point.x, from.y + along * (to.y - from.y) - point.y);
}

struct Trap {
  std::string name;
  Point at;
  std::vector<Point> path;
};

struct Room {
  std::vector<Point> cells, supports, exits, hazards, triggers, enemies, chests, bosses;
  std::array<std::vector<Point>, 4> starts;
  std::map<Point, std::string> elements;
  std::vector<Trap> traps;
  std::string order;  // the order in which the elements must be visited
  // The groups of all objects, and the groups that triggers and notes act on.
  std::set<std::string> groups, targets;

  explicit Room(const std::string& name) {
    pugi::xml_document document;
    EXPECT_TRUE(document.load_file((assets / "maps/dungeon" / (name + ".xml")).c_str()));
    std::vector<pugi::xml_node> nodes;
    for (const pugi::xml_node layer : document.document_element().children("cells"))
      for (const pugi::xml_node cell : layer.children("cell")) nodes.push_back(cell);
    for (const pugi::xml_node& node : nodes)
      if (!node.attribute("dungeon")) readCell(node);
    for (const pugi::xml_node& node : nodes)
      if (node.attribute("dungeon")) readObject(node);
  }

  bool hasCellAt(const Point& point) const { return std::ranges::find(cells, point) != cells.end(); }
  std::vector<Point> allStarts() const {
    std::vector<Point> all;
    for (const auto& side : starts) all.insert(all.end(), side.begin(), side.end());
    return all;
  }

 private:
  void readCell(const pugi::xml_node& node) {
    const Point at{node.attribute("x").as_int(), node.attribute("y").as_int()};
    const std::string type = node.attribute("type").value(), side = node.attribute("startpoint").value();
    if (type == "1") supports.push_back(at);
    if (type == "99") {
      const std::array sides{"bottom", "right", "top", "left"};
      const auto found = std::ranges::find(sides, side);
      ASSERT_NE(found, sides.end()) << side;
      starts[found - sides.begin()].push_back(at);
    }
    if (type != "0") return;
    cells.push_back(at);
    if (node.attribute("encounters")) enemies.push_back(at);
    if (const std::string element = node.attribute("element").value(); !element.empty())
      elements[at] = element;
  }

  void readObject(const pugi::xml_node& node) {
    const Point at{node.attribute("x").as_int(), node.attribute("y").as_int()};
    const std::string name = node.attribute("name").value();
    std::vector<std::string> fields;
    std::istringstream record(node.attribute("properties").value());
    for (std::string field; std::getline(record, field, ';');) fields.push_back(field);
    fields.resize(26);
    groups.insert(fields[0]);
    targets.insert(fields[15]);
    if (name == "boss") {
      bosses.push_back(at);
    } else if (name == "trigger") {
      triggers.push_back(at);
      EXPECT_TRUE(node.attribute("w").as_int() > 0 && node.attribute("h").as_int() > 0);
    } else if (name == "key") {
      order = std::string(node.attribute("key").value()).substr(4);
    } else if (name.starts_with("trap")) {
      Trap trap{name, at, {}};
      std::istringstream path(fields[8]);
      for (std::string id; std::getline(path, id, ',');) {
        ASSERT_LT(std::stoul(id), cells.size());
        trap.path.push_back(cells[std::stoul(id)]);
      }
      traps.push_back(trap);
    } else if (std::string(node.attribute("chest").value()) != "0") {
      chests.push_back(at);
    } else {
      EXPECT_TRUE(std::filesystem::exists(assets / "dungeon" / (name + ".png"))) << name;
      if (node.attribute("type").as_int() == 97) exits.push_back(at);
      if (std::set<std::string>{"tile_02_pit", "tile_07_well", "tile_08_vent", "tile_09_kettle"}.contains(
              name))
        hazards.push_back(at);
    }
  }
};

const std::vector<std::string> ORDINARY = [] {
  std::vector<std::string> names;
  for (int i = 0; i < 15; ++i) names.push_back("dung_" + std::to_string(i));
  return names;
}();
const std::vector<std::string> BOSS{"dung_boss_fire", "dung_boss_water", "dung_boss_earth", "dung_boss_air"};

std::vector<std::string> allRooms() {
  std::vector<std::string> names = ORDINARY;
  names.insert(names.end(), BOSS.begin(), BOSS.end());
  names.push_back("dung_treasure");
  return names;
}

// Returns the cells beside a point: a cell, or the corner of four cells.
std::vector<Point> cellsBeside(const Point& point, const std::vector<Point>& cells) {
  std::vector<Point> near;
  for (const Point& cell : cells)
    if (distance(cell, point) <= ROOM_PITCH) near.push_back(cell);
  return near;
}

}  // namespace

TEST(Rooms, roomsAreConnectedAndFitTheScreen) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    std::set<int> columns, rows;
    for (const auto* points : {&room.cells, &room.exits})
      for (const Point& cell : *points) columns.insert(cell.x), rows.insert(cell.y);
    ASSERT_FALSE(columns.empty());
    EXPECT_LE(columns.size(), 9u) << "the room is too wide for the screen";
    EXPECT_LE(rows.size(), 5u) << "the room is too high for the screen";
    EXPECT_EQ(*columns.rbegin() - *columns.begin(), (int(columns.size()) - 1) * ROOM_PITCH)
        << "the room has an empty column";
    EXPECT_EQ(*rows.rbegin() - *rows.begin(), (int(rows.size()) - 1) * ROOM_PITCH)
        << "the room has an empty row";

    std::vector<Point> reached{room.cells[0]};
    for (size_t i = 0; i < reached.size(); ++i)
      for (int side = 0; side < 4; ++side)
        if (const Point next = neighbour(reached[i], side);
            room.hasCellAt(next) && std::ranges::find(reached, next) == reached.end())
          reached.push_back(next);
    EXPECT_EQ(reached.size(), room.cells.size()) << "some cells can't be reached from the first one";
  }
}

// Triggers and notes name the groups of objects that they act on.
TEST(Rooms, triggersAndNotesActOnExistingObjects) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    EXPECT_THAT(room.groups, testing::IsSupersetOf(room.targets));
    const bool hasLockedChest = !room.chests.empty() && name != "dung_treasure";
    EXPECT_EQ(hasLockedChest, !room.triggers.empty())
        << "rooms with a locked chest need a trigger that opens it, other rooms none";
  }
}

TEST(Rooms, enemiesAndTrapsAreOutOfReachOfEnteringHeroes) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    for (const Point& start : room.allStarts()) {
      for (const auto* enemies : {&room.enemies, &room.bosses})
        for (const Point& enemy : *enemies)
          EXPECT_GT(distance(start, enemy), ROOM_PITCH) << "an enemy is too near to the entry";
      for (const Trap& trap : room.traps) {
        EXPECT_GT(distance(start, trap.at), TRAP_REACH) << trap.name << " is too near to the entry";
        Point from = trap.at;
        for (const Point& to : trap.path) {
          EXPECT_GT(distance(start, from, to), TRAP_REACH) << trap.name << " moves or shoots past the entry";
          from = to;
        }
      }
    }
  }
}

// Spikes stay where they are. Saws move along a path, and launchers shoot along it.
TEST(Rooms, roomsHaveAtMostTwoTrapsWithAPath) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    const auto isSpike = [](const Trap& trap) { return trap.name == "trap_spike"; };
    EXPECT_LE(std::ranges::count_if(room.traps, std::not_fn(isSpike)), 2)
        << "the turn waits for each saw and each launcher, so more of them would take too long";
    for (const Trap& trap : room.traps) EXPECT_EQ(trap.path.empty(), isSpike(trap)) << trap.name;
  }
}

// Heroes enter a room from one of four sides. Each entry is a cell, with an exit just outside of it.
TEST(Rooms, everyRoomHasAnExitBesidesItsEntry) {
  std::array<int, 4> roomsOfSide{};
  for (const std::string& name : ORDINARY) {
    SCOPED_TRACE(name);
    const Room room(name);
    EXPECT_EQ(room.exits.size(), room.allStarts().size()) << "each exit should belong to one entry";
    for (int side = 0; side < 4; ++side) {
      roomsOfSide[side] += !room.starts[side].empty();
      for (const Point& start : room.starts[side]) {
        EXPECT_TRUE(room.hasCellAt(start));
        const Point exit = neighbour(start, side);
        EXPECT_NE(std::ranges::find(room.exits, exit), room.exits.end()) << "the entry has no exit beside it";
        EXPECT_EQ(cellsBeside(exit, room.cells), std::vector{start})
            << "the exit should only be reachable from its entry";
        EXPECT_LT(cellsBeside(start, room.exits).size(), room.exits.size())
            << "at least one exit should not be beside this entry";
      }
    }
  }
  EXPECT_THAT(roomsOfSide, testing::Each(testing::Gt(3)))
      << "from each side, there should be more than three rooms to choose from";
}

// These rooms contain one boss or one chest.
TEST(Rooms, bossAndTreasureRoomsCanBeEnteredFromEverySide) {
  for (const std::string& name : allRooms()) {
    if (name.find("boss") == std::string::npos && name != "dung_treasure") continue;
    SCOPED_TRACE(name);
    const Room room(name);
    const auto& goals = name == "dung_treasure" ? room.chests : room.bosses;
    ASSERT_EQ(goals.size(), 1u);
    EXPECT_TRUE(room.hasCellAt(goals[0]));
    for (const auto& startsOfSide : room.starts) {
      ASSERT_FALSE(startsOfSide.empty()) << "heroes can't enter from each side";
      for (const Point& start : startsOfSide)
        EXPECT_TRUE(room.hasCellAt(start) && start != goals[0]) << "heroes need a free cell to enter";
    }
  }
}

// One fire boss, the ifrit, places fires on support cells, to weaken heroes on the cells beside them.
TEST(Rooms, fireBossHasRoomForItsFires) {
  const Room room("dung_boss_fire");
  EXPECT_GE(room.supports.size(), 4u);
  for (const Point& support : room.supports) EXPECT_GE(cellsBeside(support, room.cells).size(), 2u);
}

// Each room has a boss whose skill depends on whether it is beside a hazard, such as a well or a vent.
TEST(Rooms, hazardsOfBossRoomsTouchAThirdToHalfOfTheCells) {
  for (const char* name : {"dung_boss_water", "dung_boss_air"}) {
    SCOPED_TRACE(name);
    const Room room(name);
    std::set<Point> cellsBesideHazards;
    for (const Point& hazard : room.hazards) {
      const std::vector<Point> near = cellsBeside(hazard, room.cells);
      EXPECT_EQ(near.size(), 4u) << "a hazard should be between four cells";
      cellsBesideHazards.insert(near.begin(), near.end());
    }
    EXPECT_GE(cellsBesideHazards.size() * 3, room.cells.size()) << "less than a third";
    EXPECT_LE(cellsBesideHazards.size() * 2, room.cells.size()) << "more than half";
  }
}

// A note shows an order of the four elements. The only way to the chest's trigger leads over cells with these
// elements, in this order. On a plain cell, the order begins again.
TEST(Rooms, riddlesCanOnlyBeSolvedInTheOrderOfTheNote) {
  for (const char* name : {"dung_9", "dung_13"}) {
    SCOPED_TRACE(name);
    const Room room(name);
    const std::array elements{"ele_fire", "ele_water", "ele_earth", "ele_air"};
    ASSERT_EQ(room.order.size(), elements.size());
    // Follows all ways that keep to the order. `reached` contains each cell that a hero can reach, and how
    // many elements were visited in the right order by then.
    std::vector<std::pair<Point, int>> reached;
    for (const Point& start : room.allStarts()) reached.emplace_back(start, 0);
    bool isTriggerReached = false;
    for (size_t i = 0; i < reached.size(); ++i) {
      const auto [cell, visitedElements] = reached[i];
      const char* nextElement = elements[room.order[visitedElements] - '0'];  // the order consists of digits
      isTriggerReached |= std::ranges::find(room.triggers, cell) != room.triggers.end();
      for (int side = 0; side < 4; ++side) {
        const Point next = neighbour(cell, side);
        if (!room.hasCellAt(next)) continue;
        const auto element = room.elements.find(next);
        const bool isPlain = element == room.elements.end();
        if (!isPlain && element->second != nextElement) continue;
        const std::pair<Point, int> nextStep{next, isPlain ? 0 : (visitedElements + 1) % 4};
        if (std::ranges::find(reached, nextStep) == reached.end()) reached.push_back(nextStep);
      }
    }
    EXPECT_TRUE(isTriggerReached) << "the order of the note doesn't lead to the chest's trigger";

    std::vector<Point> plain = room.allStarts();  // reached without stepping on an element
    for (size_t i = 0; i < plain.size(); ++i) {
      EXPECT_EQ(std::ranges::find(room.triggers, plain[i]), room.triggers.end())
          << "the trigger can be reached without visiting the elements";
      for (int side = 0; side < 4; ++side)
        if (const Point next = neighbour(plain[i], side); room.hasCellAt(next) &&
                                                          !room.elements.contains(next) &&
                                                          std::ranges::find(plain, next) == plain.end())
          plain.push_back(next);
    }
  }
}
