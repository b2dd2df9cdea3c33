// Paints the strap of an armed card, and the things that cards drop.
#include "brushes.h"
#include "painter.h"

namespace {

// Returns one coordinate of a point on a quadratic Bézier curve. `part` is 0 at the start, and 1 at the end.
double onCurve(double start, double control, double end, double part) {
  const double rest = 1 - part;
  return start * rest * rest + 2 * control * rest * part + end * part * part;
}

// Sets the path to the piece of a strap between `tail` and `head`: 0 is the card's edge, 1 the clasp in the
// card's lower half. `side` is -1 for the left strap, 1 for the right one.
void strapPath(cairo_t* canvas, double side, double tail, double head) {
  constexpr Point start = {0.68, 0.25};
  constexpr Point control = {0.45, 0.35};
  constexpr Point end = {0.17, 0.32};
  constexpr int kSteps = 12;
  cairo_new_path(canvas);
  for (int step = 0; step <= kSteps; ++step) {
    const double part = mix(tail, head, step / double(kSteps));
    const double x = onCurve(start.x, control.x, end.x, part);
    const double y = onCurve(start.y, control.y, end.y, part);
    cairo_line_to(canvas, side * x, y);
  }
}

// Draws a stitched leather strap. The parameters are those of `strapPath`.
void strap(cairo_t* canvas, double side, double tail, double head) {
  const auto draw = [&](double thickness, std::uint32_t colour) {
    strapPath(canvas, side, tail, head);
    setInk(canvas, colour);
    cairo_set_line_width(canvas, thickness);
    cairo_stroke(canvas);
  };
  draw(0.16, 0x1C1013);  // the outline
  draw(0.13, 0x55301D);  // the dark edge
  draw(0.09, 0x7A4A2A);  // the leather

  const double stitch = 0.04;  // length of each stitch, and of each gap
  cairo_set_dash(canvas, &stitch, /*count=*/1, /*offset=*/0);
  draw(0.018, 0x1C1013);
  cairo_set_dash(canvas, nullptr, 0, 0);  // solid lines again
}

// Draws the round clasp of the straps, from its outline to its middle. `scale` 1 is its normal size.
void drawClasp(cairo_t* canvas, Point centre, double scale, double opacity) {
  struct Disc {
    double radius;
    std::uint32_t colour;
  };
  constexpr Disc discs[] = {
      {0.27, 0x1C1013}, {0.25, 0x6E4A1C}, {0.238, 0xC9993F}, {0.205, 0x1C1013}, {0.19, 0x2E1B18}};
  for (const Disc& disc : discs) {
    circlePath(canvas, centre, disc.radius * scale);
    setInk(canvas, disc.colour, opacity);
    cairo_fill(canvas);
  }
}

// Two straps and a clasp are put around an armed card.
void frameWeapon(cairo_t* canvas, double width, double height, int frame, int count) {
  const double progress = clipProgress(frame, count);
  const Point clasp = {0, 1.0 / 3};
  cairo_save(canvas);
  useCentredUnits(canvas, width, height);

  // Each strap shoots in from the card's edge (0) to the clasp (1), until 45% of the clip. From 30% to 75%,
  // it is pulled tight, so that its tail leaves the edge.
  const double shot = std::min(progress / 0.45, 1.0);
  const double pull = smoothstep(0.3, 0.75, progress);
  const double head = 0.12 + 0.88 * std::pow(shot, 1.4);
  const double tail = 0.36 * pull;
  for (double side : {-1.0, 1.0}) strap(canvas, side, tail, head);

  // Meanwhile the clasp falls from above into its place: it appears, and shrinks to its size.
  const double arrival = smoothstep(0.3, 0.6, progress);
  drawClasp(canvas, clasp, /*scale=*/mix(1.8, 1, arrival), /*opacity=*/arrival);
  cairo_restore(canvas);

  // A glow around the clasp and a ring that spreads from it light up together, and fade until the end.
  const double brightness = smoothstep(0.45, 0.6, progress) * fadeOut(0.65, 1, progress);
  const double ringRadius = mix(0.2, 0.62, smoothstep(0.5, 1, progress));
  shadePixels(canvas, width, height, [&](Point p) {
    const double distance = length(p - clasp);
    const double glow = 0.6 * fadeOut(0, 0.45, distance);
    const double ring = 0.9 * fadeOut(0, 0.14, std::abs(distance - ringRadius));
    return light(kStorm, brightness * (ring + glow));
  });
}

// Draws the face of a coin. `angle` is that of the coin, `squeeze` how narrow it looks.
void drawCoinFace(cairo_t* canvas, double faceX, double angle, double squeeze) {
  // Gold with a shine that changes as the coin turns
  const double shine = 0.5 + 0.5 * std::cos(angle * 2 + 0.6);
  cairo_pattern_t* gold = cairo_pattern_create_linear(-0.6, -0.7, 0.5, 0.7);  // to the lower right
  const auto addColour = [gold](double place, std::uint32_t colour) {
    const Ink ink = solid(colour);
    cairo_pattern_add_color_stop_rgb(gold, place, ink.r, ink.g, ink.b);
  };
  addColour(0, 0xFFF3BC);
  addColour(0.35 + 0.2 * shine, 0xF7C548);
  addColour(1, 0xB87817);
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
  fillPolygon(canvas, {{0, -0.38}, {0, 0.38}, {-0.38, 0}}, solid(0xFFF0B0));  // the bright left half
  fillPolygon(canvas, {{0, -0.38}, {0.38, 0}, {0, 0.38}}, solid(0xE5A52C));   // the darker right half
}

// A spinning coin. Half a turn is enough for a loop, because both sides look the same.
void goldCoin(cairo_t* canvas, double width, double height, int frame, int count) {
  useCentredUnits(canvas, width, height);
  const double angle = loopProgress(frame, count) * kTurn / 2;
  const double squeeze = std::abs(std::cos(angle));  // 0 if seen from the edge, 1 from the front
  const double halfRim = 0.13 * std::sin(angle);     // half the visible width of the rim
  const double rimSqueeze = squeeze * 0.96 + 0.02;   // never 0, even if seen from the edge
  const bool showsBack = std::cos(angle) < 0;
  const double faceX = showsBack ? halfRim : -halfRim;  // one end of the rim
  const double hiddenFaceX = -faceX;                    // the other end

  // The rim connects both sides of the coin.
  const auto drawRim = [&](double radius, std::uint32_t colour) {
    setInk(canvas, colour);
    for (const double x : {faceX, hiddenFaceX}) {
      circlePath(canvas, {x, 0}, radius, rimSqueeze);
      cairo_fill(canvas);
    }
    cairo_rectangle(canvas, -halfRim, -radius, 2 * halfRim, 2 * radius);
    cairo_fill(canvas);
  };
  constexpr double kRadius = 0.94;
  drawRim(kRadius, 0x1C1013);         // its dark outline
  drawRim(kRadius - 0.07, 0x8A5A14);  // its gold

  const double notch = 0.8 * halfRim;  // half the width of the rim's notches
  for (double y = -0.8; y < 0.85; y += 0.16) {
    const double bottom = y + 0.07;
    fillPolygon(canvas, {{-notch, y}, {notch, y}, {notch, bottom}, {-notch, bottom}}, solid(0xE0A63A));
  }
  drawCoinFace(canvas, faceX, angle, squeeze);
}

// The shape of a cut gem, which is seen slightly from above. Its flat top and its belt, where it is widest,
// have eight corners each. Corners are numbered, and 2.5 is in the middle between the corners 2 and 3.
class Gem {
 public:
  // A triangle
  struct Face {
    std::array<Point, 3> corners;
    double brightness;  // more for higher faces
  };

