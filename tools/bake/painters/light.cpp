// Paints flashes, sparks and dust.
#include "brushes.h"
#include "painter.h"

namespace {

// Light of one colour with a white core.
Ink tinted(std::uint32_t colour, double strength) {
  const double whiteness = smoothstep(0.55, 1, strength);
  const double brightness = std::clamp(strength * 1.4, 0.0, 1.0);
  Ink ink = mix(solid(colour), solid(0xFFFFFF), whiteness) * brightness;
  ink.a = std::max({ink.r, ink.g, ink.b});
  return ink;
}

// Returns how bright four rays along the axes are at a point. `radius` is its distance from the centre.
double brightnessOfRays(Point p, double radius, double rayLength) {
  const double distanceFromRay = std::min(std::abs(p.x), std::abs(p.y));
  const double toTip = std::max(1 - radius / rayLength, 0.0);  // 1 in the centre, 0 at the tip
  const double halfWidth = 0.2 * toTip * toTip + 0.06;
  return fadeOut(0, halfWidth, distanceFromRay) * std::pow(toTip, 0.7);
}

// Four long rays and four short ones around a small core.
template <std::uint32_t kColour>
void star(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  shadePixels(canvas, width, height, [](Point p) {
    const double radius = length(p);
    const double longRays = brightnessOfRays(p, radius, /*rayLength=*/0.98);
    // The short rays are diagonal, so the point is turned by 45 degrees for them.
    const Point turned = {(p.x + p.y) * 0.7071, (p.x - p.y) * 0.7071};
    const double shortRays = 0.7 * brightnessOfRays(turned, radius, /*rayLength=*/0.55);
    const double glow = 0.34 * std::pow(fadeOut(0, 0.95, radius), 2);
    const double core = 0.7 * fadeOut(0, 0.26, radius);
    return tinted(kColour, longRays + shortRays + glow + core);
  });
}

// White spikes of random length, a faint ring and a bright core.
void hit(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  Random random(/*seed=*/171);
  std::array<double, 17> lengths;  // of the spikes
  for (double& length : lengths) length = random.between(0.45, 0.98);
  shadePixels(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    // The spike's index, and behind the decimal point the place in it: 2.5 is the middle of the third spike.
    const double turns = std::atan2(p.y, p.x) / kTurn + 0.5;  // 0 to 1
    const double position = turns * lengths.size();
    const std::size_t index = static_cast<std::size_t>(position) % lengths.size();  // 1 turn is 0 again
    const double spikeLength = lengths[index];
    const double placeInSpike = position - std::floor(position);
    const double aside = std::abs(placeInSpike - 0.5) * 2;      // 0: its middle, 1: its edge
    const double sharpness = 0.3 + 1.6 * radius / spikeLength;  // makes spikes narrower towards their tips
    const double spike = 0.8 * (fadeOut(0, 1, aside * sharpness) * fadeOut(0.05, spikeLength, radius));

    const double ring = 0.3 * fadeOut(0, 0.1, std::abs(radius - 0.56));
    const double core = 1.2 * fadeOut(0, 0.42, radius);
    const double brightness = std::clamp(spike + ring + core, 0.0, 1.0);
    return solid(0xFFFFFF) * (brightness * fadeOut(0.85, 1, radius));
  });
}

// Lightning in all directions, in a round glow.
void airFlash(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  Random random(/*seed=*/181);
  Bolts bolts;
  bolts.burst(random, /*lines=*/6, /*shortest=*/0.55, /*longest=*/0.85,
              {.jitter = 0.2, .width = 0.02, .branches = 1});
  shadePixels(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const double glow = std::pow(fadeOut(0, 0.95, radius), 2);
    const double brightness = bolts.brightnessAt(p) * 0.7 + glow * 0.9;
    return light(kStorm, brightness) * fadeOut(0.6, 0.98, radius);
  });
}

// A round glow that gets weaker from its centre to its edge.
void fireworksFlash(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  shadePixels(canvas, width, height, [](Point p) {
    const double glow = fadeOut(0, 0.97, length(p));
    return light(kStorm, 0.95 * std::pow(glow, 1.5));
  });
}

