// Paints the effects of air.
#include "brushes.h"
#include "painter.h"

namespace {

void setupAir(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(91);
  const double time = clipProgress(frame, count), gone = smooth(0.6, 1.05, time);
  Random random(93 + frame / 2);  // each bolt is shown for two frames
  Bolts bolts;
  bolts.burst(random, 4, 0.6, 0.9, 0.2, 0.018, 2);
  const double flash = frame % 2 ? 0.7 : 1;
  shadeSoftly(canvas, width, height, [&](Point p) {
    const double radius = length(p), angle = std::atan2(p.y, p.x);
    // A whirl of sand: noise on a spiral that turns and widens.
    const double twist = angle + 2.6 * std::log(radius + 0.15) - time * 6;
    const double sand = noise.cloud(std::cos(twist) * 1.6, std::sin(twist) * 1.6, radius * 1.4 - time) + 0.28;
    const double reach = mix(0.35, 1, easeOut(time * 1.4));
    const double whirl =
        sand * smooth(reach, reach * 0.45, radius) * smooth(0, 0.5, radius + 0.4 * (1 - time));
    const double shine = bolts.at(p) * flash + smooth(0.5, 0, radius) * smooth(0.3, 0, time);
    const Ink wind = light(kStorm, whirl * (1.5 - 0.7 * gone)) * 0.9;
    return over(light(kStorm, shine * 1.05), wind) * (smooth(1, 0.8, radius) * (1 - gone));
  });
}

void airball(cairo_t* canvas, double width, double height, int frame, int) {
  Random random(111 + frame);
  Bolts ring;
  constexpr int kCorners = 9;
  for (int strand = 0; strand < 2; ++strand) {
    std::array<Point, kCorners> corners;
    for (int i = 0; i < kCorners; ++i)
      corners[i] = polar(i * kTurn / kCorners + strand * 0.3, random.between(0.48, 0.66));
    for (int i = 0; i < kCorners; ++i)
      ring.strike(random, corners[i], corners[(i + 1) % kCorners], 0.24, strand ? 0.016 : 0.03);
  }
  for (int i = 0; i < 3; ++i) {
    const double angle = random.between(0, kTurn);
    ring.strike(random, polar(angle, 0.56), polar(angle + random.between(-0.4, 0.4), 0.86), 0.25, 0.014);
  }
  shade(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const double haze = 0.36 * smooth(0.45, 0, std::abs(radius - 0.5)) + 0.16 * smooth(0.6, 0, radius);
    return light(kStorm, ring.at(p) * 0.95 + haze) * smooth(0.98, 0.7, radius);
  });
}

// A bolt from the middle of the left edge to the right, different for each index.
void bolt(cairo_t* canvas, double width, double height, int index, int) {
  const double reach = width / height;
  Random random(131 + index * 17);
  Bolts bolts;
  bolts.strike(random, {-reach + 0.1, 0}, {reach * random.between(0.8, 0.92), random.between(-0.3, 0.3)},
               0.13, 0.07, 3);
  shade(canvas, width, height, [&](Point p) {
    const double thinning = 1.1 * smooth(reach, -0.2 * reach, p.x) + 0.12;
    return light(kStorm, bolts.at(p) * thinning) * vignette(p, reach, 0.3);
  });
}
void thunderbolt(cairo_t* canvas, double width, double height, int, int count) {
  bolt(canvas, width, height, 7, count);
}

void titanBeam(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 4;
  const Noise noise(151, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod, reach = width / height;
  shadeSoftly(canvas, width, height, [&](Point p) {
    const double begun = p.x + reach, left = reach - p.x;
    const double wave = 0.1 * noise.at(p.x * 0.9, 1, p.x * 0.8 - flow);
    const double across = std::abs(p.y - wave * smooth(0, 1, begun));
    const double sheath = noise.cloud(p.x * 0.5, p.y * 2.4, p.x * 0.8 - flow) * 0.9 + 0.5;
    const double core = 0.09 / (0.09 + across) * smooth(0.8, 0.1, across);
    const double ends = smooth(1.4, 0, begun) + smooth(1.6, 0, left);  // the beam is thicker at both ends
    const double strength =
        core * 1.2 + sheath * smooth(0.5 + 0.25 * ends, 0.05, across) * (0.75 + 0.4 * ends);
    const double round =
        smooth(0, 1, begun / (0.15 + 1.1 * across)) * smooth(0, 1, left / (0.25 + 1.3 * across));
    return light(kFrost, strength) * (smooth(1, 0.55, std::abs(p.y)) * round);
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
