#include "lobby/worldmap/world_map.h"

#include <algorithm>
#include <bitset>
#include <cmath>
#include <nlohmann/json.hpp>
#include <numbers>
#include <ranges>
#include <stdexcept>

#include "core/predictive_randomness_selector.h"
#include "lobby/worldmap/tiles.h"
#include "runtime/log.h"

namespace lobby {

using core::Cell, core::CellWord, runtime::member, runtime::Record, runtime::toText;

WorldMap::WorldMap(const core::GameClock& clock) : clock_(clock) {
  slots_to_overwrite_.fill(NO_SLOT);
  encounter_slots_.fill(NO_SLOT);
}

WorldMap::WorldMap(const core::GameClock& clock, runtime::PRNG& encounter_rng, runtime::PRNG boss_rng)
    : WorldMap(clock) {
  encounter_rng_ = &encounter_rng;  // stays with the caller, whose next map continues its numbers
  boss_rng_ = boss_rng;
}

// The player's world

// Returns false for stored cells with an unknown tile, state or value. They are ignored, since they would be
// drawn as something else.
static bool isKnownCell(const Cell& cell) {
  const bool hasTile = cell.tile_id < tilesOf(cell.setting_id).size();
  const bool hasState = cell.state <= Cell::STATE_DISCOVERED;
  // There are three kinds of chests and three of resources. For other cells, any value is allowed.
  constexpr std::uint32_t lastKind = Cell::ENCOUNTERVALUE_CHEST_BIG;  // also ENCOUNTERVALUE_RESOURCE_EMERALDS
  const bool isChestOrResource =
      cell.encounter == Cell::ENCOUNTER_CHEST || cell.encounter == Cell::ENCOUNTER_RESOURCE;
  const bool hasValue = !isChestOrResource || cell.encounter_value <= lastKind;
  const bool lacksEncounter = cell.content == Cell::CONTENT_ENCOUNTER && cell.encounter == Cell::NO_ENCOUNTER;
  return hasTile && hasState && hasValue && !lacksEncounter;
}

void WorldMap::fillup(std::uint32_t tile_seed, const ExtraChances& extra_chances,
                      std::span<const std::uint32_t> known_storage_cells) {
  extra_chances_ = extra_chances;
  flushStorageQueue();  // also resets `slots_to_overwrite_`, since changes after a request get new slots
  encounter_slots_.fill(NO_SLOT);
  generateLand(tile_seed);
  placeCastle();

  // The server stores changed cells in numbered slots. Each contains one word: a cell and its coordinates.
  next_free_slot_ = 0;
  for (const std::uint32_t word : known_storage_cells) {
    const std::uint32_t slot = next_free_slot_++;
    const std::size_t index = word & CellWord::COORD_BITS_MASK;  // the same as indexOf(x, y)
    slots_to_overwrite_[index] = slot;  // the next change replaces the word, even if it is ignored below

    const Cell cell = Cell::Decode(CellWord::cell(word));
    if (!isKnownCell(cell)) continue;
    cells_[index] = CellWord::cell(word);
    if (cell.content == Cell::CONTENT_ENCOUNTER) encounter_slots_[index] = slot;  // needed to use it up
  }
}

// The directions in which the four lands are from the castle, by Cell::Setting
using LandDirections = std::array<runtime::Point, Cell::SETTING_NUM>;

// Returns the diagonals, rotated by 30 degrees.
static LandDirections landDirections() {
  constexpr double angle = std::numbers::pi / 6;
  constexpr LandDirections diagonals{{{-1, -1}, {-1, 1}, {1, 1}, {1, -1}}};
  LandDirections directions;
  for (std::size_t land = 0; land < diagonals.size(); ++land) {
    const double x = diagonals[land].x / std::numbers::sqrt2, y = diagonals[land].y / std::numbers::sqrt2;
    directions[land] = {x * std::cos(angle) - y * std::sin(angle), x * std::sin(angle) + y * std::cos(angle)};
  }
  return directions;
}

// Returns the land to which a cell belongs: the one whose direction is the nearest. `x` and `y` are relative
// to the castle.
static std::uint32_t landAt(int x, int y, const LandDirections& directions) {
  const auto distanceTowards = [&](std::uint32_t land) {
    return x * directions[land].x + y * directions[land].y;
  };
  const auto allLands = std::views::iota(0u, +Cell::SETTING_NUM);
  return std::ranges::max(allLands, {}, distanceTowards);  // the first one if several are equally near
}

void WorldMap::generateLand(std::uint32_t tile_seed) {
  const LandDirections directions = landDirections();
  constexpr int middle = MAX_SIZE / 2;
  runtime::PRNG rng(tile_seed == 0 ? 65536 : tile_seed);  // seed 0 would draw nothing but zeros
  for (int y = 0; y < MAX_SIZE; ++y) {
    for (int x = 0; x < MAX_SIZE; ++x) {
      const std::uint32_t setting = landAt(x - middle, y - middle, directions);
      const RollTable& tiles = rollTableOf(setting);
      const std::uint32_t tile = tiles[rng.Exclusive(tiles.size())];
      cells_[indexOf(x, y)] = Cell{setting, tile}.storageValue();
    }
  }
}

// Places the castle in the middle. The cells around it can be discovered, and those behind them are misty.
void WorldMap::placeCastle() {
  constexpr int middle = MAX_SIZE / 2;
  std::uint32_t& castle = cells_[indexOf(middle, middle)];
  castle = Cell::EncodeState(castle, Cell::STATE_DISCOVERED);
  castle = Cell::EncodeContent(castle, Cell::CONTENT_CASTLE);
  scanTileNeighbors(middle, middle, [&](int x, int y, const Cell&) {
    setState(x, y, Cell::STATE_DISCOVERABLE);
    scanTileNeighbors(x, y, [&](int fogX, int fogY, const Cell& fog) {
      if (fog.state == Cell::STATE_FOGOFWAR) setState(fogX, fogY, Cell::STATE_MISTYFOG);
    });
  });
}

void WorldMap::setState(int x, int y, std::uint32_t state) {
  std::uint32_t& cell = cells_[indexOf(x, y)];
  cell = Cell::EncodeState(cell, state);
}

// Exploring

bool WorldMap::discoverTile(int x, int y) {
  ASSERT(encounter_rng_);
  const std::uint32_t word = storageCell(x, y);
  const bool isDiscoverable = word != OUTSIDE && Cell::DecodeState(word) == Cell::STATE_DISCOVERABLE;
  if (!isDiscoverable) return false;

  Cell cell = Cell::Decode(word);
  cell.state = Cell::STATE_DISCOVERED;
  rollEncounter(cell);
  upsertStorageCell(x, y, cell.storageValue());
  ++exploration_points_used_;

  const bool isGuarded = cell.encounter == Cell::ENCOUNTER_BOSS;
  openNeighbors(x, y, isGuarded ? Cell::STATE_DISCOVERABLE_LOCKED : Cell::STATE_DISCOVERABLE);

  const bool hasEncounter = cell.encounter != Cell::NO_ENCOUNTER;
  if (hasEncounter && on_encounter_found) on_encounter_found(static_cast<Cell::Encounter>(cell.encounter));
  return true;
}

// Gives the state to the unexplored neighbours of a discovered cell, and thins the fog behind them.
void WorldMap::openNeighbors(int x, int y, Cell::State state) {
  scanTileNeighbors(x, y, [&](int neighborX, int neighborY, Cell neighbor) {
    const bool isDiscoveredOrBlocked = neighbor.state > Cell::STATE_DISCOVERABLE;
    if (isDiscoveredOrBlocked) return;
    neighbor.state = state;
    upsertStorageCell(neighborX, neighborY, neighbor.storageValue());
    const bool isAnimationRunning = !std::isnan(discovering_start_time_);
    if (!isAnimationRunning) discovering_start_time_ = clock_.now();

    scanTileNeighbors(neighborX, neighborY, [&](int fogX, int fogY, Cell fog) {
      if (fog.state != Cell::STATE_FOGOFWAR) return;
      fog.state = Cell::STATE_MISTYFOG;
      upsertStorageCell(fogX, fogY, fog.storageValue());
    });
  });
}

// Chooses one of the discoveries of this kind at random, and returns its value.
static std::uint32_t drawDiscovery(Cell::Encounter kind, std::uint32_t Discovery::*weight,
                                   runtime::PRNG& rng) {
  std::uint32_t totalWeight = 0;
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter == kind) totalWeight += discovery.*weight;
  }

  std::uint32_t drawn = rng.Exclusive(totalWeight);
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter != kind) continue;
    if (drawn < discovery.*weight) return discovery.value;
    drawn -= discovery.*weight;
  }
  return 0;  // never reached, because the drawn number is below the total
}

