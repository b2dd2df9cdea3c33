/*
 * Paints a flat placeholder with cairo, in the size of the picture it replaces. The colour is set
 * first and stays the canvas's source, so whichever shape follows, a band, a half-transparent fill
 * or a polygon, takes it. Only the polygon's outline sets another.
 */
#include "stand_in.h"

#include <cmath>
#include <numbers>

namespace {

/// The element's colour where the name tells it, otherwise one of the name's own.
void setColour(cairo_t* canvas, const Picture& picture) {
  static const struct {
    const char* word;
    double red, green, blue;
  } colours[] = {
      {"red", 0.8, 0.25, 0.15},   {"fire", 0.8, 0.25, 0.15}, {"blue", 0.15, 0.45, 0.8},
      {"water", 0.15, 0.45, 0.8}, {"ice", 0.15, 0.45, 0.8},  {"green", 0.25, 0.6, 0.15},
      {"earth", 0.25, 0.6, 0.15}, {"yellow", 0.8, 0.6, 0.2}, {"air", 0.8, 0.6, 0.2},
  };
  if (picture.tinted || picture.added) return cairo_set_source_rgb(canvas, 0.9, 0.9, 0.9);
  // The first match in table order wins, even inside a longer word: "blue_fire" becomes red, and
  // "stair" yellow through "air".
  for (const auto& colour : colours)
    if (picture.name.find(colour.word) != std::string::npos)
      return cairo_set_source_rgb(canvas, colour.red, colour.green, colour.blue);
  cairo_set_source_rgb(canvas, 0.45, 0.33, 0.22);
}

}  // namespace

Surface standIn(const Picture& picture) {
  const double width = picture.width, height = picture.height;
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  setColour(canvas, picture);
  if (picture.quarter) {  // an edge of the diamond
    cairo_move_to(canvas, 0, height);
    cairo_line_to(canvas, width, 0);
    cairo_line_to(canvas, width, height * 0.2);
    cairo_line_to(canvas, width * 0.2, height);
    cairo_fill(canvas);
  } else if (width >= 1000) {
    cairo_paint_with_alpha(canvas, 0.5);
  } else {  // the name decides the number of corners
    // Hashing the clip instead of the name gives all its frames the same shape, with 3 to 8
    // corners.
    const int corners = 3 + static_cast<int>(std::hash<std::string>()(picture.clip) % 6);
    const double turn = 2 * std::numbers::pi;
    for (int i = 0; i < corners; ++i) {
      // Subtracting a quarter turn puts frame 0's first corner at the top, since y grows
      // downwards. Frame 1 of 4 is turned by 90 degrees.
      const double angle = turn * (i / static_cast<double>(corners) +
                                   picture.frame / static_cast<double>(picture.frames) - 0.25);
      cairo_line_to(canvas, width / 2 * (1 + 0.9 * std::cos(angle)),
                    height / 2 * (1 + 0.9 * std::sin(angle)));
    }
    cairo_close_path(canvas);
    // Keeps the path, which the stroke below still needs.
    cairo_fill_preserve(canvas);
    cairo_set_source_rgb(canvas, 0.11, 0.06, 0.07);
    cairo_set_line_width(canvas, std::min(width, height) / 30);
    cairo_stroke(canvas);
  }
  cairo_destroy(canvas);
  return surface;
}
