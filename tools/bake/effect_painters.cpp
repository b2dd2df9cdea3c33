// Frame animations and particles of the battle's effects.
#include <algorithm>
#include <array>

#include "brushes.h"
#include "painter.h"

namespace {

// How far a clip has played: 0 on its first frame, 1 on its last.
double played(int frame, int count) { return count > 1 ? frame / (count - 1.0) : 0; }
// The same for a loop, whose last frame leads back to the first.
double turned(int frame, int count) { return static_cast<double>(frame) / count; }

// The canvas measured as in `shade`: from its centre, in halves of its shorter side.
void centre(cairo_t* canvas, double width, double height) {
  // On a canvas of 200 by 100 pixels the unit is 50, so x runs from -2 to 2 and y from -1 to 1,
  // downwards. The transform stays on the canvas. Painters here that also use `shade` call it
  // before this function or restore the canvas first.
  const double unit = std::min(width, height) / 2;
  cairo_translate(canvas, width / 2, height / 2);
  cairo_scale(canvas, unit, unit);
}

void setInk(cairo_t* canvas, std::uint32_t colour, double cover = 1) {
  const Ink paint = solid(colour);
  // Cairo expects a colour that is not yet multiplied by its alpha, so `cover` goes in as the
  // alpha alone. Scaling the ink as well, as the calls to `facet` do, would darken the colour
  // twice.
  cairo_set_source_rgba(canvas, paint.r, paint.g, paint.b, cover);
}

// Leaves an ellipse as the current path for the caller to fill. The path outlives the restore
// because cairo does not keep it in the saved state, while the squeeze is gone again and cannot
// distort what follows.
void disc(cairo_t* canvas, Point at, double radius, double squeeze = 1) {
  cairo_save(canvas);
  cairo_translate(canvas, at.x, at.y);
  // A scale of zero cannot be inverted and would put the canvas into an error state, so a disc
  // seen edge-on keeps 2% of its width.
  cairo_scale(canvas, std::max(squeeze, 0.02), 1);
  cairo_new_path(canvas);
  cairo_arc(canvas, 0, 0, radius, 0, kTurn);
  cairo_restore(canvas);
}

// The corners of a splinter around the centre.
template <std::size_t kCorners>
std::array<Point, kCorners> brokenRim(Random& random, double turn, double nearest, double farthest) {
  std::array<Point, kCorners> rim;
  for (std::size_t i = 0; i < kCorners; ++i) {
    // The shift of at most 0.27 of a step leaves neighbours at least 0.46 of a step apart, so the
    // corners stay in order and the outline does not cross itself. With 5 corners a step is 72
    // degrees and the smallest gap about 33. The widest gap, 1.54 steps or 111 degrees, is below
    // half a turn, so the centre stays inside.
    const double angle = turn + (i + random.between(-0.27, 0.27)) * kTurn / kCorners;
    rim[i] = polar(angle, random.between(nearest, farthest));
  }
  return rim;
}

// ---- Fire -----------------------------------------------------------------------------------------
void flame(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(11);
  const double time = played(frame, count);
  // The flame swells during the first third of the clip. It starts to burn out at 0.3, and the
  // upper edge of 1.15 lies beyond the last frame, so the burning out is not quite finished there.
  const double size = mix(0.6, 1.1, easeOut(time * 3)), burnt = smooth(0.3, 1.15, time);
  shade(canvas, width, height, [&](Point p) {
    const double rise = (1.15 - p.y) / 2.5, above = std::max(rise, 0.0);  // 0 at the foot, 1 at the tip
    // The sway grows from 0.2 at the foot to 1.1 at the tip, so the flame stays rooted while its
    // tip licks about. Adding time to the y of the noise makes the pattern climb, because y points
    // down.
    const double sway = noise.cloud(p.x * 0.7 + 3, p.y * 0.9 + time * 2.5, time) * (0.2 + 0.9 * above);
    const double across = std::abs(p.x + sway) / (0.86 * size);
    // The flame is thickest at a rise of 0.3. Below that it closes within 0.34, above it tapers
    // over 0.72 times the size. `body` is 1 at the thickest point and 0 on the outline, and the
    // extra weight on `across` narrows it towards the tip.
    const double along = rise < 0.3 ? (0.3 - rise) / 0.34 : (rise - 0.3) / (0.72 * size);
    const double body = 1 - std::sqrt(across * across * (1 + 1.8 * above) + along * along);
    const double grain = noise.cloud(p.x * 1.7, p.y * 1.3 + time * 4.5, 5 + time * 2);
    // As `burnt` grows from 0 to 1, the weight of the grain goes from 0.55 to 1.15 while 0.8 is
    // taken off overall. The flame therefore tears into shreds instead of fading evenly.
    const double heat = body * 1.15 + grain * (0.55 + 0.6 * burnt) - burnt * 0.8;
    return light(kFire, smooth(0, 1.2, heat) * 0.95) * (vignette(p, width / height) * (1 - 0.4 * burnt));
  });
}

void fireball(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 2;
  const Noise noise(23, kPeriod);
  // The flow passes through exactly one period of the noise per loop, so the frame after the last
  // would match the first. With 8 frames it advances by 0.25 and would reach 2 on frame 8. Change
  // the period here and in the noise together.
  const double flow = turned(frame, count) * kPeriod;
  shade(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    // The direction from the centre, with a lower limit that avoids a division by zero in the
    // middle. Sampling noise by direction instead of by angle leaves no seam where the angle jumps
    // from half a turn to minus half a turn.
    const Point side = p * (1 / std::max(radius, 0.01));
    // Flames run outwards along the rim, while the crust boils in place.
    const double tongue = noise.cloud(side.x * 1.7 + 9, side.y * 1.7, radius * 1.4 - flow);
    const double crust = noise.cloud(p.x * 2.4, p.y * 2.4 + 4, flow);
    // The corona is 0.72 at radius 0.5 and runs out further where the tongue is stronger: at 0.745
    // for a tongue of 0, at about 0.9 for one of 0.5.
    const double corona = 0.72 - (radius - 0.5) / (0.34 + 0.42 * tongue);
    const double ball = 0.62 + 0.95 * crust + 0.3 * smooth(0.5, 0, length(p - Point{-0.14, -0.16}));
    const double inside = smooth(0.56, 0.46, radius);
    // Further in than radius 0.5 the corona value would climb above 0.72, so it is capped before
    // the blend with the ball. The blend takes place between radius 0.56 and 0.46.
    Ink ink = light(kFire, mix(std::min(corona, 0.72), std::clamp(ball, 0.3, 1.0), inside));
    // The ball has to cover the background even where the crust is dark, so its alpha does not
    // drop below `inside`.
    ink.a = std::max(ink.a, inside);
    return ink * smooth(1, 0.8, radius);
  });
}

