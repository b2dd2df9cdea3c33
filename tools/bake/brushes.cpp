#include "brushes.h"

#include <algorithm>

// ---- Points and inks ------------------------------------------------------------------------------
Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }
double length(Point a) { return std::hypot(a.x, a.y); }
Point polar(double angle, double radius) { return {std::cos(angle) * radius, std::sin(angle) * radius}; }

Ink operator+(Ink a, Ink b) { return {a.r + b.r, a.g + b.g, a.b + b.b, a.a + b.a}; }
Ink operator*(Ink a, double factor) { return {a.r * factor, a.g * factor, a.b * factor, a.a * factor}; }
Ink over(Ink top, Ink below) { return top + below * (1 - std::min(top.a, 1.0)); }
Ink solid(std::uint32_t colour) {
  return {(colour >> 16 & 255) / 255.0, (colour >> 8 & 255) / 255.0, (colour & 255) / 255.0, 1};
}

// ---- Curves ---------------------------------------------------------------------------------------
double mix(double a, double b, double part) { return a + (b - a) * part; }
Ink mix(Ink a, Ink b, double part) { return a * (1 - part) + b * part; }
double smooth(double from, double to, double value) {
  const double t = std::clamp((value - from) / (to - from), 0.0, 1.0);
  return t * t * (3 - 2 * t);
}
double easeOut(double time) { return 1 - std::pow(1 - std::clamp(time, 0.0, 1.0), 3); }

double clipProgress(int frame, int count) { return count > 1 ? frame / (count - 1.0) : 0; }
double loopProgress(int frame, int count) { return static_cast<double>(frame) / count; }

// ---- Chance ---------------------------------------------------------------------------------------
namespace {
std::uint32_t scramble(std::uint32_t value) {
  value = (value ^ (value >> 16)) * 0x7feb352dU;
  value = (value ^ (value >> 15)) * 0x846ca68bU;
  return value ^ (value >> 16);
}

double fade(double t) { return t * t * t * (t * (t * 6 - 15) + 10); }
}  // namespace

double Random::between(double low, double high) {
  state_ += 0x9e3779b9U;
  return mix(low, high, scramble(state_) / 4294967296.0);
}

double Noise::layer(double x, double y, double z, int period, std::uint32_t seed) const {
  const double cellX = std::floor(x), cellY = std::floor(y), cellZ = std::floor(z);
  const Point inside{x - cellX, y - cellY};
  const double insideZ = z - cellZ;
  // Returns the dot product of a lattice corner's gradient and the distance from that corner.
  const auto corner = [&](int dx, int dy, int dz) {
    int depth = static_cast<int>(cellZ) + dz;
    if (period > 0) depth = (depth % period + period) % period;
    std::uint32_t hash = scramble(seed + static_cast<std::uint32_t>(static_cast<int>(cellX) + dx));
    hash = scramble(hash ^ static_cast<std::uint32_t>(static_cast<int>(cellY) + dy));
    hash = scramble(hash ^ static_cast<std::uint32_t>(depth));
    const double u = (hash & 1023) / 511.5 - 1, v = (hash >> 10 & 1023) / 511.5 - 1,
                 w = (hash >> 20 & 1023) / 511.5 - 1;
    return u * (inside.x - dx) + v * (inside.y - dy) + w * (insideZ - dz);
  };
  const double a = fade(inside.x), b = fade(inside.y);
  const auto plane = [&](int dz) {
    return mix(mix(corner(0, 0, dz), corner(1, 0, dz), a), mix(corner(0, 1, dz), corner(1, 1, dz), a), b);
  };
  return mix(plane(0), plane(1), fade(insideZ)) * 1.2;
}

double Noise::at(double x, double y, double z) const { return layer(x, y, z, period_, seed_); }

double Noise::cloud(double x, double y, double z) const {
  double sum = 0, weight = 0.55;
  for (int octave = 0, scale = 1; octave < 4; ++octave, scale *= 2, weight *= 0.5)
    sum += weight * layer(x * scale, y * scale, z * scale, period_ * scale, seed_ + octave * 101);
  return sum;
}

// ---- Light ----------------------------------------------------------------------------------------
namespace {
constexpr std::uint32_t kFireColours[] = {0x000000, 0x7A0F05, 0xE23A08, 0xFF8A1A, 0xFFD25A, 0xFFF7D0};
constexpr std::uint32_t kFrostColours[] = {0x000000, 0x06336E, 0x0F7FD6, 0x5CC8FF, 0xC4F3FF, 0xFFFFFF};
constexpr std::uint32_t kStormColours[] = {0x000000, 0x5A3206, 0xC8801E, 0xFFC24A, 0xFFEFA8, 0xFFFFF4};
constexpr std::uint32_t kToxicColours[] = {0x000000, 0x0D4A12, 0x2FA51C, 0x8DE63A, 0xDDFF8C, 0xFFFFE8};
}  // namespace
const Ramp kFire = kFireColours, kFrost = kFrostColours, kStorm = kStormColours, kToxic = kToxicColours;

Ink light(Ramp ramp, double strength) {
  const double place = std::clamp(strength, 0.0, 1.0) * static_cast<double>(ramp.size() - 1);
  const auto step = std::min(static_cast<std::size_t>(place), ramp.size() - 2);
  Ink ink = mix(solid(ramp[step]), solid(ramp[step + 1]), place - static_cast<double>(step));
  ink.a = std::max({ink.r, ink.g, ink.b});
  return ink;
}

