// Paints the effects of ice.
#include "brushes.h"
#include "painter.h"

namespace {

// A crystal that grows from `root`: a lit side, a shaded side and a bright ridge between them.
void crystal(cairo_t* canvas, Point root, double angle, double size, double halfWidth, double opacity) {
  const Point axis = polar(angle, size);
  const Point tip = root + axis;
  const Point waist = root + axis * 0.6;
  const Point toRight = polar(angle + kTurn / 4, halfWidth);  // from the waist, as seen from the root

  // The dark outline is equally thick for crystals of all sizes. Only tiny ones have a thinner one.
  constexpr double outlineAtEnds = 0.03;
  constexpr double outlineAtSides = 0.025;
  const Point margin = axis * (outlineAtEnds / std::max(size, outlineAtEnds));
  const Point toOutline = toRight * (1 + outlineAtSides / std::max(halfWidth, outlineAtSides));
  const Point outlineTip = tip + margin * 1.6;  // longer, because the tip is sharp
  fillPolygon(canvas, {root - margin, waist - toOutline, outlineTip, waist + toOutline},
              solid(0x0B3A66) * (0.8 * opacity));

  // The light comes from the upper left, so a side that faces the lower right is dark.
  const bool isRightDark = toRight.x + toRight.y > 0;
  const Ink bright = solid(0xC9F1FF) * opacity;
  const Ink dark = solid(0x3A93D6) * opacity;
  fillPolygon(canvas, {root, waist - toRight, tip}, isRightDark ? bright : dark);
  fillPolygon(canvas, {root, waist + toRight, tip}, isRightDark ? dark : bright);

  const Point toRidgeSide = toRight * 0.16;  // the ridge is much narrower than the crystal
  fillPolygon(canvas, {root, waist + toRidgeSide, tip, waist - toRidgeSide}, solid(0xFFFFFF) * opacity);
}

// A circle of crystals
struct Wreath {
  int crystals;              // their number
  double shortest, longest;  // their length
  double halfWidth;
  double delay;  // before they grow, as part of the clip
};

// `progress` is that of the clip. `melt` is 0 until the crystals begin to melt, and 1 when they are gone.
void drawWreath(cairo_t* canvas, const Wreath& wreath, Random& random, double progress, double melt) {
  for (int i = 0; i < wreath.crystals; ++i) {
    const int direction = i * 5 % wreath.crystals;  // neighbours aren't drawn one after the other
    const double angle = (direction + random.between(0.15, 0.85)) * kTurn / wreath.crystals;
    // Each crystal grows for a third of the clip. The first ones are visible from the beginning.
    constexpr double kHeadStart = 0.14;
    const double age = progress - wreath.delay - random.between(0, 0.1) + kHeadStart;
    const double growth = easeOut(age * 3);

    // Melting makes crystals smaller and transparent, and moves them away from the centre.
    const double size = random.between(wreath.shortest, wreath.longest) * growth * (1 - 0.4 * melt);
    const double halfWidth = wreath.halfWidth * growth * (1 - 0.3 * melt);
    const double opacity = 1 - melt * melt;
    const Point root = polar(angle, 0.05 + melt * random.between(0.15, 0.35));
    const bool isVisible = growth > 0;
    if (isVisible) crystal(canvas, root, angle, size, halfWidth, opacity);
  }
}

// Two wreaths of crystals that grow from the centre and melt, in a frosty mist.
void wreathsOfIce(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(/*seed=*/41);
  const double progress = clipProgress(frame, count);
  const double melt = smoothstep(0.5, 1.1, progress);
  const double mistRadius = mix(0.25, 0.8, easeOut(progress * 1.2));  // grows ahead of the crystals
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const double firstFlash = fadeOut(0, 0.75, radius) * (1 - progress);
    const double density = std::max(0.0, noise.cloud(p.x * 1.8, p.y * 1.8, progress * 1.5) + 0.4);
    const double mist = density * fadeOut(mistRadius * 0.4, mistRadius + 0.25, radius);
    const double opacity = fadeOut(0.5, 1, radius) * (1 - melt);  // 0 at the picture's border
    return light(kFrost, mist + firstFlash) * opacity;
  });

  useCentredUnits(canvas, width, height);
  Random random(/*seed=*/43);
  const Wreath longCrystals{.crystals = 13, .shortest = 0.6, .longest = 0.93, .halfWidth = 0.085, .delay = 0};
  const Wreath shortCrystals{.crystals = 9, .shortest = 0.3, .longest = 0.5, .halfWidth = 0.1, .delay = 0.1};
  drawWreath(canvas, longCrystals, random, progress, melt);
  drawWreath(canvas, shortCrystals, random, progress, melt);
}

// Draws a single splinter of ice. Each index has a different shape.
void icePiece(cairo_t* canvas, double width, double height, int index, int /*count*/) {
  useCentredUnits(canvas, width, height);
  Random random(/*seed=*/50 + index);
  constexpr int kCorners = 5;
  std::array<Point, kCorners> corners =
      splinterCorners<kCorners>(random, /*rotation=*/0, /*nearest=*/0.6, /*farthest=*/0.9);
  for (Point& corner : corners) corner.x *= 0.45 + 0.1 * (index % 3);  // narrower than high

  // Each face is a triangle between two neighbouring corners and this point, where all ridges meet.
  const Point ridge = {random.between(-0.12, 0.12), random.between(-0.3, 0.3)};
  for (int i = 0; i < kCorners; ++i) {
    const Point a = corners[i];
    const Point b = corners[(i + 1) % kCorners];
    const Point outwards = (a + b) * 0.5 - ridge;
    // The light comes from the upper left, the direction (-1, -1.2), which is 1.56 long.
    const double awayFromLight =
        (outwards.x + outwards.y * 1.2) / std::max(length(outwards) * 1.56, 0.01);  // -1 to 1
    const double towardsLight = 0.5 - 0.5 * awayFromLight;                          // 0 to 1
    const double brightness = mix(0.48, 0.95, towardsLight);
    fillPolygon(canvas, {ridge, a, b}, light(kFrost, brightness) * 0.92);
  }

  // Two bright edges, from the ridge to the upper corners, because the light comes from there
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
      {"setup_ice", wreathsOfIce},
      {"ice_piece_", icePiece},
  };
  return kPainters;
}