void setupFire(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(31);
  const double time = played(frame, count);
  const double reach = mix(0.3, 0.88, easeOut(time * 1.3)), hollow = smooth(0.15, 1.05, time);
  shade(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const Point side = p * (1 / std::max(radius, 0.01));
    const double tongue = noise.cloud(side.x * 1.8, side.y * 1.8, radius * 1.6 - time * 3);
    const double boil = noise.cloud(p.x * 2.6, p.y * 2.6 + time * 2, 7 + time * 2);
    // Positive within the outer edge, which the tongues push in and out. `inner` below is positive
    // outside the hole. The smaller of the two gives a ring, and the cap of 1.15 keeps its middle
    // from getting ever hotter.
    const double outer = (reach * (1 + 0.5 * tongue) - radius) * 2.6;
    // While `hollow` is 0 this is at least 1.2, above the cap, so the blast starts as a filled
    // ball. The hole opens later and follows the outer edge at up to 0.9 of its reach.
    const double inner = (radius - hollow * reach * 0.9) * 2.6 + 1.2 * (1 - hollow);
    const double heat = std::min({outer, inner, 1.15}) + boil * (0.8 + 0.5 * hollow) - 0.15 * hollow;
    return light(kFire, heat * 0.92) * (smooth(1, 0.85, radius) * smooth(1.25, 0.75, time));
  });
}

// ---- Ice ------------------------------------------------------------------------------------------
// A crystal that grows from `root`: a lit side, a shaded side and a bright ridge between them.
void crystal(cairo_t* canvas, Point root, double angle, double size, double girth, double cover) {
  const Point way = polar(angle, size), side = polar(angle + kTurn / 4, girth), waist = root + way * 0.6;
  // Makes the dark outline equally thick for large and small crystals. At a size of 0.6 the factor
  // is 0.05, which gives a rim of 0.03. Crystals smaller than the limits get a thinner outline,
  // and a size of 0 divides by nothing.
  const Point rim = way * (0.03 / std::max(size, 0.03)), edge = side * (1 + 0.025 / std::max(girth, 0.025));
  facet(canvas, {root - rim, waist - edge, root + way + rim * 1.6, waist + edge},
        solid(0x0B3A66) * (0.8 * cover));
  // `side` points to the flank at `waist + side`. If it points down or to the right, the opposite
  // flank faces the light. A crystal that lies to the right has its side pointing down, so its
  // upper flank is lit.
  const bool leftLit = side.x + side.y > 0;  // the lantern hangs above on the left
  const Ink lit = solid(0xC9F1FF) * cover, dark = solid(0x3A93D6) * cover;
  facet(canvas, {root, waist - side, root + way}, leftLit ? lit : dark);
  facet(canvas, {root, waist + side, root + way}, leftLit ? dark : lit);
  facet(canvas, {root, waist + side * 0.16, root + way, waist - side * 0.16}, solid(0xFFFFFF) * cover);
}

