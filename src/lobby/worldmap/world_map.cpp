#include "lobby/worldmap/world_map.h"

#include <bitset>
#include <cmath>

#include "core/predictive_randomness_selector.h"
#include "lobby/worldmap/clan_war_field.h"
#include "lobby/worldmap/tiles.h"
#include "runtime/log.h"

namespace lobby {

using core::Cell, core::CellWord;

WorldMap::WorldMap(const core::GameClock& clock) : clock_(clock) {
  slots_to_overwrite_.fill(NO_SLOT);
  encounter_slots_.fill(NO_SLOT);
}

// Creates the map of a player's own world. `encounter_rng` decides what the player finds there.
WorldMap::WorldMap(const core::GameClock& clock, runtime::PRNG& encounter_rng, runtime::PRNG boss_rng)
    : WorldMap(clock) {
  encounter_rng_ = &encounter_rng;  // not copied, so that the next map continues its sequence of numbers
  boss_rng_ = boss_rng;
}

// The player's world

// Returns false for stored cells with an unknown tile, state or value. They are ignored, since they would be
// drawn as something else.
static bool isKnownCell(const Cell& cell) {
  const bool is_tile_known = cell.tile_id < tilesOf(cell.setting_id).size();
  const bool is_state_known = cell.state <= Cell::STATE_DISCOVERED;
  if (!is_tile_known || !is_state_known) return false;

  const bool lacks_encounter =
      cell.content == Cell::CONTENT_ENCOUNTER && cell.encounter == Cell::NO_ENCOUNTER;
  if (lacks_encounter) return false;

  // There are three kinds of chests and three of resources. For other cells, any value is allowed.
  const bool is_chest = cell.encounter == Cell::ENCOUNTER_CHEST;
  const bool is_resource = cell.encounter == Cell::ENCOUNTER_RESOURCE;
  if (is_chest) return cell.encounter_value <= Cell::ENCOUNTERVALUE_CHEST_BIG;
  if (is_resource) return cell.encounter_value <= Cell::ENCOUNTERVALUE_RESOURCE_EMERALDS;
  return true;
}

void WorldMap::fillup(std::uint32_t tile_seed, const ExtraChances& extra_chances,
                      std::span<const std::uint32_t> known_storage_cells) {
  extra_chances_ = extra_chances;
  flushStorageQueue();  // also empties `slots_to_overwrite_`, which is filled below
  encounter_slots_.fill(NO_SLOT);
  cells_ = generateLand(tile_seed);
  placeCastle();

  // The server stores changed cells in numbered slots. Each contains one word: a cell and its coordinates.
  next_free_slot_ = 0;
  for (const std::uint32_t word : known_storage_cells) {
    const std::uint32_t slot = next_free_slot_;
    ++next_free_slot_;
    const std::size_t index = word & CellWord::COORD_BITS_MASK;  // the same as indexOf(x, y)
    slots_to_overwrite_[index] = slot;  // the next change replaces the word, even if it is ignored below

    const Cell cell = Cell::Decode(CellWord::cell(word));
    if (!isKnownCell(cell)) continue;
    cells_[index] = CellWord::cell(word);
    if (cell.content == Cell::CONTENT_ENCOUNTER) encounter_slots_[index] = slot;  // needed to use it up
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

void WorldMap::setState(int x, int y, std::uint32_t state) {
  std::uint32_t& cell = cells_[indexOf(x, y)];
  cell = Cell::EncodeState(cell, state);
}

// Exploring

// Called when the player spends a point to explore this cell. Puts a random find into it.
bool WorldMap::discoverTile(int x, int y) {
  ASSERT(encounter_rng_);  // nothing is discovered on the maps of clan wars
  if (!contains(x, y)) return false;
  Cell cell = Cell::Decode(storageCell(x, y));
  if (cell.state != Cell::STATE_DISCOVERABLE) return false;

  cell.state = Cell::STATE_DISCOVERED;
  rollEncounter(cell);
  upsertStorageCell(x, y, cell.storageValue());
  ++exploration_points_used_;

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

// How likely the discovery is among those of its kind. The lair is a tile with many bosses.
static std::uint32_t weightOf(const Discovery& discovery, bool is_lair) {
  return is_lair ? discovery.weight_in_lair : discovery.weight;
}

// Chooses one of the discoveries of this kind at random, and returns its value.
static std::uint32_t drawDiscovery(Cell::Encounter kind, bool is_lair, runtime::PRNG& rng) {
  std::uint32_t total_weight = 0;
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter == kind) total_weight += weightOf(discovery, is_lair);
  }

  // If the weights are 35, 15 and 10, numbers below 35 stand for the first one, and numbers below 50 for the
  // second one.
  const std::uint32_t drawn = rng.Exclusive(total_weight);
  std::uint32_t end = 0;
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter != kind) continue;
    end += weightOf(discovery, is_lair);
    if (drawn < end) return discovery.value;
  }
  return 0;  // never reached, because the drawn number is below the total
}

