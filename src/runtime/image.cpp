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

DisplayObject* Image::hit(Point point) {
  if (!DisplayObject::hit(point) || !hitByPixels) return DisplayObject::hit(point);
  const Rectangle &region = texture->region(), &frame = texture->frame();
  const Point pixel = point * texture->scale() + Point{region.x + frame.x, region.y + frame.y};
  const bool isSolid =
      region.contains(pixel) && texture->picture()->pixel(int(pixel.x), int(pixel.y)) >> 24 > 0;
  return isSolid ? this : nullptr;
}

void Image::draw(Canvas& canvas) const {
  if (texture) canvas.draw(*texture, {}, Color(tint), smoothing);
}

}  // namespace runtime
