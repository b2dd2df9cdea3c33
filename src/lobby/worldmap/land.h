// The land of players' worlds. Each world consists of four lands, which meet at the castle in the middle.
#pragma once

#include <array>
#include <cstdint>

#include "core/cell.h"

namespace lobby {

// All cells of a world, encoded by core::Cell, row by row
using LandCells = std::array<std::uint32_t, core::CellWord::MAX_SIZE * core::CellWord::MAX_SIZE>;

// Returns unexplored cells with random tiles. The same seed always gives the same world.
LandCells generateLand(std::uint32_t tile_seed);

}  // namespace lobby
