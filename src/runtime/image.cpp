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

// Whether the image is at this point. If `hitByPixels` is set, its transparent pixels don't count.
bool Image::covers(Point point) const {
  if (!DisplayObject::covers(point)) return false;  // outside the bounds, or there is no texture
  return !hitByPixels || isVisibleAt(point);
}

bool Image::isVisibleAt(Point point) const {
  const Point pixel = texture->pixelAt(point);
  const bool isOnEmptyMargin = !texture->region().contains(pixel);
  if (isOnEmptyMargin) return false;
  const Picture::Pixel color = texture->picture()->pixel(int(pixel.x), int(pixel.y));
  const unsigned alpha = color >> 24;
  return alpha > 0;
}

void Image::draw(Canvas& canvas) const {
  if (texture) canvas.draw(*texture, /*place=*/{}, Color(tint), smoothing);
}

}  // namespace runtime
