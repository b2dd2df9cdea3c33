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

std::vector<int> WarField::stepsFrom(Cell cell) const {
  std::vector<int> steps(free_.size(), unreachable);
  std::vector<Cell> reached{cell};
  steps[indexOf(cell)] = 0;
  for (std::size_t i = 0; i < reached.size(); ++i) {
    for (const Cell next : around(reached[i])) {
      if (steps[indexOf(next)] != unreachable) continue;
      steps[indexOf(next)] = steps[indexOf(reached[i])] + 1;
      reached.push_back(next);
    }
  }
  return steps;
}

// Drawing

// Number of steps between enemies. Both go two steps towards each other, and strike in the third turn.
static constexpr int wayToEnemy = 5;

// All fighters start on free cells and near an enemy, and all free cells are connected.
static bool isFair(const WarField& field, const std::vector<bool>& free,
                   const std::vector<WarField::Cell>& starts) {
  const std::size_t team = starts.size() / 2;
  for (std::size_t i = 0; i < starts.size(); ++i) {
    if (!field.isFree(starts[i])) return false;
    const std::vector<int> steps = field.stepsFrom(starts[i]);
    const auto enemies = std::span(starts).subspan(i < team ? team : 0, team);
    const bool isNear = std::ranges::any_of(
        enemies, [&](WarField::Cell enemy) { return steps[field.indexOf(enemy)] <= wayToEnemy; });
    if (!isNear) return false;
    for (std::size_t cell = 0; cell < free.size(); ++cell) {
      if (free[cell] && steps[cell] == WarField::unreachable) return false;
    }
  }
  return true;
}

static constexpr int firstTile = 1;  // the number of the first tile in the file

// Draws tiles with the same chances as in players' worlds.
static Record drawTiles(std::uint32_t land, const std::vector<bool>& free,
                        const std::function<std::uint32_t(std::size_t)>& pick) {
  const lobby::RollTable& table = lobby::rollTableOf(land);
  const std::uint32_t skipped = land == core::Cell::SETTING_SAND ? lobby::endOfMapTile + 1 : 0;
  Record tiles = Record::array();
  for (const bool isFree : free) {
    std::uint32_t tile = 0;
    do tile = table[pick(table.size())];
    while (lobby::tilesOf(land)[tile].passable != isFree);
    tiles.push_back(tile - skipped + firstTile);
  }
  return tiles;
}

// Every other fighter starts a step ahead, so that they don't hide each other. Clients show the middle first,
// so both teams are placed around it.
DrawnField::DrawnField(std::size_t team_size, const std::function<std::uint32_t(std::size_t)>& pick) {
  const int team = static_cast<int>(team_size), depth = team > 1 ? 1 : 0, width = wayToEnemy + depth;
  size = std::max(width + 1, team);
  const int left = (size - width) / 2, top = size / 2 - team / 2;
  for (int i = 0; i < team; ++i) starts.push_back({left + i % 2, top + i});
  for (int i = 0; i < team; ++i) starts.push_back({left + width - i % 2, top + i});

  const std::size_t cells = static_cast<std::size_t>(size) * static_cast<std::size_t>(size);
  std::vector<bool> free(cells, true);
  for (std::size_t tries = cells / 3; tries > 0; --tries) {
    const std::size_t cell = pick(cells);
    if (!free[cell]) continue;
    free[cell] = false;
    if (!isFair(WarField(size, free), free, starts)) free[cell] = true;
  }

  const std::uint32_t setting = pick(lobby::setting_lands.size());
  land = lobby::setting_lands[setting];
  const Record tiles = {{"source", "tiles/" + land + ".tsx"}, {"firstgid", firstTile}},
               marks = {{"source", "tiles/marks.tsx"}, {"firstgid", firstTile + 100}};
  const Record terrain = {{"data", drawTiles(setting, free, pick)}},
               unmarked = {{"data", std::vector<int>(cells, 0)}};
  const Record file = {
      {"width", size}, {"height", size}, {"tilesets", {tiles, marks}}, {"layers", {terrain, unmarked}}};
  packed = runtime::toBase64(runtime::deflate(file.dump()));
}

}  // namespace server
