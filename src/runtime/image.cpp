#include "runtime/image.h"

#include "runtime/canvas.h"

namespace runtime {

Image& Image::center() {
  if (texture) {
    pivotX = texture->width() / 2;
    pivotY = texture->height() / 2;
  }
  return *this;
}

std::optional<Rectangle> Image::contentBounds(const Matrix& toSpace) const {
  if (!texture) return std::nullopt;
  return toSpace.boundsOf({0, 0, texture->width(), texture->height()});
}

void Image::draw(Canvas& canvas) const {
  if (texture) canvas.draw(*texture, {}, Color(tint), smoothing);
}

}  // namespace runtime
