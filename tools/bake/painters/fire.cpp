// Paints the effects of fire.
#include "brushes.h"
#include "painter.h"

namespace {

void flame(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(11);
  const double progress = clipProgress(frame, count);
  const double size = mix(0.6, 1.1, easeOut(progress * 3)), burnt = smoothstep(0.3, 1.15, progress);
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double elevation = (1.15 - p.y) / 2.5;  // 0 at the foot, 1 at the tip
    const double aboveFoot = std::max(elevation, 0.0);
    const double sway =
        noise.cloud(p.x * 0.7 + 3, p.y * 0.9 + progress * 2.5, progress) * (0.2 + 0.9 * aboveFoot);

    // The shape: a drop that is widest at an elevation of 0.3, and sways at its tip
    const double across = std::abs(p.x + sway) / (0.86 * size);
    const double along = elevation < 0.3 ? (0.3 - elevation) / 0.34 : (elevation - 0.3) / (0.72 * size);
    const double body = 1 - std::sqrt(across * across * (1 + 1.8 * aboveFoot) + along * along);

    const double flicker = noise.cloud(p.x * 1.7, p.y * 1.3 + progress * 4.5, 5 + progress * 2);
    const double heat = body * 1.15 + flicker * (0.55 + 0.6 * burnt) - burnt * 0.8;
    return light(kFire, smoothstep(0, 1.2, heat) * 0.95) * (vignette(p, width / height) * (1 - 0.4 * burnt));
  });
}

void fireball(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 2;
  const Noise noise(23, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point side = p * (1 / std::max(radius, 0.01));
    // Flames run outwards along the rim, while the crust boils in place.
    const double tongue = noise.cloud(side.x * 1.7 + 9, side.y * 1.7, radius * 1.4 - flow);
    const double crust = noise.cloud(p.x * 2.4, p.y * 2.4 + 4, flow);
    const double coronaHeat = 0.72 - (radius - 0.5) / (0.34 + 0.42 * tongue);
    const double shine = smoothstep(0.5, 0, length(p - Point{-0.14, -0.16}));
    const double ballHeat = 0.62 + 0.95 * crust + 0.3 * shine;
    const double inside = smoothstep(0.56, 0.46, radius);  // 1 in the ball, 0 in its corona
    Ink ink = light(kFire, mix(std::min(coronaHeat, 0.72), std::clamp(ballHeat, 0.3, 1.0), inside));
    ink.a = std::max(ink.a, inside);
    return ink * smoothstep(1, 0.8, radius);
  });
}

// A ring of fire that spreads, while its middle burns out.
void setupFire(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(31);
  const double progress = clipProgress(frame, count);
  const double reach = mix(0.3, 0.88, easeOut(progress * 1.3)), hollow = smoothstep(0.15, 1.05, progress);
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point side = p * (1 / std::max(radius, 0.01));
    const double tongue = noise.cloud(side.x * 1.8, side.y * 1.8, radius * 1.6 - progress * 3);
    const double boil = noise.cloud(p.x * 2.6, p.y * 2.6 + progress * 2, 7 + progress * 2);
    const double insideOuterEdge = (reach * (1 + 0.5 * tongue) - radius) * 2.6;
    const double outsideHollow = (radius - hollow * reach * 0.9) * 2.6 + 1.2 * (1 - hollow);
    const double heat =
        std::min({insideOuterEdge, outsideHollow, 1.15}) + boil * (0.8 + 0.5 * hollow) - 0.15 * hollow;
    return light(kFire, heat * 0.92) * (smoothstep(1, 0.85, radius) * smoothstep(1.25, 0.75, progress));
  });
}

// Ragged tongues of fire around an empty middle, dragged along by a spinning blade.
void fireVortex(cairo_t* canvas, double width, double height, int, int) {
  const Noise noise(47);
  constexpr int kTongues = 7;
  shadePixels(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    // The tongues lag behind the rotation, most of all at their outer ends.
    const double angle = std::atan2(p.y, p.x) - 1.5 * std::log(radius + 0.12);
    const Point side = polar(angle, 1);
    const double ragged = noise.cloud(side.x * 2.2 + p.x, side.y * 2.2 + p.y, radius * 2.2);
    const double tongue = 0.5 + 0.5 * std::cos(angle * kTongues + 3 * ragged);  // 1 in the middle of a tongue
    const double outerRadius = 0.62 + 0.36 * tongue + 0.3 * ragged, innerRadius = 0.34 + 0.12 * ragged;
    const double heat = std::min((outerRadius - radius) * 3, (radius - innerRadius) * 4.5);
    const double strength = smoothstep(0, 1.1, heat + 0.5 * ragged) * (0.55 + 0.45 * tongue);
    return light(kFire, strength) * smoothstep(1, 0.85, radius);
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
