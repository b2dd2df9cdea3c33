// Paints the effects of air.
#include "brushes.h"
#include "painter.h"

namespace {

void setupAir(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(91);
  const double progress = clipProgress(frame, count), faded = smoothstep(0.6, 1.05, progress);
  Random random(93 + frame / 2);  // each bolt is shown for two frames
  Bolts bolts;
  bolts.burst(random, 4, 0.6, 0.9, 0.2, 0.018, 2);
  const double flicker = frame % 2 ? 0.7 : 1;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p), angle = std::atan2(p.y, p.x);
    // A whirl of sand: noise on a spiral that turns and widens.
    const double twist = angle + 2.6 * std::log(radius + 0.15) - progress * 6;
    const double sand =
        noise.cloud(std::cos(twist) * 1.6, std::sin(twist) * 1.6, radius * 1.4 - progress) + 0.28;
    const double whirlRadius = mix(0.35, 1, easeOut(progress * 1.4));
    const double whirl = sand * smoothstep(whirlRadius, whirlRadius * 0.45, radius) *
                         smoothstep(0, 0.5, radius + 0.4 * (1 - progress));
    const Ink wind = light(kStorm, whirl * (1.5 - 0.7 * faded)) * 0.9;

    const double firstFlash = smoothstep(0.5, 0, radius) * smoothstep(0.3, 0, progress);
    const Ink lightning = light(kStorm, (bolts.brightnessAt(p) * flicker + firstFlash) * 1.05);
    return over(lightning, wind) * (smoothstep(1, 0.8, radius) * (1 - faded));
  });
}

// A ball of lightning: two jagged rings, and three sparks that leave them.
void airball(cairo_t* canvas, double width, double height, int frame, int) {
  Random random(111 + frame);
  Bolts bolts;
  constexpr int kCorners = 9;
  for (int strand = 0; strand < 2; ++strand) {
    std::array<Point, kCorners> corners;
    for (int i = 0; i < kCorners; ++i)
      corners[i] = polar(i * kTurn / kCorners + strand * 0.3, random.between(0.48, 0.66));
    for (int i = 0; i < kCorners; ++i)
      bolts.strike(random, corners[i], corners[(i + 1) % kCorners], 0.24, strand == 0 ? 0.03 : 0.016);
  }
  for (int i = 0; i < 3; ++i) {
    const double angle = random.between(0, kTurn);
    const Point end = polar(angle + random.between(-0.4, 0.4), 0.86);
    bolts.strike(random, polar(angle, 0.56), end, 0.25, 0.014);
  }
  shadePixels(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const double haze =
        0.36 * smoothstep(0.45, 0, std::abs(radius - 0.5)) + 0.16 * smoothstep(0.6, 0, radius);
    return light(kStorm, bolts.brightnessAt(p) * 0.95 + haze) * smoothstep(0.98, 0.7, radius);
  });
}

// A bolt from the middle of the left edge to the right, different for each index.
void bolt(cairo_t* canvas, double width, double height, int index, int) {
  const double border = width / height;
  Random random(131 + index * 17);
  const double endX = border * random.between(0.8, 0.92), endY = random.between(-0.3, 0.3);
  Bolts bolts;
  bolts.strike(random, {-border + 0.1, 0}, {endX, endY}, 0.13, 0.07, 3);
  shadePixels(canvas, width, height, [&](Point p) {
    const double thinning = 1.1 * smoothstep(border, -0.2 * border, p.x) + 0.12;
    return light(kStorm, bolts.brightnessAt(p) * thinning) * vignette(p, border, 0.3);
  });
}

void thunderbolt(cairo_t* canvas, double width, double height, int, int count) {
  bolt(canvas, width, height, 7, count);  // "light_bolts_" has smaller indexes, so this one looks different
}

// A beam from the left edge to the right: a thin core in a flowing sheath.
void titanBeam(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 4;
  const Noise noise(151, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod, border = width / height;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double fromStart = p.x + border, toEnd = border - p.x;
    const double wave = 0.1 * noise.at(p.x * 0.9, 1, p.x * 0.8 - flow);
    const double across = std::abs(p.y - wave * smoothstep(0, 1, fromStart));  // from the beam's middle
    const double sheath = noise.cloud(p.x * 0.5, p.y * 2.4, p.x * 0.8 - flow) * 0.9 + 0.5;
    const double core = 0.09 / (0.09 + across) * smoothstep(0.8, 0.1, across);
    // The beam is thicker at both ends.
    const double ends = smoothstep(1.4, 0, fromStart) + smoothstep(1.6, 0, toEnd);
    const double strength =
        core * 1.2 + sheath * smoothstep(0.5 + 0.25 * ends, 0.05, across) * (0.75 + 0.4 * ends);
    const double roundedEnds =
        smoothstep(0, 1, fromStart / (0.15 + 1.1 * across)) * smoothstep(0, 1, toEnd / (0.25 + 1.3 * across));
    return light(kFrost, strength) * (smoothstep(1, 0.55, std::abs(p.y)) * roundedEnds);
  });
}

}  // namespace

std::span<const Painter> airPainters() {
  static constexpr Painter kPainters[] = {
      {"setup_air", setupAir},      {"airball", airball},       {"light_bolts_", bolt},
      {"thunderbolt", thunderbolt}, {"titan_beam_", titanBeam},
  };
  return kPainters;
}
