#include "lobby/worldmap/world_map.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <nlohmann/json.hpp>
#include <numbers>
#include <stdexcept>

#include "core/predictive_randomness_selector.h"
#include "lobby/worldmap/tiles.h"
#include "runtime/log.h"

namespace lobby {

using core::Cell, core::CellWord, runtime::member, runtime::Record, runtime::toText;

WorldMap::WorldMap(const core::GameClock& clock, runtime::PRNG* encounter_rng, runtime::PRNG boss_rng)
    : clock_(clock), encounter_rng_(encounter_rng), boss_rng_(boss_rng) {
  slots_.fill(NO_SLOT);
  untouched_encounters_.fill(NO_SLOT);
}

WorldMap::WorldMap(const core::GameClock& clock, runtime::PRNG& encounter_rng, runtime::PRNG boss_rng)
    : WorldMap(clock, &encounter_rng, boss_rng) {}

WorldMap::WorldMap(const core::GameClock& clock) : WorldMap(clock, nullptr, runtime::PRNG(1)) {}

// The player's world

// Returns false for stored cells with an unknown tile, state or value. They are ignored, since they would be
// drawn as something else.
static bool known(const Cell& cell) {
  const bool valued = cell.encounter == Cell::NO_ENCOUNTER || cell.encounter == Cell::ENCOUNTER_BOSS ||
                      cell.encounter_value <= Cell::ENCOUNTERVALUE_CHEST_BIG;
  const bool waits = cell.content == Cell::CONTENT_ENCOUNTER;
  return cell.tile_id < tilesOf(cell.setting_id).size() && cell.state <= Cell::STATE_DISCOVERED && valued &&
         !(waits && cell.encounter == Cell::NO_ENCOUNTER);
}

void WorldMap::fillup(std::uint32_t tile_seed, const ExtraChances& extra_chances,
                      std::span<const std::uint32_t> known_storage_cells) {
  extra_chances_ = extra_chances;
  flushStorageQueue();
  untouched_encounters_.fill(NO_SLOT);
  generate(tile_seed);
  known_cells_num_ = 0;
  for (const std::uint32_t word : known_storage_cells) {
    const std::size_t index = word & CellWord::COORD_BITS_MASK;
    const Cell cell = Cell::Decode(CellWord::cell(word));
    const std::uint32_t slot = slots_[index] = known_cells_num_++;
    if (!known(cell)) continue;
    if (cell.content == Cell::CONTENT_ENCOUNTER) untouched_encounters_[index] = slot;
    cells_[index] = CellWord::cell(word);
  }
}

void WorldMap::generate(std::uint32_t tile_seed) {
  // The four lands surround the castle. Their directions are the diagonals, rotated by 30 degrees.
  constexpr double angle = std::numbers::pi / 6, diagonals[][2]{{-1, -1}, {-1, 1}, {1, 1}, {1, -1}};
  double axes[Cell::SETTING_NUM][2];
  for (std::uint32_t i = 0; i < Cell::SETTING_NUM; ++i) {
    const double x = diagonals[i][0] / std::numbers::sqrt2, y = diagonals[i][1] / std::numbers::sqrt2;
    axes[i][0] = x * std::cos(angle) - y * std::sin(angle);
    axes[i][1] = x * std::sin(angle) + y * std::cos(angle);
  }

  constexpr int middle = MAX_SIZE / 2;
  runtime::PRNG rng(tile_seed == 0 ? 65536 : tile_seed);  // seed 0 would draw nothing but zeros
  for (int y = 0; y < MAX_SIZE; ++y) {
    for (int x = 0; x < MAX_SIZE; ++x) {
      const auto along = [&](std::uint32_t i) {
        return (x - middle) * axes[i][0] + (y - middle) * axes[i][1];
      };
      std::uint32_t setting = 0;
      for (std::uint32_t i = 1; i < Cell::SETTING_NUM; ++i) {
        if (along(i) > along(setting)) setting = i;
      }
      const RollTable& tiles = rollTableOf(setting);
      cells_[indexOf(x, y)] = Cell{setting, tiles[rng.Exclusive(tiles.size())]}.storageValue();
    }
  }

  std::uint32_t& castle = cells_[indexOf(middle, middle)];
  castle = Cell::EncodeContent(Cell::EncodeState(castle, Cell::STATE_DISCOVERED), Cell::CONTENT_CASTLE);
  scanTileNeighbors(middle, middle, [&](int x, int y, const Cell&) {
    putState(x, y, Cell::STATE_DISCOVERABLE);
    scanTileNeighbors(x, y, [&](int fogX, int fogY, const Cell& fog) {
      if (fog.state == Cell::STATE_FOGOFWAR) putState(fogX, fogY, Cell::STATE_MISTYFOG);
    });
  });
}

void WorldMap::putState(int x, int y, std::uint32_t state) {
  std::uint32_t& cell = cells_[indexOf(x, y)];
  cell = Cell::EncodeState(cell, state);
}

// Exploring

bool WorldMap::discoverTile(int x, int y) {
  ASSERT(encounter_rng_);
  const std::uint32_t word = storageCell(x, y);
  if (word == OUTSIDE || Cell::DecodeState(word) != Cell::STATE_DISCOVERABLE) return false;
  Cell cell = Cell::Decode(word);
  cell.state = Cell::STATE_DISCOVERED;
  rollEncounter(cell);
  upsertStorageCell(x, y, cell.storageValue());
  ++exploration_points_used_;

  const bool guarded = cell.encounter == Cell::ENCOUNTER_BOSS;
  scanTileNeighbors(x, y, [&](int nextX, int nextY, Cell next) {
    if (next.state > Cell::STATE_DISCOVERABLE) return;
    next.state = guarded ? Cell::STATE_DISCOVERABLE_LOCKED : Cell::STATE_DISCOVERABLE;
    upsertStorageCell(nextX, nextY, next.storageValue());
    if (std::isnan(discovering_start_time_)) discovering_start_time_ = clock_.now();
    scanTileNeighbors(nextX, nextY, [&](int fogX, int fogY, Cell fog) {
      if (fog.state != Cell::STATE_FOGOFWAR) return;
      fog.state = Cell::STATE_MISTYFOG;
      upsertStorageCell(fogX, fogY, fog.storageValue());
    });
  });
  if (cell.encounter != Cell::NO_ENCOUNTER && on_encounter_found)
    on_encounter_found(static_cast<Cell::Encounter>(cell.encounter));
  return true;
}

// Chooses one of the discoveries of this kind at random, by their weights, and returns its value.
static std::uint32_t draw(Cell::Encounter kind, std::uint32_t Discovery::*weight, runtime::PRNG& rng) {
  std::uint32_t total = 0;
  for (const Discovery& discovery : discoveries) total += discovery.encounter == kind ? discovery.*weight : 0;
  std::uint32_t rest = rng.Exclusive(total), value = 0;
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter != kind) continue;
    value = discovery.value;
    if (rest < discovery.*weight) break;
    rest -= discovery.*weight;
  }
  return value;
}

