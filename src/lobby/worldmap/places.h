// Where the cells of a world map lie: x to the right, y downwards, a hex 145.08 wide and 88.95 high.
#pragma once

#include "core/hex.h"
#include "runtime/geometry.h"

namespace lobby {

inline constexpr double TILE_HEIGHT_ws = 89.7;  // what the zoom goes by

runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h);
core::FractionalHex WorldspacePixelToHex(runtime::Point place);

runtime::Point centerOf(core::OffsetCoord cell);
core::OffsetCoord cellAt(runtime::Point place);

// From the middle cell of a map of that many cells a side
double distanceFromCenterWorldspace(core::OffsetCoord cell, int size = 64);

}  // namespace lobby
