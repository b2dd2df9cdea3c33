// Paints the effects of earth.
#include <utility>

#include "brushes.h"
#include "painter.h"

namespace {

// A broken stone, lit from above left, with moss on one face in four.
void stone(cairo_t* canvas, Point at, double size, double turn, std::uint32_t seed, double cover = 1) {
  Random random(seed);
  constexpr int kCorners = 7;
  std::array<Point, kCorners> rim = brokenRim<kCorners>(random, turn, size * 0.72, size);
  for (Point& corner : rim) corner = corner + at;
  const Point top = at + Point{-0.2, -0.22} * size;
  facet(canvas, rim, solid(0x1C1013) * cover);
  for (int i = 0; i < kCorners; ++i) {
    const Point a = at + (rim[i] - at) * 0.88, b = at + (rim[(i + 1) % kCorners] - at) * 0.88;
    const Point out = (a + b) * 0.5 - at;
    const double lit = 0.5 - 0.5 * (out.x * 0.6 + out.y * 0.8) / std::max(length(out), 1e-3);
    const bool mossy = random.between(0, 1) < 0.25;
    const Ink shade = solid(mossy ? 0x274A1B : 0x4A3A35), shine = solid(mossy ? 0xA9D15A : 0xD9C3A0);
    facet(canvas, {top, a, b}, mix(shade, shine, lit) * cover);
  }
}

// A splinter of a beaten card. Green light shines from its cracks.
void earthFragment(cairo_t* canvas, double width, double height, int index, int) {
  shade(canvas, width, height, [](Point p) { return light(kToxic, 0.3 * smooth(1, 0.4, length(p))); });
  centre(canvas, width, height);
  cairo_scale(canvas, 1, 0.72 + 0.06 * (index % 3));
  stone(canvas, {0, 0}, 0.82, index * 0.7, 60 + index);
  const auto crack = [&](double turn, double reach, double breadth, Ink ink) {
    const Point side = polar(turn + kTurn / 4, breadth);
    facet(canvas, {polar(turn, reach), side, polar(turn, -0.15), side * -1}, ink);
  };
  for (const auto& [breadth, ink] : {std::pair{0.17, solid(0x4FC21E)}, {0.08, solid(0xE9FFB8)}}) {
    for (int i = 0; i < 3; ++i) crack(index * 1.3 + i * 2.2, 0.7 - 0.14 * i, breadth, ink);
  }
}

void leaf(cairo_t* canvas, Point at, double turn, double size, double cover) {
  const Point way = polar(turn, size), side = polar(turn + kTurn / 4, size * 0.38);
  facet(canvas, {at - way, at - way * 0.2 + side, at + way * 0.35 + side * 0.8, at + way},
        solid(0x4F9A26) * cover);
  facet(canvas, {at - way, at - way * 0.2 - side, at + way * 0.35 - side * 0.8, at + way},
        solid(0xB5E356) * cover);
}

void setupEarth(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(71);
  const double time = clipProgress(frame, count), gone = smooth(0.6, 1.1, time);
  Random random(73);
  Bolts cracks;
  const double cracked = mix(0.3, 0.85, easeOut(time * 2.5));
  cracks.burst(random, 6, cracked, cracked, 0.14, 0.05);
  shadeSoftly(canvas, width, height, [&](Point p) {
    const double radius = length(p), front = mix(0.3, 0.8, easeOut(time * 1.1));
    const double billow = noise.cloud(p.x * 1.7, p.y * 1.7, time);
    const double dust = smooth(front + 0.2, front * 0.5, radius + billow * 0.5) *
                        smooth(-0.15, 0.5, billow + 0.35 - 0.5 * time);
    const double lit = std::clamp(0.5 - 0.35 * p.x - 0.45 * p.y + billow, 0.0, 1.0);
    const Ink cloud = mix(solid(0x5A452B), solid(0xC9AE74), lit) * (dust * 0.85);
    // A crack is a dark trench with light from below.
    const double crack = cracks.at(p), taper = smooth(0.9, 0.2, radius);
    const Ink trench = solid(0x1A140C) * (smooth(0.38, 0.5, crack * (0.55 + 0.45 * taper)));
    const double glow = smooth(0.58, 0.95, crack) * taper + smooth(0.5, 0, radius) * smooth(0.3, 0, time);
    return over(light(kToxic, glow), over(trench, cloud)) * (smooth(1, 0.8, radius) * (1 - gone));
  });
  centre(canvas, width, height);
  constexpr int kPieces = 18;
  for (int i = 0; i < kPieces; ++i) {
    const double angle = (i * 7 % kPieces + random.between(0, 0.8)) * kTurn / kPieces,
                 reach = random.between(0.3, 0.68);
    const double size = random.between(0.08, 0.19), spin = random.between(-4, 4);
    // Pieces are thrown up towards the player, so they grow on their way up and shrink as they fall.
    const double up = std::sin(std::min(time * 1.1 + 0.12, 1.0) * kTurn / 2);
    const Point at = polar(angle, 0.1 + reach * easeOut(time * 1.2));
    if (i % 3 == 2) {
      leaf(canvas, at, angle + spin * time, size * (0.7 + 0.5 * up), 1 - gone);
    } else {
      stone(canvas, at, size * (0.5 + 0.8 * up), spin * time, 80 + i, 1 - gone * gone);
    }
  }
}

}  // namespace

std::span<const Painter> earthPainters() {
  static constexpr Painter kPainters[] = {
      {"setup_earth", setupEarth},
      {"earth_fragment_", earthFragment},
  };
  return kPainters;
}
