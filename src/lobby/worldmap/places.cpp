#include "lobby/worldmap/places.h"

#include <numbers>

namespace lobby {

using std::numbers::sqrt3;

static constexpr double radiusX = 72.54, radiusY = 51.35325;

runtime::Point FractionalHexToWorldspacePixel(core::FractionalHex h) {
  return {1.5 * h.q * radiusX, (sqrt3 / 2 * h.q + sqrt3 * h.r) * radiusY};
}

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

double distanceFromCenterWorldspace(core::OffsetCoord cell, int size) {
  return (centerOf(cell) - centerOf({size / 2, size / 2})).length();
}

}  // namespace lobby
