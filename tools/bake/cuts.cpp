#include "cuts.h"

Surface cardIn(const Picture& picture, const Drawing& portrait) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  portrait.draw(canvas, (picture.width - portrait.width()) / 2, (picture.height - portrait.height()) / 2, 1);
  cairo_destroy(canvas);
  return surface;
}

Surface cutFace(const Picture& picture, const Drawing& portrait) {
  const double side = picture.width, face = side * (picture.triangle ? .3 : .5);
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  if (picture.triangle) {
    cairo_move_to(canvas, 0, 0);
    cairo_line_to(canvas, side, 0);
    cairo_line_to(canvas, 0, side);
    cairo_clip(canvas);
  }
  cairo_set_source_rgb(canvas, .11, .07, .07);
  cairo_paint(canvas);
  const double scale = side * (picture.triangle ? .0048 : .0062);
  portrait.draw(canvas, face - portrait.width() / 2 * scale, face - (portrait.height() / 2 - 12) * scale,
                scale);
  cairo_destroy(canvas);
  return surface;
}
