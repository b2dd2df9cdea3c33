// Drawing functions that the painters of effects share: light of an element, noise, lightning and splinters.
#pragma once

#include <cairo.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <numbers>
#include <span>
#include <vector>

inline constexpr double kTurn = 2 * std::numbers::pi;  // a full turn, in radians

struct Point {
  double x = 0, y = 0;
};
inline Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
inline Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
inline Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }
inline double length(Point a) { return std::hypot(a.x, a.y); }
// The point at this distance from the centre, in this direction.
inline Point polar(double angle, double radius) {
  return {std::cos(angle) * radius, std::sin(angle) * radius};
}

// Colour and opacity of one point, with premultiplied alpha.
struct Ink {
  double r = 0, g = 0, b = 0, a = 0;
};
inline Ink operator+(Ink a, Ink b) { return {a.r + b.r, a.g + b.g, a.b + b.b, a.a + b.a}; }
inline Ink operator*(Ink a, double part) { return {a.r * part, a.g * part, a.b * part, a.a * part}; }
// What is seen if one colour covers another.
inline Ink over(Ink top, Ink below) {
  const double visiblePart = 1 - std::min(top.a, 1.0);  // of the colour below
  return top + below * visiblePart;
}
// An opaque colour, given as 0xRRGGBB.
inline Ink solid(std::uint32_t colour) {
  return {(colour >> 16 & 255) / 255.0, (colour >> 8 & 255) / 255.0, (colour & 255) / 255.0, 1};
}

// ---- Curves -------------------------------------------------------------------------------------
inline double mix(double a, double b, double part) { return a + (b - a) * part; }
inline Ink mix(Ink a, Ink b, double part) { return a * (1 - part) + b * part; }
// Smoothstep: 0 at `from`, 1 at `to` and a smooth curve between, even if `from` is greater than `to`.
inline double smoothstep(double from, double to, double value) {
  const double t = std::clamp((value - from) / (to - from), 0.0, 1.0);
  return t * t * (3 - 2 * t);
}
// The reverse: 1 up to `from`, and 0 beyond `to`.
inline double fadeOut(double from, double to, double value) { return smoothstep(to, from, value); }
// From 0 to 1, fast at first and then slower.
inline double easeOut(double time) {
  const double remaining = 1 - std::clamp(time, 0.0, 1.0);
  return 1 - std::pow(remaining, 3);
}

// How far a clip has played: 0 on its first frame, 1 on its last.
inline double clipProgress(int frame, int count) { return count > 1 ? frame / (count - 1.0) : 0; }
// How far a loop has played: 0 on its first frame, and always less than 1, where it starts again.
inline double loopProgress(int frame, int count) { return static_cast<double>(frame) / count; }

// ---- Chance: the same seed gives the same picture on every machine ---------------------------------
class Random {
 public:
  explicit Random(std::uint32_t seed) : state_(seed) {}
  double between(double low, double high);  // a random number

 private:
  std::uint32_t state_;
};

// Perlin noise in three dimensions. With a period the third coordinate repeats, so that a clip can loop.
class Noise {
 public:
  explicit Noise(std::uint32_t seed, int period = 0) : seed_(seed), period_(period) {}
  double at(double x, double y, double z) const { return layer(x, y, z, period_, seed_); }  ///< -1 to 1
  double cloud(double x, double y, double z) const;  ///< four layers, from broad to fine
  double cloud(Point at, double z) const { return cloud(at.x, at.y, z); }

 private:
  double layer(double x, double y, double z, int period, std::uint32_t seed) const;

  std::uint32_t seed_;
  int period_;
};

// ---- Light ----------------------------------------------------------------------------------------
// The colours that an element passes through from dark to white-hot.
using Ramp = std::span<const std::uint32_t>;
extern const Ramp kFire, kFrost, kStorm, kToxic;
// Light of a strength from 0 to 1. It is as opaque as it is bright, so that it also looks right without
// additive blending.
Ink light(Ramp ramp, double strength);