void WorldMap::rollEncounter(Cell& cell) {
  constexpr std::uint32_t extraChanceIncrement = 15;
  const Tile& tile = tilesOf(cell.setting_id)[cell.tile_id];
  core::PredictiveRandomnessSelector selector({tile.chances.begin(), tile.chances.end()});
  const auto weight = tile.filename == "sand_08.png" ? &Discovery::weight_in_lair : &Discovery::weight;
  const auto find = [&](Cell::Encounter kind) {
    cell.content = Cell::CONTENT_ENCOUNTER;
    cell.encounter = kind;
    cell.encounter_value = draw(kind, weight, *encounter_rng_);
  };
  switch (selector.roll(*encounter_rng_, extra_chances_, extraChanceIncrement)) {
    case 1:
      return find(Cell::ENCOUNTER_RESOURCE);
    case 2:
      find(Cell::ENCOUNTER_BOSS);
      cell.encounter_value |= boss_rng_.Exclusive(Cell::bosses.size()) << Cell::ENCOUNTERVALUE_BOSS_BITS;
      return;
    case 3:
      return find(Cell::ENCOUNTER_CHEST);
  }
}

double WorldMap::tileDiscoveringProcess() {
  constexpr double DISCOVERING_PERIOD = 0.8;
  if (std::isnan(discovering_start_time_)) return discovering_start_time_;
  const double progress = clock_.progress(discovering_start_time_, DISCOVERING_PERIOD);
  if (progress >= 1) discovering_start_time_ = std::numeric_limits<double>::quiet_NaN();
  return progress;
}

std::span<const std::string_view> WorldMap::getPossibleBossCards(std::uint32_t setting_id) const {
  static const std::vector<std::string_view> cards[]{
      {"c_yellow_wyvern"}, {"c_green_medusa"}, {"c_red_scorpio"}, {"c_blue_gryphon"}};
  ASSERT(setting_id < std::size(cards));
  return cards[setting_id];
}

void WorldMap::unlockBossNeighbors(int x, int y) {
  scanTileNeighbors(x, y, [&](int nextX, int nextY, Cell next) {
    if (next.state != Cell::STATE_DISCOVERABLE_LOCKED) return;
    next.state = Cell::STATE_DISCOVERABLE;
    upsertStorageCell(nextX, nextY, next.storageValue());
  });
}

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
  std::uint32_t& slot = slots_[index];
  if (slot == NO_SLOT) slot = known_cells_num_++;
  const std::uint32_t content = Cell::DecodeContent(cell);
  if (content == Cell::CONTENT_ENCOUNTER) untouched_encounters_[index] = slot;
  if (content == Cell::CONTENT_CONSUMED_ENCOUNTER) untouched_encounters_[index] = NO_SLOT;
  queue_.insert(queue_.end(), {slot, CellWord::PackCellWithCoords(cell, x, y)});
}

