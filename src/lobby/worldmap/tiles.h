// The tiles of world maps, and what can be found on each.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "core/cell.h"
#include "lobby/rules/enums.h"

namespace lobby {

struct Tile {
  std::string_view filename;
  std::uint32_t roll_power;  // how often the generator takes it; 0: only maps of clan wars have it
  bool passable;             // in clan wars
  std::array<std::uint32_t, 4> chances;  // in percent: nothing, a resource, a boss, a chest
};

// The tiles of a Cell::Setting, by tile_id. Stored maps use these ids: add new tiles at the end.
std::span<const Tile> tilesOf(std::uint32_t setting);
inline constexpr std::uint32_t endOfMapTile = 0;  // of SETTING_SAND: the area beyond the map

// What a discovery can find, with its weight among finds of the same kind. The lobby draws finds by these
// weights, and the game server rejects players who find too much. It counts in this order, so new ones must
// be added at the end.
struct Find {
  std::uint32_t encounter, value;
  const char* name;  // in requests; empty for shards, which have the names of their cards
  std::uint32_t weight;
  std::uint32_t in_lair = weight;  // weight on the tile where most bosses are
};
// clang-format off
inline constexpr Find finds[] = {
    // encounter, value, name, weight
    {core::Cell::ENCOUNTER_RESOURCE, core::Cell::ENCOUNTERVALUE_RESOURCE_COINS, ResourceType::COINS, 35},
    {core::Cell::ENCOUNTER_RESOURCE, core::Cell::ENCOUNTERVALUE_RESOURCE_CATALYSTS, ResourceType::CATALYSTS, 15},
    {core::Cell::ENCOUNTER_RESOURCE, core::Cell::ENCOUNTERVALUE_RESOURCE_EMERALDS, ResourceType::EMERALDS, 10},
    {core::Cell::ENCOUNTER_BOSS, core::Cell::ENCOUNTERVALUE_BOSS_RUNE, ResourceType::RUNES, 1},
    {core::Cell::ENCOUNTER_BOSS, core::Cell::ENCOUNTERVALUE_BOSS_KEY, ResourceType::CHESTKEYS, 50},
    {core::Cell::ENCOUNTER_BOSS, core::Cell::ENCOUNTERVALUE_BOSS_TOME, ResourceType::TOMES, 5},
    {core::Cell::ENCOUNTER_BOSS, core::Cell::ENCOUNTERVALUE_BOSS_CARD_SHARD, "", 35},
    {core::Cell::ENCOUNTER_CHEST, core::Cell::ENCOUNTERVALUE_CHEST_SMALL, TrophyChestType::SMALL, 30},
    {core::Cell::ENCOUNTER_CHEST, core::Cell::ENCOUNTERVALUE_CHEST_MEDIUM, TrophyChestType::MEDIUM, 20},
    {core::Cell::ENCOUNTER_CHEST, core::Cell::ENCOUNTERVALUE_CHEST_BIG, TrophyChestType::BIG, 20, 5},
};
// clang-format on
const Find* findOf(const core::Cell& cell);  // null if there is no such find

// A setting's tiles in 200 slots, in proportion to their roll_power
using RollTable = std::array<std::uint8_t, 200>;
const RollTable& rollTableOf(std::uint32_t setting);

// The settings' names in maps of clan wars, and the environments of battles there
inline constexpr std::array<std::string_view, core::Cell::SETTING_NUM> setting_lands{"sand", "grass", "lava",
                                                                                     "snow"},
    setting_map_names{"air", "earth", "fire", "water"};
static_assert(!setting_lands.back().empty() && !setting_map_names.back().empty());

}  // namespace lobby
