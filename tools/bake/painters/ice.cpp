// Paints the effects of ice.
#include "brushes.h"
#include "painter.h"

namespace {

// A crystal that grows from `root`: a lit side, a shaded side and a bright ridge between them.
void crystal(cairo_t* canvas, Point root, double angle, double size, double girth, double cover) {
  const Point way = polar(angle, size), side = polar(angle + kTurn / 4, girth), waist = root + way * 0.6;
  const Point rim = way * (0.03 / std::max(size, 0.03)), edge = side * (1 + 0.025 / std::max(girth, 0.025));
  facet(canvas, {root - rim, waist - edge, root + way + rim * 1.6, waist + edge},
        solid(0x0B3A66) * (0.8 * cover));
  const bool leftLit = side.x + side.y > 0;  // the light comes from the upper left
  const Ink lit = solid(0xC9F1FF) * cover, dark = solid(0x3A93D6) * cover;
  facet(canvas, {root, waist - side, root + way}, leftLit ? lit : dark);
  facet(canvas, {root, waist + side, root + way}, leftLit ? dark : lit);
  facet(canvas, {root, waist + side * 0.16, root + way, waist - side * 0.16}, solid(0xFFFFFF) * cover);
}

void setupIce(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(41);
  const double time = clipProgress(frame, count);
  const double melt = smooth(0.5, 1.1, time);
  shadeSoftly(canvas, width, height, [&](Point p) {  // frosty mist that spreads ahead of the crystals
    const double radius = length(p), front = mix(0.25, 0.8, easeOut(time * 1.2));
    const double mist = std::max(0.0, noise.cloud(p.x * 1.8, p.y * 1.8, time * 1.5) + 0.4);
    const double core = smooth(0.75, 0, radius) * (1 - time);
    return light(kFrost, mist * smooth(front + 0.25, front * 0.4, radius) + core) *
           (smooth(1, 0.5, radius) * (1 - melt));
  });
  centre(canvas, width, height);
  Random random(43);
  const auto wreath = [&](int crystals, double shortest, double longest, double girth, double delay) {
    for (int i = 0; i < crystals; ++i) {
      const double angle = (i * 5 % crystals + random.between(0.15, 0.85)) * kTurn / crystals;
      const double growth = easeOut((time - delay - random.between(0, 0.1) + 0.14) * 3);
      const double size = random.between(shortest, longest) * growth * (1 - 0.4 * melt);
      const Point root = polar(angle, 0.05 + melt * random.between(0.15, 0.35));
      if (growth > 0) crystal(canvas, root, angle, size, girth * growth * (1 - 0.3 * melt), 1 - melt * melt);
    }
  };
  wreath(13, 0.6, 0.93, 0.085, 0);
  wreath(9, 0.3, 0.5, 0.1, 0.1);
}

// Draws a single splinter of ice. Each index has a different shape.
void icePiece(cairo_t* canvas, double width, double height, int index, int) {
  centre(canvas, width, height);
  Random random(50 + index);
  std::array<Point, 5> rim = brokenRim<5>(random, 0, 0.6, 0.9);
  for (Point& corner : rim) corner.x *= 0.45 + 0.1 * (index % 3);
  const Point ridge = {random.between(-0.12, 0.12), random.between(-0.3, 0.3)};
  for (int i = 0; i < 5; ++i) {
    const Point a = rim[i], b = rim[(i + 1) % 5], out = (a + b) * 0.5 - ridge;
    const double lit = 0.5 - 0.5 * (out.x + out.y * 1.2) / std::max(length(out) * 1.56, 0.01);
    facet(canvas, {ridge, a, b}, light(kFrost, mix(0.48, 0.95, lit)) * 0.92);
  }
  cairo_set_line_width(canvas, 0.07);
  setInk(canvas, 0xFFFFFF, 0.85);
  cairo_move_to(canvas, rim[3].x, rim[3].y);
  cairo_line_to(canvas, ridge.x, ridge.y);
  cairo_line_to(canvas, rim[4].x, rim[4].y);
  cairo_stroke(canvas);
}

}  // namespace

std::span<const Painter> icePainters() {
  static constexpr Painter kPainters[] = {
      {"setup_ice", setupIce},
      {"ice_piece_", icePiece},
  };
  return kPainters;
}
