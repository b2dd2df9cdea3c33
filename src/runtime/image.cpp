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

bool Image::covers(Point point) const {
  if (!DisplayObject::covers(point)) return false;
  if (!hitByPixels) return true;
  // The frame is the image's whole box, relative to the region that contains its pixels.
  const Rectangle &region = texture->region(), &frame = texture->frame();
  const Point cornerOnPicture{region.x + frame.x, region.y + frame.y};  // the image's top left corner
  const Point pixel = cornerOnPicture + point * texture->scale();
  if (!region.contains(pixel)) return false;
  const Picture::Pixel color = texture->picture()->pixel(int(pixel.x), int(pixel.y)), alpha = color >> 24;
  return alpha > 0;
}

void Image::draw(Canvas& canvas) const {
  if (texture) canvas.draw(*texture, {}, Color(tint), smoothing);
}

}  // namespace runtime
