#include "core/hex.h"

#include <cmath>
#include <cstdlib>

namespace core {

const std::array<Hex, 6> Hex::directions{
    {{1, 0, -1}, {1, -1, 0}, {0, -1, 1}, {-1, 0, 1}, {-1, 1, 0}, {0, 1, -1}}};
const std::array<Hex, 6> Hex::diagonals{
    {{2, -1, -1}, {1, -2, 1}, {-1, -1, 2}, {-2, 1, 1}, {-1, 2, -1}, {1, 1, -2}}};

// The number of steps from the cell {0, 0, 0} to this one. Each step changes two coordinates by 1.
int Hex::length() const { return (std::abs(q) + std::abs(r) + std::abs(s)) / 2; }
Hex Hex::neighbor(int direction) const { return *this + directions[direction]; }
Hex Hex::diagonalNeighbor(int direction) const { return *this + diagonals[direction]; }

// Returns the cell with the coordinates `rounded`, which are those of `exact` after rounding. Their sum may
// no longer be 0. So the coordinate with the largest rounding error is computed from the two others.
static Hex withSumZero(FractionalHex exact, FractionalHex rounded) {
  const double errorQ = std::abs(rounded.q - exact.q);
  const double errorR = std::abs(rounded.r - exact.r);
  const double errorS = std::abs(rounded.s - exact.s);
  const int q = static_cast<int>(rounded.q);
  const int r = static_cast<int>(rounded.r);
  const int s = static_cast<int>(rounded.s);
  if (errorQ > errorR && errorQ > errorS) return {-r - s, r, s};
  if (errorR > errorS) return {q, -q - s, s};
  return {q, r, -q - r};
}
Hex hexRound(FractionalHex h) {
  const FractionalHex rounded{std::floor(h.q + 0.5), std::floor(h.r + 0.5), std::floor(h.s + 0.5)};
  return withSumZero(h, rounded);
}
Hex hexFloor(FractionalHex h) {
  const FractionalHex rounded{std::floor(h.q), std::floor(h.r), std::floor(h.s)};
  return withSumZero(h, rounded);
}
FractionalHex hexLerp(FractionalHex a, FractionalHex b, double t) {
  const double q = a.q * (1 - t) + b.q * t;
  const double r = a.r * (1 - t) + b.r * t;
  const double s = a.s * (1 - t) + b.s * t;
  return {q, r, s};
}

// On maps with shifted columns, all cells with the same `r` form a slanted line: it goes down by half a cell
// in each column. Returns by how many rows it has gone down after this many columns. On maps with shifted
// rows, the lines of cells with the same `q` are slanted in the same way, with rows and columns exchanged.
static int slantOfLine(OffsetCoord::Type type, int column) {
  const bool isEven = column % 2 == 0;
  if (isEven) return column / 2;
  // The remaining half cell is rounded up on maps of type EVEN, and down on maps of type ODD.
  if (type == OffsetCoord::EVEN) return (column + 1) / 2;
  return (column - 1) / 2;
}

OffsetCoord qoffsetFromCube(OffsetCoord::Type type, Hex h) {
  const int row = h.r + slantOfLine(type, h.q);
  return {h.q, row};
}
Hex qoffsetToCube(OffsetCoord::Type type, OffsetCoord o) {
  const int r = o.row - slantOfLine(type, o.col);
  const int s = -o.col - r;  // makes the sum 0
  return {o.col, r, s};
}
OffsetCoord roffsetFromCube(OffsetCoord::Type type, Hex h) {
  const int column = h.q + slantOfLine(type, h.r);
  return {column, h.r};
}
Hex roffsetToCube(OffsetCoord::Type type, OffsetCoord o) {
  const int q = o.col - slantOfLine(type, o.row);
  const int s = -q - o.row;  // makes the sum 0
  return {q, o.row, s};
}

}  // namespace core