void WorldMap::rollEncounter(Cell& cell) {
  constexpr Cell::Encounter results[]{Cell::NO_ENCOUNTER, Cell::ENCOUNTER_RESOURCE, Cell::ENCOUNTER_BOSS,
                                      Cell::ENCOUNTER_CHEST};  // in the order of Tile::chances
  constexpr std::uint32_t extraChanceIncrement = 15;
  const Tile& tile = tilesOf(cell.setting_id)[cell.tile_id];
  // The longer a result hasn't occurred, the likelier it becomes. `extra_chances_` keeps count of that.
  core::PredictiveRandomnessSelector selector({tile.chances.begin(), tile.chances.end()});
  const auto encounter = results[selector.roll(*encounter_rng_, extra_chances_, extraChanceIncrement)];
  if (encounter == Cell::NO_ENCOUNTER) return;

  const bool isLair = tile.filename == "sand_08.png";  // the tile with the most bosses
  const auto weight = isLair ? &Discovery::weight_in_lair : &Discovery::weight;
  cell.content = Cell::CONTENT_ENCOUNTER;
  cell.encounter = encounter;
  cell.encounter_value = drawDiscovery(encounter, weight, *encounter_rng_);
  if (encounter == Cell::ENCOUNTER_BOSS) {  // the value is the reward, and in higher bits the boss's index
    const std::uint32_t bossIndex = boss_rng_.Exclusive(Cell::bosses.size());
    cell.encounter_value |= bossIndex << Cell::ENCOUNTERVALUE_BOSS_BITS;
  }
}

