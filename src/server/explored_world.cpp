#include "server/explored_world.h"

#include <nlohmann/json.hpp>

#include "lobby/worldmap/places.h"
#include "runtime/bytes.h"
#include "runtime/encodings.h"
#include "runtime/lists.h"

using core::Cell, core::CellWord;
using runtime::Record;

namespace server {

static constexpr std::uint32_t unchanged = ~0u;

static std::size_t indexOf(core::OffsetCoord place) { return CellWord::PackCoords(place.col, place.row); }

core::OffsetCoord placeOf(PackedCell cell) {
  const auto column = static_cast<int>(CellWord::x(cell));
  const auto row = static_cast<int>(CellWord::y(cell));
  return {column, row};
}

// The cells are saved as one string, since lists slow down records; older records have a list.
static std::vector<PackedCell> readCells(const Record& saved) {
  if (saved.is_array()) return saved.get<std::vector<PackedCell>>();
  const std::string bytes = runtime::fromBase64(runtime::toText(saved));
  runtime::ByteReader reader(bytes);
  std::vector<PackedCell> cells;
  while (reader.left() >= sizeof(PackedCell)) cells.push_back(reader.read<PackedCell>());
  return cells;
}

Record ExploredWorld::record() const {
  std::string bytes;
  for (const PackedCell cell : cells_) runtime::put(bytes, cell);
  return runtime::toBase64(bytes);
}

ExploredWorld::ExploredWorld(const Record& saved)
    : indexes_(CellWord::MAX_SIZE * CellWord::MAX_SIZE, unchanged) {
  // Older records have an entry for each change of a cell, of which the last one remains.
  for (const PackedCell cell : readCells(saved)) put(cell);
}

void ExploredWorld::put(PackedCell cell) {
  std::uint32_t& index = indexes_[indexOf(placeOf(cell))];
  if (index == unchanged) {
    index = static_cast<std::uint32_t>(cells_.size());  // of the new entry
    cells_.push_back(cell);
  } else {
    cells_[index] = cell;
  }
}

PackedCell ExploredWorld::packedAt(core::OffsetCoord place) const {
  const std::uint32_t index = indexes_[indexOf(place)];
  if (index == unchanged) return 0;
  return cells_[index];
}

Cell ExploredWorld::at(core::OffsetCoord place) const {
  static constexpr core::OffsetCoord castle{CellWord::MAX_SIZE / 2, CellWord::MAX_SIZE / 2};
  static const auto besideCastle = lobby::neighborsOf(castle);
  const PackedCell packed = packedAt(place);
  const bool isChanged = packed != 0;
  if (isChanged) return Cell::Decode(CellWord::cell(packed));
  if (place == castle) return {.state = Cell::STATE_DISCOVERED, .content = Cell::CONTENT_CASTLE};
  if (runtime::holds(besideCastle, place)) return {.state = Cell::STATE_DISCOVERABLE};
  return {.state = Cell::STATE_FOGOFWAR};
}

static bool isOnMap(core::OffsetCoord place) {
  constexpr int size = CellWord::MAX_SIZE;
  return place.col >= 0 && place.col < size && place.row >= 0 && place.row < size;
}

// Mist only appears beside cells that are discoverable, locked or discovered. All other changes need a
// discovered neighbour.
bool ExploredWorld::isWithinReach(core::OffsetCoord place, std::uint32_t state) const {
  // The neighbour needs at least this state. They are ordered: fog, mist, discoverable, locked, discovered.
  const bool isMist = state == Cell::STATE_MISTYFOG;
  const std::uint32_t neededState = isMist ? Cell::STATE_DISCOVERABLE : Cell::STATE_DISCOVERED;
  for (const core::OffsetCoord neighbour : lobby::neighborsOf(place)) {
    if (isOnMap(neighbour) && at(neighbour).state >= neededState) return true;
  }
  return false;
}

}  // namespace server