void setupIce(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(41);
  const double time = played(frame, count);
  const double melt = smooth(0.5, 1.1, time);
  shade(canvas, width, height, [&](Point p) {  // frost breath, running ahead of the crystals
    const double radius = length(p), front = mix(0.25, 0.8, easeOut(time * 1.2));
    const double mist = std::max(0.0, noise.cloud(p.x * 1.8, p.y * 1.8, time * 1.5) + 0.4);
    const double core = smooth(0.75, 0, radius) * (1 - time);
    return light(kFrost, mist * smooth(front + 0.25, front * 0.4, radius) + core) *
           (smooth(1, 0.5, radius) * (1 - melt));
  });
  centre(canvas, width, height);
  // The seed is the same on each frame and the draws come in the same order, so a crystal keeps
  // its place and proportions through the clip while only time changes it.
  Random random(43);
  const auto wreath = [&](int crystals, double shortest, double longest, double girth, double delay) {
    for (int i = 0; i < crystals; ++i) {
      // Stepping by 5 scatters the drawing order, so that crystals do not overlap in one direction
      // around the wreath. With 9 crystals the places are 0, 5, 1, 6, 2, 7, 3, 8, 4. The number of
      // crystals must not be a multiple of 5, or several would share a place.
      const double angle = (i * 5 % crystals + random.between(0.15, 0.85)) * kTurn / crystals;
      // The random part lets crystals sprout one after another. Without delay the bracket starts
      // between 0.04 and 0.14, so the first wreath shows on the first frame. With a delay of 0.1
      // it starts between -0.06 and 0.04, so some crystals are still to come.
      const double growth = easeOut((time - delay - random.between(0, 0.1) + 0.14) * 3);
      const double size = random.between(shortest, longest) * growth * (1 - 0.4 * melt);
      const Point root = polar(angle, 0.05 + melt * random.between(0.15, 0.35));
      // The test comes after the draws on purpose. If a crystal that has not sprouted skipped its
      // draws, the later ones would get other numbers and jump between frames.
      if (growth > 0) crystal(canvas, root, angle, size, girth * growth * (1 - 0.3 * melt), 1 - melt * melt);
    }
  };
  // The short inner wreath comes second, so it lies on top of the long one and hides its roots.
  wreath(13, 0.6, 0.93, 0.085, 0);
  wreath(9, 0.3, 0.5, 0.1, 0.1);
}

// A splinter in its own picture, broken differently for each index.
void icePiece(cairo_t* canvas, double width, double height, int index, int) {
  centre(canvas, width, height);
  Random random(50 + index);
  std::array<Point, 5> rim = brokenRim<5>(random, 0, 0.6, 0.9);
  // Narrows the splinter to 0.45, 0.55 or 0.65 of its width, in turn by index.
  for (Point& corner : rim) corner.x *= 0.45 + 0.1 * (index % 3);
  const Point ridge = {random.between(-0.12, 0.12), random.between(-0.3, 0.3)};
  for (int i = 0; i < 5; ++i) {
    const Point a = rim[i], b = rim[(i + 1) % 5], out = (a + b) * 0.5 - ridge;
    // Compares the direction in which the facet faces with the light from the upper left. 1.56 is
    // the length of (1, 1.2), so the result runs from about 0 to about 1. A facet facing straight
    // up gets 0.5 + 0.5 * 1.2 / 1.56, or about 0.88.
    const double lit = 0.5 - 0.5 * (out.x + out.y * 1.2) / std::max(length(out) * 1.56, 0.01);
    facet(canvas, {ridge, a, b}, light(kFrost, mix(0.48, 0.95, lit)) * 0.92);
  }
  cairo_set_line_width(canvas, 0.07);
  setInk(canvas, 0xFFFFFF, 0.85);
  cairo_move_to(canvas, rim[3].x, rim[3].y);
  cairo_line_to(canvas, ridge.x, ridge.y);
  cairo_line_to(canvas, rim[4].x, rim[4].y);
  cairo_stroke(canvas);
}

// ---- Earth ----------------------------------------------------------------------------------------
// A broken stone, lit from above left, with moss on one face in four.
void stone(cairo_t* canvas, Point at, double size, double turn, std::uint32_t seed, double cover = 1) {
  // A generator of its own ties shape and moss to the seed. The caller can change place, size and
  // turn from frame to frame, and it remains the same stone.
  Random random(seed);
  constexpr int kCorners = 7;
  std::array<Point, kCorners> rim = brokenRim<kCorners>(random, turn, size * 0.72, size);
  for (Point& corner : rim) corner = corner + at;
  const Point top = at + Point{-0.2, -0.22} * size;
  // The full outline in dark. The facets on top reach only 0.88 of the way to the corners, and
  // what remains visible is the border.
  facet(canvas, rim, solid(0x1C1013) * cover);
  for (int i = 0; i < kCorners; ++i) {
    const Point a = at + (rim[i] - at) * 0.88, b = at + (rim[(i + 1) % kCorners] - at) * 0.88;
    const Point out = (a + b) * 0.5 - at;
    // (0.6, 0.8) has length 1, so `lit` stays between 0 and 1. It is worked out from the turned
    // corners, so the light stays above on the left while the stone spins.
    const double lit = 0.5 - 0.5 * (out.x * 0.6 + out.y * 0.8) / std::max(length(out), 1e-3);
    const bool mossy = random.between(0, 1) < 0.25;
    const Ink shade = solid(mossy ? 0x274A1B : 0x4A3A35), shine = solid(mossy ? 0xA9D15A : 0xD9C3A0);
    facet(canvas, {top, a, b}, mix(shade, shine, lit) * cover);
  }
}

void earthFragment(cairo_t* canvas, double width, double height, int index, int) {
  centre(canvas, width, height);
  // Flattens the fragment to 0.72, 0.78 or 0.84 of its height, in turn by index.
  cairo_scale(canvas, 1, 0.72 + 0.06 * (index % 3));
  stone(canvas, {0, 0}, 0.9, index * 0.7, 60 + index);
}

