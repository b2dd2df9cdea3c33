// Where the cells of a world map lie: x to the right, y downwards, a hex 145.08 wide and 88.95 high.
#pragma once

#include <array>

#include "core/hex.h"
#include "runtime/geometry.h"

namespace lobby {

inline constexpr double TILE_HEIGHT_ws = 89.7;  // what the zoom goes by

runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h);
core::FractionalHex WorldspacePixelToHex(runtime::Point place);

runtime::Point centerOf(core::OffsetCoord cell);
core::OffsetCoord cellAt(runtime::Point place);
// From the lower right, against the clock; also those beyond the map's edge
std::array<core::OffsetCoord, 6> neighborsOf(core::OffsetCoord cell);

// From the middle cell of a map of that many cells a side
double distanceFromCenterWorldspace(core::OffsetCoord cell, int size = 64);

// Bosses grow with the distance: 0 in the middle of a player's world, 1 in its corners
double bossDistance(core::OffsetCoord cell);
double bossPower(core::OffsetCoord cell);

}  // namespace lobby