  // `sidesTurned` is the gem's rotation: 1 turns each side to the place of the next one.
  explicit Gem(double sidesTurned) : sidesTurned_(sidesTurned) {
    for (int i = 0; i < kSides; ++i) top[i] = corner(i + 0.5, /*radius=*/0.49, /*y=*/-0.5);
    addLowerFaces();
    addUpperFaces();  // after the lower ones, because they are drawn over them
  }

  static constexpr int kSides = 8;
  std::array<Point, kSides> top;
  std::vector<Face> faces;

 private:
  // The faces between the belt and the gem's lower tip. Those at the back are hidden.
  void addLowerFaces() {
    const Point tip = {0, 0.86};
    for (int side = 0; side < kSides; ++side) {
      const Point start = beltCorner(side);
      const Point end = beltCorner(side + 1);
      // Seen from above, the belt's corners are in clockwise order: in front, they run from right to left.
      const bool isInFront = start.x > end.x;
      if (isInFront) faces.push_back({{start, end, tip}, 0.18 + 0.8 * brightnessAt(side + 0.5)});
    }
  }

  // The faces between the belt and the top. Each side has two triangles: one stands on an edge of the belt,
  // the other one hangs from an edge of the top. The latter is brighter.
  void addUpperFaces() {
    for (int side = 0; side < kSides; ++side) {
      const Point start = beltCorner(side);
      const Point end = beltCorner(side + 1);
      const Point above = top[side];
      const Point previousAbove = top[(side + kSides - 1) % kSides];
      faces.push_back({{start, end, above}, 0.37 + brightnessAt(side + 0.5)});
      faces.push_back({{start, above, previousAbove}, 0.52 + brightnessAt(side)});
    }
  }

  double angleOf(double number) const { return (number + sidesTurned_) * kTurn / kSides; }

  Point corner(double number, double radius, double y) const {
    const Point flat = polar(angleOf(number), radius);  // seen from above
    return {flat.x, y + flat.y * 0.3};
  }

  Point beltCorner(int number) const { return corner(number, /*radius=*/0.84, /*y=*/-0.18); }

  // Returns the brightness of a face in this direction.
  double brightnessAt(double number) const {
    constexpr double lightAngle = kTurn * 0.36;
    const double towardsLight = std::max(0.0, std::cos(angleOf(number) - lightAngle));
    const double sparkle = 0.12 * std::cos(angleOf(number) * 5);  // makes neighbouring faces differ
    return std::pow(towardsLight, 3) * 0.9 + sparkle;
  }