void leaf(cairo_t* canvas, Point at, double turn, double size, double cover) {
  // `at` is the middle of the leaf, so it is twice `size` long. The two halves share the line from
  // `at - way` to `at + way`, which becomes the midrib through the change of colour.
  const Point way = polar(turn, size), side = polar(turn + kTurn / 4, size * 0.38);
  facet(canvas, {at - way, at - way * 0.2 + side, at + way * 0.35 + side * 0.8, at + way},
        solid(0x4F9A26) * cover);
  facet(canvas, {at - way, at - way * 0.2 - side, at + way * 0.35 - side * 0.8, at + way},
        solid(0xB5E356) * cover);
}

void setupEarth(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(71);
  const double time = played(frame, count), gone = smooth(0.6, 1.1, time);
  Random random(73);
  Bolts cracks;
  const double cracked = mix(0.3, 0.85, easeOut(time * 2.5));
  // The cracks take the same generator as the pieces further down. Changing their number can
  // therefore also change the angles and sizes of the pieces.
  cracks.burst(random, 6, cracked, cracked, 0.14, 0.05);
  shade(canvas, width, height, [&](Point p) {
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
    // 7 and 18 have no common divisor, so the pieces visit each of the 18 places once: 0, 7, 14,
    // 3, 10 and so on. The order scatters the overlaps. Another number of pieces must not be a
    // multiple of 7.
    const double angle = (i * 7 % kPieces + random.between(0, 0.8)) * kTurn / kPieces,
                 reach = random.between(0.3, 0.68);
    const double size = random.between(0.08, 0.19), spin = random.between(-4, 4);
    // Thrown up towards the player: a piece grows on its way up and shrinks as it falls.
    const double up = std::sin(std::min(time * 1.1 + 0.12, 1.0) * kTurn / 2);
    const Point at = polar(angle, 0.1 + reach * easeOut(time * 1.2));
    if (i % 3 == 2) {
      leaf(canvas, at, angle + spin * time, size * (0.7 + 0.5 * up), 1 - gone);
    } else {
      // The square keeps the stones visible longer than dust and leaves: when `gone` is 0.5 they
      // still have 0.75 of their cover, the others 0.5.
      stone(canvas, at, size * (0.5 + 0.8 * up), spin * time, 80 + i, 1 - gone * gone);
    }
  }
}

// ---- Air ------------------------------------------------------------------------------------------
void setupAir(cairo_t* canvas, double width, double height, int frame, int count) {
  const Noise noise(91);
  const double time = played(frame, count), gone = smooth(0.6, 1.05, time);
  Random random(93 + frame / 2);  // each bolt stands for two frames
  Bolts bolts;
  bolts.burst(random, 4, 0.6, 0.9, 0.2, 0.018, 2);
  // The two frames that share a bolt differ in brightness, 1 and then 0.7, so the light flickers
  // even while the shape stands still.
  const double flash = frame % 2 ? 0.7 : 1;
  shade(canvas, width, height, [&](Point p) {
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
  // A new seed for each frame makes the ring crackle instead of move. No frame depends on its
  // neighbour, so the loop has no visible join.
  Random random(111 + frame);
  Bolts ring;
  constexpr int kCorners = 9;
  for (int strand = 0; strand < 2; ++strand) {
    // The corners of a strand are fixed before it is struck, because each one ends one bolt and
    // begins the next. The remainder in the index joins the last corner to the first and closes
    // the ring.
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

// A bolt from the middle of the left edge to the right; each index is another one.
void bolt(cairo_t* canvas, double width, double height, int index, int) {
  // Half the length of the picture in units of half its height, provided that it is wider than
  // high: 400 by 100 pixels give 4, so x runs from -4 to 4.
  const double reach = width / height;
  Random random(131 + index * 17);
  Bolts bolts;
  bolts.strike(random, {-reach + 0.1, 0}, {reach * random.between(0.8, 0.92), random.between(-0.3, 0.3)},
               0.13, 0.07, 3);
  shade(canvas, width, height, [&](Point p) {
    // Multiplies the bolt by 1.22 near the left end and by 0.12 at the right edge, so it tapers
    // along its flight.
    const double thinning = 1.1 * smooth(reach, -0.2 * reach, p.x) + 0.12;
    return light(kStorm, bolts.at(p) * thinning) * vignette(p, reach, 0.3);
  });
}
void thunderbolt(cairo_t* canvas, double width, double height, int, int count) {
  // The same drawing as `bolt` with index 7; the frame is ignored, so it does not move.
  bolt(canvas, width, height, 7, count);
}

void titanBeam(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kPeriod = 4;
  const Noise noise(151, kPeriod);
  // As in `fireball`, the flow runs through one whole period per loop. It is subtracted from a
  // term that grows with x, so the waves travel to the right.
  const double flow = turned(frame, count) * kPeriod, reach = width / height;
  shade(canvas, width, height, [&](Point p) {
    const double begun = p.x + reach, left = reach - p.x;
    const double wave = 0.1 * noise.at(p.x * 0.9, 1, p.x * 0.8 - flow);
    // The swing is zero at the left edge and reaches its full size one unit further on, so the
    // beam leaves the muzzle at a fixed point.
    const double across = std::abs(p.y - wave * smooth(0, 1, begun));
    const double sheath = noise.cloud(p.x * 0.5, p.y * 2.4, p.x * 0.8 - flow) * 0.9 + 0.5;
    // The quotient is 1 on the axis and 0.5 at a distance of 0.09, but it would trail on for ever.
    // The second factor ends it at 0.8.
    const double core = 0.09 / (0.09 + across) * smooth(0.8, 0.1, across);
    const double ends = smooth(1.4, 0, begun) + smooth(1.6, 0, left);  // muzzle and impact
    const double strength =
        core * 1.2 + sheath * smooth(0.5 + 0.25 * ends, 0.05, across) * (0.75 + 0.4 * ends);
    // Rounds both ends of the beam: the further from the axis, the longer it takes to reach full
    // strength. At the left that is 0.15 units on the axis but 0.7 at a distance of 0.5.
    const double round =
        smooth(0, 1, begun / (0.15 + 1.1 * across)) * smooth(0, 1, left / (0.25 + 1.3 * across));
    return light(kFrost, strength) * (smooth(1, 0.55, std::abs(p.y)) * round);
  });
}

// ---- Flashes and sparks ---------------------------------------------------------------------------
// Light of one colour with a white core.
Ink tinted(std::uint32_t colour, double strength) {
  // White mixes in above a strength of 0.55, while the cover is already full at about 0.71.
  const double white = smooth(0.55, 1, strength), part = std::clamp(strength * 1.4, 0.0, 1.0);
  Ink ink = mix(solid(colour), solid(0xFFFFFF), white) * part;
  // The colour is already multiplied by its cover, and the strongest channel serves as alpha. For
  // 0xFF3B2A at strength 0.5 the part is 0.7 with no white, so the alpha is 0.7 as well.
  ink.a = std::max({ink.r, ink.g, ink.b});
  return ink;
}

// Four long rays and four short ones around a small core.
template <std::uint32_t kColour>
void star(cairo_t* canvas, double width, double height, int, int) {
  shade(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    const auto rays = [&](Point q, double reach) {  // thin along both axes, thick at the root
      // The distance to the nearer axis makes one formula serve four rays. A ray is 0.26 wide to
      // each side at the root and 0.06 at the tip, where the power of `left` has faded it to
      // nothing.
      const double aside = std::min(std::abs(q.x), std::abs(q.y)), left = std::max(1 - radius / reach, 0.0);
      return smooth(0.2 * left * left + 0.06, 0, aside) * std::pow(left, 0.7);
    };
    // Turns the axes by an eighth of a turn for the short rays. The factor 0.7071 preserves
    // lengths, so `rays` can go on using the radius of `p`.
    const Point slanted = {(p.x + p.y) * 0.7071, (p.x - p.y) * 0.7071};
    const double glow = 0.34 * std::pow(smooth(0.95, 0, radius), 2);
    return tinted(kColour, rays(p, 0.98) + 0.7 * rays(slanted, 0.55) + glow + 0.7 * smooth(0.26, 0, radius));
  });
}

void hit(cairo_t* canvas, double width, double height, int, int) {
  Random random(171);
  std::array<double, 17> spikes;
  for (double& spike : spikes) spike = random.between(0.45, 0.98);
  shade(canvas, width, height, [&](Point p) {
    // Maps the angle to 0 to 17, one unit per spike. An angle of exactly half a turn gives 17,
    // which the remainder below brings back to spike 0 instead of reading past the end.
    const double radius = length(p), place = (std::atan2(p.y, p.x) / kTurn + 0.5) * spikes.size();
    const double spike = spikes[static_cast<std::size_t>(place) % spikes.size()];
    const double aside = std::abs(place - std::floor(place) - 0.5) * 2;  // 0 on the middle of a spike
    // The factor on `aside` grows from 0.3 at the centre to 1.9 at the tip of the spike, so spikes
    // merge into a solid middle and get thinner outwards.
    const double ray = smooth(1, 0, aside * (0.3 + 1.6 * radius / spike)) * smooth(spike, 0.05, radius);
    const double ring = 0.3 * smooth(0.1, 0, std::abs(radius - 0.56));
    const double strength = std::clamp(ray * 0.8 + ring + 1.2 * smooth(0.42, 0, radius), 0.0, 1.0);
    return solid(0xFFFFFF) * (strength * smooth(1, 0.85, radius));
  });
}

void airFlash(cairo_t* canvas, double width, double height, int, int) {
  Random random(181);
  Bolts bolts;
  bolts.burst(random, 6, 0.55, 0.85, 0.2, 0.02, 1);
  shade(canvas, width, height, [&](Point p) {
    const double radius = length(p);
    return light(kStorm, bolts.at(p) * 0.7 + std::pow(smooth(0.95, 0, radius), 2) * 0.9) *
           smooth(0.98, 0.6, radius);
  });
}

void fireworksFlash(cairo_t* canvas, double width, double height, int, int) {
  shade(canvas, width, height,
        [](Point p) { return light(kStorm, 0.95 * std::pow(smooth(0.97, 0, length(p)), 1.5)); });
}

void sparkRed(cairo_t* canvas, double width, double height, int, int) {
  shade(canvas, width, height, [](Point p) {
    const double radius = length(p), white = smooth(0.7, 0.3, radius);
    return mix(solid(0xFF3A1E), solid(0xFFFFFF), white) * smooth(0.98, 0.25, radius);
  });
}

// A streak that flies to the right: a bright head and a tail that thins out.
template <std::uint32_t kColour>
void streak(cairo_t* canvas, double width, double height, int, int) {
  // The centre of the head lies 0.85 before the right edge. The head closes after 0.8, which
  // leaves a margin of 0.05. For 256 by 64 pixels `reach` is 4 and `head` is 3.15.
  const double reach = width / height, head = reach - 0.85;
  shade(canvas, width, height, [&](Point p) {
    const double along = (p.x + reach) / (head + reach);  // 0 at the tail's end, 1 in the head
    const double girth = along > 1 ? 1 - (p.x - head) / 0.8 : along;
    const double across = std::abs(p.y) / std::max(0.85 * girth, 0.02);
    // Beyond the head `girth` is zero or less, and the lower limit of 0.02 above would leave a
    // thin bright line along the axis. The last factor removes it.
    return tinted(kColour, smooth(1, 0, across) * smooth(0, 1, along) * (girth > 0));
  });
}

// ---- Dust -----------------------------------------------------------------------------------------
template <std::uint32_t kShade, std::uint32_t kLight>
void puff(cairo_t* canvas, double width, double height, int, int) {
  // The dark colour doubles as the seed, so each kind of dust gets clouds of its own.
  const Noise noise(kShade);
  shade(canvas, width, height, [&](Point p) {
    const double billow = noise.cloud(p.x * 1.5, p.y * 1.5, 0.5), radius = length(p);
    // The billows shift the edge of the cloud, and where they are negative it reaches further out.
    // The second factor ends it at radius 1 in any case, so the picture's sides do not cut it off.
    const double cover = smooth(0.95, 0.1, radius + billow * 0.35) * smooth(1, 0.7, radius);
    const double lit = std::clamp(0.5 - p.x * 0.3 - p.y * 0.4 + billow * 0.8, 0.0, 1.0);
    return mix(solid(kShade), solid(kLight), lit) * (cover * 0.95);
  });
}

// ---- Arming ---------------------------------------------------------------------------------------
// A stitched leather strap that hangs from the card's edge to the clasp in its lower half. Only the piece
// between `tail` and `head` shows; `side` is -1 for the left strap, 1 for the right one.
void strap(cairo_t* canvas, double side, double tail, double head) {
  const auto draw = [&](double girth, std::uint32_t colour) {
    cairo_new_path(canvas);
    for (int step = 0; step <= 12; ++step) {
      const double part = mix(tail, head, step / 12.0), left = 1 - part;
      // A quadratic curve from (0.9, -0.06) through the control point (0.6, 0.28) to (0.17, 0.32),
      // mirrored by `side`. Its inner end lies under the clasp. As the path was cleared, the first
      // call only sets the starting point.
      cairo_line_to(canvas, side * (0.9 * left * left + 1.2 * left * part + 0.17 * part * part),
                    -0.06 * left * left + 0.56 * left * part + 0.32 * part * part);
    }
    setInk(canvas, colour);
    cairo_set_line_width(canvas, girth);
    cairo_stroke(canvas);
  };
  // The strokes go from wide to narrow, so the darker ones remain as borders of the lighter ones.
  draw(0.16, 0x1C1013);
  draw(0.13, 0x55301D);
  draw(0.09, 0x7A4A2A);
  const double stitch = 0.04;
  cairo_set_dash(canvas, &stitch, 1, 0);
  draw(0.018, 0x1C1013);
  // Switches the dashes off again, since they would otherwise apply to later strokes on this
  // canvas.
  cairo_set_dash(canvas, nullptr, 0, 0);
}

void frameWeapon(cairo_t* canvas, double width, double height, int frame, int count) {
  const double time = played(frame, count);
  const Point clasp = {0, 1.0 / 3};
  // The clasp settles between 0.3 and 0.6 of the clip. The flash rises from 0.45, peaks as the
  // clasp lands and is gone on the last frame.
  const double ring = smooth(0.3, 0.6, time), flash = smooth(0.45, 0.6, time) * smooth(1, 0.65, time);
  cairo_save(canvas);
  centre(canvas, width, height);
  for (double side : {-1.0, 1.0})  // shoots in from the edge, then is drawn tight
    strap(canvas, side, 0.36 * smooth(0.3, 0.75, time),
          0.12 + 0.88 * std::pow(std::min(time / 0.45, 1.0), 1.4));
  // The clasp falls from above into its place.
  for (const auto& [radius, colour] : {std::pair{0.27, 0x1C1013U},
                                       {0.25, 0x6E4A1CU},
                                       {0.238, 0xC9993FU},
                                       {0.205, 0x1C1013U},
                                       {0.19, 0x2E1B18U}}) {
    // When `ring` is 0.5 the discs are 1.4 times their final size and half covered. They run from
    // largest to smallest, so each leaves a ring of the one before.
    disc(canvas, clasp, radius * mix(1.8, 1, ring));
    setInk(canvas, colour, ring);
    cairo_fill(canvas);
  }
  // Undoes the centring, because `shade` sets up its own measure over the whole canvas.
  cairo_restore(canvas);
  shade(canvas, width, height, [&](Point p) {
    const double away = length(p - clasp), wave = mix(0.2, 0.62, smooth(0.5, 1, time));
    return light(kStorm,
                 flash * (smooth(0.14, 0, std::abs(away - wave)) * 0.9 + smooth(0.45, 0, away) * 0.6));
  });
}

// ---- Rewards --------------------------------------------------------------------------------------
void goldCoin(cairo_t* canvas, double width, double height, int frame, int count) {
  centre(canvas, width, height);
  // Half a turn per loop is enough, because the coin looks the same from both sides. The shine
  // below uses twice the angle and so repeats with it.
  const double angle = turned(frame, count) * kTurn / 2, face = std::cos(angle), open = std::abs(face);
  const double edge = 0.13 * std::sin(angle), facing = face < 0 ? -1 : 1;  // half the rim's thickness as seen
  for (const auto& [inset, colour] : {std::pair{0.0, 0x1C1013U}, {0.07, 0x8A5A14U}}) {
    const double radius = 0.94 - inset;
    cairo_new_path(canvas);
    // Two ellipses, one for each face, and the rectangle between them make the outline of a thick
    // coin. Edge-on, `edge` is 0.13 and the rectangle makes up nearly all of it.
    for (double x : {-edge, edge}) {
      disc(canvas, {x * facing, 0}, radius, open * 0.96 + 0.02);
      setInk(canvas, colour);
      cairo_fill(canvas);
    }
    cairo_rectangle(canvas, -std::abs(edge), -radius, 2 * std::abs(edge), 2 * radius);
    cairo_fill(canvas);
  }
  for (double y = -0.8; y < 0.85; y += 0.16)  // the milled rim
    facet(canvas, {{-edge * 0.8, y}, {edge * 0.8, y}, {edge * 0.8, y + 0.07}, {-edge * 0.8, y + 0.07}},
          solid(0xE0A63A));
  // The visible face sits to the left of the middle in the first half of the loop and to the right
  // in the second: at 45 degrees it is at -0.09, at 135 degrees at 0.09.
  const double front = -edge * facing;
  cairo_pattern_t* gold = cairo_pattern_create_linear(-0.6, -0.7, 0.5, 0.7);
  const double shine = 0.5 + 0.5 * std::cos(angle * 2 + 0.6);
  for (const auto& [place, colour] :
       {std::pair{0.0, 0xFFF3BCU}, {0.35 + 0.2 * shine, 0xF7C548U}, {1.0, 0xB87817U}}) {
    const Ink ink = solid(colour);
    cairo_pattern_add_color_stop_rgb(gold, place, ink.r, ink.g, ink.b);
  }
  // Cairo ties the gradient to the coordinates in force at this call. Set before `disc` squeezes
  // them, it keeps its width while the face narrows.
  cairo_set_source(canvas, gold);
  disc(canvas, {front, 0}, 0.85, open);
  cairo_fill(canvas);
  // The canvas holds its own reference to the pattern; this gives up the one from its creation.
  cairo_pattern_destroy(gold);
  // The minted face: a ring and a diamond, the shape of a card.
  cairo_translate(canvas, front, 0);
  // Squeezes the stamp together with the face, including the width of its lines. The lower limit
  // again avoids a scale of zero.
  cairo_scale(canvas, std::max(open, 0.02), 1);
  cairo_set_line_width(canvas, 0.07);
  setInk(canvas, 0x9A6414);
  cairo_new_path(canvas);
  cairo_arc(canvas, 0, 0, 0.66, 0, kTurn);
  cairo_stroke(canvas);
  facet(canvas, {{0, -0.48}, {0.48, 0}, {0, 0.48}, {-0.48, 0}}, solid(0x9A6414));
  facet(canvas, {{0, -0.38}, {0, 0.38}, {-0.38, 0}}, solid(0xFFF0B0));
  facet(canvas, {{0, -0.38}, {0.38, 0}, {0, 0.38}}, solid(0xE5A52C));
}

void gem(cairo_t* canvas, double width, double height, int frame, int count) {
  constexpr int kSides = 8;
  constexpr double kTable = 0.49, kGirdle = 0.84;
  const double turn = turned(frame, count);  // by one side only: the gem looks the same again
  const auto angle = [&](double side) { return (side + turn) * kTurn / kSides; };
  // The factor 0.3 flattens the circles into ellipses. Corners with a positive `flat.y` are the
  // near ones and lie lower in the picture.
  const auto corner = [&](double side, double radius, double y) {  // seen slightly from above
    const Point flat = polar(angle(side), radius);
    return Point{flat.x, y + flat.y * 0.3};
  };
  const auto facing = [&](double side) {  // the light that a face takes
    return std::pow(std::max(0.0, std::cos(angle(side) - kTurn * 0.36)), 3) * 0.9 +
           0.12 * std::cos(angle(side) * 5);
  };
  // `green` turns the light on a face into its ink. The gem is cut twice: first larger in one dark
  // colour as an outline, then in its real colours.
  const auto cut = [&](double size, auto green) {
    cairo_save(canvas);
    cairo_scale(canvas, size, size);
    std::array<Point, kSides> table;
    for (int i = 0; i < kSides; ++i) {
      const Point a = corner(i, kGirdle, -0.18), b = corner(i + 1, kGirdle, -0.18);
      // Angles grow clockwise on the screen, so x falls from one corner to the next only on the
      // near side. The test skips the lower faces at the back.
      if (a.x > b.x) facet(canvas, {a, b, {0, 0.86}}, green(0.18 + 0.8 * facing(i + 0.5)));
      table[i] = corner(i + 0.5, kTable, -0.5);
    }
    // A second loop, because the triangle at corner 0 already needs the last corner of the table.
    // The table corners sit half a side further on, so triangles pointing up and down alternate
    // around the crown.
    for (int i = 0; i < kSides; ++i) {
      const Point a = corner(i, kGirdle, -0.18), b = corner(i + 1, kGirdle, -0.18);
      facet(canvas, {a, b, table[i]}, green(0.37 + facing(i + 0.5)));
      facet(canvas, {a, table[i], table[(i + kSides - 1) % kSides]}, green(0.52 + facing(i)));
    }
    // The table comes last and covers the crown faces behind it.
    facet(canvas, table, green(0.95));
    cairo_restore(canvas);
  };
  centre(canvas, width, height);
  cut(1.09, [](double) { return solid(0x0C2A12); });
  cut(0.99, [](double lit) {
    Ink ink = light(kToxic, 0.22 + 0.62 * std::clamp(lit, 0.0, 1.0));
    ink.a = 1;
    return ink;
  });
}

void flask(cairo_t* canvas, double width, double height, int frame, int count) {
  centre(canvas, width, height);
  const double phase = turned(frame, count);
  const Point belly = {0, 0.26};
  const auto glass = [&](double grow) {
    cairo_new_path(canvas);
    // The arc leaves 0.42 radians open on both sides of the top, where it ends at about (0.23,
    // -0.25) and (-0.23, -0.25). The lines from there form the neck. `grow` widens the whole shape
    // for the dark outline.
    cairo_arc(canvas, belly.x, belly.y, 0.56 + grow, -kTurn * 0.25 + 0.42, kTurn * 0.75 - 0.42);
    cairo_line_to(canvas, -0.2 - grow, -0.62 - grow);
    cairo_line_to(canvas, 0.2 + grow, -0.62 - grow);
    cairo_close_path(canvas);
  };
  glass(0.1);
  setInk(canvas, 0x1C1013);
  cairo_fill(canvas);
  glass(0);
  setInk(canvas, 0x5B3038);
  // Keeps the path, which then becomes the clip. Liquid and bubbles can be drawn past the glass
  // and are cut off at its edge; the restore after the bubbles lifts the clip again.
  cairo_fill_preserve(canvas);
  cairo_save(canvas);
  cairo_clip(canvas);
  // One full sine wave per loop. The left end of the surface sinks as the right one rises, so the
  // liquid tilts about its middle.
  const double slosh = 0.07 * std::sin(phase * kTurn);
  facet(canvas, {{-0.7, 0.08 + slosh}, {0.7, 0.08 - slosh}, {0.7, 1}, {-0.7, 1}}, solid(0xE02A1C));
  facet(canvas, {{-0.7, 0.08 + slosh}, {0.7, 0.08 - slosh}, {0.7, 0.2 - slosh}, {-0.7, 0.2 + slosh}},
        solid(0xFF8A4A));
  Random random(211);
  for (int i = 0; i < 7; ++i) {  // bubbles that rise and begin anew
    const double start = random.between(0, 1), x = random.between(-0.34, 0.34),
                 size = random.between(0.05, 0.1);
    // A bubble travels exactly one whole way per loop, so the loop closes. One that starts at 0.8
    // is at 0.3 when the phase is 0.5. The fixed seed gives it the same start on each frame.
    const double way = std::fmod(start + phase, 1.0);
    disc(canvas, {x, mix(0.75, -0.1, way)}, size * (0.6 + 0.6 * way));
    setInk(canvas, 0xFFD08A, 0.9);
    cairo_fill(canvas);
  }
  cairo_restore(canvas);
  setInk(canvas, 0xFFF4DC, 0.85);
  cairo_set_line_width(canvas, 0.1);
  cairo_set_line_cap(canvas, CAIRO_LINE_CAP_ROUND);
  cairo_new_path(canvas);
  cairo_arc(canvas, belly.x, belly.y, 0.4, kTurn * 0.48, kTurn * 0.62);
  cairo_stroke(canvas);
  facet(canvas, {{-0.34, -0.95}, {0.34, -0.95}, {0.28, -0.56}, {-0.28, -0.56}}, solid(0x1C1013));
  facet(canvas, {{-0.24, -0.87}, {0.24, -0.87}, {0.19, -0.63}, {-0.19, -0.63}}, solid(0xC08A50));
}

}  // namespace

// The span points into a static table, so it stays valid after the return. The templates carry
// their colours as arguments and so share one signature with the rest. The fourth argument of a
// painter is a frame for the clips but an index for `bolt`, `icePiece` and `earthFragment`; stars,
// streaks, puffs and flashes ignore it.
std::span<const Painter> effectPainters() {
  static constexpr Painter kPainters[] = {
      {"flame_", flame},
      {"fireball", fireball},
      {"setup_fire", setupFire},
      {"setup_ice", setupIce},
      {"setup_earth", setupEarth},
      {"setup_air", setupAir},
      {"airball", airball},
      {"light_bolts_", bolt},
      {"thunderbolt", thunderbolt},
      {"titan_beam_", titanBeam},
      {"ice_piece_", icePiece},
      {"earth_fragment_", earthFragment},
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
      {"frame_weapon", frameWeapon},
      {"goldcoin_rotating_", goldCoin},
      {"diamond_", gem},
      {"catal_", flask},
  };
  return kPainters;
}
