#include "battle/effects/cloud_map.h"

#include <cmath>

namespace battle {

namespace {

// Returns the value of a grid point, from 0 to 1. It is a hash of the arguments, so it looks random, but is
// always the same. The factors are only large odd numbers, which mix the bits well.
double gridValue(double column, double row, unsigned seed) {
  unsigned hash = seed + 374761393u * static_cast<unsigned>(column) + 668265263u * static_cast<unsigned>(row);
  hash = (hash ^ (hash >> 13)) * 1274126177u;
  return (hash >> 16) / 65536.0;
}

// Eases a share from 0 to 1, so that it changes slowly at both ends.
inline double smoothstep(double share) { return share * share * (3 - 2 * share); }

// Value noise: interpolates smoothly between the values of the four surrounding grid points.
double valueNoise(double x, double y, unsigned seed) {
  const double column = std::floor(x), row = std::floor(y);
  const double shareOfRight = smoothstep(x - column);
  const double shareOfBelow = smoothstep(y - row);

  const double aboveLeft = gridValue(column, row, seed);
  const double aboveRight = gridValue(column + 1, row, seed);
  const double belowLeft = gridValue(column, row + 1, seed);
  const double belowRight = gridValue(column + 1, row + 1, seed);
  const double above = std::lerp(aboveLeft, aboveRight, shareOfRight);
  const double below = std::lerp(belowLeft, belowRight, shareOfRight);
  return std::lerp(above, below, shareOfBelow);
}

// Returns the brightness of a pixel in a picture of clouds, from 0 to 255. Each seed has other clouds.
runtime::Picture::Pixel cloudiness(int x, int y, unsigned seed) {
  constexpr double cloudSize = 50, largestSum = 1 + 1 / 2.0 + 1 / 4.0;
  double sum = 0;
  for (const int octave : {1, 2, 4}) {  // adds finer and fainter clouds to the large ones
    const double noise = valueNoise(x * octave / cloudSize, y * octave / cloudSize, seed + octave);
    sum += noise / octave;
  }
  return static_cast<runtime::Picture::Pixel>(255 * sum / largestSum);
}

}  // namespace

void paintCloudMap(runtime::Picture& map) {
  constexpr runtime::Picture::Pixel opaque = 0xFF000000, unusedBlue = 0x80;
  runtime::Picture::Pixel* pixel = map.pixels();
  for (int y = 0; y < map.height(); ++y) {
    for (int x = 0; x < map.width(); ++x) {
      const runtime::Picture::Pixel red = cloudiness(x, y, /*seed=*/5);
      const runtime::Picture::Pixel green = cloudiness(x, y, /*seed=*/50);
      *pixel = opaque | red << 16 | green << 8 | unusedBlue;
      ++pixel;
    }
  }
}

}  // namespace battle
