// Coordinates on maps of flat-topped hexagons: cube coordinates for neighbours and distances, offset
// coordinates (column and row) for storage.
#pragma once

#include <array>

namespace core {

// q + r + s is always 0.
struct Hex {
  int q = 0, r = 0, s = 0;

  bool operator==(const Hex&) const = default;
  Hex operator+(Hex other) const { return {q + other.q, r + other.r, s + other.s}; }
  Hex operator-(Hex other) const { return {q - other.q, r - other.r, s - other.s}; }
  Hex operator*(int factor) const { return {q * factor, r * factor, s * factor}; }

  int length() const;
  Hex neighbor(int direction) const;
  Hex diagonalNeighbor(int direction) const;

  // The steps to the six neighbours, counterclockwise on the screen from the lower right: 2 is straight up, 5
  // straight down.
  static const std::array<Hex, 6> directions;
  static const std::array<Hex, 6> diagonals;
};
inline int distance(Hex a, Hex b) { return (a - b).length(); }

// A position between cells
struct FractionalHex {
  double q = 0, r = 0, s = 0;
};
Hex hexRound(FractionalHex h);  // rounds halves up
Hex hexFloor(FractionalHex h);
FractionalHex hexLerp(FractionalHex a, FractionalHex b, double t);  // a for t = 0, b for t = 1

struct OffsetCoord {
  enum Type { EVEN = 1, ODD = -1 };  // which columns or rows are shifted by half a cell; our maps use ODD

  int col = 0, row = 0;

  bool operator==(const OffsetCoord&) const = default;
};
OffsetCoord qoffsetFromCube(OffsetCoord::Type type, Hex h);  // for maps with shifted columns
Hex qoffsetToCube(OffsetCoord::Type type, OffsetCoord o);    // for maps with shifted columns
OffsetCoord roffsetFromCube(OffsetCoord::Type type, Hex h);  // for maps with shifted rows
Hex roffsetToCube(OffsetCoord::Type type, OffsetCoord o);    // for maps with shifted rows

}  // namespace core