  const double sidesTurned_;
};

// Returns the colour of a gem's face.
Ink gemInk(double brightness) {
  Ink green = light(kToxic, 0.22 + 0.62 * std::clamp(brightness, 0.0, 1.0));
  green.a = 1;  // opaque, even where it is dark
  return green;
}

// A cut gem that turns by one of its sides in each loop, because it then looks the same again.
void gem(cairo_t* canvas, double width, double height, int frame, int count) {
  const Gem gem(/*sidesTurned=*/loopProgress(frame, count));
  useCentredUnits(canvas, width, height);

  // The outline is the same shape, but larger and in one colour.
  const Ink outline = solid(0x0C2A12);
  cairo_save(canvas);
  cairo_scale(canvas, 1.09, 1.09);
  for (const Gem::Face& face : gem.faces) fillPolygon(canvas, face.corners, outline);
  fillPolygon(canvas, gem.top, outline);
  cairo_restore(canvas);

  cairo_save(canvas);
  cairo_scale(canvas, 0.99, 0.99);
  for (const Gem::Face& face : gem.faces) fillPolygon(canvas, face.corners, gemInk(face.brightness));
  // The top is drawn last, since it hides most of the upper faces at the back.
  fillPolygon(canvas, gem.top, gemInk(0.95));
  cairo_restore(canvas);
}

constexpr Point kFlaskBelly = {0, 0.26};  // its centre

// Sets the path to the outline of a flask, made larger by `margin`: a round belly and a straight neck.
void flaskPath(cairo_t* canvas, double margin) {
  // The belly is a circle with a gap at the top, where the neck begins. Angles are measured clockwise, and
  // begin at the right: the top is at -0.25 turns, and again at 0.75. So the arc runs from the gap's right
  // end down and around to its left end.
  constexpr double kHalfNeck = 0.42;  // half the gap, as an angle
  const double from = -kTurn * 0.25 + kHalfNeck;
  const double to = kTurn * 0.75 - kHalfNeck;
  cairo_new_path(canvas);
  cairo_arc(canvas, kFlaskBelly.x, kFlaskBelly.y, /*radius=*/0.56 + margin, from, to);
  cairo_line_to(canvas, -0.2 - margin, -0.62 - margin);  // the neck's upper left corner
  cairo_line_to(canvas, 0.2 + margin, -0.62 - margin);   // and its upper right one
  cairo_close_path(canvas);
}

// Draws a red liquid whose bright surface sways. `phase` is from 0 to 1 in each loop.
void drawLiquid(cairo_t* canvas, double phase) {
  const double slosh = 0.07 * std::sin(phase * kTurn);
  const double leftY = 0.08 + slosh;  // of the surface
  const double rightY = 0.08 - slosh;
  const double lowerLeftY = 0.2 + slosh;
  const double lowerRightY = 0.2 - slosh;
  fillPolygon(canvas, {{-0.7, leftY}, {0.7, rightY}, {0.7, 1}, {-0.7, 1}}, solid(0xE02A1C));
  fillPolygon(canvas, {{-0.7, leftY}, {0.7, rightY}, {0.7, lowerRightY}, {-0.7, lowerLeftY}},
              solid(0xFF8A4A));
}

// Draws bubbles that rise and start again.
void drawBubbles(cairo_t* canvas, double phase) {
  Random random(/*seed=*/211);
  for (int i = 0; i < 7; ++i) {
    const double start = random.between(0, 1);
    const double x = random.between(-0.34, 0.34);
    const double size = random.between(0.05, 0.1);
    const double rise = std::fmod(start + phase, 1.0);  // 0 at the bottom, almost 1 at the top
    const double y = mix(0.75, -0.1, rise);
    circlePath(canvas, {x, y}, size * (0.6 + 0.6 * rise));
    setInk(canvas, 0xFFD08A, 0.9);
    cairo_fill(canvas);
  }
}

// A flask with a red liquid
void flask(cairo_t* canvas, double width, double height, int frame, int count) {
  useCentredUnits(canvas, width, height);
  const double phase = loopProgress(frame, count);
  flaskPath(canvas, /*margin=*/0.1);  // the outline
  setInk(canvas, 0x1C1013);
  cairo_fill(canvas);
  flaskPath(canvas, /*margin=*/0);  // the glass
  setInk(canvas, 0x5B3038);
  cairo_fill_preserve(canvas);

  // The contents, which are only drawn inside the glass
  cairo_save(canvas);
  cairo_clip(canvas);
  drawLiquid(canvas, phase);
  drawBubbles(canvas, phase);
  cairo_restore(canvas);

  // The reflection on the glass
  setInk(canvas, 0xFFF4DC, 0.85);
  cairo_set_line_width(canvas, 0.1);
  cairo_set_line_cap(canvas, CAIRO_LINE_CAP_ROUND);
  cairo_new_path(canvas);
  cairo_arc(canvas, kFlaskBelly.x, kFlaskBelly.y, /*radius=*/0.4, /*from=*/kTurn * 0.48, /*to=*/kTurn * 0.62);
  cairo_stroke(canvas);

  // The cork, with its outline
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
