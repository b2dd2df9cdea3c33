// The positions of cells on a world map: x to the right, y down. A hex is 145.08 wide and 88.95 high.
#pragma once

#include <array>

#include "core/hex.h"
#include "runtime/geometry.h"

namespace lobby {

inline constexpr double TILE_HEIGHT_ws = 89.7;  // used to calculate the zoom

// These convert positions between cells: from cube coordinates, see core/hex.h, to places on the map, and
// back.
runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h);
core::FractionalHex WorldspacePixelToHex(runtime::Point place);

runtime::Point centerOf(core::OffsetCoord cell);
core::OffsetCoord cellAt(runtime::Point place);
// The six neighbours, counterclockwise from the lower right. They can be beyond the map's edge.
std::array<core::OffsetCoord, 6> neighborsOf(core::OffsetCoord cell);

// The distance from the middle cell of a map with `size` cells on each side
double distanceFromCenterWorldspace(core::OffsetCoord cell, int size = 64);

// The cell's distance from the middle of a player's world: 0 in the middle, 1 in the corners. Bosses get
// stronger with the distance.
double bossDistance(core::OffsetCoord cell);
double bossPower(core::OffsetCoord cell);  // also 0 to 1, but a little lower between them

}  // namespace lobby
