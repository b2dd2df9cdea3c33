// A map of hexagons: either a player's own world or the field of a clan war. Of a player's world, the server
// only stores the cells that the player has changed. The map has no graphics, and exists longer than the view
// that shows it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <limits>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/cell.h"
#include "core/game_clock.h"
#include "lobby/worldmap/land.h"
#include "lobby/worldmap/places.h"
#include "runtime/prng.h"
#include "runtime/record.h"

namespace lobby {

struct Tile;

class WorldMap {
 public:
  static constexpr int MAX_SIZE = core::CellWord::MAX_SIZE;
  static constexpr std::uint32_t OUTSIDE = ~0u, NO_SLOT = ~0u;
  // How much likelier each result of a discovery (nothing, a resource, a boss, a chest) has become because it
  // hasn't occurred
  using ExtraChances = std::array<std::uint32_t, 4>;

  // `encounter_rng` determines what is discovered, `boss_rng` only which picture a boss has. The second
  // constructor is for the field of a clan war, where nothing is discovered.
  WorldMap(const core::GameClock& clock, runtime::PRNG& encounter_rng, runtime::PRNG boss_rng);
  explicit WorldMap(const core::GameClock& clock);

  // The player's world: land that is generated from the seed, and the cells that the server has stored.
  void fillup(std::uint32_t tile_seed, const ExtraChances& extra_chances,
              std::span<const std::uint32_t> known_storage_cells);
  // The field of a clan war, from the file of a tile editor. A broken file throws and changes nothing.
  void fillupUsingMapFile(const runtime::Record& raw);

  // Cells, encoded by core::Cell
  int size() const { return size_; }
  bool contains(int x, int y) const { return x >= 0 && x < size_ && y >= 0 && y < size_; }
  std::uint32_t storageCell(int x, int y) const { return contains(x, y) ? cells_[indexOf(x, y)] : OUTSIDE; }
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
  const ExtraChances& extraChances() const { return extra_chances_; }

  // Changes a cell, and adds the change to a queue for the server. The server stores changed cells in
  // numbered slots. If several slots contain the same cell, the last one counts.
  void upsertStorageCell(int x, int y, std::uint32_t cell);
  std::span<const std::uint32_t> storageQueue() const { return queue_; }  // slot, word, slot, word ...
  std::string storageQueueText() const;
  std::uint32_t explorationPointsUsed() const { return exploration_points_used_; }
  bool ressurectionPointUsed() const { return ressurection_point_used_; }
  // Forgets the queued changes and the used points. Call this once a request to the server contains them.
  void flushStorageQueue();
  std::uint32_t knownCellsNumber() const { return next_free_slot_; }
  std::uint32_t findEncounterCellIndex(int x, int y) const;  // the cell's slot, or NO_SLOT
  // Returns how many different cells the words describe. The first word of each cell is added to `cells`.
  static std::uint32_t CountKnownCells(std::span<const std::uint32_t> words,
                                       std::vector<std::uint32_t>* cells = nullptr);

 private:
  using Cells = LandCells;

  static std::size_t indexOf(int x, int y) { return static_cast<std::size_t>(y) * MAX_SIZE + x; }
  void placeCastle();
  void setState(int x, int y, std::uint32_t state);
  void openNeighbors(int x, int y, core::Cell::State state);
  void thinFogAround(int x, int y);
  core::Cell::Encounter drawEncounter(const Tile& tile);
  void rollEncounter(core::Cell& cell);

  const core::GameClock& clock_;
  runtime::PRNG* encounter_rng_ = nullptr;
  runtime::PRNG boss_rng_{1};
  ExtraChances extra_chances_{};
  int size_ = MAX_SIZE;
  Cells cells_{};
  double discovering_start_time_ = std::numeric_limits<double>::quiet_NaN();

  std::uint32_t next_free_slot_ = 0;  // also the number of slots in use
  std::uint32_t exploration_points_used_ = 0;
  bool ressurection_point_used_ = false;
  std::vector<std::uint32_t> queue_;
  // For each cell, the slot that its next change overwrites; NO_SLOT if the change gets a new one
  Cells slots_to_overwrite_;
  // For each cell, the slot of its encounter. NO_SLOT if there is none, or if it has been used up.
  Cells encounter_slots_;
};

template <class Call>
void WorldMap::scanTileNeighbors(int x, int y, Call&& call) const {
  for (const auto& [col, row] : neighborsOf({x, y})) {
    if (contains(col, row)) call(col, row, core::Cell::Decode(cells_[indexOf(col, row)]));
  }
}

}  // namespace lobby
