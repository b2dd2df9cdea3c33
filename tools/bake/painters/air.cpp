// Paints the effects of air.
#include "brushes.h"
#include "painter.h"

namespace {

// Lightning in a whirl of sand that turns, widens and fades.
void sandstorm(cairo_t* canvas, double width, double height, int frame, int count) {
  const double progress = clipProgress(frame, count);
  const double faded = smoothstep(0.6, 1.05, progress);
  Random random(/*seed=*/93 + frame / 2);  // each bolt is shown for two frames
  Bolts bolts;
  bolts.burst(random, /*lines=*/4, /*shortest=*/0.6, /*longest=*/0.9,
              {.jitter = 0.2, .width = 0.018, .branches = 2});
  const double flicker = frame % 2 ? 0.7 : 1;
  const Noise noise(/*seed=*/91);
  const double whirlRadius = mix(0.35, 1, easeOut(progress * 1.4));
  const double rotation = 6 * progress;
  const double sandBrightness = 1.5 - 0.7 * faded;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    // The sand is noise along a spiral, which winds more tightly towards the centre. It moves outwards.
    const double winding = 2.6 * std::log(radius + 0.15);
    const double outwards = radius * 1.4 - progress;
    const double angle = std::atan2(p.y, p.x) + winding - rotation;
    const Point onSpiral = polar(angle, /*radius=*/1.6);
    const double sand = noise.cloud(onSpiral, outwards) + 0.28;
    const double insideWhirl = fadeOut(whirlRadius * 0.45, whirlRadius, radius);
    const double outsideEye = smoothstep(0, 0.5, radius + 0.4 * (1 - progress));  // the eye opens gradually
    const Ink wind = light(kStorm, sand * insideWhirl * outsideEye * sandBrightness) * 0.9;

    const double firstFlash = fadeOut(0, 0.5, radius) * fadeOut(0, 0.3, progress);
    const double boltBrightness = bolts.brightnessAt(p) * flicker;
    const Ink lightning = light(kStorm, (boltBrightness + firstFlash) * 1.05);
    const double opacity = fadeOut(0.8, 1, radius) * (1 - faded);
    return over(lightning, wind) * opacity;
  });
}

// Adds a closed, jagged line around the centre.
void addJaggedRing(Bolts& bolts, Random& random, double rotation, double lineWidth) {
  constexpr int kCorners = 9;
  std::array<Point, kCorners> corners;
  for (int i = 0; i < kCorners; ++i) {
    const double angle = i * kTurn / kCorners + rotation;
    corners[i] = polar(angle, random.between(0.48, 0.66));
  }
  for (int i = 0; i < kCorners; ++i) {
    const Point next = corners[(i + 1) % kCorners];
    bolts.strike(random, corners[i], next, {.jitter = 0.24, .width = lineWidth});
  }
}

// A ball of lightning: two jagged rings, and three sparks that leave them.
void airball(cairo_t* canvas, double width, double height, int frame, int /*count*/) {
  Random random(/*seed=*/111 + frame);
  Bolts bolts;
  addJaggedRing(bolts, random, /*rotation=*/0, /*lineWidth=*/0.03);
  addJaggedRing(bolts, random, /*rotation=*/0.3, /*lineWidth=*/0.016);
  for (int spark = 0; spark < 3; ++spark) {
    const double angle = random.between(0, kTurn);
    const Point start = polar(angle, 0.56);
    const Point end = polar(angle + random.between(-0.4, 0.4), 0.86);
    bolts.strike(random, start, end, {.jitter = 0.25, .width = 0.014});
  }

  shadePixels(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const double distanceFromRings = std::abs(radius - 0.5);
    const double hazeAroundRings = 0.36 * fadeOut(0, 0.45, distanceFromRings);
    const double hazeInMiddle = 0.16 * fadeOut(0, 0.6, radius);
    const double haze = hazeAroundRings + hazeInMiddle;
    const double brightness = bolts.brightnessAt(p) * 0.95 + haze;
    return light(kStorm, brightness) * fadeOut(0.7, 0.98, radius);
  });
}

// A bolt from the middle of the left edge to the right, different for each index.
void bolt(cairo_t* canvas, double width, double height, int index, int /*count*/) {
  const double rightEdge = width / height;  // the left one is at -rightEdge
  Random random(/*seed=*/131 + index * 17);
  const Point start = {-rightEdge + 0.1, 0};
  const double endX = rightEdge * random.between(0.8, 0.92);
  const double endY = random.between(-0.3, 0.3);
  Bolts bolts;
  bolts.strike(random, start, {endX, endY}, {.jitter = 0.13, .width = 0.07, .branches = 3});
  shadePixels(canvas, width, height, [&](Point p) {
    const double fading = 1.1 * fadeOut(-0.2 * rightEdge, rightEdge, p.x) + 0.12;  // darker at the right
    const double opacity = vignette(p, /*aspect=*/rightEdge, /*margin=*/0.3);
    return light(kStorm, bolts.brightnessAt(p) * fading) * opacity;
  });
}

void thunderbolt(cairo_t* canvas, double width, double height, int /*frame*/, int count) {
  // The pictures "light_bolts_" have smaller indexes, so this one looks different.
  bolt(canvas, width, height, /*index=*/7, count);
}

// A beam from the left edge to the right: a thin core in a flowing sheath.
void titanBeam(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 4;  // of the noise, which flows by one period in each loop
  const Noise noise(/*seed=*/151, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod;
  const double rightEdge = width / height;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double fromStart = p.x + rightEdge;
    const double toEnd = rightEdge - p.x;
    const double flowing = p.x * 0.8 - flow;  // moves the noise to the right
    // The core waves up and down, except at its start.
    const double wave = 0.1 * noise.at(p.x * 0.9, 1, flowing) * smoothstep(0, 1, fromStart);
    const double fromAxis = std::abs(p.y - wave);  // distance from the core
    const double coreWidth = 0.09;
    const double core = coreWidth / (coreWidth + fromAxis) * fadeOut(0.1, 0.8, fromAxis);

    // The sheath is thicker and brighter near both ends, and consists of long, narrow streaks.
    const double nearEnds = fadeOut(0, 1.4, fromStart) + fadeOut(0, 1.6, toEnd);
    const double sheathRadius = 0.5 + 0.25 * nearEnds;
    const double sheathBrightness = 0.75 + 0.4 * nearEnds;
    const double streaks = noise.cloud(p.x * 0.5, p.y * 2.4, flowing) * 0.9 + 0.5;
    const double sheath = streaks * fadeOut(0.05, sheathRadius, fromAxis) * sheathBrightness;

    // Both ends are round: the light sets in and ends more gradually away from the axis.
    const double startLength = 0.15 + 1.1 * fromAxis;
    const double endLength = 0.25 + 1.3 * fromAxis;
    const double roundedEnds = smoothstep(0, startLength, fromStart) * smoothstep(0, endLength, toEnd);
    const double opacity = fadeOut(0.55, 1, std::abs(p.y)) * roundedEnds;
    return light(kFrost, core * 1.2 + sheath) * opacity;
  });
}

}  // namespace

std::span<const Painter> airPainters() {
  static constexpr Painter kPainters[] = {
      {"setup_air", sandstorm},     {"airball", airball},       {"light_bolts_", bolt},
      {"thunderbolt", thunderbolt}, {"titan_beam_", titanBeam},
  };
  return kPainters;
}
