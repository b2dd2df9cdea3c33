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
  int type = 0;  // 0 a unit cell, 1 a support cell
  int team = 0;
  std::string element;     // required of a unit that is placed here; empty: any
  std::string encounters;  // in a dungeon: one character for each enemy class that can appear here
};

// An object in a dungeon room, as its map describes it.
struct RoomObject {
  enum Kind { tile, chest, key, boss, trigger, trap };
  Kind kind = tile;
  int x = 0, y = 0;
  int type = 0;  // for tiles: how the picture is aligned; 97: an exit
  std::string name;
  double scaleX = 1, scaleY = 1, rotation = 0;  // degrees
  std::string light, properties;
  int width = 0, height = 0;  // of a trigger
  std::string data;           // a trigger's actions
  std::string puzzle;         // the order of elements that a key requires
  std::string source;         // map and cell, for error messages about these texts
};

class Grid {
 public:
  explicit Grid(Game& game) : game_(game) {}

  // Reads the named map, or the one chosen by session and mode. Throws a std::runtime_error that names map
  // and cell.
  void Create(const std::string& altMapName = "");
  void Destroy();

  // Unit cells first, then support cells, both in the order of the map's file. A cell's id is its index in
  // this list; moves and replays refer to it.
  std::vector<CellData> points;
  // Indices into `points` by side of the room: bottom, right, top, left
  std::array<std::vector<int>, 4> startPoints;
  std::vector<RoomObject> roomObjects;

 private:
  std::string mapOfBattle() const;
  void Read(const std::string& mapName, const pugi::xml_document& document);

  Game& game_;
};

}  // namespace battle
