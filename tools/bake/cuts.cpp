#include "cuts.h"

#include <utility>

static void setColour(cairo_t* canvas, unsigned colour, double cover) {
  cairo_set_source_rgba(canvas, (colour >> 16) / 255.0, (colour >> 8 & 255) / 255.0, (colour & 255) / 255.0,
                        cover);
}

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

Surface cutShard(const Picture& picture, const Drawing& portrait) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  cairo_translate(canvas, picture.width / 2.0, picture.height / 2.0);
  cairo_scale(canvas, picture.width / 224.0, picture.height / 224.0);
  cairo_set_line_join(canvas, CAIRO_LINE_JOIN_ROUND);
  const auto outline = [&](double right, double down) {
    cairo_new_path(canvas);
    for (const auto& [x, y] : {std::pair{-96, 8},
                               {-8, -96},
                               {30, -66},
                               {24, -40},
                               {78, -22},
                               {56, 6},
                               {86, 44},
                               {40, 50},
                               {34, 92},
                               {-2, 66},
                               {-34, 84},
                               {-44, 44},
                               {-70, 46}})
      cairo_line_to(canvas, x + right, y + down);
    cairo_close_path(canvas);
  };
  const auto stroke = [&](double width, unsigned colour, double cover) {
    setColour(canvas, colour, cover);
    cairo_set_line_width(canvas, width);
    cairo_stroke(canvas);
  };
  outline(5, 7);
  cairo_set_source_rgba(canvas, .07, .02, .06, .5);
  cairo_fill(canvas);
  outline(0, 0);
  stroke(12, 0x1C1013, 1);
  outline(0, 0);
  cairo_save(canvas);
  cairo_clip(canvas);
  cairo_set_source_rgb(canvas, .11, .07, .07);
  cairo_paint(canvas);
  constexpr double scale = 1.15;
  portrait.draw(canvas, -portrait.width() / 2 * scale, -(portrait.height() / 2 - 12) * scale, scale);
  outline(0, 0);
  stroke(7, 0xE9CDA0, .9);  // the broken edge, lit from above left
  outline(-3, -4);
  stroke(3, 0xFFF4D8, .9);
  // The card's golden edge
  cairo_move_to(canvas, -112, 26);
  cairo_line_to(canvas, 6, -112);
  stroke(26, 0x1C1013, 1);
  cairo_move_to(canvas, -112, 26);
  cairo_line_to(canvas, 6, -112);
  stroke(20, 0xECB23E, 1);
  cairo_move_to(canvas, -112, 20);
  cairo_line_to(canvas, 0, -112);
  stroke(5, 0xFFF0B0, 1);
  cairo_restore(canvas);
  cairo_destroy(canvas);
  return surface;
}

Surface cutRoom(const Picture& picture, const Drawing& setting) {
  const double width = picture.width, height = picture.height;
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  const double closer = picture.close ? 1120. / 940 : 1, scale = closer * width / setting.width();
  setting.draw(canvas, width * (1 - closer) / 2, height * (1 - closer) - .13 * setting.height() * scale,
               scale);
  if (picture.light) {
    cairo_set_operator(canvas, CAIRO_OPERATOR_HSL_COLOR);
    setColour(canvas, *picture.light, .6);
    cairo_paint(canvas);
    cairo_set_operator(canvas, CAIRO_OPERATOR_OVER);
  }
  // Darkens the picture, its corners more than its middle.
  cairo_scale(canvas, width, height);
  cairo_pattern_t* shade = cairo_pattern_create_radial(.5, .4, 0, .5, .4, .75);
  cairo_pattern_add_color_stop_rgba(shade, 0, .05, .02, .04, .3);
  cairo_pattern_add_color_stop_rgba(shade, 1, .05, .02, .04, .65);
  cairo_set_source(canvas, shade);
  cairo_paint(canvas);
  cairo_pattern_destroy(shade);
  cairo_destroy(canvas);
  return surface;
}
