#include "brushes.h"

// ---- Chance ---------------------------------------------------------------------------------------
// A hash function: similar numbers have very different results.
static std::uint32_t scramble(std::uint32_t value) {
  value = (value ^ (value >> 16)) * 0x7feb352dU;
  value = (value ^ (value >> 15)) * 0x846ca68bU;
  return value ^ (value >> 16);
}

// Perlin noise uses this curve from 0 to 1, which is smoother than `smoothstep`.
static double fade(double t) { return t * t * t * (t * (t * 6 - 15) + 10); }

double Random::between(double low, double high) {
  state_ += 0x9e3779b9U;                                // so that each call returns another number
  const double part = scramble(state_) / 4294967296.0;  // at least 0, less than 1
  return mix(low, high, part);
}

// Space is divided into cells, whose corners have random gradients. Returns the noise at a point, which is
// interpolated between the eight corners of its cell. If the period isn't 0, `z` repeats after so many cells.
double Noise::layer(double x, double y, double z, int period, std::uint32_t seed) const {
  const double cellX = std::floor(x);
  const double cellY = std::floor(y);
  const double cellZ = std::floor(z);
  // The point's place in its cell, from 0 to 1
  const double insideX = x - cellX;
  const double insideY = y - cellY;
  const double insideZ = z - cellZ;
  // Returns the dot product of the random gradient of a cell's corner and the distance from that corner.
  const auto corner = [&](int dx, int dy, int dz) {
    int depth = static_cast<int>(cellZ) + dz;
    if (period > 0) depth = (depth % period + period) % period;  // 0 to period - 1, even if it was negative
    std::uint32_t hash = scramble(seed + static_cast<std::uint32_t>(static_cast<int>(cellX) + dx));
    hash = scramble(hash ^ static_cast<std::uint32_t>(static_cast<int>(cellY) + dy));
    hash = scramble(hash ^ static_cast<std::uint32_t>(depth));
    // Each coordinate of the gradient takes ten bits of the hash, and is between -1 and 1.
    const double gradientX = (hash & 1023) / 511.5 - 1;
    const double gradientY = (hash >> 10 & 1023) / 511.5 - 1;
    const double gradientZ = (hash >> 20 & 1023) / 511.5 - 1;
    return gradientX * (insideX - dx) + gradientY * (insideY - dy) + gradientZ * (insideZ - dz);
  };
  // Interpolates between the four corners on the near or far side of the cell.
  const double partX = fade(insideX);
  const double partY = fade(insideY);
  const auto side = [&](int dz) {
    const double upper = mix(corner(0, 0, dz), corner(1, 0, dz), partX);
    const double lower = mix(corner(0, 1, dz), corner(1, 1, dz), partX);
    return mix(upper, lower, partY);
  };
  const double near = side(0);
  const double far = side(1);
  return mix(near, far, fade(insideZ)) * 1.2;  // makes more use of the range from -1 to 1
}

double Noise::cloud(double x, double y, double z) const {
  double sum = 0;
  double weight = 0.55;
  int scale = 1;
  // Each layer is twice as fine as the one before, and half as strong.
  for (int octave = 0; octave < 4; ++octave) {
    const std::uint32_t seed = seed_ + octave * 101;  // so that the layers differ
    sum += weight * layer(x * scale, y * scale, z * scale, period_ * scale, seed);
    scale *= 2;
    weight *= 0.5;
  }
  return sum;
}

// ---- Light ----------------------------------------------------------------------------------------
constexpr std::uint32_t kFireColours[] = {0x000000, 0x7A0F05, 0xE23A08, 0xFF8A1A, 0xFFD25A, 0xFFF7D0};
constexpr std::uint32_t kFrostColours[] = {0x000000, 0x06336E, 0x0F7FD6, 0x5CC8FF, 0xC4F3FF, 0xFFFFFF};
constexpr std::uint32_t kStormColours[] = {0x000000, 0x5A3206, 0xC8801E, 0xFFC24A, 0xFFEFA8, 0xFFFFF4};
constexpr std::uint32_t kToxicColours[] = {0x000000, 0x0D4A12, 0x2FA51C, 0x8DE63A, 0xDDFF8C, 0xFFFFE8};
const Ramp kFire = kFireColours;
const Ramp kFrost = kFrostColours;
const Ramp kStorm = kStormColours;
const Ramp kToxic = kToxicColours;

