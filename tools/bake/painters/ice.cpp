// Paints the effects of ice.
#include "brushes.h"
#include "painter.h"

namespace {

// A crystal that grows from `root`: a lit side, a shaded side and a bright ridge between them.
void crystal(cairo_t* canvas, Point root, double angle, double size, double halfWidth, double opacity) {
  const Point axis = polar(angle, size), tip = root + axis;
  const Point side = polar(angle + kTurn / 4, halfWidth), waist = root + axis * 0.6;

  // The dark outline, which is equally thick for crystals of all sizes
  const Point margin = axis * (0.03 / std::max(size, 0.03));
  const Point outerSide = side * (1 + 0.025 / std::max(halfWidth, 0.025));
  fillPolygon(canvas, {root - margin, waist - outerSide, tip + margin * 1.6, waist + outerSide},
              solid(0x0B3A66) * (0.8 * opacity));

  const bool isLeftLit = side.x + side.y > 0;  // the light comes from the upper left
  const Ink bright = solid(0xC9F1FF) * opacity, dark = solid(0x3A93D6) * opacity;
  fillPolygon(canvas, {root, waist - side, tip}, isLeftLit ? bright : dark);
  fillPolygon(canvas, {root, waist + side, tip}, isLeftLit ? dark : bright);
  fillPolygon(canvas, {root, waist + side * 0.16, tip, waist - side * 0.16}, solid(0xFFFFFF) * opacity);
}

void setupIce(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(41);
  const double progress = clipProgress(frame, count);
  const double melt = smoothstep(0.5, 1.1, progress);
  shadeCoarsely(canvas, width, height, [&](Point p) {  // frosty mist that spreads ahead of the crystals
    const double radius = length(p), mistRadius = mix(0.25, 0.8, easeOut(progress * 1.2));
    const double mist = std::max(0.0, noise.cloud(p.x * 1.8, p.y * 1.8, progress * 1.5) + 0.4);
    const double core = smoothstep(0.75, 0, radius) * (1 - progress);
    return light(kFrost, mist * smoothstep(mistRadius + 0.25, mistRadius * 0.4, radius) + core) *
           (smoothstep(1, 0.5, radius) * (1 - melt));
  });
  useCentredUnits(canvas, width, height);
  Random random(43);
  const auto drawWreath = [&](int crystals, double shortest, double longest, double halfWidth, double delay) {
    for (int i = 0; i < crystals; ++i) {
      const double angle = (i * 5 % crystals + random.between(0.15, 0.85)) * kTurn / crystals;
      // The first crystals are visible from the beginning. Each grows for a third of the clip.
      const double age = progress - delay - random.between(0, 0.1) + 0.14, growth = easeOut(age * 3);
      const double size = random.between(shortest, longest) * growth * (1 - 0.4 * melt);
      const Point root = polar(angle, 0.05 + melt * random.between(0.15, 0.35));
      if (growth > 0)
        crystal(canvas, root, angle, size, halfWidth * growth * (1 - 0.3 * melt), 1 - melt * melt);
    }
  };
  drawWreath(13, 0.6, 0.93, 0.085, 0);
  drawWreath(9, 0.3, 0.5, 0.1, 0.1);
}

// Draws a single splinter of ice. Each index has a different shape.
void icePiece(cairo_t* canvas, double width, double height, int index, int) {
  useCentredUnits(canvas, width, height);
  Random random(50 + index);
  std::array<Point, 5> corners = splinterCorners<5>(random, 0, 0.6, 0.9);
  for (Point& corner : corners) corner.x *= 0.45 + 0.1 * (index % 3);
  const Point ridge = {random.between(-0.12, 0.12), random.between(-0.3, 0.3)};
  for (int i = 0; i < 5; ++i) {
    const Point a = corners[i], b = corners[(i + 1) % 5], outwards = (a + b) * 0.5 - ridge;
    // The light comes from the upper left, the direction (-1, -1.2), which is 1.56 long.
    const double awayFromLight =
        (outwards.x + outwards.y * 1.2) / std::max(length(outwards) * 1.56, 0.01);  // -1 to 1
    const double brightness = 0.5 - 0.5 * awayFromLight;
    fillPolygon(canvas, {ridge, a, b}, light(kFrost, mix(0.48, 0.95, brightness)) * 0.92);
  }
  // Two bright edges
  cairo_set_line_width(canvas, 0.07);
  setInk(canvas, 0xFFFFFF, 0.85);
  cairo_move_to(canvas, corners[3].x, corners[3].y);
  cairo_line_to(canvas, ridge.x, ridge.y);
  cairo_line_to(canvas, corners[4].x, corners[4].y);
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
