// A 32-bit picture with alpha, in memory.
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

// The size is known at once, but the pixels may be computed when they are first needed. So a battle without a
// display loads hundreds of pictures without decoding any.
class Picture {
 public:
  using Pixel = std::uint32_t;  // 0xAARRGGBB, not premultiplied
  using Paint = std::function<void(Picture&)>;

  Picture(int width, int height, Pixel fill = 0);
  // Calls `paint` when a pixel is first needed; with `repaintsAfterFreeing` also after each `freePixels`.
  Picture(int width, int height, Paint paint, bool repaintsAfterFreeing = false);

  // Reads PNG and JPEG files, recognised by their first bytes. Throws std::runtime_error with the name if the
  // picture is broken or too large.
  static PicturePtr load(const std::filesystem::path& file);  // reads it again when the pixels are needed
  // As `load`, from the content of a file. `name` is for error messages.
  static PicturePtr decode(std::string bytes, const std::string& name);
  void save(const std::filesystem::path& png) const;
  std::string encodeJpeg(int quality) const;  // quality: 0 to 100; the alpha channel is lost

  struct Size {
    int width = 0, height = 0;
    bool operator==(const Size&) const = default;
  };
  Size size() const { return {width_, height_}; }
  int width() const { return width_; }
  int height() const { return height_; }
  Pixel pixel(int x, int y) const;  // 0 outside the picture
  const Pixel* pixels() const;      // row by row
  Pixel* pixels();                  // for changing them; after that, they can't be painted again
  // Frees the memory until the pixels are needed again. Does nothing if they can't be painted again.
  void freePixels() const;
  // True: the copy in the graphics memory is never removed to make room for other pictures.
  bool staysInGraphicsMemory = false;

  void fill(Pixel color);
  void fill(int x, int y, int width, int height, Pixel color);
  void copy(const Picture& source, int x, int y);  // replaces the pixels below, including their alpha
  void draw(const Picture& source, int x, int y);  // blends with the pixels below
  PicturePtr scaled(int width, int height) const;  // returns a copy of this size
  PicturePtr mirrored() const;                     // swaps left and right

 private:
  struct Part {
    int left = 0, width = 0, top = 0, bottom = 0;
  };
  Part partInside(int x, int y, int width, int height) const;
  const Pixel* row(int y) const { return pixels() + static_cast<std::size_t>(y) * width_; }
  Pixel* row(int y) { return pixels() + static_cast<std::size_t>(y) * width_; }

  int width_, height_;
  mutable std::vector<Pixel> pixels_;  // empty until they are needed
  mutable Paint paint_;                // null if the pixels are never painted again
  bool repaintsAfterFreeing_ = false;
};

}  // namespace runtime
