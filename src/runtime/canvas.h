// What display objects draw on.
#pragma once

#include "runtime/display_object.h"
#include "runtime/texture.h"

namespace runtime {

// Everything is drawn in the space of the object that is drawn now, with its alpha, colour and blend mode.
class Canvas {
 public:
  void draw(const DisplayObject& child);
  // The texture's frame has its top left corner at the origin of `place`.
  void draw(const Texture& texture, const Matrix& place = {}, Color color = {}, bool smoothing = true);
};

}  // namespace runtime
