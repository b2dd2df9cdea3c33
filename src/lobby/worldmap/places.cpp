#include "lobby/worldmap/places.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace lobby {

using std::numbers::sqrt3;

static constexpr double radius_x = 72.54, radius_y = 51.35325;  // from a hex's centre to its corners

// A step in direction `q` leads one column to the right and half a cell down, a step in direction `r` a whole
// cell down. In hexagons with a radius of 1, columns are 1.5 apart, and cells are as high as the root of 3.
runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h) {
  const double x = 1.5 * h.q * radius_x;
  const double y = (sqrt3 / 2 * h.q + sqrt3 * h.r) * radius_y;
  return {x, y};
}

// The inverse of FractionalHexToWorldspacePixel
core::FractionalHex WorldspacePixelToHex(runtime::Point place) {
  const double q = 2. / 3 * place.x / radius_x;
  const double r = place.y / radius_y / sqrt3 - place.x / radius_x / 3;
  const double s = -q - r;  // the sum of cube coordinates is always 0
  return {q, r, s};
}

runtime::Point centerOf(core::OffsetCoord cell) {
  const core::Hex h = qoffsetToCube(core::OffsetCoord::ODD, cell);
  return FractionalHexToWorldspacePixel({double(h.q), double(h.r), double(h.s)});
}

core::OffsetCoord cellAt(runtime::Point place) {
  const core::Hex h = hexRound(WorldspacePixelToHex(place));
  return qoffsetFromCube(core::OffsetCoord::ODD, h);
}

std::array<core::OffsetCoord, 6> neighborsOf(core::OffsetCoord cell) {
  const core::Hex middle = qoffsetToCube(core::OffsetCoord::ODD, cell);
  std::array<core::OffsetCoord, 6> cells;
  for (int direction = 0; direction < 6; ++direction) {
    const core::Hex neighbor = middle.neighbor(direction);
    cells[direction] = qoffsetFromCube(core::OffsetCoord::ODD, neighbor);
  }
  return cells;
}

double distanceFromCenterWorldspace(core::OffsetCoord cell, int size) {
  const core::OffsetCoord middle{.col = size / 2, .row = size / 2};
  const runtime::Point from_middle = centerOf(cell) - centerOf(middle);
  return from_middle.length();
}

double bossDistance(core::OffsetCoord cell) {
  const double corner_distance = distanceFromCenterWorldspace({0, 0});
  const double distance = distanceFromCenterWorldspace(cell);
  return std::min(distance / corner_distance, 1.0);
}

double bossPower(core::OffsetCoord cell) { return std::pow(bossDistance(cell), 1.1); }

}  // namespace lobby
