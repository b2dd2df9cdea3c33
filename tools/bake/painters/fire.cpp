// Paints the effects of fire.
#include "brushes.h"
#include "painter.h"

namespace {

void flame(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(11);
  const double time = clipProgress(frame, count);
  const double size = mix(0.6, 1.1, easeOut(time * 3)), burnt = smooth(0.3, 1.15, time);
  shadeSoftly(canvas, width, height, [&](Point p) {
    const double rise = (1.15 - p.y) / 2.5, above = std::max(rise, 0.0);  // 0 at the foot, 1 at the tip
    const double sway = noise.cloud(p.x * 0.7 + 3, p.y * 0.9 + time * 2.5, time) * (0.2 + 0.9 * above);
    const double across = std::abs(p.x + sway) / (0.86 * size);
    const double along = rise < 0.3 ? (0.3 - rise) / 0.34 : (rise - 0.3) / (0.72 * size);
    const double body = 1 - std::sqrt(across * across * (1 + 1.8 * above) + along * along);
    const double grain = noise.cloud(p.x * 1.7, p.y * 1.3 + time * 4.5, 5 + time * 2);
    const double heat = body * 1.15 + grain * (0.55 + 0.6 * burnt) - burnt * 0.8;
    return light(kFire, smooth(0, 1.2, heat) * 0.95) * (vignette(p, width / height) * (1 - 0.4 * burnt));
  });
}

void fireball(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 2;
  const Noise noise(23, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod;
  shadeSoftly(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point side = p * (1 / std::max(radius, 0.01));
    // Flames run outwards along the rim, while the crust boils in place.
    const double tongue = noise.cloud(side.x * 1.7 + 9, side.y * 1.7, radius * 1.4 - flow);
    const double crust = noise.cloud(p.x * 2.4, p.y * 2.4 + 4, flow);
    const double corona = 0.72 - (radius - 0.5) / (0.34 + 0.42 * tongue);
    const double ball = 0.62 + 0.95 * crust + 0.3 * smooth(0.5, 0, length(p - Point{-0.14, -0.16}));
    const double inside = smooth(0.56, 0.46, radius);
    Ink ink = light(kFire, mix(std::min(corona, 0.72), std::clamp(ball, 0.3, 1.0), inside));
    ink.a = std::max(ink.a, inside);
    return ink * smooth(1, 0.8, radius);
  });
}

void setupFire(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(31);
  const double time = clipProgress(frame, count);
  const double reach = mix(0.3, 0.88, easeOut(time * 1.3)), hollow = smooth(0.15, 1.05, time);
  shadeSoftly(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point side = p * (1 / std::max(radius, 0.01));
    const double tongue = noise.cloud(side.x * 1.8, side.y * 1.8, radius * 1.6 - time * 3);
    const double boil = noise.cloud(p.x * 2.6, p.y * 2.6 + time * 2, 7 + time * 2);
    const double outer = (reach * (1 + 0.5 * tongue) - radius) * 2.6;
    const double inner = (radius - hollow * reach * 0.9) * 2.6 + 1.2 * (1 - hollow);
    const double heat = std::min({outer, inner, 1.15}) + boil * (0.8 + 0.5 * hollow) - 0.15 * hollow;
    return light(kFire, heat * 0.92) * (smooth(1, 0.85, radius) * smooth(1.25, 0.75, time));
  });
}

// Ragged tongues of fire around an empty middle, dragged along by a spinning blade.
void fireVortex(cairo_t* canvas, double width, double height, int, int) {
  const Noise noise(47);
  constexpr int kTongues = 7;
  shade(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    // The tongues lag behind the rotation, most of all at their outer ends.
    const double swept = std::atan2(p.y, p.x) - 1.5 * std::log(radius + 0.12);
    const Point side = polar(swept, 1);
    const double torn = noise.cloud(side.x * 2.2 + p.x, side.y * 2.2 + p.y, radius * 2.2);
    const double tongue = 0.5 + 0.5 * std::cos(swept * kTongues + 3 * torn);
    const double reach = 0.62 + 0.36 * tongue + 0.3 * torn;
    const double heat = std::min((reach - radius) * 3, (radius - 0.34 - 0.12 * torn) * 4.5);
    return light(kFire, smooth(0, 1.1, heat + 0.5 * torn) * (0.55 + 0.45 * tongue)) * smooth(1, 0.85, radius);
  });
}

}  // namespace

std::span<const Painter> firePainters() {
  static constexpr Painter kPainters[] = {
      {"flame_", flame},
      {"fireball", fireball},
      {"setup_fire", setupFire},
      {"fire_vortex", fireVortex},
  };
  return kPainters;
}
