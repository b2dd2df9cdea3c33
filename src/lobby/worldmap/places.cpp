#include "lobby/worldmap/places.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace lobby {

using std::numbers::sqrt3;

static constexpr double radiusX = 72.54, radiusY = 51.35325;  // from a hex's centre to its corners

// A step in direction `q` leads one column to the right and half a cell down, a step in direction `r` a whole
// cell down. In hexagons with a radius of 1, columns are 1.5 apart, and cells are as high as the root of 3.
runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h) {
  const double x = 1.5 * h.q * radiusX;
  const double y = (sqrt3 / 2 * h.q + sqrt3 * h.r) * radiusY;
  return {x, y};
}

// The inverse of FractionalHexToWorldspacePixel
core::FractionalHex WorldspacePixelToHex(runtime::Point place) {
  const double q = 2. / 3 * place.x / radiusX;
  const double r = place.y / radiusY / sqrt3 - place.x / radiusX / 3;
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
  const runtime::Point fromMiddle = centerOf(cell) - centerOf(middle);
  return fromMiddle.length();
}

double bossDistance(core::OffsetCoord cell) {
  const double cornerDistance = distanceFromCenterWorldspace({0, 0});
  const double distance = distanceFromCenterWorldspace(cell);
  return std::min(distance / cornerDistance, 1.0);
}

double bossPower(core::OffsetCoord cell) { return std::pow(bossDistance(cell), 1.1); }

}  // namespace lobby
