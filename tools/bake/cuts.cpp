#include "cuts.h"

#include <utility>

namespace {

constexpr double FACE_HEIGHT = 12;  // from the centre of a portrait up to that of its face, in its own units

// Sets the colour for the next shape, given as 0xRRGGBB.
void setColour(cairo_t* canvas, unsigned colour, double opacity) {
  const double red = (colour >> 16) / 255.0;
  const double green = (colour >> 8 & 255) / 255.0;
  const double blue = (colour & 255) / 255.0;
  cairo_set_source_rgba(canvas, red, green, blue, opacity);
}

// Draws a portrait on a dark ground, with the centre of its face at (x, y).
void drawAroundFace(cairo_t* canvas, const Drawing& portrait, double x, double y, double scale) {
  cairo_set_source_rgb(canvas, .11, .07, .07);
  cairo_paint(canvas);
  const double faceX = portrait.width() / 2;
  const double faceY = portrait.height() / 2 - FACE_HEIGHT;
  portrait.draw(canvas, x - faceX * scale, y - faceY * scale, scale);
}

// Sets the path to the outline of a splinter that is about 190 units large, with its centre at (x, y).
void shardPath(cairo_t* canvas, double x, double y) {
  static constexpr std::pair<int, int> corners[] = {{-96, 8},  {-8, -96}, {30, -66}, {24, -40}, {78, -22},
                                                    {56, 6},   {86, 44},  {40, 50},  {34, 92},  {-2, 66},
                                                    {-34, 84}, {-44, 44}, {-70, 46}};
  cairo_new_path(canvas);
  for (const auto& [right, down] : corners) cairo_line_to(canvas, right + x, down + y);
  cairo_close_path(canvas);
}

// Adds a line to the path, which `stroke` then draws.
void linePath(cairo_t* canvas, double fromX, double fromY, double toX, double toY) {
  cairo_move_to(canvas, fromX, fromY);
  cairo_line_to(canvas, toX, toY);
}

// Draws a line of this width along the path.
void stroke(cairo_t* canvas, double width, unsigned colour, double opacity = 1) {
  setColour(canvas, colour, opacity);
  cairo_set_line_width(canvas, width);
  cairo_stroke(canvas);
}

// Darkens a picture, its corners more than its middle.
void darken(cairo_t* canvas, double width, double height) {
  cairo_scale(canvas, width, height);  // from here on, the picture's width and height are 1
  cairo_pattern_t* shade =
      cairo_pattern_create_radial(.5, .4, /*inner radius=*/0, .5, .4, /*outer radius=*/.75);
  cairo_pattern_add_color_stop_rgba(shade, /*offset=*/0, .05, .02, .04, /*opacity=*/.3);
  cairo_pattern_add_color_stop_rgba(shade, /*offset=*/1, .05, .02, .04, /*opacity=*/.65);
  cairo_set_source(canvas, shade);
  cairo_paint(canvas);
  cairo_pattern_destroy(shade);
}

}  // namespace

Surface cardIn(const Picture& picture, const Drawing& portrait) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  const double left = (picture.width - portrait.width()) / 2;
  const double top = (picture.height - portrait.height()) / 2;
  portrait.draw(canvas, left, top, /*scale=*/1);
  cairo_destroy(canvas);
  return surface;
}

Surface cutFace(const Picture& picture, const Drawing& portrait) {
  const double side = picture.width;  // and its height
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  if (picture.triangle) {  // limits the drawing to the upper left half
    cairo_move_to(canvas, 0, 0);
    cairo_line_to(canvas, side, 0);
    cairo_line_to(canvas, 0, side);
    cairo_clip(canvas);
  }
  // In a triangle, the face is smaller, and closer to the right angle at the upper left.
  const double centre = side * (picture.triangle ? .3 : .5);
  const double scale = side * (picture.triangle ? .0048 : .0062);  // pixels per unit of the portrait
  drawAroundFace(canvas, portrait, centre, centre, scale);
  cairo_destroy(canvas);
  return surface;
}

Surface cutShard(const Picture& picture, const Drawing& portrait) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  cairo_translate(canvas, picture.width / 2.0, picture.height / 2.0);
  // The splinter is about 190 units large. 224 leave room for its outline and shadow.
  cairo_scale(canvas, picture.width / 224.0, picture.height / 224.0);
  cairo_set_line_join(canvas, CAIRO_LINE_JOIN_ROUND);

  // The shadow and the dark outline
  shardPath(canvas, 5, 7);
  cairo_set_source_rgba(canvas, .07, .02, .06, .5);
  cairo_fill(canvas);
  shardPath(canvas, 0, 0);
  stroke(canvas, 12, 0x1C1013);

  // The portrait. All that follows is only drawn inside the splinter.
  shardPath(canvas, 0, 0);
  cairo_save(canvas);
  cairo_clip(canvas);
  drawAroundFace(canvas, portrait, /*x=*/0, /*y=*/0, /*scale=*/1.15);

  // The broken edge, lit from above left
  shardPath(canvas, 0, 0);
  stroke(canvas, 7, 0xE9CDA0, .9);
  shardPath(canvas, -3, -4);
  stroke(canvas, 3, 0xFFF4D8, .9);

  // The card's golden edge: a dark outline, the gold, and a bright line on it
  linePath(canvas, -112, 26, 6, -112);
  stroke(canvas, 26, 0x1C1013);
  linePath(canvas, -112, 26, 6, -112);
  stroke(canvas, 20, 0xECB23E);
  linePath(canvas, -112, 20, 0, -112);
  stroke(canvas, 5, 0xFFF0B0);
  cairo_restore(canvas);
  cairo_destroy(canvas);
  return surface;
}

Surface cutRoom(const Picture& picture, const Drawing& setting) {
  const double width = picture.width;
  const double height = picture.height;
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());

  // Without zoom, the picture shows the setting's full width, from below its upper 13%. Zooming in enlarges
  // this view, and cuts off its top and both sides, so that the middle of its lower edge stays in place.
  const double zoom = picture.close ? 1120. / 940 : 1;  // 940 of 1120 columns remain visible
  const double scale = zoom * width / setting.width();
  const double cutFromSides = width * (zoom - 1);
  const double cutFromTop = height * (zoom - 1);
  const double ceilingHeight = .13 * setting.height() * scale;
  const double left = -cutFromSides / 2;
  const double top = -cutFromTop - ceilingHeight;
  setting.draw(canvas, left, top, scale);

  if (picture.light) {
    cairo_set_operator(canvas, CAIRO_OPERATOR_HSL_COLOR);  // keeps the brightness of what is drawn already
    setColour(canvas, *picture.light, .6);
    cairo_paint(canvas);
    cairo_set_operator(canvas, CAIRO_OPERATOR_OVER);
  }
  darken(canvas, width, height);
  cairo_destroy(canvas);
  return surface;
}
