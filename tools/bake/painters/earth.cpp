// Paints the effects of earth.
#include "brushes.h"
#include "painter.h"

namespace {

// A broken stone, lit from above left, with moss on one face in four.
void stone(cairo_t* canvas, Point centre, double size, double rotation, std::uint32_t seed,
           double opacity = 1) {
  Random random(seed);
  constexpr int kCorners = 7;
  std::array<Point, kCorners> corners =
      splinterCorners<kCorners>(random, rotation, /*nearest=*/size * 0.72, /*farthest=*/size);
  for (Point& corner : corners) corner = corner + centre;
  fillPolygon(canvas, corners, solid(0x1C1013) * opacity);  // shows as a dark outline

  // Each face is a triangle between the stone's top and two neighbouring corners.
  const Point top = centre + Point{-0.2, -0.22} * size;
  constexpr double insideOutline = 0.88;
  for (int i = 0; i < kCorners; ++i) {
    const Point nextCorner = corners[(i + 1) % kCorners];
    const Point a = centre + (corners[i] - centre) * insideOutline;
    const Point b = centre + (nextCorner - centre) * insideOutline;
    const Point outwards = (a + b) * 0.5 - centre;
    // (0.6, 0.8) is the direction to the lower right, and has the length 1.
    const double awayFromLight =
        (outwards.x * 0.6 + outwards.y * 0.8) / std::max(length(outwards), 1e-3);  // -1 to 1
    const double brightness = 0.5 - 0.5 * awayFromLight;
    const bool isMossy = random.between(0, 1) < 0.25;
    const Ink dark = solid(isMossy ? 0x274A1B : 0x4A3A35);
    const Ink bright = solid(isMossy ? 0xA9D15A : 0xD9C3A0);
    fillPolygon(canvas, {top, a, b}, mix(dark, bright, brightness) * opacity);
  }
}

// Draws three cracks, each as a narrow kite.
void drawCracks(cairo_t* canvas, int index, double halfWidth, std::uint32_t colour) {
  for (int crack = 0; crack < 3; ++crack) {
    const double angle = index * 1.3 + crack * 2.2;
    const Point side = polar(angle + kTurn / 4, halfWidth);
    const Point otherSide = side * -1;
    const Point tip = polar(angle, 0.7 - 0.14 * crack);
    const Point end = polar(angle, -0.15);  // opposite to the tip
    fillPolygon(canvas, {tip, side, end, otherSide}, solid(colour));
  }
}

// A splinter of a beaten card. Green light shines from its cracks.
void earthFragment(cairo_t* canvas, double width, double height, int index, int /*count*/) {
  shadePixels(canvas, width, height, [](Point p) {
    const double glow = 0.3 * fadeOut(0.4, 1, length(p));
    return light(kToxic, glow);
  });
  useCentredUnits(canvas, width, height);
  cairo_scale(canvas, 1, 0.72 + 0.06 * (index % 3));  // some are flatter than others
  stone(canvas, /*centre=*/{0, 0}, /*size=*/0.82, /*rotation=*/index * 0.7, /*seed=*/60 + index);
  drawCracks(canvas, index, /*halfWidth=*/0.17, /*colour=*/0x4FC21E);  // their green edges
  drawCracks(canvas, index, /*halfWidth=*/0.08, /*colour=*/0xE9FFB8);  // the bright light in them
}

// Draws a leaf as a dark and a bright half.
void leaf(cairo_t* canvas, Point centre, double angle, double size, double opacity) {
  const Point tip = polar(angle, size);  // seen from the centre
  const Point side = polar(angle + kTurn / 4, size * 0.38);
  const Point otherSide = side * -1;
  const auto drawHalf = [&](Point edge, std::uint32_t colour) {
    const Point widestPlace = centre - tip * 0.2 + edge;
    const Point nearTip = centre + tip * 0.35 + edge * 0.8;
    fillPolygon(canvas, {centre - tip, widestPlace, nearTip, centre + tip}, solid(colour) * opacity);
  };
  drawHalf(side, 0x4F9A26);
  drawHalf(otherSide, 0xB5E356);
}

// Returns the colour of dust that spreads from the centre, lit from above left.
Ink dustAt(Point p, const Noise& noise, double progress) {
  const double dustRadius = mix(0.3, 0.8, easeOut(progress * 1.1));
  const double billow = noise.cloud(p.x * 1.7, p.y * 1.7, progress);
  const double insideCloud = fadeOut(dustRadius * 0.5, dustRadius + 0.2, length(p) + billow * 0.5);
  const double density = smoothstep(-0.15, 0.5, billow + 0.35 - 0.5 * progress);  // gets thinner with time
  const double lightFromAboveLeft = 0.5 - 0.35 * p.x - 0.45 * p.y;
  const double brightness = std::clamp(lightFromAboveLeft + billow, 0.0, 1.0);
  const double opacity = insideCloud * density * 0.85;
  return mix(solid(0x5A452B), solid(0xC9AE74), brightness) * opacity;
}

// Pieces are thrown up towards the player, so they grow on their way up and shrink as they fall.
void throwPieces(cairo_t* canvas, Random& random, double progress, double faded) {
  constexpr int kPieces = 18;
  // 0 on the ground, 1 when they land. The first frame already shows them in the air.
  const double flight = std::min(progress * 1.1 + 0.12, 1.0);
  const double elevation = std::sin(flight * kTurn / 2);  // 0 to 1
  const double leafScale = 0.7 + 0.5 * elevation;
  const double stoneScale = 0.5 + 0.8 * elevation;
  for (int i = 0; i < kPieces; ++i) {
    const int direction = i * 7 % kPieces;  // neighbours aren't drawn one after the other
    const double angle = (direction + random.between(0, 0.8)) * kTurn / kPieces;
    const double distance = random.between(0.3, 0.68);
    const double size = random.between(0.08, 0.19);
    const double spin = random.between(-4, 4);
    const Point position = polar(angle, 0.1 + distance * easeOut(progress * 1.2));
    const double rotation = spin * progress;
    const bool isLeaf = i % 3 == 2;
    if (isLeaf) {
      leaf(canvas, position, angle + rotation, size * leafScale, /*opacity=*/1 - faded);
    } else {
      const double opacity = 1 - faded * faded;  // stones fade later than leaves
      stone(canvas, position, size * stoneScale, rotation, /*seed=*/80 + i, opacity);
    }
  }
}

// The ground cracks open, and throws up dust, stones and leaves.
void eruption(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(/*seed=*/71);
  const double progress = clipProgress(frame, count);
  const double faded = smoothstep(0.6, 1.1, progress);
  Random random(/*seed=*/73);
  Bolts cracks;
  const double crackLength = mix(0.3, 0.85, easeOut(progress * 2.5));
  cracks.burst(random, /*lines=*/6, /*shortest=*/crackLength, /*longest=*/crackLength,
               {.jitter = 0.14, .width = 0.05});
  shadeCoarsely(canvas, width, height, [&](Point p) {
    // A crack is a dark trench, with light from below in its middle. Both get narrower away from the centre.
    const double radius = length(p);
    const double taper = fadeOut(0.2, 0.9, radius);  // 1 near the centre
    const double crack = cracks.brightnessAt(p);     // 1 in the middle of a crack, less towards its edges
    const double insideTrench = smoothstep(0.38, 0.5, crack * (0.55 + 0.45 * taper));
    const double lightFromBelow = smoothstep(0.58, 0.95, crack) * taper;
    const double firstFlash = fadeOut(0, 0.5, radius) * fadeOut(0, 0.3, progress);
    const Ink trench = solid(0x1A140C) * insideTrench;
    const Ink glow = light(kToxic, lightFromBelow + firstFlash);
    const Ink dust = dustAt(p, noise, progress);
    const double opacity = fadeOut(0.8, 1, radius) * (1 - faded);
    return over(glow, over(trench, dust)) * opacity;
  });
  useCentredUnits(canvas, width, height);
  throwPieces(canvas, random, progress, faded);
}

}  // namespace

std::span<const Painter> earthPainters() {
  static constexpr Painter kPainters[] = {{"setup_earth", eruption}, {"earth_fragment_", earthFragment}};
  return kPainters;
}
