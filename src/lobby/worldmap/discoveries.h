// What players can discover in their world: resources, bosses and chests.
#pragma once

#include <array>
#include <cstdint>

#include "core/cell.h"
#include "lobby/rules/enums.h"
#include "runtime/prng.h"

namespace lobby {

// `weight` determines how likely a discovery is among those of the same kind: the lobby chooses by it, and
// the game server rejects players who find too much. The server stores its counts in the order of
// `discoveries`, so new rows must be added at the end.
struct Discovery {
  std::uint32_t encounter, value;
  const char* name;  // identifies it in requests; "" for shards, which are identified by their card
  std::uint32_t weight;
  std::uint32_t weight_in_lair = weight;  // on the tile with the most bosses, see `lair_tile`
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
    {core::Cell::ENCOUNTER_CHEST, core::Cell::ENCOUNTERVALUE_CHEST_BIG, TrophyChestType::BIG, 20, /*weight_in_lair=*/5},
};
// clang-format on

// Returns what the player can find in this cell; null if there is nothing.
const Discovery* discoveryIn(const core::Cell& cell);

// Decides what a player finds in each cell.
class RandomDiscoveries {
 public:
  // How much likelier each result (nothing, a resource, a boss, a chest) has become because it hasn't
  // occurred
  using ExtraChances = std::array<std::uint32_t, 4>;

  // `rng` determines what is discovered. It must exist longer than this object, and the next map continues
  // its sequence of numbers. `boss_rng` only determines which picture a boss has.
  RandomDiscoveries(runtime::PRNG& rng, runtime::PRNG boss_rng) : rng_(rng), boss_rng_(boss_rng) {}

  // Puts a random encounter into a cell that is being discovered, or none.
  void putInto(core::Cell& cell);

  const ExtraChances& extraChances() const { return extra_chances_; }
  void setExtraChances(const ExtraChances& chances) { extra_chances_ = chances; }

 private:
  core::Cell::Encounter drawEncounter(const core::Cell& cell);
  std::uint32_t drawValue(core::Cell::Encounter kind, bool is_lair);

  runtime::PRNG& rng_;
  runtime::PRNG boss_rng_;
  ExtraChances extra_chances_{};
};

}  // namespace lobby
