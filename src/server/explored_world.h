// A player's world map. Only those cells are saved that the player has changed: all others are in fog, except
// for the castle and the cells beside it.
#pragma once

#include <cstdint>
#include <vector>

#include "core/cell.h"
#include "core/hex.h"
#include "runtime/record.h"

namespace server {

using PackedCell = std::uint32_t;  // a cell with its coordinates, as core::CellWord packs them
core::OffsetCoord placeOf(PackedCell cell);

class ExploredWorld {
 public:
  explicit ExploredWorld(const runtime::Record& saved);
  runtime::Record record() const;  // to be saved

  const std::vector<PackedCell>& changedCells() const { return cells_; }
  PackedCell packedAt(core::OffsetCoord place) const;  // 0 if the player hasn't changed it
  core::Cell at(core::OffsetCoord place) const;
  // Whether a neighbour allows a cell to change to this state
  bool isWithinReach(core::OffsetCoord place, std::uint32_t state) const;
  void put(PackedCell cell);  // replaces the one with the same coordinates

 private:
  std::vector<PackedCell> cells_;
  std::vector<std::uint32_t> indexes_;  // in `cells_`, for each place of the map; ~0 if the cell is unchanged
};

}  // namespace server
