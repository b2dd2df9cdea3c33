// A map of hexagons: either a player's own world, which can be explored, or the field of a clan war. The map
// has no graphics, and exists longer than the view that shows it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <span>
#include <string_view>

#include "core/cell.h"
#include "core/game_clock.h"
#include "lobby/worldmap/discoveries.h"
#include "lobby/worldmap/land.h"
#include "lobby/worldmap/places.h"
#include "lobby/worldmap/world_changes.h"
#include "runtime/prng.h"
#include "runtime/record.h"

namespace lobby {

class WorldMap {
 public:
  static constexpr int MAX_SIZE = core::CellWord::MAX_SIZE;
  static constexpr std::uint32_t OUTSIDE = ~0u;
  using ExtraChances = RandomDiscoveries::ExtraChances;

  // For the player's world. The random numbers are explained in `RandomDiscoveries`.
  WorldMap(const core::GameClock& clock, runtime::PRNG& encounter_rng, runtime::PRNG boss_rng);
  // For the field of a clan war, where nothing is discovered.
  explicit WorldMap(const core::GameClock& clock) : clock_(clock) {}

  // The player's world: land that is generated from the seed, and the cells that the server has stored.
  void fillup(std::uint32_t tile_seed, const ExtraChances& extra_chances,
              std::span<const std::uint32_t> known_storage_cells);
  // The field of a clan war, from the file of a tile editor. A broken file throws and changes nothing.
  void fillupUsingMapFile(const runtime::Record& raw);

  // Cells, encoded by core::Cell
  int size() const { return size_; }
  bool contains(int x, int y) const { return x >= 0 && x < size_ && y >= 0 && y < size_; }
  std::uint32_t storageCell(int x, int y) const { return contains(x, y) ? cells_[indexOf(x, y)] : OUTSIDE; }
  // Changes a cell of the player's world, and adds the change to the next request.
  void upsertStorageCell(int x, int y, std::uint32_t cell);
  // Only changes the cell here: the server isn't informed.
  void putStorageCellUnsafe(int x, int y, std::uint32_t cell) { cells_.at(indexOf(x, y)) = cell; }
  std::span<const std::uint32_t> full_storage() const { return cells_; }  // row by row, 64 in each
  // Calls `call` with (x, y, Cell) for each neighbour, counterclockwise from the lower right. Later calls
  // receive cells as changed by earlier ones.
  template <class Call>
  void scanTileNeighbors(int x, int y, Call&& call) const;

  // Exploring
  bool discoverTile(int x, int y);  // returns false if it can't be discovered now
  std::function<void(core::Cell::Encounter)> on_encounter_found;
  // Progress of the animation that opens new cells, 0 to 1. Returns 1 only once, and NaN while no cells are
  // opening.
  double tileDiscoveringProcess();
  std::span<const std::string_view> getPossibleBossCards(std::uint32_t setting_id) const;
  void unlockBossNeighbors(int x, int y);
  void ressurectBoss(core::Cell& cell, int x, int y);  // only allowed once before each flushStorageQueue
  const ExtraChances& extraChances() const { return discoveries_->extraChances(); }

  // Changes for the server
  const WorldChanges& changes() const { return changes_; }
  void flushStorageQueue() { changes_.flush(); }  // call this once a request contains the changes

 private:
  static std::size_t indexOf(int x, int y) { return static_cast<std::size_t>(y) * MAX_SIZE + x; }
  void placeCastle();
  void setState(int x, int y, std::uint32_t state);
  void openNeighbors(int x, int y, core::Cell::State state);
  void thinFogAround(int x, int y);

  const core::GameClock& clock_;
  int size_ = MAX_SIZE;
  LandCells cells_{};
  std::optional<RandomDiscoveries> discoveries_;  // not set on the field of a clan war
  double discovering_start_time_ = std::numeric_limits<double>::quiet_NaN();
  WorldChanges changes_;
};

template <class Call>
void WorldMap::scanTileNeighbors(int x, int y, Call&& call) const {
  for (const auto& [col, row] : neighborsOf({x, y})) {
    if (contains(col, row)) call(col, row, core::Cell::Decode(cells_[indexOf(col, row)]));
  }
}

}  // namespace lobby
