// Effects on whole subtrees, see DisplayObject::filters.
#pragma once

#include <array>

#include "runtime/color.h"
#include "runtime/texture.h"

namespace runtime {

// The fields may change while the filter is in use. Several objects may share one.
struct Filter {
  virtual ~Filter() = default;
};

// Four rows: red, green, blue and alpha. Each has a factor for each of these four, and an offset on a scale
// of 0 to 255. For alpha, only its own factor counts.
using ColorMatrix = std::array<double, 20>;

struct ColorFilter : Filter {
  explicit ColorFilter(const ColorMatrix& matrix) : matrix(matrix) {}
  ColorMatrix matrix;
};

// Light around the drawn shape. A black glow with an offset is a shadow.
struct Glow : Filter {
  Rgb color = 0xFFFFFF;
  double alpha = 1;
  double blurX = 6, blurY = 6;  // how far it spreads, in units of the object
  double strength = 1;          // above 1 the light fades out farther away
  Point offset;
};

// Moves every pixel by the map's red (x) and green (y). 128 leaves it in place.
struct Displacement : Filter {
  TexturePtr map;
  Point mapOffset;  // changing it makes the picture ripple
  double scaleX = 0, scaleY = 0;
};

}  // namespace runtime
