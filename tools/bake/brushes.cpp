#include "brushes.h"

// ---- Chance ---------------------------------------------------------------------------------------
static std::uint32_t scramble(std::uint32_t value) {
  value = (value ^ (value >> 16)) * 0x7feb352dU;
  value = (value ^ (value >> 15)) * 0x846ca68bU;
  return value ^ (value >> 16);
}

static double fade(double t) { return t * t * t * (t * (t * 6 - 15) + 10); }

double Random::between(double low, double high) {
  state_ += 0x9e3779b9U;
  return mix(low, high, scramble(state_) / 4294967296.0);
}

double Noise::layer(double x, double y, double z, int period, std::uint32_t seed) const {
  const double cellX = std::floor(x), cellY = std::floor(y), cellZ = std::floor(z);
  const double insideX = x - cellX, insideY = y - cellY, insideZ = z - cellZ;  // 0 to 1
  // Returns the dot product of the random gradient of a cell's corner and the distance from that corner.
  const auto corner = [&](int dx, int dy, int dz) {
    int depth = static_cast<int>(cellZ) + dz;
    if (period > 0) depth = (depth % period + period) % period;
    std::uint32_t hash = scramble(seed + static_cast<std::uint32_t>(static_cast<int>(cellX) + dx));
    hash = scramble(hash ^ static_cast<std::uint32_t>(static_cast<int>(cellY) + dy));
    hash = scramble(hash ^ static_cast<std::uint32_t>(depth));
    const double gradientX = (hash & 1023) / 511.5 - 1, gradientY = (hash >> 10 & 1023) / 511.5 - 1,
                 gradientZ = (hash >> 20 & 1023) / 511.5 - 1;
    return gradientX * (insideX - dx) + gradientY * (insideY - dy) + gradientZ * (insideZ - dz);
  };
  // Interpolates between the four corners on the near or far side of the cell.
  const double partX = fade(insideX), partY = fade(insideY);
  const auto side = [&](int dz) {
    const double upper = mix(corner(0, 0, dz), corner(1, 0, dz), partX);
    const double lower = mix(corner(0, 1, dz), corner(1, 1, dz), partX);
    return mix(upper, lower, partY);
  };
  return mix(side(0), side(1), fade(insideZ)) * 1.2;
}

double Noise::cloud(double x, double y, double z) const {
  double sum = 0, weight = 0.55;
  int scale = 1;
  for (int octave = 0; octave < 4; ++octave) {
    sum += weight * layer(x * scale, y * scale, z * scale, period_ * scale, seed_ + octave * 101);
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
const Ramp kFire = kFireColours, kFrost = kFrostColours, kStorm = kStormColours, kToxic = kToxicColours;

Ink light(Ramp ramp, double strength) {
  const double position = std::clamp(strength, 0.0, 1.0) * static_cast<double>(ramp.size() - 1);
  const auto darker = std::min(static_cast<std::size_t>(position), ramp.size() - 2);
  Ink ink = mix(solid(ramp[darker]), solid(ramp[darker + 1]), position - static_cast<double>(darker));
  ink.a = std::max({ink.r, ink.g, ink.b});
  return ink;
}

// ---- Painting -------------------------------------------------------------------------------------
void drawPixels(cairo_t* canvas, int width, int height, int grain, const std::vector<Ink>& pixels) {
  const auto byte = [](double value, double limit) {
    return static_cast<std::uint32_t>(std::lround(std::clamp(value, 0.0, limit) * 255));
  };
  cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height);
  unsigned char* rows = cairo_image_surface_get_data(surface);
  const int stride = cairo_image_surface_get_stride(surface);
  for (int y = 0; y < height; ++y) {
    auto* row = reinterpret_cast<std::uint32_t*>(rows + static_cast<std::ptrdiff_t>(y) * stride);
    for (int x = 0; x < width; ++x) {
      const Ink& ink = pixels[static_cast<std::size_t>(y) * width + x];
      const double opacity = std::clamp(ink.a, 0.0, 1.0);  // also the limit of a premultiplied colour
      row[x] = byte(opacity, 1) << 24 | byte(ink.r, opacity) << 16 | byte(ink.g, opacity) << 8 |
               byte(ink.b, opacity);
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
  const double borderX = std::max(aspect, 1.0), borderY = std::max(1 / aspect, 1.0);
  return smoothstep(0, margin, borderX - std::abs(p.x)) * smoothstep(0, margin, borderY - std::abs(p.y));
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
  cairo_save(canvas);
  cairo_translate(canvas, at.x, at.y);
  cairo_scale(canvas, std::max(squeeze, 0.02), 1);
  cairo_new_path(canvas);
  cairo_arc(canvas, 0, 0, radius, 0, kTurn);
  cairo_restore(canvas);
}

void fillPolygon(cairo_t* canvas, std::span<const Point> corners, Ink fill) {
  cairo_new_path(canvas);
  for (const Point& corner : corners) cairo_line_to(canvas, corner.x, corner.y);
  cairo_close_path(canvas);
  const double alpha = std::max(fill.a, 1e-6);  // the division undoes the premultiplication
  cairo_set_source_rgba(canvas, fill.r / alpha, fill.g / alpha, fill.b / alpha, fill.a);
  cairo_fill_preserve(canvas);
  // Covers the hairline gap that antialiasing leaves between adjacent polygons.
  cairo_set_line_width(canvas, fill.a < 1 ? 0 : 0.015);
  cairo_stroke(canvas);
}

void Bolts::strike(Random& random, Point from, Point to, const Look& look) {
  constexpr int kSegments = 32, kSegmentsOfBranch = 8;
  const std::size_t firstSegment = segments_.size();
  addJaggedLine(random, from, to, look.jitter, look.width, kSegments);

  const Point line = to - from;
  for (int branch = 0; branch < look.branches; ++branch) {
    // Branches leave the middle part of the line, in turn to its left and right.
    const auto offset = static_cast<std::size_t>(random.between(0.15, 0.75) * kSegments);
    const Point start = segments_[firstSegment + offset].from;
    const int side = branch % 2 ? 1 : -1;
    const double angle = std::atan2(line.y, line.x) + random.between(0.35, 0.8) * side;
    const Point end = start + polar(angle, length(line) * random.between(0.2, 0.4));
    addJaggedLine(random, start, end, look.jitter, look.width * 0.5, kSegmentsOfBranch);
  }
}

void Bolts::burst(Random& random, int lines, double shortest, double longest, const Look& look) {
  for (int line = 0; line < lines; ++line) {
    const double angle = (line + random.between(0, 0.7)) * kTurn / lines;
    const double distance = random.between(shortest, longest);
    strike(random, {0, 0}, polar(angle, distance), look);
  }
}

// Adds a line whose middle is shifted sideways. Its halves are split in the same way until it has the given
// number of segments, a power of two. They get thinner towards the end.
void Bolts::addJaggedLine(Random& random, Point from, Point to, double jitter, double width, int segments) {
  if (segments == 1) {
    segments_.push_back({from, to, width});
    return;
  }
  const Point line = to - from, sideways = {-line.y, line.x};
  const Point middle = (from + to) * 0.5 + sideways * random.between(-jitter, jitter);
  addJaggedLine(random, from, middle, jitter, width, segments / 2);
  addJaggedLine(random, middle, to, jitter, width * 0.93, segments / 2);
}

double Bolts::brightnessAt(Point p) const {
  double brightest = 0;
  for (const Segment& segment : segments_) {
    const Point line = segment.to - segment.from, fromStart = p - segment.from;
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