// A red dot with a white core.
void sparkRed(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  shadePixels(canvas, width, height, [](Point p) {
    const double radius = length(p);
    const double whiteness = fadeOut(0.14, 0.46, radius);
    const Ink colour = mix(solid(0xFF5A26), solid(0xFFFFFF), whiteness);
    const double opacity = std::pow(fadeOut(0.08, 0.98, radius), 1.3);
    return colour * opacity;
  });
}

// A streak that flies to the right: a bright head and a tail that thins out.
template <std::uint32_t kColour>
void streak(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  const double rightEdge = width / height;
  const double leftEdge = -rightEdge;
  const double headX = rightEdge - 0.85;  // where the tail ends and the head begins
  constexpr double headLength = 0.8;
  shadePixels(canvas, width, height, [&](Point p) {
    // The tail gets thicker from the left edge to `headX`. From there, the head gets thinner up to its tip.
    const double tailProgress = (p.x - leftEdge) / (headX - leftEdge);  // 0 to 1 in the tail
    const double headProgress = (p.x - headX) / headLength;             // 0 to 1 in the head
    const bool isInHead = tailProgress > 1;                             // to the right of `headX`
    const double thickness = isInHead ? 1 - headProgress : tailProgress;
    if (thickness <= 0) return Ink{};  // beyond the streak, the picture is transparent

    const double halfHeight = std::max(0.85 * thickness, 0.02);
    const double fromAxis = std::abs(p.y) / halfHeight;         // 0 in the middle, 1 at the edge
    const double alongStreak = smoothstep(0, 1, tailProgress);  // 0 at the left edge, 1 in the head
    const double brightness = fadeOut(0, 1, fromAxis) * alongStreak;
    return tinted(kColour, brightness);
  });
}

// A cloud that is lit from above left.
template <std::uint32_t kDark, std::uint32_t kBright>
void puff(cairo_t* canvas, double width, double height, int /*frame*/, int /*count*/) {
  const Noise noise(/*seed=*/kDark);  // so that each colour has a cloud of its own
  shadePixels(canvas, width, height, [&](Point p) {
    const double billow = noise.cloud(p.x * 1.5, p.y * 1.5, /*z=*/0.5);
    const double radius = length(p);
    const double raggedRadius = radius + billow * 0.35;  // gives the cloud an uneven edge
    const double opacity = fadeOut(0.1, 0.95, raggedRadius) * fadeOut(0.7, 1, radius);
    const double lightFromAboveLeft = 0.5 - p.x * 0.3 - p.y * 0.4;
    const double brightness = std::clamp(lightFromAboveLeft + billow * 0.8, 0.0, 1.0);
    return mix(solid(kDark), solid(kBright), brightness) * (opacity * 0.95);
  });
}

}  // namespace

std::span<const Painter> lightPainters() {
  static constexpr Painter kPainters[] = {
      {"hit", hit},
      {"air_flash", airFlash},
      {"fireworks_flash", fireworksFlash},
      {"spark_red", sparkRed},
      {"spark_purple", streak<0xB04BFF>},
      {"electric_spark_image", streak<0xFFC24A>},
      {"fire_spark_image", streak<0xFF6A12>},
      {"toxic_spark_image", streak<0x6CE62E>},
      {"trail", streak<0xFFFFFF>},
      {"star_red", star<0xFF3B2A>},
      {"star_blue", star<0x2E7BFF>},
      {"star_green", star<0x3BE04A>},
      {"star_yellow", star<0xFFC22E>},
      {"star_purple", star<0xB04BFF>},
      {"star_ocean", star<0x1FE0D0>},
      {"dust", puff<0xA99F8E, 0xEDE6D6>},
      {"ice_dust", puff<0x8FCDEB, 0xF4FDFF>},
      {"earth_dust", puff<0x6E5638, 0xD0B27C>},
      {"dirt", puff<0x3A2A1C, 0x7D5F3E>},
  };
  return kPainters;
}
