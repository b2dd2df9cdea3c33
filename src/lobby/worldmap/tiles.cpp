#include "lobby/worldmap/tiles.h"

#include <algorithm>

namespace lobby {

namespace {

constexpr Tile sand[] = {
    // picture, roll_power, passable, chances in percent: nothing, a resource, a boss, a chest
    {"map_border.png", 0, false, {100, 0, 0, 0}}, {"sand_00.png", 200, true, {40, 10, 25, 25}},
    {"sand_01.png", 200, true, {40, 10, 25, 25}}, {"sand_02.png", 100, false, {40, 0, 25, 35}},
    {"sand_03.png", 100, false, {40, 0, 25, 35}}, {"sand_04.png", 100, false, {40, 0, 25, 35}},
    {"sand_05.png", 100, false, {40, 0, 25, 35}}, {"sand_06.png", 50, false, {25, 0, 25, 50}},
    {"sand_07.png", 50, true, {40, 0, 25, 35}},   {"sand_08.png", 100, false, {15, 0, 50, 35}},
    {"sand_09.png", 25, false, {25, 0, 25, 50}},  {"sand_10.png", 25, false, {25, 0, 25, 50}},
};
static_assert(sand[lair_tile].filename == "sand_08.png");

constexpr Tile grass[] = {
    // picture, roll_power, passable, chances in percent: nothing, a resource, a boss, a chest
    {"grass_00.png", 200, true, {40, 10, 25, 25}},   {"grass_01.png", 200, true, {40, 10, 25, 25}},
    {"grass_02.png", 100, false, {50, 0, 25, 25}},   {"grass_03.png", 100, false, {40, 0, 25, 35}},
    {"grass_04.png", 100, false, {40, 0, 25, 35}},   {"grass_05.png", 50, false, {40, 0, 25, 35}},
    {"grass_06.png", 25, true, {25, 0, 25, 50}},     {"grass_07.png", 50, false, {40, 0, 25, 35}},
    {"grass_08.png", 50, false, {40, 0, 25, 35}},    {"grass_09.png", 50, false, {40, 0, 25, 35}},
    {"grass_10.png", 25, false, {25, 0, 25, 50}},    {"grass_mire_00.png", 0, true, {100, 0, 0, 0}},
    {"grass_mire_01.png", 0, false, {100, 0, 0, 0}}, {"grass_mire_02.png", 0, true, {100, 0, 0, 0}},
    {"grass_mire_03.png", 0, true, {100, 0, 0, 0}},  {"grass_mire_04.png", 0, false, {100, 0, 0, 0}},
};

constexpr Tile lava[] = {
    // picture, roll_power, passable, chances in percent: nothing, a resource, a boss, a chest
    {"lava_00.png", 200, true, {40, 10, 25, 25}},        {"lava_01.png", 200, true, {40, 10, 25, 25}},
    {"lava_02.png", 100, false, {40, 0, 25, 35}},        {"lava_03.png", 50, false, {40, 0, 25, 35}},
    {"lava_04.png", 25, false, {25, 0, 25, 50}},         {"lava_05.png", 50, false, {40, 0, 25, 35}},
    {"lava_06.png", 100, false, {40, 0, 25, 35}},        {"lava_07.png", 100, false, {40, 0, 25, 35}},
    {"lava_08.png", 50, false, {40, 0, 25, 35}},         {"lava_09.png", 25, true, {25, 0, 25, 50}},
    {"lava_10.png", 25, false, {25, 0, 25, 50}},         {"lava_wasteland_02.png", 0, true, {100, 0, 0, 0}},
    {"lava_wasteland_03.png", 0, true, {100, 0, 0, 0}},  {"lava_wasteland_05.png", 0, false, {100, 0, 0, 0}},
    {"lava_wasteland_07.png", 0, false, {100, 0, 0, 0}}, {"lava_wasteland_09.png", 0, true, {100, 0, 0, 0}},
};

constexpr Tile snow[] = {
    // picture, roll_power, passable, chances in percent: nothing, a resource, a boss, a chest
    {"snow_00.png", 200, true, {40, 10, 25, 25}}, {"snow_01.png", 200, true, {40, 10, 25, 25}},
    {"snow_02.png", 100, false, {40, 0, 25, 35}}, {"snow_03.png", 100, false, {40, 0, 25, 35}},
    {"snow_04.png", 50, false, {40, 0, 25, 35}},  {"snow_05.png", 50, false, {40, 0, 25, 35}},
    {"snow_06.png", 100, false, {50, 0, 25, 25}}, {"snow_07.png", 25, false, {25, 0, 25, 50}},
    {"snow_08.png", 25, true, {25, 0, 25, 50}},   {"snow_09.png", 50, false, {40, 0, 25, 35}},
    {"snow_10.png", 100, false, {50, 0, 25, 25}},
};

constexpr std::array<std::span<const Tile>, core::Cell::SETTING_NUM> settings{sand, grass, lava, snow};
static_assert(!settings.back().empty());

// Returns false if a stored cell has too few bits for the id of the last tile.
constexpr bool fitIntoCells(std::span<const Tile> tiles) {
  const core::Cell last_tile{.tile_id = static_cast<std::uint32_t>(tiles.size() - 1)};
  const core::Cell stored_and_read = core::Cell::Decode(last_tile.storageValue());
  return stored_and_read == last_tile;
}
static_assert(std::ranges::all_of(settings, fitIntoCells),
              "a stored cell can't name more than 16 tiles of a land");

// Returns dividend / divisor, rounded to the nearest number.
constexpr std::size_t roundedQuotient(std::size_t dividend, std::size_t divisor) {
  return (2 * dividend + divisor) / (2 * divisor);
}

// Fills the table from which random tiles are drawn. Each slot contains the id of a tile, and frequent tiles
// have more slots.
constexpr RollTable rollTable(std::span<const Tile> tiles) {
  std::uint32_t total_power = 0;
  for (const Tile& tile : tiles) total_power += tile.roll_power;

  RollTable table{};
  std::size_t filled = 0;  // number of slots
  for (std::size_t tile_id = 0; tile_id < tiles.size(); ++tile_id) {
    const std::size_t slots = roundedQuotient(table.size() * tiles[tile_id].roll_power, total_power);
    const std::size_t end = std::min(filled + slots, table.size());
    for (; filled < end; ++filled) table[filled] = tile_id;
  }
  // Rounding down can leave slots empty. They get the same tile as the last filled one.
  for (; filled < table.size(); ++filled) table[filled] = table[filled - 1];
  return table;
}

constexpr std::array<RollTable, core::Cell::SETTING_NUM> roll_tables{rollTable(sand), rollTable(grass),
                                                                     rollTable(lava), rollTable(snow)};

}  // namespace

std::span<const Tile> tilesOf(std::uint32_t setting) { return settings.at(setting); }

const RollTable& rollTableOf(std::uint32_t setting) { return roll_tables.at(setting); }

}  // namespace lobby
