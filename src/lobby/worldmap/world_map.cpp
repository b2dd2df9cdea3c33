#include "lobby/worldmap/world_map.h"

#include <cmath>

#include "lobby/worldmap/clan_war_field.h"
#include "runtime/log.h"

namespace lobby {

using core::Cell, core::CellWord;

WorldMap::WorldMap(const core::GameClock& clock, runtime::PRNG& encounter_rng, runtime::PRNG boss_rng)
    : clock_(clock), discoveries_(std::in_place, encounter_rng, boss_rng) {}

// The player's world

void WorldMap::fillup(std::uint32_t tile_seed, const ExtraChances& extra_chances,
                      std::span<const std::uint32_t> known_storage_cells) {
  discoveries_->setExtraChances(extra_chances);
  changes_ = WorldChanges(known_storage_cells);
  cells_ = generateLand(tile_seed);
  placeCastle();
  for (const std::uint32_t word : known_storage_cells) {
    const std::uint32_t cell = CellWord::cell(word);
    if (isKnownCell(Cell::Decode(cell))) cells_[indexOf(CellWord::x(word), CellWord::y(word))] = cell;
  }
}

// Places the castle in the middle. The cells around it can be discovered, and those behind them are misty.
void WorldMap::placeCastle() {
  constexpr int middle = MAX_SIZE / 2;
  std::uint32_t& castle = cells_[indexOf(middle, middle)];
  castle = Cell::EncodeState(castle, Cell::STATE_DISCOVERED);
  castle = Cell::EncodeContent(castle, Cell::CONTENT_CASTLE);

  const auto thin_fog = [this](int x, int y, const Cell& cell) {
    if (cell.state == Cell::STATE_FOGOFWAR) setState(x, y, Cell::STATE_MISTYFOG);
  };
  const auto open = [this, thin_fog](int x, int y, const Cell&) {
    setState(x, y, Cell::STATE_DISCOVERABLE);
    scanTileNeighbors(x, y, thin_fog);
  };
  scanTileNeighbors(middle, middle, open);
}

void WorldMap::upsertStorageCell(int x, int y, std::uint32_t cell) {
  ASSERT(contains(x, y));
  cells_[indexOf(x, y)] = cell;
  changes_.add(x, y, cell);
}

// Only used for a new world, so the server needn't know.
void WorldMap::setState(int x, int y, std::uint32_t state) {
  std::uint32_t& cell = cells_[indexOf(x, y)];
  cell = Cell::EncodeState(cell, state);
}

// Exploring

// Called when the player spends a point to explore this cell. Puts a random find into it.
bool WorldMap::discoverTile(int x, int y) {
  ASSERT(discoveries_);  // nothing is discovered on the maps of clan wars
  if (!contains(x, y)) return false;
  Cell cell = Cell::Decode(storageCell(x, y));
  if (cell.state != Cell::STATE_DISCOVERABLE) return false;

  cell.state = Cell::STATE_DISCOVERED;
  discoveries_->putInto(cell);
  upsertStorageCell(x, y, cell.storageValue());
  changes_.useExplorationPoint(clock_.now());

  const bool is_guarded = cell.encounter == Cell::ENCOUNTER_BOSS;
  if (is_guarded) {
    openNeighbors(x, y, Cell::STATE_DISCOVERABLE_LOCKED);  // until the boss is defeated
  } else {
    openNeighbors(x, y, Cell::STATE_DISCOVERABLE);
  }

  const bool has_encounter = cell.encounter != Cell::NO_ENCOUNTER;
  if (has_encounter && on_encounter_found) on_encounter_found(static_cast<Cell::Encounter>(cell.encounter));
  return true;
}

// Called when a cell has been discovered. Gives this state to its unexplored neighbours, so that the player
// can explore them now or after a boss's defeat. Also thins the fog behind them.
void WorldMap::openNeighbors(int x, int y, Cell::State state) {
  scanTileNeighbors(x, y, [&](int neighbor_x, int neighbor_y, Cell neighbor) {
    const bool is_discovered_or_blocked = neighbor.state > Cell::STATE_DISCOVERABLE;
    if (is_discovered_or_blocked) return;
    neighbor.state = state;
    upsertStorageCell(neighbor_x, neighbor_y, neighbor.storageValue());
    const bool is_animation_running = !std::isnan(discovering_start_time_);
    if (!is_animation_running) discovering_start_time_ = clock_.now();
    thinFogAround(neighbor_x, neighbor_y);
  });
}

// Thins the fog in the cells around one that can be discovered now.
void WorldMap::thinFogAround(int x, int y) {
  scanTileNeighbors(x, y, [&](int fog_x, int fog_y, Cell fog) {
    if (fog.state != Cell::STATE_FOGOFWAR) return;
    fog.state = Cell::STATE_MISTYFOG;
    upsertStorageCell(fog_x, fog_y, fog.storageValue());
  });
}

double WorldMap::tileDiscoveringProcess() {
  constexpr double DISCOVERING_PERIOD = 0.8;  // seconds
  constexpr double not_opening = std::numeric_limits<double>::quiet_NaN();
  if (std::isnan(discovering_start_time_)) return not_opening;

  const double progress = clock_.progress(discovering_start_time_, DISCOVERING_PERIOD);
  if (progress >= 1) discovering_start_time_ = not_opening;
  return progress;
}

// Bosses can leave a shard of a card. Returns the cards that are possible in this land.
std::span<const std::string_view> WorldMap::getPossibleBossCards(std::uint32_t setting_id) const {
  static const std::vector<std::string_view> cards_by_setting[]{
      {"c_yellow_wyvern"}, {"c_green_medusa"}, {"c_red_scorpio"}, {"c_blue_gryphon"}};
  ASSERT(setting_id < std::size(cards_by_setting));
  return cards_by_setting[setting_id];
}

// Called when the boss in this cell is defeated. The player can now explore the cells that the boss has
// blocked.
void WorldMap::unlockBossNeighbors(int x, int y) {
  scanTileNeighbors(x, y, [&](int neighbor_x, int neighbor_y, Cell neighbor) {
    if (neighbor.state != Cell::STATE_DISCOVERABLE_LOCKED) return;
    neighbor.state = Cell::STATE_DISCOVERABLE;
    upsertStorageCell(neighbor_x, neighbor_y, neighbor.storageValue());
  });
}

// Removes a dead boss from the map, so that it can't be resurrected twice. The caller starts the fight.
void WorldMap::ressurectBoss(Cell& cell, int x, int y) {
  changes_.useRessurectionPoint();
  cell.content = Cell::CONTENT_WILDERNESS;
  cell.encounter = Cell::NO_ENCOUNTER;
  upsertStorageCell(x, y, cell.storageValue());
}

// Clan wars

void WorldMap::fillupUsingMapFile(const runtime::Record& raw) {
  const ClanWarField field = readClanWarField(raw);  // throws before anything has changed
  size_ = field.size;
  for (int y = 0; y < size_; ++y) {
    for (int x = 0; x < size_; ++x) {
      const Cell& cell = field.cells[y * size_ + x];
      cells_[indexOf(x, y)] = cell.storageValue();
    }
  }
}

}  // namespace lobby
