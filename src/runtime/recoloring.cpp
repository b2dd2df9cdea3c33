#include "runtime/recoloring.h"

namespace runtime {

Recoloring::Recoloring(Color factor, Color added) {
  rows[0] = {factor.red, 0, 0, added.red};
  rows[1] = {0, factor.green, 0, added.green};
  rows[2] = {0, 0, factor.blue, added.blue};
}

Recoloring::Recoloring(const ColorMatrix& matrix) {
  for (int row = 0; row < 3; ++row) {
    // Each row has factors for red, green, blue and alpha, and then an offset.
    const double* const numbers = &matrix[5 * row];
    const auto redFactor = static_cast<float>(numbers[0]);
    const auto greenFactor = static_cast<float>(numbers[1]);
    const auto blueFactor = static_cast<float>(numbers[2]);
    const auto offset = static_cast<float>(numbers[4] / 255);
    rows[row] = {redFactor, greenFactor, blueFactor, offset};
  }
}

// Returns the matrix product `next` * `this`, where `this` has a fourth row (0, 0, 0, 1), which isn't stored:
// alpha doesn't change.
Recoloring Recoloring::followedBy(const Recoloring& next) const {
  constexpr int alphaColumn = 3;
  Recoloring product = next;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 4; ++column) {
      float sum = 0;
      if (column == alphaColumn) sum = next.rows[row][alphaColumn];  // multiplied by the 1 of the fourth row
      for (int i = 0; i < 3; ++i) sum += next.rows[row][i] * rows[i][column];
      product.rows[row][column] = sum;
    }
  }
  return product;
}

}  // namespace runtime
