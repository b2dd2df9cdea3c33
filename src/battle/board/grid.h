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
  std::string element;  // that a unit needs to be placed here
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

 private:
  Game& game_;
};

}  // namespace battle
