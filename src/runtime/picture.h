// A 32-bit picture with alpha in memory.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "runtime/geometry.h"

namespace runtime {

class Picture;
using PicturePtr = std::shared_ptr<Picture>;

// Its size is known at once; its pixels may be made when they are first needed. So a battle that nobody
// watches loads hundreds of pictures without decoding one.
class Picture {
 public:
  using Pixel = std::uint32_t;  // 0xAARRGGBB, not premultiplied
  using Paint = std::function<void(Picture&)>;

  Picture(int width, int height, Pixel fill = 0);
  // Paints itself at the first look at a pixel, or again after each freePixels.
  Picture(int width, int height, Paint paint, bool paintsAgain = false);

  // PNG and JPEG, told by their first bytes. What is broken or too large throws std::runtime_error naming it.
  static PicturePtr load(const std::filesystem::path& file);  // which is read again for the pixels
  static PicturePtr decode(std::string bytes, const std::string& name);
  void save(const std::filesystem::path& png) const;
  std::string encodeJpeg(int quality) const;  // of 100; what is clear loses its alpha

  int width() const { return width_; }
  int height() const { return height_; }
  Pixel pixel(int x, int y) const;
  const Pixel* pixels() const;  // row by row
  Pixel* pixels();
  void freePixels() const;             // frees the pixels if they can be painted again
  bool staysInGraphicsMemory = false;  // its copy in the graphics memory never makes room for others

  void fill(Pixel color);
  void fill(int x, int y, int width, int height, Pixel color);
  void copy(const Picture& source, int x, int y);  // replaces what lies there, alpha included
  void draw(const Picture& source, int x, int y);  // laid over what lies there
  PicturePtr scaled(int width, int height) const;
  PicturePtr mirrored() const;  // left and right change places

 private:
  int width_, height_;
  mutable std::vector<Pixel> pixels_;
  mutable Paint paint_;
  bool paintsAgain_ = false;
};

}  // namespace runtime