double WorldMap::tileDiscoveringProcess() {
  constexpr double DISCOVERING_PERIOD = 0.8;  // seconds
  constexpr double notOpening = std::numeric_limits<double>::quiet_NaN();
  if (std::isnan(discovering_start_time_)) return notOpening;

  const double progress = clock_.progress(discovering_start_time_, DISCOVERING_PERIOD);
  if (progress >= 1) discovering_start_time_ = notOpening;
  return progress;
}

std::span<const std::string_view> WorldMap::getPossibleBossCards(std::uint32_t setting_id) const {
  static const std::vector<std::string_view> cardsBySetting[]{
      {"c_yellow_wyvern"}, {"c_green_medusa"}, {"c_red_scorpio"}, {"c_blue_gryphon"}};
  ASSERT(setting_id < std::size(cardsBySetting));
  return cardsBySetting[setting_id];
}

void WorldMap::unlockBossNeighbors(int x, int y) {
  scanTileNeighbors(x, y, [&](int neighborX, int neighborY, Cell neighbor) {
    if (neighbor.state != Cell::STATE_DISCOVERABLE_LOCKED) return;
    neighbor.state = Cell::STATE_DISCOVERABLE;
    upsertStorageCell(neighborX, neighborY, neighbor.storageValue());
  });
}

