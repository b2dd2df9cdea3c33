// Effects on whole subtrees, see DisplayObject::filters.
#pragma once

#include "runtime/recoloring.h"
#include "runtime/texture.h"

namespace runtime {

// The fields may change while the filter is in use. Several objects may share one.
struct Filter {
  virtual ~Filter() = default;
};

struct ColorFilter : Filter {
  explicit ColorFilter(const ColorMatrix& matrix) : matrix(matrix) {}
  ColorMatrix matrix;
};

// Light around the drawn shape. A black glow with an offset is a shadow.
struct Glow : Filter {
  Rgb color = 0xFFFFFF;
  double alpha = 1;
  double blurX = 6, blurY = 6;  // how far it spreads, in units of the object
  double strength = 1;          // factor for the light's alpha; above 1 it fades out farther away
  Point offset;
};

// Distorts the picture: each pixel is taken from a place nearby. The map's red (x) and green (y) define the
// distance; 128 is distance 0.
struct Displacement : Filter {
  TexturePtr map;
  Point mapOffset;  // position of the map; changing it in every frame makes the picture ripple
  double scaleX = 0, scaleY = 0;
};

}  // namespace runtime