// Draws whether the player finds a resource, a boss or a chest on this tile, or nothing.
Cell::Encounter WorldMap::drawEncounter(const Tile& tile) {
  constexpr Cell::Encounter results[]{Cell::NO_ENCOUNTER, Cell::ENCOUNTER_RESOURCE, Cell::ENCOUNTER_BOSS,
                                      Cell::ENCOUNTER_CHEST};  // in the order of Tile::chances
  // The longer a result hasn't occurred, the likelier it becomes. `extra_chances_` keeps count of that.
  constexpr std::uint32_t extra_chance_increment = 15;
  core::PredictiveRandomnessSelector selector({tile.chances.begin(), tile.chances.end()});
  const std::uint32_t drawn = selector.roll(*encounter_rng_, {extra_chances_, extra_chance_increment});
  return results[drawn];
}

// Puts a random encounter into a cell that is being discovered, or none.
void WorldMap::rollEncounter(Cell& cell) {
  const Tile& tile = tilesOf(cell.setting_id)[cell.tile_id];
  const Cell::Encounter encounter = drawEncounter(tile);
  if (encounter == Cell::NO_ENCOUNTER) return;

  cell.content = Cell::CONTENT_ENCOUNTER;
  cell.encounter = encounter;
  const bool is_lair = tile.filename == "sand_08.png";  // the tile with the most bosses
  cell.encounter_value = drawDiscovery(encounter, is_lair, *encounter_rng_);
  if (encounter == Cell::ENCOUNTER_BOSS) {
    // The value is the boss's reward, which only needs the lowest bits. The bits above say which boss it is.
    const std::uint32_t boss_index = boss_rng_.Exclusive(Cell::bosses.size());
    cell.encounter_value |= boss_index << Cell::ENCOUNTERVALUE_BOSS_BITS;
  }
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
  ASSERT(!ressurection_point_used_);
  cell.content = Cell::CONTENT_WILDERNESS;
  cell.encounter = Cell::NO_ENCOUNTER;
  upsertStorageCell(x, y, cell.storageValue());
  ressurection_point_used_ = true;
}

// Changes for the server

void WorldMap::upsertStorageCell(int x, int y, std::uint32_t cell) {
  ASSERT(contains(x, y));
  const std::size_t index = indexOf(x, y);
  cells_[index] = cell;

  std::uint32_t& slot = slots_to_overwrite_[index];  // further changes reuse it until the next request
  if (slot == NO_SLOT) {
    slot = next_free_slot_;
    ++next_free_slot_;
  }

  // When the player has found something and uses it up, the request has to name the slot.
  const std::uint32_t content = Cell::DecodeContent(cell);
  if (content == Cell::CONTENT_ENCOUNTER) encounter_slots_[index] = slot;
  if (content == Cell::CONTENT_CONSUMED_ENCOUNTER) encounter_slots_[index] = NO_SLOT;

  // In the queue, a change consists of two numbers.
  queue_.push_back(slot);
  queue_.push_back(CellWord::PackCellWithCoords(cell, x, y));
}

// Returns the changes in the form in which they are sent: slot;word;slot;word ...
std::string WorldMap::storageQueueText() const {
  std::string text;
  for (const std::uint32_t value : queue_) {
    if (!text.empty()) text += ";";
    text += std::to_string(value);
  }
  return text;
}

void WorldMap::flushStorageQueue() {
  queue_.clear();
  // If a cell changes again, it gets another slot. The server uses the last slot of each cell.
  slots_to_overwrite_.fill(NO_SLOT);
  exploration_points_used_ = 0;
  ressurection_point_used_ = false;
}

std::uint32_t WorldMap::findEncounterCellIndex(int x, int y) const {
  if (!contains(x, y)) return NO_SLOT;
  return encounter_slots_[indexOf(x, y)];
}

std::uint32_t WorldMap::CountKnownCells(std::span<const std::uint32_t> words,
                                        std::vector<std::uint32_t>* cells) {
  std::bitset<MAX_SIZE * MAX_SIZE> is_counted;
  for (const std::uint32_t word : words) {
    const std::size_t index = word & CellWord::COORD_BITS_MASK;  // the same as indexOf(x, y)
    const bool is_first_of_cell = !is_counted[index];
    if (cells && is_first_of_cell) cells->push_back(word);
    is_counted.set(index);
  }
  return static_cast<std::uint32_t>(is_counted.count());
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
