// SVG drawings that share parts.
#pragma once

#include <cairo.h>

#include <filesystem>
#include <memory>
#include <string>

struct SurfaceDeleter {
  void operator()(cairo_surface_t* surface) const { cairo_surface_destroy(surface); }
};
using Surface = std::unique_ptr<cairo_surface_t, SurfaceDeleter>;

// Creates a transparent picture.
inline Surface newSurface(int width, int height) {
  return Surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height));
}

// In pixels
inline int widthOf(const Surface& picture) { return cairo_image_surface_get_width(picture.get()); }
inline int heightOf(const Surface& picture) { return cairo_image_surface_get_height(picture.get()); }

// An SVG drawing and the parts that it uses.
class Drawing {
 public:
  // Reads the file. Throws one error that lists all parts and colours that are missing.
  explicit Drawing(const std::filesystem::path& file);

  // The text of the drawing and of all files that it needs. If it changes, the drawing may look different.
  const std::string& textWithParts() const { return textWithParts_; }

  // Draws the SVG on a new picture of this size, in pixels. Throws if the proportions differ from those of
  // the drawing.
  Surface render(int width, int height) const;

  // Draws the SVG on a larger picture, with its upper left corner at (x, y).
  void draw(cairo_t* canvas, double x, double y, double scale) const;

  double width() const { return width_; }
  double height() const { return height_; }

 private:
  std::filesystem::path file_;
  std::string textWithParts_;
  double width_ = 0, height_ = 0;
};
