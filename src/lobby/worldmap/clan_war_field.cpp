#include "lobby/worldmap/clan_war_field.h"

#include <nlohmann/json.hpp>
#include <stdexcept>
#include <string>

#include "lobby/worldmap/tiles.h"

namespace lobby {

using core::Cell, runtime::member, runtime::Record, runtime::toText;

namespace {

void throwUnlessValid(bool is_valid, const char* fault) {
  if (!is_valid) throw std::runtime_error(std::string("the clan war's map is broken: ") + fault);
}

// Reads a tile number from the editor's file. Throws if it is negative, has a fraction, or contains the
// editor's flags for rotated tiles.
std::int64_t tileNumber(const Record& value) {
  throwUnlessValid(value.is_number_integer(), "a tile's number is missing");
  const auto number = value.get<std::int64_t>();
  constexpr std::int64_t lowest_flag = 1 << 28;
  throwUnlessValid(number >= 0 && number < lowest_flag, "a tile's number is out of range");
  return number;
}

// Returns an element of the file's layers or sets of tiles. Throws if there is none.
const Record& elementOf(const Record& list, std::size_t index) {
  const bool exists = list.is_array() && index < list.size();
  throwUnlessValid(exists, "a layer or a set of tiles is missing");
  return list[index];
}

// Returns the land to which a set of tiles belongs. The name of its file is that of the land, as in
// "../tiles/snow.tsx".
std::uint32_t settingOf(const std::string& tileset_file) {
  const std::size_t slash = tileset_file.rfind('/');
  const std::size_t dot = tileset_file.rfind('.');
  const bool has_name = slash != std::string::npos && dot != std::string::npos && dot > slash;
  throwUnlessValid(has_name, "its land has no name");

  const std::size_t start = slash + 1;
  const std::string name = tileset_file.substr(start, dot - start);
  for (std::uint32_t setting = 0; setting < setting_lands.size(); ++setting) {
    if (setting_lands[setting] == name) return setting;
  }
  return Cell::SETTING_SAND;  // for unknown names
}

// Returns our id of a tile from its position in the editor's set.
std::uint32_t tileIdOf(std::uint32_t setting, std::int64_t position_in_set) {
  std::int64_t tile_id = position_in_set;
  // The editor's set of sand tiles lacks our first one, end_of_map_tile. So it begins with our second one.
  if (setting == Cell::SETTING_SAND) tile_id += end_of_map_tile + 1;
  const bool exists = position_in_set >= 0 && tile_id < std::ssize(tilesOf(setting));
  throwUnlessValid(exists, "a tile is unknown");
  return static_cast<std::uint32_t>(tile_id);
}

// Returns the numbers of a layer, one for each cell of the map, row by row.
const Record& layerNumbers(const Record& raw, std::size_t layer, std::int64_t num_cells) {
  const Record& numbers = member(elementOf(member(raw, "layers"), layer), "data");
  const bool is_complete = numbers.is_array() && std::ssize(numbers) == num_cells;
  throwUnlessValid(is_complete, "a layer has gaps");
  return numbers;
}

// `mark` is the position of the cell's mark in the editor's set of marks.
Cell fieldCell(std::uint32_t setting, std::uint32_t tile_id, std::int64_t mark) {
  Cell cell{.setting_id = setting, .tile_id = tile_id};
  const bool is_passable = tilesOf(setting)[tile_id].passable;
  cell.state = is_passable ? Cell::STATE_CLANWAR_PASSABLE : Cell::STATE_CLANWAR_UNPASSABLE;
  constexpr std::int64_t shield_mark = 2;
  if (mark == shield_mark) cell.encounter = Cell::ENCOUNTER_CHEST;  // drawn as a shield in clan wars
  return cell;
}

}  // namespace

ClanWarField readClanWarField(const Record& raw) {
  const std::int64_t size = tileNumber(member(raw, "width"));
  const std::int64_t height = tileNumber(member(raw, "height"));
  throwUnlessValid(size == height, "it isn't square");
  throwUnlessValid(size > 0 && size <= core::CellWord::MAX_SIZE, "its size is out of range");

  // The first set contains the tiles of the land, the second one marks for cells. Each has a layer. A number
  // in a layer is the tile's position in its set, plus the number of the set's first tile.
  const Record& tilesets = member(raw, "tilesets");
  const Record& tileset = elementOf(tilesets, 0);
  const std::uint32_t setting = settingOf(toText(member(tileset, "source")));
  const std::int64_t first_tile = tileNumber(member(tileset, "firstgid"));
  const std::int64_t first_mark = tileNumber(member(elementOf(tilesets, 1), "firstgid"));
  const Record& tiles = layerNumbers(raw, /*layer=*/0, size * size);
  const Record& marks = layerNumbers(raw, /*layer=*/1, size * size);

  ClanWarField field{.size = static_cast<int>(size), .cells = {}};
  for (std::int64_t i = 0; i < size * size; ++i) {
    const std::uint32_t tile_id = tileIdOf(setting, tileNumber(tiles[i]) - first_tile);
    const std::int64_t mark = tileNumber(marks[i]) - first_mark;
    field.cells.push_back(fieldCell(setting, tile_id, mark));
  }
  return field;
}

}  // namespace lobby
