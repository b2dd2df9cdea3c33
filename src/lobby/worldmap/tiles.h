// The four lands of world maps, and their tiles.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "core/cell.h"

namespace lobby {

struct Tile {
  std::string_view filename;
  std::uint32_t roll_power;  // relative frequency in players' worlds; 0: only in maps of clan wars
  bool passable;             // true if players can enter it in clan wars
  std::array<std::uint32_t, 4> chances;  // in percent: nothing, a resource, a boss, a chest
};

// The tiles of a land, which is a Cell::Setting, by tile_id. Stored maps use these ids: add new tiles at the
// end.
std::span<const Tile> tilesOf(std::uint32_t setting);
// Tiles of SETTING_SAND that have a special meaning
inline constexpr std::uint32_t end_of_map_tile = 0;  // fills the area beyond the map
inline constexpr std::uint32_t lair_tile = 9;        // has the most bosses

// A table for choosing one of a land's tiles at random. Each tile fills a part of the 200 slots, in
// proportion to its roll_power.
using RollTable = std::array<std::uint8_t, 200>;
const RollTable& rollTableOf(std::uint32_t setting);

using SettingNames = std::array<std::string_view, core::Cell::SETTING_NUM>;
inline constexpr SettingNames setting_lands{"sand", "grass", "lava", "snow"};      // in maps of clan wars
inline constexpr SettingNames setting_map_names{"air", "earth", "fire", "water"};  // environments of battles
static_assert(!setting_lands.back().empty() && !setting_map_names.back().empty(), "each land has a name");

}  // namespace lobby
