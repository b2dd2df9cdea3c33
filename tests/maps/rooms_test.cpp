// The dungeon's rooms can be completed, and are fair.

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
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
bool contains(const std::vector<Point>& points, const Point& point) {
  return std::ranges::find(points, point) != points.end();
}

constexpr std::array sideNames{"bottom", "right", "top", "left"};  // sides are numbered in this order

// Returns the neighbouring cell on this side.
Point neighbour(const Point& cell, int side) {
  const std::array neighbours{Point{cell.x, cell.y + ROOM_PITCH}, Point{cell.x + ROOM_PITCH, cell.y},
                              Point{cell.x, cell.y - ROOM_PITCH}, Point{cell.x - ROOM_PITCH, cell.y}};
  return neighbours[side];
}

// The shortest distance between a point and a straight path, such as that of an arrow
double distanceFromPath(const Point& point, const Point& from, const Point& to) {
  const double acrossPath = to.x - from.x, downPath = to.y - from.y;
  const double dotProduct = (point.x - from.x) * acrossPath + (point.y - from.y) * downPath;
  const double squaredLength = acrossPath * acrossPath + downPath * downPath;
  // The share of the path after which it is nearest to the point (a projection)
  const double share = std::clamp(dotProduct / std::max(1.0, squaredLength), 0.0, 1.0);
  const double nearestX = from.x + share * acrossPath;
  const double nearestY = from.y + share * downPath;
  return std::hypot(nearestX - point.x, nearestY - point.y);
}

std::vector<std::string> split(const std::string& text, char separator) {
  std::vector<std::string> pieces;
  std::istringstream stream(text);
  std::string piece;
  while (std::getline(stream, piece, separator)) pieces.push_back(piece);
  return pieces;
}

struct Trap {
  std::string name;
  Point at;
  std::vector<Point> path;  // the cells to which a saw moves or a launcher shoots; empty for spikes
};

struct Room {
  std::vector<Point> cells, supports, exits, hazards, triggers, enemies, chests, bosses;
  std::array<std::vector<Point>, 4> entries;  // by side: the cells on which heroes enter from there
  std::map<Point, std::string> elements;      // of the cells in a riddle, such as "ele_fire"
  std::vector<Trap> traps;
  std::string order;  // in which the elements must be visited, such as "0312"; 0 is fire
  // The groups of all objects, and the groups that triggers and notes act on.
  std::set<std::string> groups, targets;

  explicit Room(const std::string& name) {
    pugi::xml_document document;
    EXPECT_TRUE(document.load_file((assets / "maps/dungeon" / (name + ".xml")).c_str()));
    std::vector<pugi::xml_node> nodes;
    for (const pugi::xml_node layer : document.document_element().children("cells")) {
      for (const pugi::xml_node cell : layer.children("cell")) nodes.push_back(cell);
    }
    // Cells come first, because objects refer to them.
    for (const pugi::xml_node& node : nodes) {
      if (!node.attribute("dungeon")) readCell(node);
    }
    for (const pugi::xml_node& node : nodes) {
      if (node.attribute("dungeon")) readObject(node);
    }
  }

  bool hasCellAt(const Point& point) const { return contains(cells, point); }
  std::vector<Point> allEntries() const {
    std::vector<Point> all;
    for (const auto& side : entries) all.insert(all.end(), side.begin(), side.end());
    return all;
  }

 private:
  void readCell(const pugi::xml_node& node) {
    const Point at{node.attribute("x").as_int(), node.attribute("y").as_int()};
    const std::string type = node.attribute("type").value();
    if (type == "0") {
      cells.push_back(at);
      if (node.attribute("encounters")) enemies.push_back(at);
      const std::string element = node.attribute("element").value();
      if (!element.empty()) elements[at] = element;
    } else if (type == "1") {
      supports.push_back(at);
    } else if (type == "99") {  // heroes can enter on this cell
      const std::string side = node.attribute("startpoint").value();
      const auto found = std::ranges::find(sideNames, side);
      ASSERT_NE(found, sideNames.end()) << side;
      entries[found - sideNames.begin()].push_back(at);
    }
  }

