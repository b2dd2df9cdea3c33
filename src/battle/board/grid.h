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
  std::string element;     // that a unit needs to be placed here
  std::string encounters;  // in a dungeon: a character for each enemy class that may stand here
};

// What else a dungeon room holds, as its map states it.
struct RoomObject {
  enum Kind { tile, chest, key, boss, trigger, trap };
  Kind kind = tile;
  int x = 0, y = 0;
  int type = 0;  // how a tile's picture lies on its point
  std::string name;
  double scaleX = 1, scaleY = 1, rotation = 0;  // degrees
  std::string light, properties;
  int width = 0, height = 0;  // of a trigger
  std::string data;           // a trigger's actions
  std::string puzzle;         // a key's order of elements
  std::string source;         // map and cell, for whoever finds a fault in the texts above
};

class Grid {
 public:
  explicit Grid(Game& game) : game_(game) {}

  // Chooses the map by mode and session and reads it. Throws std::runtime_error naming map and cell.
  void Create(const std::string& altMapName = "");
  void Destroy();

  // Unit cells first, then support cells, each in the order of the document. The place in this list is the
  // cell's id, by which moves and replays name it.
  std::vector<CellData> points;
  // Places in `points` by side of the room: bottom, right, top, left
  std::array<std::vector<int>, 4> startPoints;
  std::vector<RoomObject> roomObjects;

 private:
  std::string mapOfBattle() const;
  void Read(const std::string& mapName, const pugi::xml_document& document);

  Game& game_;
};

}  // namespace battle
