// The pixels of a picture, prepared for the graphics memory.
#pragma once

#include <cstdint>
#include <memory>

#include "runtime/picture.h"

namespace runtime {

// Colours are premultiplied, as blending needs them. A border around the picture repeats its outermost
// pixels, which keeps the edges clean when the picture is scaled.
class TexturePixels {
 public:
  struct Format {
    int border;        // width in pixels
    int numHalvings;   // how often `halve` can be called; the size is rounded up for this
    bool isBlueFirst;  // as in pictures; otherwise red and blue are swapped
  };
  TexturePixels(const Picture& picture, Format format);

  int width() const { return width_; }  // with the border
  int height() const { return height_; }
  const std::uint32_t* data() const { return pixels_.get(); }  // row by row
  bool isOpaque() const { return isOpaque_; }  // whether the picture has no transparent pixels

  void halve();  // scales the pixels down to half of their width and height

 private:
  void writeRow(const Picture::Pixel* from, int width, Format format, std::uint32_t* row);

  int width_, height_;
  std::unique_ptr<std::uint32_t[]> pixels_;
  bool isOpaque_ = true;
};

}  // namespace runtime