  void readObject(const pugi::xml_node& node) {
    const Point at{node.attribute("x").as_int(), node.attribute("y").as_int()};
    const std::string name = node.attribute("name").value();
    std::vector<std::string> properties = split(node.attribute("properties").value(), ';');
    properties.resize(26);  // objects without properties have empty ones
    const std::string group = properties[0], path = properties[8], target = properties[15];
    groups.insert(group);
    targets.insert(target);
    if (name == "boss") {
      bosses.push_back(at);
    } else if (name == "trigger") {
      triggers.push_back(at);
      EXPECT_TRUE(node.attribute("w").as_int() > 0 && node.attribute("h").as_int() > 0);
    } else if (name == "key") {
      const std::string key = node.attribute("key").value();  // such as "key_0312"
      order = key.substr(4);
    } else if (name.starts_with("trap")) {
      Trap trap{name, at, {}};
      for (const std::string& id : split(path, ',')) {
        const size_t index = std::stoul(id);
        ASSERT_LT(index, cells.size());
        trap.path.push_back(cells[index]);
      }
      traps.push_back(trap);
    } else if (std::string(node.attribute("chest").value()) != "0") {
      chests.push_back(at);
    } else {
      EXPECT_TRUE(std::filesystem::exists(assets / "dungeon" / (name + ".png"))) << name;
      const bool isExit = node.attribute("type").as_int() == 97;
      if (isExit) exits.push_back(at);
      const std::set<std::string> hazardTiles{"tile_02_pit", "tile_07_well", "tile_08_vent",
                                              "tile_09_kettle"};
      if (hazardTiles.contains(name)) hazards.push_back(at);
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

// Returns those of the points, such as cells or exits, that are at most one step away from `place`. This can
// be a cell, or the corner of four cells.
std::vector<Point> pointsBeside(const Point& place, const std::vector<Point>& points) {
  std::vector<Point> near;
  for (const Point& point : points) {
    if (distance(point, place) <= ROOM_PITCH) near.push_back(point);
  }
  return near;
}

// Counts the cells that can be reached from the first one. This is a breadth-first search: the loop also
// visits the cells that it adds.
size_t countReachableCells(const Room& room) {
  std::vector<Point> reached{room.cells[0]};
  for (size_t i = 0; i < reached.size(); ++i) {
    for (int side = 0; side < 4; ++side) {
      const Point next = neighbour(reached[i], side);
      if (room.hasCellAt(next) && !contains(reached, next)) reached.push_back(next);
    }
  }
  return reached.size();
}

// Whether a hero can reach a trigger without stepping on an element
bool isTriggerReachableOnPlainCells(const Room& room) {
  std::vector<Point> reached = room.allEntries();
  for (size_t i = 0; i < reached.size(); ++i) {
    if (contains(room.triggers, reached[i])) return true;
    for (int side = 0; side < 4; ++side) {
      const Point next = neighbour(reached[i], side);
      const bool isPlainCell = room.hasCellAt(next) && !room.elements.contains(next);
      if (isPlainCell && !contains(reached, next)) reached.push_back(next);
    }
  }
  return false;
}

// Whether a hero can reach a trigger if he only steps on elements in the order of the room's note. A step on
// a plain cell begins the order again.
bool isTriggerReachableInOrder(const Room& room) {
  constexpr std::array elements{"ele_fire", "ele_water", "ele_earth", "ele_air"};
  struct Step {
    Point cell;
    int visitedElements;  // so far, in the right order
    bool operator==(const Step&) const = default;
  };
  std::vector<Step> reached;
  for (const Point& entry : room.allEntries()) reached.push_back({entry, 0});
  for (size_t i = 0; i < reached.size(); ++i) {
    const auto [cell, visitedElements] = reached[i];
    if (contains(room.triggers, cell)) return true;
    const int nextInOrder = room.order[visitedElements] - '0';  // the order consists of digits
    for (int side = 0; side < 4; ++side) {
      const Point next = neighbour(cell, side);
      if (!room.hasCellAt(next)) continue;
      Step step{next, 0};
      const auto element = room.elements.find(next);
      const bool isPlainCell = element == room.elements.end();
      if (!isPlainCell) {
        const bool isNextInOrder = element->second == elements[nextInOrder];
        if (!isNextInOrder) continue;
        step.visitedElements = (visitedElements + 1) % 4;  // after the last element, the order begins again
      }
      const bool isReachedAlready = std::ranges::find(reached, step) != reached.end();
      if (!isReachedAlready) reached.push_back(step);
    }
  }
  return false;
}

}  // namespace

TEST(Rooms, roomsAreConnectedAndFitTheScreen) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    std::set<int> columns, rows;
    for (const auto* points : {&room.cells, &room.exits}) {
      for (const Point& point : *points) {
        columns.insert(point.x);
        rows.insert(point.y);
      }
    }
    ASSERT_FALSE(columns.empty());
    EXPECT_LE(columns.size(), 9u) << "the room is too wide for the screen";
    EXPECT_LE(rows.size(), 5u) << "the room is too high for the screen";
    const int width = *columns.rbegin() - *columns.begin();  // from the first to the last column
    const int height = *rows.rbegin() - *rows.begin();
    EXPECT_EQ(width, (int(columns.size()) - 1) * ROOM_PITCH) << "the room has an empty column";
    EXPECT_EQ(height, (int(rows.size()) - 1) * ROOM_PITCH) << "the room has an empty row";
    EXPECT_EQ(countReachableCells(room), room.cells.size())
        << "some cells can't be reached from the first one";
  }
}

