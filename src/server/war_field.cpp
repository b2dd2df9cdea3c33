#include "server/war_field.h"

#include <algorithm>
#include <array>
#include <nlohmann/json.hpp>
#include <span>

#include "core/formats.h"
#include "lobby/worldmap/tiles.h"
#include "lobby/worldmap/world_map.h"
#include "runtime/bytes.h"

using runtime::Record;

namespace server {

WarField::WarField(const std::string& packed) {
  const core::GameClock clock;
  lobby::WorldMap map(clock);
  map.fillupUsingMapFile(core::DecompressJSON(packed));
  size_ = map.size();
  for (int row = 0; row < size_; ++row) {
    for (int col = 0; col < size_; ++col) {
      free_.push_back(core::Cell::DecodeState(map.storageCell(col, row)) ==
                      core::Cell::STATE_CLANWAR_PASSABLE);
    }
  }
}

bool WarField::isFree(Cell cell) const {
  return cell.col >= 0 && cell.col < size_ && cell.row >= 0 && cell.row < size_ && free_[indexOf(cell)];
}

std::vector<WarField::Cell> WarField::around(Cell cell) const {
  const core::Hex middle = qoffsetToCube(Cell::ODD, cell);
  std::vector<Cell> cells;
  for (int direction = 0; direction < 6; ++direction) {
    const Cell next = qoffsetFromCube(Cell::ODD, middle.neighbor(direction));
    if (isFree(next)) cells.push_back(next);
  }
  return cells;
}

// A breadth-first search
std::vector<int> WarField::stepsFrom(Cell cell) const {
  std::vector<int> steps(free_.size(), unreachable);
  steps[indexOf(cell)] = 0;
  std::vector<Cell> reached{cell};  // grows during the search
  for (std::size_t i = 0; i < reached.size(); ++i) {
    const Cell from = reached[i];
    for (const Cell neighbour : around(from)) {
      if (steps[indexOf(neighbour)] != unreachable) continue;  // already reached
      steps[indexOf(neighbour)] = steps[indexOf(from)] + 1;
      reached.push_back(neighbour);
    }
  }
  return steps;
}

// Drawing

// From a fighter to the nearest enemy. Both go two steps, and strike in the third turn.
static constexpr int mostStepsToEnemy = 5;

// All fighters start on free cells and near an enemy, and all free cells are connected.
static bool isFair(const WarField& field, const std::vector<bool>& free,
                   const std::vector<WarField::Cell>& starts) {
  const std::size_t teamSize = starts.size() / 2;
  const auto blueTeam = std::span(starts).first(teamSize), redTeam = std::span(starts).subspan(teamSize);
  for (std::size_t i = 0; i < starts.size(); ++i) {
    if (!field.isFree(starts[i])) return false;
    const std::vector<int> steps = field.stepsFrom(starts[i]);
    const auto enemies = i < teamSize ? redTeam : blueTeam;
    const bool isNearEnemy = std::ranges::any_of(
        enemies, [&](WarField::Cell enemy) { return steps[field.indexOf(enemy)] <= mostStepsToEnemy; });
    if (!isNearEnemy) return false;
    for (std::size_t cell = 0; cell < free.size(); ++cell) {
      if (free[cell] && steps[cell] == WarField::unreachable) return false;
    }
  }
  return true;
}

static constexpr int firstNumber = 1;  // of the tiles in a field's file

// Draws a tile for each cell, with the same chances as in players' worlds.
static Record drawTiles(std::uint32_t land, const std::vector<bool>& free,
                        const std::function<std::uint32_t(std::size_t)>& pick) {
  const lobby::RollTable& table = lobby::rollTableOf(land);
  const auto drawTile = [&](bool isFree) {
    std::uint32_t tile = 0;
    do {
      tile = table[pick(table.size())];
    } while (lobby::tilesOf(land)[tile].passable != isFree);
    return tile;
  };
  // The file numbers tiles from `firstNumber` on, without sand's tile 0, which fills the area beyond the map.
  const std::uint32_t firstTile = land == core::Cell::SETTING_SAND ? lobby::endOfMapTile + 1 : 0;
  Record numbers = Record::array();
  for (const bool isFree : free) numbers.push_back(drawTile(isFree) - firstTile + firstNumber);
  return numbers;
}

// Blocks up to a third of the cells at random, as long as the field stays fair.
static std::vector<bool> drawFreeCells(int size, const std::vector<WarField::Cell>& starts,
                                       const std::function<std::uint32_t(std::size_t)>& pick) {
  const std::size_t cells = static_cast<std::size_t>(size) * static_cast<std::size_t>(size);
  std::vector<bool> free(cells, true);
  for (std::size_t tries = cells / 3; tries > 0; --tries) {
    const std::size_t cell = pick(cells);
    if (!free[cell]) continue;
    free[cell] = false;
    if (!isFair(WarField(size, free), free, starts)) free[cell] = true;
  }
  return free;
}

// Packs the field as the file of a tile editor. Its second layer is for marks, and is empty.
static std::string packField(int size, const std::string& land, const Record& landTiles) {
  const Record tiles = {{"source", "tiles/" + land + ".tsx"}, {"firstgid", firstNumber}},
               marks = {{"source", "tiles/marks.tsx"}, {"firstgid", firstNumber + 100}};
  const Record terrain = {{"data", landTiles}}, unmarked = {{"data", std::vector<int>(landTiles.size())}};
  const Record file = {
      {"width", size}, {"height", size}, {"tilesets", {tiles, marks}}, {"layers", {terrain, unmarked}}};
  return runtime::toBase64(runtime::deflate(file.dump()));
}

// Every other fighter starts a column ahead, so that they don't hide each other. Clients show the middle
// first, so both teams are placed around it. Two teams of three start like this:
//   b . . . . . r  <- rear fighters, `distance` columns apart
//   . b . . . r .  <- front fighters: a column nearer to all enemies
//   b . . . . . r
DrawnField::DrawnField(std::size_t team_size, const std::function<std::uint32_t(std::size_t)>& pick) {
  const int team = static_cast<int>(team_size);
  const bool hasFrontFighters = team > 1;
  const int distance = hasFrontFighters ? mostStepsToEnemy + 1 : mostStepsToEnemy;
  size = std::max(distance + 1, team);
  const int blueColumn = (size - distance) / 2, redColumn = blueColumn + distance, top = size / 2 - team / 2;
  const auto columnsAhead = [](int fighter) { return fighter % 2; };  // 0: rear, 1: front
  for (int i = 0; i < team; ++i) starts.push_back({blueColumn + columnsAhead(i), top + i});
  for (int i = 0; i < team; ++i) starts.push_back({redColumn - columnsAhead(i), top + i});

  const std::vector<bool> free = drawFreeCells(size, starts, pick);
  const std::uint32_t landIndex = pick(lobby::setting_lands.size());
  land = lobby::setting_lands[landIndex];
  packed = packField(size, land, drawTiles(landIndex, free, pick));
}

}  // namespace server