// Removes a dead boss from the map, so that he can't be resurrected twice. The caller starts the fight.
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
  if (slot == NO_SLOT) slot = next_free_slot_++;

  // The request that uses up an encounter names its slot, so other requests don't reset this table.
  const std::uint32_t content = Cell::DecodeContent(cell);
  if (content == Cell::CONTENT_ENCOUNTER) encounter_slots_[index] = slot;
  if (content == Cell::CONTENT_CONSUMED_ENCOUNTER) encounter_slots_[index] = NO_SLOT;
  queue_.insert(queue_.end(), {slot, CellWord::PackCellWithCoords(cell, x, y)});  // one change: two numbers
}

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
  return contains(x, y) ? encounter_slots_[indexOf(x, y)] : NO_SLOT;
}

std::uint32_t WorldMap::CountKnownCells(std::span<const std::uint32_t> words,
                                        std::vector<std::uint32_t>* cells) {
  std::bitset<MAX_SIZE * MAX_SIZE> isCounted;
  for (const std::uint32_t word : words) {
    const std::size_t index = word & CellWord::COORD_BITS_MASK;  // the same as indexOf(x, y)
    if (cells && !isCounted[index]) cells->push_back(word);
    isCounted.set(index);
  }
  return static_cast<std::uint32_t>(isCounted.count());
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
  const bool hasName = slash != std::string::npos && dot != std::string::npos && dot > slash;
  require(hasName, "its land has no name");

  const std::string name = source.substr(slash + 1, dot - slash - 1);
  const auto found = std::find(setting_lands.begin(), setting_lands.end(), name);
  if (found == setting_lands.end()) return Cell::SETTING_SAND;
  return static_cast<std::uint32_t>(found - setting_lands.begin());
}

// The editor's set of sand tiles lacks our first one, endOfMapTile. So it begins with our second one.
std::uint32_t tileIdOf(std::uint32_t setting, std::int64_t positionInSet) {
  const std::int64_t tileId = positionInSet + (setting == Cell::SETTING_SAND ? endOfMapTile + 1 : 0);
  require(positionInSet >= 0 && tileId < std::ssize(tilesOf(setting)), "a tile is unknown");
  return static_cast<std::uint32_t>(tileId);
}

}  // namespace

void WorldMap::fillupUsingMapFile(const Record& raw) {
  const std::int64_t size = tileNumber(member(raw, "width"));
  require(size == tileNumber(member(raw, "height")), "it isn't square");
  require(size > 0 && size <= MAX_SIZE, "its size is out of range");

  // The first set contains the tiles of the land, the second one marks for cells. Each has a layer. A number
  // in a layer is the tile's position in its set, plus the number of the set's first tile.
  const Record &tilesets = member(raw, "tilesets"), &layers = member(raw, "layers");
  const std::uint32_t setting = settingOf(toText(member(entry(tilesets, 0), "source")));
  const std::int64_t firstNumber = tileNumber(member(entry(tilesets, 0), "firstgid"));
  const std::int64_t firstMark = tileNumber(member(entry(tilesets, 1), "firstgid"));
  const Record &terrain = member(entry(layers, 0), "data"), &marks = member(entry(layers, 1), "data");
  for (const Record* data : {&terrain, &marks}) {
    require(data->is_array() && data->size() == static_cast<std::size_t>(size * size), "a layer has gaps");
  }

  constexpr std::int64_t shieldMark = 2;
  // A copy, since a broken file must change nothing. In a new map, cells beyond `size` remain endOfMapTile.
  Cells cells = cells_;
  for (std::int64_t i = 0; i < size * size; ++i) {
    Cell cell{setting, tileIdOf(setting, tileNumber(terrain[i]) - firstNumber)};
    const bool isPassable = tilesOf(setting)[cell.tile_id].passable;
    cell.state = isPassable ? Cell::STATE_CLANWAR_PASSABLE : Cell::STATE_CLANWAR_UNPASSABLE;
    const bool hasShield = tileNumber(marks[i]) - firstMark == shieldMark;
    if (hasShield) cell.encounter = Cell::ENCOUNTER_CHEST;  // drawn as a shield in clan wars
    cells[indexOf(/*x=*/i % size, /*y=*/i / size)] = cell.storageValue();
  }
  cells_ = cells;
  size_ = static_cast<int>(size);
}

}  // namespace lobby
