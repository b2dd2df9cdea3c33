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
  std::uint32_t roll_power;  // relative frequency in players' worlds; 0: only in maps of clan wars
  bool passable;             // true if players can enter it in clan wars
  std::array<std::uint32_t, 4> chances;  // in percent: nothing, a resource, a boss, a chest
};

// The tiles of a Cell::Setting, by tile_id. Stored maps use these ids: add new tiles at the end.
std::span<const Tile> tilesOf(std::uint32_t setting);
inline constexpr std::uint32_t end_of_map_tile =
    0;  // tile of SETTING_SAND that fills the area beyond the map

// What players can discover. `weight` determines how likely it is among discoveries of the same kind: the
// lobby chooses by it, and the game server rejects players who find too much. The server stores its counts in
// the order of `discoveries`, so new rows must be added at the end.
struct Discovery {
  std::uint32_t encounter, value;
  const char* name;  // identifies it in requests; "" for shards, which are identified by their card
  std::uint32_t weight;
  std::uint32_t weight_in_lair = weight;  // weight on sand_08.png, the tile with the most bosses
};
// clang-format off
inline constexpr Discovery discoveries[] = {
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

// Returns what the player can find in this cell; null if there is nothing.
const Discovery* discoveryIn(const core::Cell& cell);

// A table for choosing one of a setting's tiles at random. Each tile fills a part of the 200 slots, in
// proportion to its roll_power.
using RollTable = std::array<std::uint8_t, 200>;
const RollTable& rollTableOf(std::uint32_t setting);

// For each setting, its name in maps of clan wars, and the environment of battles there
inline constexpr std::array<std::string_view, core::Cell::SETTING_NUM> setting_lands{"sand", "grass", "lava",
                                                                                     "snow"},
    setting_map_names{"air", "earth", "fire", "water"};
static_assert(!setting_lands.back().empty() && !setting_map_names.back().empty());

}  // namespace lobby
