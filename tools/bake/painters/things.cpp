// Paints the strap of an armed card, and the things that cards drop.
#include "brushes.h"
#include "painter.h"

namespace {

// A stitched leather strap from the card's edge, below its values, to the clasp in its lower half. Only the
// piece between `tail` and `head` shows; `side` is -1 for the left strap, 1 for the right one.
void strap(cairo_t* canvas, double side, double tail, double head) {
  const auto draw = [&](double thickness, std::uint32_t colour) {
    cairo_new_path(canvas);
    constexpr Point start = {0.68, 0.25}, control = {0.45, 0.35}, end = {0.17, 0.32};  // of a Bézier curve
    for (int step = 0; step <= 12; ++step) {
      const double part = mix(tail, head, step / 12.0), rest = 1 - part;
      const double x = start.x * rest * rest + 2 * control.x * rest * part + end.x * part * part;
      const double y = start.y * rest * rest + 2 * control.y * rest * part + end.y * part * part;
      cairo_line_to(canvas, side * x, y);
    }
    setInk(canvas, colour);
    cairo_set_line_width(canvas, thickness);
    cairo_stroke(canvas);
  };
  draw(0.16, 0x1C1013);
  draw(0.13, 0x55301D);
  draw(0.09, 0x7A4A2A);
  const double stitch = 0.04;
  cairo_set_dash(canvas, &stitch, 1, 0);
  draw(0.018, 0x1C1013);
  cairo_set_dash(canvas, nullptr, 0, 0);
}

void frameWeapon(cairo_t* canvas, double width, double height, int frame, int count) {
  const double progress = clipProgress(frame, count);
  const Point clasp = {0, 1.0 / 3};
  cairo_save(canvas);
  useCentredUnits(canvas, width, height);

  // Each strap shoots in from the card's edge (0) to the clasp (1), until 45% of the clip. From 30% to 75%,
  // it is pulled tight, so that its tail leaves the edge.
  const double shot = std::min(progress / 0.45, 1.0), pull = smoothstep(0.3, 0.75, progress);
  const double head = 0.12 + 0.88 * std::pow(shot, 1.4), tail = 0.36 * pull;
  for (double side : {-1.0, 1.0}) strap(canvas, side, tail, head);

  // Meanwhile the clasp falls from above into its place: it appears, and shrinks to its size.
  const double arrival = smoothstep(0.3, 0.6, progress);
  for (const auto& [radius, colour] : {std::pair{0.27, 0x1C1013U},
                                       {0.25, 0x6E4A1CU},
                                       {0.238, 0xC9993FU},
                                       {0.205, 0x1C1013U},
                                       {0.19, 0x2E1B18U}}) {
    circlePath(canvas, clasp, radius * mix(1.8, 1, arrival));
    setInk(canvas, colour, arrival);
    cairo_fill(canvas);
  }
  cairo_restore(canvas);

  // A glow around the clasp and a ring that spreads from it light up together, and fade until the end.
  const double brightness = smoothstep(0.45, 0.6, progress) * fadeOut(0.65, 1, progress);
  const double ringRadius = mix(0.2, 0.62, smoothstep(0.5, 1, progress));
  shadePixels(canvas, width, height, [&](Point p) {
    const double distance = length(p - clasp), glow = 0.6 * fadeOut(0, 0.45, distance);
    const double ring = 0.9 * fadeOut(0, 0.14, std::abs(distance - ringRadius));
    return light(kStorm, brightness * (ring + glow));
  });
}

// A spinning coin. Half a turn is enough for a loop, because both sides look the same.
void goldCoin(cairo_t* canvas, double width, double height, int frame, int count) {
  useCentredUnits(canvas, width, height);
  const double angle = loopProgress(frame, count) * kTurn / 2;
  const double squeeze = std::abs(std::cos(angle));  // 0 if seen from the edge, 1 from the front
  const double halfRim = 0.13 * std::sin(angle);     // half the visible width of the rim
  const double rimSqueeze = squeeze * 0.96 + 0.02;   // never 0, even if seen from the edge
  const bool showsBack = std::cos(angle) < 0;
  const double faceX = showsBack ? halfRim : -halfRim, hiddenFaceX = -faceX;  // at both ends of the rim

  // The rim, between both sides of the coin: first its dark outline, then its gold
  for (const auto& [radius, colour] : {std::pair{0.94, 0x1C1013U}, {0.94 - 0.07, 0x8A5A14U}}) {
    setInk(canvas, colour);
    for (const double x : {faceX, hiddenFaceX}) {
      circlePath(canvas, {x, 0}, radius, rimSqueeze);
      cairo_fill(canvas);
    }
    cairo_rectangle(canvas, -halfRim, -radius, 2 * halfRim, 2 * radius);
    cairo_fill(canvas);
  }
  const double notch = 0.8 * halfRim;  // half the width of the rim's notches
  for (double y = -0.8; y < 0.85; y += 0.16)
    fillPolygon(canvas, {{-notch, y}, {notch, y}, {notch, y + 0.07}, {-notch, y + 0.07}}, solid(0xE0A63A));

  // The face, with a shine that changes as the coin turns
  cairo_pattern_t* gold = cairo_pattern_create_linear(-0.6, -0.7, 0.5, 0.7);
  const double shine = 0.5 + 0.5 * std::cos(angle * 2 + 0.6);
  for (const auto& [place, colour] :
       {std::pair{0.0, 0xFFF3BCU}, {0.35 + 0.2 * shine, 0xF7C548U}, {1.0, 0xB87817U}}) {
    const Ink ink = solid(colour);
    cairo_pattern_add_color_stop_rgb(gold, place, ink.r, ink.g, ink.b);
  }
  cairo_set_source(canvas, gold);
  circlePath(canvas, {faceX, 0}, 0.85, squeeze);
  cairo_fill(canvas);
  cairo_pattern_destroy(gold);

  // The minted picture: a ring and a diamond, the shape of a card
  cairo_translate(canvas, faceX, 0);
  cairo_scale(canvas, std::max(squeeze, 0.02), 1);  // cairo can't draw at a scale of 0
  cairo_set_line_width(canvas, 0.07);
  setInk(canvas, 0x9A6414);
  circlePath(canvas, {0, 0}, 0.66);
  cairo_stroke(canvas);
  fillPolygon(canvas, {{0, -0.48}, {0.48, 0}, {0, 0.48}, {-0.48, 0}}, solid(0x9A6414));
  fillPolygon(canvas, {{0, -0.38}, {0, 0.38}, {-0.38, 0}}, solid(0xFFF0B0));
  fillPolygon(canvas, {{0, -0.38}, {0.38, 0}, {0, 0.38}}, solid(0xE5A52C));
}

// A cut gem that turns by one of its sides in each loop, because it then looks the same again.
void gem(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kSides = 8;
  const double sidesTurned = loopProgress(frame, count);
  const auto angle = [&](double side) { return (side + sidesTurned) * kTurn / kSides; };
  const auto brightnessAt = [&](double side) {
    constexpr double lightAngle = kTurn * 0.36;
    const double towardsLight = std::max(0.0, std::cos(angle(side) - lightAngle));
    const double sparkle = 0.12 * std::cos(angle(side) * 5);  // makes neighbouring faces differ
    return std::pow(towardsLight, 3) * 0.9 + sparkle;
  };
  const auto corner = [&](double side, double radius, double y) {  // seen slightly from above
    const Point flat = polar(angle(side), radius);
    return Point{flat.x, y + flat.y * 0.3};
  };
  const auto beltCorner = [&](int side) { return corner(side, 0.84, -0.18); };  // where the gem is widest
  std::array<Point, kSides> top;                                                // the corners of its flat top
  for (int side = 0; side < kSides; ++side) top[side] = corner(side + 0.5, 0.49, -0.5);

  struct Face {
    std::array<Point, 3> corners;
    double brightness;  // more for higher faces
  };
  std::vector<Face> lowerFaces, upperFaces;  // below and above the belt
  for (int side = 0; side < kSides; ++side) {
    const Point start = beltCorner(side), end = beltCorner(side + 1), tip = {0, 0.86};
    const Point above = top[side], previousAbove = top[(side + kSides - 1) % kSides];
    const bool isInFront = start.x > end.x;  // since corners are in clockwise order, seen from above
    if (isInFront) lowerFaces.push_back({{start, end, tip}, 0.18 + 0.8 * brightnessAt(side + 0.5)});
    upperFaces.push_back({{start, end, above}, 0.37 + brightnessAt(side + 0.5)});
    upperFaces.push_back({{start, above, previousAbove}, 0.52 + brightnessAt(side)});
  }

  const auto draw = [&](double size, auto inkOf) {  // `inkOf` returns the ink for a brightness
    cairo_save(canvas);
    cairo_scale(canvas, size, size);
    for (const auto* faces : {&lowerFaces, &upperFaces})
      for (const Face& face : *faces) fillPolygon(canvas, face.corners, inkOf(face.brightness));
    fillPolygon(canvas, top, inkOf(0.95));  // drawn last, since it hides most of the upper faces at the back
    cairo_restore(canvas);
  };
  useCentredUnits(canvas, width, height);
  draw(1.09, [](double) { return solid(0x0C2A12); });  // the outline
  draw(0.99, [](double brightness) {
    Ink green = light(kToxic, 0.22 + 0.62 * std::clamp(brightness, 0.0, 1.0));
    green.a = 1;
    return green;
  });
}

void flask(cairo_t* canvas, double width, double height, int frame, int count) {
  useCentredUnits(canvas, width, height);
  const double phase = loopProgress(frame, count);
  const Point belly = {0, 0.26};
  const auto glassPath = [&](double margin) {
    cairo_new_path(canvas);
    cairo_arc(canvas, belly.x, belly.y, 0.56 + margin, -kTurn * 0.25 + 0.42, kTurn * 0.75 - 0.42);
    cairo_line_to(canvas, -0.2 - margin, -0.62 - margin);
    cairo_line_to(canvas, 0.2 + margin, -0.62 - margin);
    cairo_close_path(canvas);
  };
  glassPath(0.1);
  setInk(canvas, 0x1C1013);
  cairo_fill(canvas);
  glassPath(0);
  setInk(canvas, 0x5B3038);
  cairo_fill_preserve(canvas);

  // The liquid, with a bright surface that sways
  cairo_save(canvas);
  cairo_clip(canvas);
  const double slosh = 0.07 * std::sin(phase * kTurn);
  fillPolygon(canvas, {{-0.7, 0.08 + slosh}, {0.7, 0.08 - slosh}, {0.7, 1}, {-0.7, 1}}, solid(0xE02A1C));
  fillPolygon(canvas, {{-0.7, 0.08 + slosh}, {0.7, 0.08 - slosh}, {0.7, 0.2 - slosh}, {-0.7, 0.2 + slosh}},
              solid(0xFF8A4A));

  Random random(211);
  for (int i = 0; i < 7; ++i) {  // bubbles that rise and start again
    const double start = random.between(0, 1), x = random.between(-0.34, 0.34),
                 size = random.between(0.05, 0.1);
    const double rise = std::fmod(start + phase, 1.0);
    circlePath(canvas, {x, mix(0.75, -0.1, rise)}, size * (0.6 + 0.6 * rise));
    setInk(canvas, 0xFFD08A, 0.9);
    cairo_fill(canvas);
  }
  cairo_restore(canvas);

  // The reflection on the glass, and the cork
  setInk(canvas, 0xFFF4DC, 0.85);
  cairo_set_line_width(canvas, 0.1);
  cairo_set_line_cap(canvas, CAIRO_LINE_CAP_ROUND);
  cairo_new_path(canvas);
  cairo_arc(canvas, belly.x, belly.y, 0.4, kTurn * 0.48, kTurn * 0.62);
  cairo_stroke(canvas);
  fillPolygon(canvas, {{-0.34, -0.95}, {0.34, -0.95}, {0.28, -0.56}, {-0.28, -0.56}}, solid(0x1C1013));
  fillPolygon(canvas, {{-0.24, -0.87}, {0.24, -0.87}, {0.19, -0.63}, {-0.19, -0.63}}, solid(0xC08A50));
}

}  // namespace

std::span<const Painter> thingsPainters() {
  static constexpr Painter kPainters[] = {
      {"frame_weapon", frameWeapon},
      {"goldcoin_rotating_", goldCoin},
      {"diamond_", gem},
      {"emerald_", gem},
      {"catal_", flask},
  };
  return kPainters;
}
