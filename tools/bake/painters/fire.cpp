// Paints the effects of fire.
#include "brushes.h"
#include "painter.h"

namespace {

// A flame that flares up and burns out. In the noise's arguments, greater factors of `p` make it finer, and
// those of `progress` make it rise faster.
void flame(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr double kFootY = 1.15;  // in a picture of 64x96 pixels, whose lower edge is at 1.5
  constexpr double kHeight = 2.5;
  constexpr double kBelly = 0.3;  // the elevation at which the flame is widest
  const Noise noise(/*seed=*/11);
  const double progress = clipProgress(frame, count);
  const double burnt = smoothstep(0.3, 1.15, progress);
  const double size = mix(0.6, 1.1, easeOut(progress * 3));
  const double halfWidth = 0.86 * size;
  const double lengthAboveBelly = 0.72 * size;
  const double lengthBelowBelly = 0.34;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double elevation = (kFootY - p.y) / kHeight;  // 0 at the foot, 1 at the tip
    const double aboveFoot = std::max(elevation, 0.0);
    const double swaying = 0.2 + 0.9 * aboveFoot;  // strongest at the tip
    const double sway = noise.cloud(p.x * 0.7 + 3, p.y * 0.9 + progress * 2.5, progress) * swaying;

    // The shape is a drop: half an ellipse below the belly, and a longer, pointed one above it. `body` is 1
    // at the belly, and 0 at the edge.
    const double narrowing = 1 + 1.8 * aboveFoot;
    const double fromAxis = std::abs(p.x + sway) / halfWidth;
    const double halfLength = elevation < kBelly ? lengthBelowBelly : lengthAboveBelly;
    const double fromBelly = std::abs(elevation - kBelly) / halfLength;
    const double fromCentre = std::sqrt(fromAxis * fromAxis * narrowing + fromBelly * fromBelly);
    const double body = 1 - fromCentre;

    // While the flame burns out, it cools and flickers more.
    const double flickering = 0.55 + 0.6 * burnt;
    const double cooling = burnt * 0.8;
    const double flicker = noise.cloud(p.x * 1.7, p.y * 1.3 + progress * 4.5, 5 + progress * 2);
    const double heat = body * 1.15 + flicker * flickering - cooling;
    const double brightness = smoothstep(0, 1.2, heat) * 0.95;
    const double opacity = vignette(p, width / height) * (1 - 0.4 * burnt);
    return light(kFire, brightness) * opacity;
  });
}

// A glowing ball in a corona of flames. Heat is their brightness: 0 is black, 1 is white.
void fireball(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr double kBallRadius = 0.5;
  constexpr double kBallHeat = 0.62;
  constexpr double kRimHeat = 0.72;
  constexpr int kPeriod = 2;  // of the noise, which moves by one period in each loop
  const Noise noise(/*seed=*/23, kPeriod);
  const double flow = loopProgress(frame, count) * kPeriod;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point direction = p * (1 / std::max(radius, 0.01));
    // Noise makes some flames longer than others. As `flow` grows, its pattern moves outwards.
    const Point onRim = direction * 1.7 + Point{9, 0};  // far from the crust's noise, so that they differ
    const double movingOutwards = radius * 1.4 - flow;
    const double flameLength = 0.34 + 0.42 * noise.cloud(onRim, movingOutwards);
    const double cooling = (radius - kBallRadius) / flameLength;  // 0 at the rim, 1 at the flame's tip
    const double coronaHeat = std::min(kRimHeat - cooling, kRimHeat);

    // The crust of the ball boils in place, and has a hot spot at its upper left.
    const double boiling = 0.95 * noise.cloud(p * 2.4 + Point{0, 4}, flow);
    const double hotSpot = 0.3 * fadeOut(0, 0.5, length(p - Point{-0.14, -0.16}));
    const double ballHeat = std::clamp(kBallHeat + boiling + hotSpot, 0.3, 1.0);
    const double insideBall = fadeOut(0.46, 0.56, radius);  // 1 in the ball, 0 in its corona
    Ink ink = light(kFire, mix(coronaHeat, ballHeat, insideBall));
    ink.a = std::max(ink.a, insideBall);  // the ball is opaque even where it is dark
    return ink * fadeOut(0.8, 1, radius);
  });
}

// A ring of fire that spreads, while its middle burns out. Heat is its brightness: 0 is black, 1 is white.
void ringOfFire(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr double kHighestHeat = 1.15;
  constexpr double kHeatPerDistance = 2.6;  // the heat rises from both edges
  const Noise noise(/*seed=*/31);
  const double progress = clipProgress(frame, count);
  const double hollow = smoothstep(0.15, 1.05, progress);
  const double reach = mix(0.3, 0.88, easeOut(progress * 1.3));
  // While the ring burns out, it cools and boils more.
  const double heatOfCentre = 1.2 * (1 - hollow);
  const double boiling = 0.8 + 0.5 * hollow;
  const double cooling = 0.15 * hollow;
  shadeCoarsely(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point direction = p * (1 / std::max(radius, 0.01));
    // Tongues of fire run outwards, and make the outer edge ragged.
    const double tongue = noise.cloud(direction * 1.8, radius * 1.6 - progress * 3);
    const double outerRadius = reach * (1 + 0.5 * tongue);
    const double innerRadius = hollow * reach * 0.9;
    const double heatFromOutside = (outerRadius - radius) * kHeatPerDistance;
    const double heatFromInside = (radius - innerRadius) * kHeatPerDistance + heatOfCentre;
    const double boil = noise.cloud(p.x * 2.6, p.y * 2.6 + progress * 2, 7 + progress * 2);
    const double calmHeat = std::min({heatFromOutside, heatFromInside, kHighestHeat});  // without noise
    const double heat = calmHeat + boil * boiling - cooling;
    const double opacity = fadeOut(0.85, 1, radius) * fadeOut(0.75, 1.25, progress);
    return light(kFire, heat * 0.92) * opacity;
  });
}

// Ragged tongues of fire around an empty middle, dragged along by a spinning blade.
void fireVortex(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  const Noise noise(/*seed=*/47);
  constexpr int kTongues = 7;
  shadePixels(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    // The tongues lag behind the rotation, most of all at their outer ends.
    const double lag = 1.5 * std::log(radius + 0.12);
    const double angle = std::atan2(p.y, p.x) - lag;
    // The noise follows the bent tongues, because it depends on their angle. It makes all edges ragged.
    const double ragged = noise.cloud(polar(angle, 1) * 2.2 + p, radius * 2.2);
    const double tongue = 0.5 + 0.5 * std::cos(angle * kTongues + 3 * ragged);  // 1 in the middle of a tongue
    const double outerRadius = 0.62 + 0.36 * tongue + 0.3 * ragged;
    const double innerRadius = 0.34 + 0.12 * ragged;
    // The heat rises from both edges, faster from the inner one.
    const double heatFromOutside = (outerRadius - radius) * 3;
    const double heatFromInside = (radius - innerRadius) * 4.5;
    const double heat = std::min(heatFromOutside, heatFromInside) + 0.5 * ragged;
    const double brightness = 0.55 + 0.45 * tongue;  // the gaps between the tongues are darker
    return light(kFire, smoothstep(0, 1.1, heat) * brightness) * fadeOut(0.85, 1, radius);
  });
}

}  // namespace

std::span<const Painter> firePainters() {
  static constexpr Painter kPainters[] = {
      {"flame_", flame}, {"fireball", fireball}, {"setup_fire", ringOfFire}, {"fire_vortex", fireVortex}};
  return kPainters;
}
