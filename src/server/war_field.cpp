#include "server/war_field.h"

#include <algorithm>
#include <array>
#include <nlohmann/json.hpp>
#include <span>

#include "core/packed_records.h"
#include "lobby/worldmap/tiles.h"
#include "lobby/worldmap/world_map.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"

using runtime::Record;

namespace server {

WarField::WarField(const std::string& packed) {
  const core::GameClock clock;  // only for the map's animations
  lobby::WorldMap map(clock);
  map.fillupUsingMapFile(core::DecompressJSON(packed));
  size_ = map.size();
  for (int row = 0; row < size_; ++row) {
    for (int col = 0; col < size_; ++col) {
      const auto state = core::Cell::DecodeState(map.storageCell(col, row));
      free_.push_back(state == core::Cell::STATE_CLANWAR_PASSABLE);
    }
  }
}

bool WarField::isFree(Cell cell) const {
  const bool isColumnOnField = cell.col >= 0 && cell.col < size_;
  const bool isRowOnField = cell.row >= 0 && cell.row < size_;
  return isColumnOnField && isRowOnField && free_[indexOf(cell)];
}

std::vector<WarField::Cell> WarField::around(Cell cell) const {
  // Cube coordinates make it simple to find neighbours. `ODD`: odd columns are shifted by half a cell.
  const core::Hex middle = qoffsetToCube(Cell::ODD, cell);
  std::vector<Cell> cells;
  for (int direction = 0; direction < 6; ++direction) {
    const Cell next = qoffsetFromCube(Cell::ODD, middle.neighbor(direction));
    if (isFree(next)) cells.push_back(next);
  }
  return cells;
}

// A breadth-first search: visits the cells in the order of their distance.
std::vector<int> WarField::stepsFrom(Cell start) const {
  std::vector<int> steps(free_.size(), unreachable);
  steps[indexOf(start)] = 0;
  std::vector<Cell> reached{start};  // grows during the search
  for (std::size_t i = 0; i < reached.size(); ++i) {
    const Cell cell = reached[i];
    const int stepsThroughCell = steps[indexOf(cell)] + 1;
    for (const Cell neighbour : around(cell)) {
      int& stepsToNeighbour = steps[indexOf(neighbour)];
      const bool isReachedAlready = stepsToNeighbour != unreachable;
      if (isReachedAlready) continue;
      stepsToNeighbour = stepsThroughCell;
      reached.push_back(neighbour);
    }
  }
  return steps;
}

bool WarField::isConnected() const {
  const auto firstFree = std::ranges::find(free_, true);
  if (firstFree == free_.end()) return true;
  const int index = static_cast<int>(firstFree - free_.begin());
  const std::vector<int> steps = stepsFrom({index % size_, index / size_});
  for (std::size_t i = 0; i < free_.size(); ++i) {
    const bool isIsolated = free_[i] && steps[i] == unreachable;
    if (isIsolated) return false;
  }
  return true;
}

// Drawing

// From a fighter to the nearest enemy. Both go two steps, and strike in the third turn.
static constexpr int mostStepsToEnemy = 5;

// Whether one of the enemies can be reached in `mostStepsToEnemy`
static bool isNearEnemy(const WarField& field, const std::vector<int>& steps,
                        std::span<const WarField::Cell> enemies) {
  for (const WarField::Cell enemy : enemies) {
    if (steps[field.indexOf(enemy)] <= mostStepsToEnemy) return true;
  }
  return false;
}

// Whether all fighters start on free cells and near an enemy, and all free cells are connected. `starts` has
// the blue team first.
static bool isFair(const WarField& field, const std::vector<WarField::Cell>& starts) {
  const std::size_t teamSize = starts.size() / 2;
  const auto blueTeam = std::span(starts).first(teamSize);
  const auto redTeam = std::span(starts).subspan(teamSize);
  for (std::size_t i = 0; i < starts.size(); ++i) {
    if (!field.isFree(starts[i])) return false;
    const bool isBlue = i < teamSize;
    const std::vector<int> steps = field.stepsFrom(starts[i]);
    if (!isNearEnemy(field, steps, /*enemies=*/isBlue ? redTeam : blueTeam)) return false;
  }
  return field.isConnected();
}

static constexpr int firstNumber = 1;  // of the tiles in a field's file

// Draws a tile for a free or a blocked cell, with the same chances as in players' worlds.
static std::uint32_t drawTile(std::uint32_t land, bool isFree, const PickRandom& pick) {
  const lobby::RollTable& table = lobby::rollTableOf(land);  // frequent tiles are in it several times
  while (true) {
    const std::uint32_t tile = table[pick(table.size())];
    if (lobby::tilesOf(land)[tile].passable == isFree) return tile;
  }
}

// Returns the number of a land's tile in the field's file, which counts the tiles from `firstNumber` on. It
// leaves out the first tile of sand, since that only fills the area beyond players' worlds.
static std::uint32_t numberInFile(std::uint32_t land, std::uint32_t tile) {
  const bool isSand = land == core::Cell::SETTING_SAND;
  const std::uint32_t firstTile = isSand ? lobby::end_of_map_tile + 1 : 0;
  return firstNumber + tile - firstTile;
}

// Returns the numbers of random tiles for all cells, as in the field's file.
static Record drawTiles(std::uint32_t land, const std::vector<bool>& free, const PickRandom& pick) {
  Record numbers = Record::array();
  for (const bool isFree : free) {
    const std::uint32_t tile = drawTile(land, isFree, pick);
    numbers.push_back(numberInFile(land, tile));
  }
  return numbers;
}

// Blocks up to a third of the cells at random, as long as the field stays fair.
static std::vector<bool> drawFreeCells(int size, const std::vector<WarField::Cell>& starts,
                                       const PickRandom& pick) {
  const std::size_t cells = static_cast<std::size_t>(size) * static_cast<std::size_t>(size);
  std::vector<bool> free(cells, true);
  for (std::size_t tries = cells / 3; tries > 0; --tries) {
    const std::size_t cell = pick(cells);
    if (!free[cell]) continue;
    free[cell] = false;
    const WarField field(size, free);
    if (!isFair(field, starts)) free[cell] = true;
  }
  return free;
}

// Packs the field as the file of a tile editor. Its second layer is for marks, and is empty.
static std::string packField(int size, const std::string& land, const Record& landTiles) {
  const Record tiles = {{"source", "tiles/" + land + ".tsx"}, {"firstgid", firstNumber}};
  const int firstMark = firstNumber + 100;  // the smaller numbers are for the land's tiles
  const Record marks = {{"source", "tiles/marks.tsx"}, {"firstgid", firstMark}};
  const Record terrain = {{"data", landTiles}};
  const Record unmarked = {{"data", std::vector<int>(landTiles.size())}};  // zeros
  const Record file = {
      {"width", size}, {"height", size}, {"tilesets", {tiles, marks}}, {"layers", {terrain, unmarked}}};
  return runtime::toBase64(runtime::deflate(file.dump()));
}

struct Placement {
  int size;  // of the field: columns and rows
  std::vector<WarField::Cell> starts;
};

// Every other fighter starts a column ahead, so that they don't hide each other. Clients show the middle
// first, so both teams are placed around it. Two teams of three start like this:
//   b . . . . . r  <- rear fighters, `distance` columns apart
//   . b . . . r .  <- front fighters: a column nearer to all enemies
//   b . . . . . r
static Placement placeTeams(int teamSize) {
  const bool hasFrontFighters = teamSize > 1;
  const int distance = hasFrontFighters ? mostStepsToEnemy + 1 : mostStepsToEnemy;
  const int size = std::max(distance + 1, teamSize);
  const int blueColumn = (size - distance) / 2;
  const int redColumn = blueColumn + distance;
  const int top = size / 2 - teamSize / 2;
  const auto columnsAhead = [](int fighter) { return fighter % 2; };  // 0: rear, 1: front

  std::vector<WarField::Cell> starts;
  for (int i = 0; i < teamSize; ++i) starts.push_back({blueColumn + columnsAhead(i), top + i});
  for (int i = 0; i < teamSize; ++i) starts.push_back({redColumn - columnsAhead(i), top + i});
  return {.size = size, .starts = starts};
}

DrawnField drawField(std::size_t teamSize, const PickRandom& pick) {
  const auto [size, starts] = placeTeams(static_cast<int>(teamSize));
  const std::vector<bool> free = drawFreeCells(size, starts, pick);
  const std::uint32_t landIndex = pick(lobby::setting_lands.size());
  const std::string land(lobby::setting_lands[landIndex]);
  const Record tiles = drawTiles(landIndex, free, pick);
  return {.size = size, .land = land, .packed = packField(size, land, tiles), .starts = starts};
}

}  // namespace server