Ink light(Ramp ramp, double strength) {
  // For example, a position of 2.25 is between the colours 2 and 3, and nearer to the former.
  const double position = std::clamp(strength, 0.0, 1.0) * static_cast<double>(ramp.size() - 1);
  const std::size_t last = ramp.size() - 1;
  const std::size_t darker = std::min(static_cast<std::size_t>(position), last - 1);
  const double part = position - static_cast<double>(darker);
  Ink ink = mix(solid(ramp[darker]), solid(ramp[darker + 1]), part);
  ink.a = std::max({ink.r, ink.g, ink.b});
  return ink;
}

// ---- Painting -------------------------------------------------------------------------------------
void drawPixels(cairo_t* canvas, int width, int height, int grain, const std::vector<Ink>& pixels) {
  const auto byte = [](double value, double limit) {  // 0 to 255
    return static_cast<std::uint32_t>(std::lround(std::clamp(value, 0.0, limit) * 255));
  };
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height);
  unsigned char* bytes = cairo_image_surface_get_data(surface);
  const int bytesPerRow = cairo_image_surface_get_stride(surface);
  for (int y = 0; y < height; ++y) {
    auto* row = reinterpret_cast<std::uint32_t*>(bytes + static_cast<std::ptrdiff_t>(y) * bytesPerRow);
    for (int x = 0; x < width; ++x) {
      const Ink& ink = pixels[static_cast<std::size_t>(y) * width + x];
      const double opacity = std::clamp(ink.a, 0.0, 1.0);  // also the limit of a premultiplied colour
      const std::uint32_t alpha = byte(opacity, 1);
      const std::uint32_t red = byte(ink.r, opacity);
      const std::uint32_t green = byte(ink.g, opacity);
      const std::uint32_t blue = byte(ink.b, opacity);
      row[x] = alpha << 24 | red << 16 | green << 8 | blue;
    }
  }
  cairo_surface_mark_dirty(surface);  // informs cairo about the new pixels

  cairo_save(canvas);
  cairo_scale(canvas, grain, grain);
  cairo_set_source_surface(canvas, surface, 0, 0);
  cairo_paint(canvas);
  cairo_restore(canvas);
  cairo_surface_destroy(surface);
}

double vignette(Point p, double aspect, double margin) {
  // Half of the shorter side is 1.
  const double borderX = std::max(aspect, 1.0);
  const double borderY = std::max(1 / aspect, 1.0);
  const double distanceX = borderX - std::abs(p.x);
  const double distanceY = borderY - std::abs(p.y);
  return smoothstep(0, margin, distanceX) * smoothstep(0, margin, distanceY);
}

void useCentredUnits(cairo_t* canvas, double width, double height) {
  const double unit = std::min(width, height) / 2;
  cairo_translate(canvas, width / 2, height / 2);
  cairo_scale(canvas, unit, unit);
}

void setInk(cairo_t* canvas, std::uint32_t colour, double opacity) {
  const Ink paint = solid(colour);
  cairo_set_source_rgba(canvas, paint.r, paint.g, paint.b, opacity);
}

void circlePath(cairo_t* canvas, Point at, double radius, double squeeze) {
  const double horizontalScale = std::max(squeeze, 0.02);  // cairo can't draw at a scale of 0
  cairo_save(canvas);
  cairo_translate(canvas, at.x, at.y);
  cairo_scale(canvas, horizontalScale, 1);
  cairo_new_path(canvas);
  cairo_arc(canvas, 0, 0, radius, /*from=*/0, /*to=*/kTurn);
  cairo_restore(canvas);
}