std::string WorldMap::storageQueueText() const {
  std::string text;
  for (const std::uint32_t value : queue_) text += (text.empty() ? "" : ";") + std::to_string(value);
  return text;
}

void WorldMap::flushStorageQueue() {
  queue_.clear();
  slots_.fill(NO_SLOT);
  exploration_points_used_ = 0;
  ressurection_point_used_ = false;
}

std::uint32_t WorldMap::findEncounterCellIndex(int x, int y) const {
  return contains(x, y) ? untouched_encounters_[indexOf(x, y)] : NO_SLOT;
}

std::uint32_t WorldMap::CountKnownCells(std::span<const std::uint32_t> words,
                                        std::vector<std::uint32_t>* cells) {
  std::bitset<MAX_SIZE * MAX_SIZE> seen;
  for (const std::uint32_t word : words) {
    const std::size_t index = word & CellWord::COORD_BITS_MASK;
    if (cells && !seen[index]) cells->push_back(word);
    seen.set(index);
  }
  return static_cast<std::uint32_t>(seen.count());
}

// Clan wars

namespace {

void require(bool holds, const char* what) {
  if (!holds) throw std::runtime_error(std::string("the clan war's map is broken: ") + what);
}

// Reads a tile number from the editor's file. Throws if it is negative, has a fraction, or contains the
// editor's flags for rotated tiles.
std::int64_t tileNumber(const Record& value) {
  require(value.is_number_integer(), "a tile's number is missing");
  const auto number = value.get<std::int64_t>();
  require(number >= 0 && number < 1 << 28, "a tile's number is out of range");
  return number;
}

const Record& entry(const Record& list, std::size_t index) {
  require(list.is_array() && index < list.size(), "a layer or a set of tiles is missing");
  return list[index];
}

// The name of the tile set's file is the name of the land, as in "../tiles/snow.tsx".
std::uint32_t settingOf(const std::string& source) {
  const std::size_t slash = source.rfind('/'), dot = source.rfind('.');
  require(slash != std::string::npos && dot != std::string::npos && dot > slash, "its land has no name");
  const std::string name = source.substr(slash + 1, dot - slash - 1);
  const auto found = std::find(setting_lands.begin(), setting_lands.end(), name);
  return found == setting_lands.end() ? Cell::SETTING_SAND
                                      : static_cast<std::uint32_t>(found - setting_lands.begin());
}

}  // namespace

void WorldMap::fillupUsingMapFile(const Record& raw) {
  constexpr std::int64_t shieldMark = 2;
  const std::int64_t size = tileNumber(member(raw, "width"));
  require(size == tileNumber(member(raw, "height")), "it isn't square");
  require(size > 0 && size <= MAX_SIZE, "its size is out of range");
  const Record &tilesets = member(raw, "tilesets"), &layers = member(raw, "layers");
  const std::uint32_t setting = settingOf(toText(member(entry(tilesets, 0), "source")));
  const std::int64_t firstTile = tileNumber(member(entry(tilesets, 0), "firstgid"));
  const std::int64_t firstMark = tileNumber(member(entry(tilesets, 1), "firstgid"));
  const Record &terrain = member(entry(layers, 0), "data"), &marks = member(entry(layers, 1), "data");
  for (const Record* data : {&terrain, &marks}) {
    require(data->is_array() && data->size() == static_cast<std::size_t>(size * size), "a layer has gaps");
  }

  const std::span<const Tile> tiles = tilesOf(setting);
  // The editor's sand tiles don't include endOfMapTile, so their numbers are shifted.
  const std::int64_t skipped = setting == Cell::SETTING_SAND ? endOfMapTile + 1 : 0;
  Cells cells = cells_;
  for (std::int64_t i = 0; i < size * size; ++i) {
    const std::int64_t tile = tileNumber(terrain[i]) - firstTile + skipped;
    require(tile >= skipped && tile < std::ssize(tiles), "a tile is unknown");
    Cell cell{setting, static_cast<std::uint32_t>(tile)};
    cell.state = tiles[tile].passable ? Cell::STATE_CLANWAR_PASSABLE : Cell::STATE_CLANWAR_UNPASSABLE;
    if (tileNumber(marks[i]) - firstMark == shieldMark) cell.encounter = Cell::ENCOUNTER_CHEST;
    cells[indexOf(i % size, i / size)] = cell.storageValue();
  }
  cells_ = cells;
  size_ = static_cast<int>(size);
}

}  // namespace lobby