// ---- Painting -------------------------------------------------------------------------------------
void layPixels(cairo_t* canvas, int width, int height, int grain, const std::vector<Ink>& pixels) {
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height);
  unsigned char* rows = cairo_image_surface_get_data(surface);
  const int stride = cairo_image_surface_get_stride(surface);
  for (int y = 0; y < height; ++y) {
    auto* row = reinterpret_cast<std::uint32_t*>(rows + static_cast<std::ptrdiff_t>(y) * stride);
    for (int x = 0; x < width; ++x) {
      const Ink& ink = pixels[static_cast<std::size_t>(y) * width + x];
      const auto byte = [&](double value, double limit) {
        return static_cast<std::uint32_t>(std::lround(std::clamp(value, 0.0, limit) * 255));
      };
      const double cover = std::clamp(ink.a, 0.0, 1.0);
      row[x] = byte(cover, 1) << 24 | byte(ink.r, cover) << 16 | byte(ink.g, cover) << 8 | byte(ink.b, cover);
    }
  }
  cairo_surface_mark_dirty(surface);
  cairo_save(canvas);
  cairo_scale(canvas, grain, grain);
  cairo_set_source_surface(canvas, surface, 0, 0);
  cairo_paint(canvas);
  cairo_restore(canvas);
  cairo_surface_destroy(surface);
}

double vignette(Point p, double aspect, double margin) {
  const double reachX = std::max(aspect, 1.0), reachY = std::max(1 / aspect, 1.0);
  return smooth(0, margin, reachX - std::abs(p.x)) * smooth(0, margin, reachY - std::abs(p.y));
}

void centre(cairo_t* canvas, double width, double height) {
  const double unit = std::min(width, height) / 2;
  cairo_translate(canvas, width / 2, height / 2);
  cairo_scale(canvas, unit, unit);
}

void setInk(cairo_t* canvas, std::uint32_t colour, double cover) {
  const Ink paint = solid(colour);
  cairo_set_source_rgba(canvas, paint.r, paint.g, paint.b, cover);
}

void circlePath(cairo_t* canvas, Point at, double radius, double squeeze) {
  cairo_save(canvas);
  cairo_translate(canvas, at.x, at.y);
  cairo_scale(canvas, std::max(squeeze, 0.02), 1);
  cairo_new_path(canvas);
  cairo_arc(canvas, 0, 0, radius, 0, kTurn);
  cairo_restore(canvas);
}

void facet(cairo_t* canvas, std::span<const Point> corners, Ink fill) {
  cairo_new_path(canvas);
  for (const Point& corner : corners) cairo_line_to(canvas, corner.x, corner.y);
  cairo_close_path(canvas);
  const double cover = std::max(fill.a, 1e-6);
  cairo_set_source_rgba(canvas, fill.r / cover, fill.g / cover, fill.b / cover, fill.a);
  cairo_fill_preserve(canvas);
  // Covers the hairline gap that antialiasing leaves between adjacent polygons.
  cairo_set_line_width(canvas, fill.a < 1 ? 0 : 0.015);
  cairo_stroke(canvas);
}

void facet(cairo_t* canvas, std::initializer_list<Point> corners, Ink fill) {
  facet(canvas, std::span(corners.begin(), corners.size()), fill);
}

void Bolts::strike(Random& random, Point from, Point to, double jitter, double width, int branches) {
  const std::size_t first = segments_.size();
  split(random, from, to, jitter, width, 5);
  const std::size_t count = segments_.size() - first;
  for (int branch = 0; branch < branches; ++branch) {
    const Segment root = segments_[first + static_cast<std::size_t>(random.between(0.15, 0.75) * count)];
    const Point way = to - from;
    const double angle = std::atan2(way.y, way.x) + random.between(0.35, 0.8) * (branch % 2 ? 1 : -1);
    const Point end = root.from + polar(angle, length(way) * random.between(0.2, 0.4));
    split(random, root.from, end, jitter, width * 0.5, 3);
  }
}

void Bolts::burst(Random& random, int lines, double shortest, double longest, double jitter, double width,
                  int branches) {
  for (int line = 0; line < lines; ++line) {
    const double angle = (line + random.between(0, 0.7)) * kTurn / lines,
                 reach = random.between(shortest, longest);
    strike(random, {0, 0}, polar(angle, reach), jitter, width, branches);
  }
}

void Bolts::split(Random& random, Point from, Point to, double jitter, double width, int depth) {
  if (depth == 0) {
    segments_.push_back({from, to, width});
    return;
  }
  const Point way = to - from;
  const double shift = random.between(-jitter, jitter);
  const Point middle = (from + to) * 0.5 + Point{-way.y, way.x} * shift;
  split(random, from, middle, jitter, width, depth - 1);
  split(random, middle, to, jitter, width * 0.93, depth - 1);
}

double Bolts::at(Point p) const {
  double best = 0;
  for (const Segment& segment : segments_) {
    const Point way = segment.to - segment.from, there = p - segment.from;
    const double squared = way.x * way.x + way.y * way.y;
    const double along =
        squared > 0 ? std::clamp((there.x * way.x + there.y * way.y) / squared, 0.0, 1.0) : 0;
    const double distance = length(there - way * along);
    best =
        std::max(best, segment.width / (segment.width + distance) * smooth(segment.width * 14, 0, distance));
  }
  return best;
}
