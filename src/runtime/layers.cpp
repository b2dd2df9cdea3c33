#include "runtime/layers.h"

#include <GLES3/gl3.h>

#include <algorithm>

namespace runtime {

Layers::~Layers() {
  for (const Layer& layer : layers_) layer.free();
}

Layer Layers::findOrMake(int index) {
  const auto numNeeded = static_cast<std::size_t>(index) + 1;
  while (layers_.size() < numNeeded) layers_.push_back(Layer::make(width_, height_));
  return layers_[index];
}

// Reverses the premultiplication of a pixel that OpenGL has drawn, and swaps its red and blue.
static Picture::Pixel toPicturePixel(std::uint32_t drawn) {
  const std::uint32_t alpha = drawn >> 24;
  if (alpha == 0) return 0;
  const auto channel = [&](int shift) {
    const std::uint32_t premultiplied = (drawn >> shift) & 255;
    const std::uint32_t value = (premultiplied * 255 + alpha / 2) / alpha;  // rounded
    return std::min<std::uint32_t>(value, 255);
  };
  const std::uint32_t red = channel(0);
  const std::uint32_t green = channel(8);
  const std::uint32_t blue = channel(16);
  return alpha << 24 | red << 16 | green << 8 | blue;
}

// As in a picture, a layer's first row is the top one.
PicturePtr Layers::readOutput() {
  auto picture = std::make_shared<Picture>(width_, height_);
  Picture::Pixel* const pixels = picture->pixels();
  glBindFramebuffer(GL_FRAMEBUFFER, findOrMake(output).frameBuffer);
  glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, pixels);

  Picture::Pixel* const endOfPixels = pixels + width_ * height_;
  std::transform(pixels, endOfPixels, pixels, toPicturePixel);
  return picture;
}

}  // namespace runtime
