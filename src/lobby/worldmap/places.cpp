#include "lobby/worldmap/places.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace lobby {

using std::numbers::sqrt3;

static constexpr double radiusX = 72.54, radiusY = 51.35325;  // from a hex's centre to its corners

runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h) {
  return {1.5 * h.q * radiusX, (sqrt3 / 2 * h.q + sqrt3 * h.r) * radiusY};
}

// The inverse of FractionalHexToWorldspacePixel
core::FractionalHex WorldspacePixelToHex(runtime::Point place) {
  const double q = 2. / 3 * place.x / radiusX, r = place.y / radiusY / sqrt3 - place.x / radiusX / 3;
  return {q, r, -q - r};
}

runtime::Point centerOf(core::OffsetCoord cell) {
  const core::Hex h = qoffsetToCube(core::OffsetCoord::ODD, cell);
  return FractionalHexToWorldspacePixel({double(h.q), double(h.r), double(h.s)});
}

core::OffsetCoord cellAt(runtime::Point place) {
  return qoffsetFromCube(core::OffsetCoord::ODD, hexRound(WorldspacePixelToHex(place)));
}

std::array<core::OffsetCoord, 6> neighborsOf(core::OffsetCoord cell) {
  const core::Hex middle = qoffsetToCube(core::OffsetCoord::ODD, cell);
  std::array<core::OffsetCoord, 6> cells;
  for (int direction = 0; direction < 6; ++direction) {
    cells[direction] = qoffsetFromCube(core::OffsetCoord::ODD, middle.neighbor(direction));
  }
  return cells;
}

double distanceFromCenterWorldspace(core::OffsetCoord cell, int size) {
  return (centerOf(cell) - centerOf({size / 2, size / 2})).length();
}

double bossDistance(core::OffsetCoord cell) {
  const double cornerDistance = distanceFromCenterWorldspace({0, 0});
  return std::min(distanceFromCenterWorldspace(cell) / cornerDistance, 1.0);
}

double bossPower(core::OffsetCoord cell) { return std::pow(bossDistance(cell), 1.1); }

}  // namespace lobby
