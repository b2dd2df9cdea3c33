#include "lobby/worldmap/land.h"

#include <cmath>
#include <limits>
#include <numbers>

#include "lobby/worldmap/tiles.h"
#include "runtime/geometry.h"
#include "runtime/prng.h"

namespace lobby {

using core::Cell;

// The directions in which the four lands are from the castle, by Cell::Setting
using LandDirections = std::array<runtime::Point, Cell::SETTING_NUM>;

// Returns the direction from the castle in which each of the four lands lies: the diagonals, rotated by 30
// degrees.
static LandDirections landDirections() {
  constexpr double angle = std::numbers::pi / 6;
  constexpr LandDirections diagonals{{{-1, -1}, {-1, 1}, {1, 1}, {1, -1}}};
  LandDirections directions;
  for (std::size_t land = 0; land < diagonals.size(); ++land) {
    const double x = diagonals[land].x / std::numbers::sqrt2;  // gives the diagonal the length 1
    const double y = diagonals[land].y / std::numbers::sqrt2;
    const double rotated_x = x * std::cos(angle) - y * std::sin(angle);
    const double rotated_y = x * std::sin(angle) + y * std::cos(angle);
    directions[land] = {rotated_x, rotated_y};
  }
  return directions;
}

// Returns the land to which a cell belongs: the one in whose direction it is the farthest from the castle.
// `x` and `y` are relative to the castle.
static std::uint32_t landAt(int x, int y, const LandDirections& directions) {
  std::uint32_t farthest_land = 0;  // the first one if there are several
  double farthest = -std::numeric_limits<double>::infinity();
  for (std::uint32_t land = 0; land < directions.size(); ++land) {
    const double distance = x * directions[land].x + y * directions[land].y;  // along the land's direction
    if (distance > farthest) {
      farthest = distance;
      farthest_land = land;
    }
  }
  return farthest_land;
}

LandCells generateLand(std::uint32_t tile_seed) {
  if (tile_seed == 0) tile_seed = 65536;  // seed 0 would draw nothing but zeros
  runtime::PRNG rng(tile_seed);
  const LandDirections directions = landDirections();
  LandCells cells{};
  constexpr int size = core::CellWord::MAX_SIZE;
  constexpr int middle = size / 2;  // where the castle is
  for (int y = 0; y < size; ++y) {
    for (int x = 0; x < size; ++x) {
      const std::uint32_t setting = landAt(x - middle, y - middle, directions);
      const RollTable& tiles = rollTableOf(setting);
      const std::uint32_t drawn = rng.Exclusive(tiles.size());
      const Cell cell{.setting_id = setting, .tile_id = tiles[drawn]};
      cells[y * size + x] = cell.storageValue();
    }
  }
  return cells;
}

}  // namespace lobby