// ---- Painting -------------------------------------------------------------------------------------
// Draws `width` by `height` pixels that are `grain` units large, in the canvas's current transformation.
void drawPixels(cairo_t* canvas, int width, int height, int grain, const std::vector<Ink>& pixels);

// Paints each pixel with `inkAt(point)`. Points are relative to the centre, in halves of the shorter side.
template <class InkAt>
void shadePixels(cairo_t* canvas, double width, double height, InkAt inkAt, int grain = 1) {
  // A pixel covers `grain` by `grain` units of the canvas.
  const int columns = std::lround(width / grain);
  const int rows = std::lround(height / grain);
  const double unit = std::min(width, height) / 2;  // half of the shorter side
  std::vector<Ink> pixels;
  pixels.reserve(static_cast<std::size_t>(columns) * rows);
  for (int row = 0; row < rows; ++row)
    for (int column = 0; column < columns; ++column) {
      const double x = (column + 0.5) * grain;  // the pixel's centre
      const double y = (row + 0.5) * grain;
      const Point fromCentre = {(x - width / 2) / unit, (y - height / 2) / unit};
      pixels.push_back(inkAt(fromCentre));
    }
  drawPixels(canvas, columns, rows, grain, pixels);
}

// Like `shadePixels` at half the resolution, which is enough for soft clouds and takes a quarter of the time.
template <class InkAt>
void shadeCoarsely(cairo_t* canvas, double width, double height, InkAt inkAt) {
  shadePixels(canvas, width, height, inkAt, /*grain=*/2);
}

// Decreases to 0 towards the border of a picture, where light would otherwise end in a visible edge. `aspect`
// is width by height; the point is measured as in `shadePixels`.
double vignette(Point p, double aspect = 1, double margin = 0.25);

// Transforms the canvas to the coordinates of `shadePixels`: from the centre, in halves of the shorter side.
void useCentredUnits(cairo_t* canvas, double width, double height);
// Sets the colour for what is drawn next, given as 0xRRGGBB.
void setInk(cairo_t* canvas, std::uint32_t colour, double opacity = 1);
// Sets the path to a circle. A `squeeze` below 1 makes it narrower, as if seen from the side.
void circlePath(cairo_t* canvas, Point at, double radius, double squeeze = 1);

void fillPolygon(cairo_t* canvas, std::span<const Point> corners, Ink fill);
inline void fillPolygon(cairo_t* canvas, std::initializer_list<Point> corners, Ink fill) {
  fillPolygon(canvas, std::span(corners.begin(), corners.size()), fill);
}

// Returns a splinter's corners in order around the centre, at random distances from `nearest` to `farthest`.
template <std::size_t kCorners>
std::array<Point, kCorners> splinterCorners(Random& random, double rotation, double nearest,
                                            double farthest) {
  std::array<Point, kCorners> corners;
  for (std::size_t i = 0; i < kCorners; ++i) {
    const double angle = rotation + (i + random.between(-0.27, 0.27)) * kTurn / kCorners;
    const double distance = random.between(nearest, farthest);
    corners[i] = polar(angle, distance);
  }
  return corners;
}

// Jagged, shining lines, such as lightning and glowing cracks.
class Bolts {
 public:
  struct Look {
    double jitter;  // how far a line deviates sideways at most, as part of its length
    double width;   // at this distance from the line, its light is half as bright
    int branches = 0;
  };
  // Adds a line with its branches.
  void strike(Random& random, Point from, Point to, const Look& look);
  // Adds lines from the centre in all directions.
  void burst(Random& random, int lines, double shortest, double longest, const Look& look);
  // Returns the brightness at a point: about 1 on a line, gradually less beside it.
  double brightnessAt(Point p) const;

 private:
  struct Segment {
    Point from, to;
    double width;
  };
  void addJaggedLine(Random& random, Point from, Point to, double jitter, double width, int segments);

  std::vector<Segment> segments_;
};
