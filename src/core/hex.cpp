#include "core/hex.h"

#include <cmath>
#include <cstdlib>

namespace core {

const std::array<Hex, 6> Hex::directions{
    {{1, 0, -1}, {1, -1, 0}, {0, -1, 1}, {-1, 0, 1}, {-1, 1, 0}, {0, 1, -1}}};
const std::array<Hex, 6> Hex::diagonals{
    {{2, -1, -1}, {1, -2, 1}, {-1, -1, 2}, {-2, 1, 1}, {-1, 2, -1}, {1, 1, -2}}};

int Hex::length() const { return (std::abs(q) + std::abs(r) + std::abs(s)) / 2; }
Hex Hex::neighbor(int direction) const { return *this + directions[direction]; }
Hex Hex::diagonalNeighbor(int direction) const { return *this + diagonals[direction]; }

// Rounds each component with `snap`. The one with the largest rounding error is then computed from the
// others, so that the sum stays 0.
static Hex snapped(FractionalHex h, double (*snap)(double)) {
  const double snappedQ = snap(h.q), snappedR = snap(h.r), snappedS = snap(h.s);
  const double errorQ = std::abs(snappedQ - h.q), errorR = std::abs(snappedR - h.r),
               errorS = std::abs(snappedS - h.s);
  const int q = static_cast<int>(snappedQ), r = static_cast<int>(snappedR), s = static_cast<int>(snappedS);
  if (errorQ > errorR && errorQ > errorS) return {-r - s, r, s};
  if (errorR > errorS) return {q, -q - s, s};
  return {q, r, -q - r};
}
Hex hexRound(FractionalHex h) {
  return snapped(h, [](double value) { return std::floor(value + 0.5); });
}
Hex hexFloor(FractionalHex h) {
  return snapped(h, [](double value) { return std::floor(value); });
}
FractionalHex hexLerp(FractionalHex a, FractionalHex b, double t) {
  return {a.q * (1 - t) + b.q * t, a.r * (1 - t) + b.r * t, a.s * (1 - t) + b.s * t};
}

// By how many cells a column or row is shifted against its cube coordinates
static int shiftAgainstCube(OffsetCoord::Type type, int line) {
  const bool isOddLine = line & 1;
  const int rounding = type == OffsetCoord::EVEN ? 1 : -1;  // half cells are rounded up or down
  return (line + rounding * isOddLine) / 2;
}

OffsetCoord qoffsetFromCube(OffsetCoord::Type type, Hex h) {
  return {h.q, h.r + shiftAgainstCube(type, h.q)};
}
Hex qoffsetToCube(OffsetCoord::Type type, OffsetCoord o) {
  const int r = o.row - shiftAgainstCube(type, o.col);
  return {o.col, r, -o.col - r};
}
OffsetCoord roffsetFromCube(OffsetCoord::Type type, Hex h) {
  return {h.q + shiftAgainstCube(type, h.r), h.r};
}
Hex roffsetToCube(OffsetCoord::Type type, OffsetCoord o) {
  const int q = o.col - shiftAgainstCube(type, o.row);
  return {q, o.row, -q - o.row};
}

}  // namespace core
