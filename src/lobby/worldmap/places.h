// The positions of cells on a world map: x to the right, y down. A hex is 145.08 wide and 88.95 high. These
// units are called worldspace, in contrast to the pixels of the stage.
#pragma once

#include <array>

#include "core/hex.h"
#include "runtime/geometry.h"

namespace lobby {

// The unit for the zoom: a little more than the height of a hex
inline constexpr double TILE_HEIGHT_ws = 89.7;

// Cells, by column and row
runtime::Point centerOf(core::OffsetCoord cell);
core::OffsetCoord cellAt(runtime::Point place);
// The six neighbours, counterclockwise from the lower right. They can be beyond the map's edge.
std::array<core::OffsetCoord, 6> neighborsOf(core::OffsetCoord cell);

// Places between cells, such as those of players who are moving, by cube coordinates; see core/hex.h.
runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h);
core::FractionalHex WorldspacePixelToHex(runtime::Point place);

// The distance from the middle cell of a map with `size` cells on each side
double distanceFromCenterWorldspace(core::OffsetCoord cell, int size = 64);

// The cell's distance from the middle of a player's world: 0 in the middle, 1 in the corners. Bosses get
// stronger with the distance.
double bossDistance(core::OffsetCoord cell);
double bossPower(core::OffsetCoord cell);  // also 0 to 1, but a little lower between them

}  // namespace lobby
