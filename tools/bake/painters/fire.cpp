// Paints the effects of fire.
#include "brushes.h"
#include "painter.h"

namespace {

// A flame that flares up and burns out. Its noise rises, because `progress` is added to y.
void flame(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(11);
  const double progress = clipProgress(frame, count);
  const double size = mix(0.6, 1.1, easeOut(progress * 3)), burnt = smoothstep(0.3, 1.15, progress);
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double elevation = (1.15 - p.y) / 2.5;  // 0 at the foot, 1 at the tip
    const double aboveFoot = std::max(elevation, 0.0), aboveBelly = elevation - 0.3;
    const double swaying = 0.2 + 0.9 * aboveFoot;  // strongest at the tip
    const double sway = noise.cloud(p.x * 0.7 + 3, p.y * 0.9 + progress * 2.5, progress) * swaying;

    // The shape is a drop that is widest at its belly: `body` is 1 there, and 0 at the edge.
    const double across = std::abs(p.x + sway) / (0.86 * size), narrowing = 1 + 1.8 * aboveFoot;
    const double along = aboveBelly < 0 ? -aboveBelly / 0.34 : aboveBelly / (0.72 * size);
    const double body = 1 - std::sqrt(across * across * narrowing + along * along);

    // While the flame burns out, it cools and flickers more.
    const double flickering = 0.55 + 0.6 * burnt, cooling = burnt * 0.8;
    const double flicker = noise.cloud(p.x * 1.7, p.y * 1.3 + progress * 4.5, 5 + progress * 2);
    const double heat = body * 1.15 + flicker * flickering - cooling;
    return light(kFire, smoothstep(0, 1.2, heat) * 0.95) * (vignette(p, width / height) * (1 - 0.4 * burnt));
  });
}

// A glowing ball in a corona of flames.
void fireball(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr double kBallRadius = 0.5, kRimHeat = 0.72;
  constexpr int kPeriod = 2;
  const Noise noise(23, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point direction = p * (1 / std::max(radius, 0.01));
    // Flames run outwards along the rim, while the crust boils in place.
    const double tongue = noise.cloud(direction.x * 1.7 + 9, direction.y * 1.7, radius * 1.4 - flow);
    const double crust = noise.cloud(p.x * 2.4, p.y * 2.4 + 4, flow);
    const double flameLength = 0.34 + 0.42 * tongue;
    const double coronaHeat = std::min(kRimHeat - (radius - kBallRadius) / flameLength, kRimHeat);
    const double shine = smoothstep(0.5, 0, length(p - Point{-0.14, -0.16}));  // a hot spot at the upper left
    const double ballHeat = std::clamp(0.62 + 0.95 * crust + 0.3 * shine, 0.3, 1.0);
    const double inside = smoothstep(0.56, 0.46, radius);  // 1 in the ball, 0 in its corona
    Ink ink = light(kFire, mix(coronaHeat, ballHeat, inside));
    ink.a = std::max(ink.a, inside);  // the ball is opaque even where it is dark
    return ink * smoothstep(1, 0.8, radius);
  });
}

// A ring of fire that spreads, while its middle burns out.
void ringOfFire(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(31);
  const double progress = clipProgress(frame, count);
  const double reach = mix(0.3, 0.88, easeOut(progress * 1.3)), hollow = smoothstep(0.15, 1.05, progress);
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point direction = p * (1 / std::max(radius, 0.01));
    const double tongue = noise.cloud(direction.x * 1.8, direction.y * 1.8, radius * 1.6 - progress * 3);
    const double boil = noise.cloud(p.x * 2.6, p.y * 2.6 + progress * 2, 7 + progress * 2);
    // The ring is hottest between its edges.
    const double outerRadius = reach * (1 + 0.5 * tongue), innerRadius = hollow * reach * 0.9;
    const double heatOfCentre = 1.2 * (1 - hollow);  // which has to burn out first
    const double insideRing = (outerRadius - radius) * 2.6;
    const double outsideHollow = (radius - innerRadius) * 2.6 + heatOfCentre;
    // While the ring burns out, it cools and boils more.
    const double boiling = 0.8 + 0.5 * hollow, cooling = 0.15 * hollow;
    const double heat = std::min({insideRing, outsideHollow, 1.15}) + boil * boiling - cooling;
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
    const Point direction = polar(angle, 1);
    const double ragged = noise.cloud(direction.x * 2.2 + p.x, direction.y * 2.2 + p.y, radius * 2.2);
    const double tongue = 0.5 + 0.5 * std::cos(angle * kTongues + 3 * ragged);  // 1 in the middle of a tongue
    const double outerRadius = 0.62 + 0.36 * tongue + 0.3 * ragged, innerRadius = 0.34 + 0.12 * ragged;
    // The heat rises from both edges, faster from the inner one.
    const double heat = std::min((outerRadius - radius) * 3, (radius - innerRadius) * 4.5) + 0.5 * ragged;
    const double brightness = 0.55 + 0.45 * tongue;  // the gaps between the tongues are darker
    return light(kFire, smoothstep(0, 1.1, heat) * brightness) * smoothstep(1, 0.85, radius);
  });
}

}  // namespace

std::span<const Painter> firePainters() {
  static constexpr Painter kPainters[] = {
      {"flame_", flame},
      {"fireball", fireball},
      {"setup_fire", ringOfFire},
      {"fire_vortex", fireVortex},
  };
  return kPainters;
}
