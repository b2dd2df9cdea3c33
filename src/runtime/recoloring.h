// Changes of colours that the renderer applies to each pixel.
#pragma once

#include <array>

#include "runtime/color.h"

namespace runtime {

// Four rows, which compute the new red, green, blue and alpha. Each row has a factor for each of the four old
// channels, and an offset on a scale of 0 to 255. The rows for colours ignore the factor for alpha. The row
// for alpha only uses that factor.
using ColorMatrix = std::array<double, 20>;

// A matrix that computes red, green and blue from all four premultiplied channels. Alpha doesn't change.
struct Recoloring {
  Recoloring(Color factor, Color added);           // multiplies each pixel, and then adds `added`
  explicit Recoloring(const ColorMatrix& matrix);  // without the matrix's row for alpha
  bool operator==(const Recoloring&) const = default;

  Recoloring followedBy(const Recoloring& next) const;  // has the effect of both

  // For red, green and blue: the factors of red, green, blue and alpha
  std::array<std::array<float, 4>, 3> rows;
};

}  // namespace runtime
