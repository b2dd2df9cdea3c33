// What can be done to a subtree after it has been drawn into a texture of its own.
#pragma once

#include "runtime/texture.h"

namespace runtime {

// Moves every pixel by the map's red (x) and green (y); grey 128 leaves it in place.
struct Filter {
  TexturePtr map;
  Point mapOffset;  // may move, which makes the picture swim
  double scaleX = 0, scaleY = 0;
};

}  // namespace runtime