void fillPolygon(cairo_t* canvas, std::span<const Point> corners, Ink fill) {
  cairo_new_path(canvas);
  for (const Point& corner : corners) cairo_line_to(canvas, corner.x, corner.y);
  cairo_close_path(canvas);
  // Cairo wants a colour that isn't premultiplied, so it is divided by its alpha.
  const double alpha = std::max(fill.a, 1e-6);  // never 0
  cairo_set_source_rgba(canvas, fill.r / alpha, fill.g / alpha, fill.b / alpha, fill.a);
  cairo_fill_preserve(canvas);
  // Covers the hairline gap that antialiasing leaves between adjacent polygons. On a translucent polygon,
  // this line would be visible itself.
  const bool isOpaque = fill.a >= 1;
  cairo_set_line_width(canvas, isOpaque ? 0.015 : 0);
  cairo_stroke(canvas);
}

void Bolts::strike(Random& random, Point from, Point to, const Look& look) {
  constexpr int kSegments = 32;
  constexpr int kSegmentsOfBranch = 8;
  const std::size_t firstSegment = segments_.size();
  addJaggedLine(random, from, to, look.jitter, look.width, kSegments);

  const Point line = to - from;
  const double direction = std::atan2(line.y, line.x);
  for (int branch = 0; branch < look.branches; ++branch) {
    // Branches leave the middle part of the line, in turn to its left and right.
    const auto offset = static_cast<std::size_t>(random.between(0.15, 0.75) * kSegments);
    const Point start = segments_[firstSegment + offset].from;
    const int side = branch % 2 ? 1 : -1;
    const double angle = direction + random.between(0.35, 0.8) * side;
    const double branchLength = length(line) * random.between(0.2, 0.4);
    const Point end = start + polar(angle, branchLength);
    addJaggedLine(random, start, end, look.jitter, look.width * 0.5, kSegmentsOfBranch);
  }
}

void Bolts::burst(Random& random, int lines, double shortest, double longest, const Look& look) {
  for (int line = 0; line < lines; ++line) {
    const double angle = (line + random.between(0, 0.7)) * kTurn / lines;
    const double lineLength = random.between(shortest, longest);
    const Point centre = {0, 0};
    strike(random, centre, polar(angle, lineLength), look);
  }
}

// Adds a line whose middle is shifted sideways. Its halves are split in the same way until it has the given
// number of segments, a power of two. They get thinner towards the end.
void Bolts::addJaggedLine(Random& random, Point from, Point to, double jitter, double width, int segments) {
  if (segments == 1) {
    segments_.push_back({from, to, width});
    return;
  }
  const Point line = to - from;
  const Point sideways = {-line.y, line.x};  // as long as the line, at a right angle to it
  const Point shift = sideways * random.between(-jitter, jitter);
  const Point middle = (from + to) * 0.5 + shift;
  addJaggedLine(random, from, middle, jitter, width, segments / 2);
  addJaggedLine(random, middle, to, jitter, width * 0.93, segments / 2);
}

double Bolts::brightnessAt(Point p) const {
  double brightest = 0;
  for (const Segment& segment : segments_) {
    const Point line = segment.to - segment.from;
    const Point fromStart = p - segment.from;
    const double squaredLength = line.x * line.x + line.y * line.y;
    // Where the segment is closest to `p`: 0 at its start, 1 at its end
    const double dotProduct = fromStart.x * line.x + fromStart.y * line.y;
    const double closest = squaredLength > 0 ? std::clamp(dotProduct / squaredLength, 0.0, 1.0) : 0;
    const double distance = length(fromStart - line * closest);
    const double brightness = segment.width / (segment.width + distance);
    const double glowRadius = segment.width * 14;  // where the light ends
    brightest = std::max(brightest, brightness * fadeOut(0, glowRadius, distance));
  }
  return brightest;
}
