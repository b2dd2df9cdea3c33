// The map of a battle as a list of cells.
#pragma once

#include <array>
#include <pugixml.hpp>
#include <string>
#include <vector>

namespace battle {

class Game;

struct CellData {
  int x = 0, y = 0;
  enum Type { FOR_UNITS, FOR_SUPPORT } type = FOR_UNITS;
  int team = 0;
  std::string element = {};     // such as "fire"; empty for most cells
  std::string encounters = {};  // in a dungeon: one character for each enemy class that can appear here
};

// An object in a dungeon room, as its map describes it.
struct RoomObject {
  enum Kind { tile, chest, key, boss, trigger, trap };
  Kind kind = tile;
  int x = 0, y = 0;
  int type = 0;  // a tile's kind, which determines how its picture is aligned; 97 is an exit
  std::string name;
  double scaleX = 1, scaleY = 1, rotation = 0;  // rotation in degrees
  std::string light, properties;
  int width = 0, height = 0;  // size of a trigger's area
  std::string data;           // a trigger's actions
  std::string puzzle;         // the order of elements that a note shows (a `key` object), such as "key_0312"
  std::string source;         // names the map and the cell in error messages
};

class Grid {
 public:
  explicit Grid(Game& game) : game_(game) {}

  // Reads the map with this name, or the one that the session and the mode specify. If the map is invalid,
  // throws a std::runtime_error that names the map and the cell.
  void Create(const std::string& altMapName = "");
  void Destroy();

  // Unit cells first, then support cells, both in the order of the map's file. A cell's id is its index in
  // this list; moves and replays refer to it.
  std::vector<CellData> points;
  // Where heroes enter a dungeon room, for each side: bottom, right, top, left. Contains indices into
  // `points`.
  std::array<std::vector<int>, 4> startPoints;
  std::vector<RoomObject> roomObjects;

 private:
  std::string mapOfBattle() const;
  void Read(const std::string& mapName, const pugi::xml_document& document);
  std::vector<int>* startPointsFor(const pugi::xml_node& marker);

  Game& game_;
};

}  // namespace battle
