// Something on the player's world map that can be taken or fought: a chest, an abandoned mine or a boss.
#pragma once

#include <cstdint>
#include <memory>

#include "core/cell.h"

namespace lobby {

class WorldMap;

struct Encounter {
  // The cell with its position, as the server stores it
  std::uint32_t storedCell() const { return core::CellWord::PackCellWithCoords(cell.storageValue(), x, y); }

  core::Cell cell;
  int x = 0, y = 0;
  std::uint32_t slot = 0;          // index of the cell in the server's storage
  std::shared_ptr<WorldMap> map;   // outlives its view, which is destroyed when a fight begins
  bool ressurecting_boss = false;  // the boss is dead, and has to be revived before the fight
};

}  // namespace lobby
