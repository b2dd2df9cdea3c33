// What can be done to a subtree as a whole, see DisplayObject::filters.
#pragma once

#include <array>

#include "runtime/color.h"
#include "runtime/texture.h"

namespace runtime {

// Fields may change while an object wears the filter. Several objects may share one.
struct Filter {
  virtual ~Filter() = default;
};

// Rows for red, green, blue and alpha: factors of these four, and an offset in units of 0 to 255. Alpha can
// only be scaled by its own factor.
using ColorMatrix = std::array<double, 20>;

struct ColorFilter : Filter {
  explicit ColorFilter(const ColorMatrix& matrix) : matrix(matrix) {}
  ColorMatrix matrix;
};

// Light around what is drawn. A black one that is moved aside is a shadow.
struct Glow : Filter {
  Rgb color = 0xFFFFFF;
  double alpha = 1;
  double blurX = 6, blurY = 6;  // how far it spreads, in units of the object
  double strength = 1;          // above 1 it fades later
  Point offset;
};

// Moves every pixel by the map's red (x) and green (y); grey 128 leaves it in place.
struct Displacement : Filter {
  TexturePtr map;
  Point mapOffset;  // may move, which makes the picture swim
  double scaleX = 0, scaleY = 0;
};

}  // namespace runtime