// Triggers and notes name the groups of objects that they act on.
TEST(Rooms, triggersAndNotesActOnExistingObjects) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    EXPECT_THAT(room.groups, testing::IsSupersetOf(room.targets));
  }
}

// Chests are opened by a trigger. In the treasure room, the chest is the goal of the run, and isn't locked.
TEST(Rooms, onlyRoomsWithALockedChestHaveATrigger) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    const bool hasLockedChest = !room.chests.empty() && name != "dung_treasure";
    const bool hasTrigger = !room.triggers.empty();
    EXPECT_EQ(hasTrigger, hasLockedChest);
  }
}

TEST(Rooms, enemiesAndTrapsAreOutOfReachOfEnteringHeroes) {
  for (const std::string& name : allRooms()) {
    SCOPED_TRACE(name);
    const Room room(name);
    for (const Point& entry : room.allEntries()) {
      for (const auto* enemies : {&room.enemies, &room.bosses}) {
        for (const Point& enemy : *enemies) {
          EXPECT_GT(distance(entry, enemy), ROOM_PITCH) << "an enemy is too near to the entry";
        }
      }
      for (const Trap& trap : room.traps) {
        EXPECT_GT(distance(entry, trap.at), TRAP_REACH) << trap.name << " is too near to the entry";
        Point from = trap.at;
        for (const Point& to : trap.path) {
          EXPECT_GT(distanceFromPath(entry, from, to), TRAP_REACH)
              << trap.name << " moves or shoots past the entry";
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
    int trapsWithPath = 0;
    for (const Trap& trap : room.traps) {
      const bool needsPath = trap.name != "trap_spike";
      if (needsPath) ++trapsWithPath;
      const bool hasPath = !trap.path.empty();
      EXPECT_EQ(hasPath, needsPath) << trap.name;
    }
    EXPECT_LE(trapsWithPath, 2)
        << "the turn waits for each saw and each launcher, so more of them would take too long";
  }
}

// Heroes enter a room from one of four sides. Each entry is a cell, with an exit just outside of it.
TEST(Rooms, eachEntryHasAnExitOfItsOwn) {
  for (const std::string& name : ORDINARY) {
    SCOPED_TRACE(name);
    const Room room(name);
    EXPECT_EQ(room.exits.size(), room.allEntries().size());
    for (int side = 0; side < 4; ++side) {
      for (const Point& entry : room.entries[side]) {
        EXPECT_TRUE(room.hasCellAt(entry));
        const Point exit = neighbour(entry, side);
        EXPECT_TRUE(contains(room.exits, exit)) << "the entry has no exit beside it";
        EXPECT_EQ(pointsBeside(exit, room.cells), std::vector{entry})
            << "the exit should only be reachable from its entry";
      }
    }
  }
}

// Once a hero has entered, the exits beside the entry are closed.
TEST(Rooms, heroesCanLeaveEachRoomByAnotherExit) {
  for (const std::string& name : ORDINARY) {
    SCOPED_TRACE(name);
    const Room room(name);
    for (const Point& entry : room.allEntries()) {
      const size_t closedExits = pointsBeside(entry, room.exits).size();
      EXPECT_LT(closedExits, room.exits.size());
    }
  }
}

TEST(Rooms, moreThanThreeRoomsCanBeEnteredFromEachSide) {
  std::array<int, 4> roomsBySide{};
  for (const std::string& name : ORDINARY) {
    const Room room(name);
    for (int side = 0; side < 4; ++side) {
      const bool canBeEntered = !room.entries[side].empty();
      if (canBeEntered) ++roomsBySide[side];
    }
  }
  EXPECT_THAT(roomsBySide, testing::Each(testing::Gt(3)))
      << "the next room is drawn from these, so fewer of them would often repeat";
}

// These rooms contain one boss or one chest.
TEST(Rooms, bossAndTreasureRoomsCanBeEnteredFromEverySide) {
  for (const std::string& name : allRooms()) {
    const bool isTreasureRoom = name == "dung_treasure";
    const bool isBossRoom = name.starts_with("dung_boss");
    if (!isTreasureRoom && !isBossRoom) continue;
    SCOPED_TRACE(name);
    const Room room(name);
    const std::vector<Point>& goals = isTreasureRoom ? room.chests : room.bosses;
    ASSERT_EQ(goals.size(), 1u);
    EXPECT_TRUE(room.hasCellAt(goals[0]));
    for (const auto& entriesOfSide : room.entries) {
      ASSERT_FALSE(entriesOfSide.empty()) << "heroes can't enter from each side";
      for (const Point& entry : entriesOfSide) {
        EXPECT_TRUE(room.hasCellAt(entry));
        EXPECT_FALSE(entry == goals[0]) << "heroes need a free cell to enter";
      }
    }
  }
}

// One fire boss, the ifrit, places fires on support cells, to weaken heroes on the cells beside them.
TEST(Rooms, fireBossHasRoomForItsFires) {
  const Room room("dung_boss_fire");
  EXPECT_GE(room.supports.size(), 4u) << "with only a few cells for fires, his skill would hardly matter";
  for (const Point& support : room.supports) {
    EXPECT_GE(pointsBeside(support, room.cells).size(), 2u) << "a fire should be beside several cells";
  }
}

// Bosses can be beside a hazard, such as a well or a vent. Among the air bosses, the skeleton can only be
// killed there. Among the water bosses, the angel is invulnerable there. So there should be enough cells of
// both kinds.
TEST(Rooms, hazardsOfBossRoomsTouchAThirdToHalfOfTheCells) {
  for (const char* name : {"dung_boss_water", "dung_boss_air"}) {
    SCOPED_TRACE(name);
    const Room room(name);
    std::set<Point> pointsBesideHazards;
    for (const Point& hazard : room.hazards) {
      const std::vector<Point> near = pointsBeside(hazard, room.cells);
      EXPECT_EQ(near.size(), 4u) << "a hazard should be between four cells";
      pointsBesideHazards.insert(near.begin(), near.end());
    }
    EXPECT_GE(pointsBesideHazards.size() * 3, room.cells.size()) << "less than a third";
    EXPECT_LE(pointsBesideHazards.size() * 2, room.cells.size()) << "more than half";
  }
}

// A note shows an order of the four elements. The only way to the chest's trigger leads over cells with these
// elements, in this order. On a plain cell, the order begins again.
TEST(Rooms, riddlesCanOnlyBeSolvedInTheOrderOfTheNote) {
  for (const char* name : {"dung_9", "dung_13"}) {
    SCOPED_TRACE(name);
    const Room room(name);
    ASSERT_EQ(room.order.size(), 4u) << "the note should name four elements";
    EXPECT_TRUE(isTriggerReachableInOrder(room))
        << "the order of the note doesn't lead to the chest's trigger";
    EXPECT_FALSE(isTriggerReachableOnPlainCells(room))
        << "the trigger can be reached without visiting the elements";
  }
}
