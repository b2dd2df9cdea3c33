#include "lobby/worldmap/discoveries.h"

#include "core/predictive_randomness_selector.h"
#include "lobby/worldmap/tiles.h"

namespace lobby {

using core::Cell;

const Discovery* discoveryIn(const Cell& cell) {
  std::uint32_t value = cell.encounter_value;
  const bool is_boss = cell.encounter == Cell::ENCOUNTER_BOSS;
  if (is_boss) value = cell.bossReward();  // the cell's value also contains which boss it is
  for (const Discovery& discovery : discoveries) {
    const bool is_same_kind = discovery.encounter == cell.encounter;
    if (is_same_kind && discovery.value == value) return &discovery;
  }
  return nullptr;
}

void RandomDiscoveries::putInto(Cell& cell) {
  const Cell::Encounter encounter = drawEncounter(cell);
  if (encounter == Cell::NO_ENCOUNTER) return;

  cell.content = Cell::CONTENT_ENCOUNTER;
  cell.encounter = encounter;
  const bool is_lair = cell.setting_id == Cell::SETTING_SAND && cell.tile_id == lair_tile;
  cell.encounter_value = drawValue(encounter, is_lair);
  if (encounter == Cell::ENCOUNTER_BOSS) {
    // The value is the boss's reward, which only needs the lowest bits. The bits above say which boss it is.
    const std::uint32_t boss_index = boss_rng_.Exclusive(Cell::bosses.size());
    cell.encounter_value |= boss_index << Cell::ENCOUNTERVALUE_BOSS_BITS;
  }
}

// Draws whether the player finds a resource, a boss or a chest in this cell, or nothing.
Cell::Encounter RandomDiscoveries::drawEncounter(const Cell& cell) {
  constexpr Cell::Encounter results[]{Cell::NO_ENCOUNTER, Cell::ENCOUNTER_RESOURCE, Cell::ENCOUNTER_BOSS,
                                      Cell::ENCOUNTER_CHEST};  // in the order of Tile::chances
  // The longer a result hasn't occurred, the likelier it becomes. `extra_chances_` keeps count of that.
  constexpr std::uint32_t extra_chance_increment = 15;
  const Tile& tile = tilesOf(cell.setting_id)[cell.tile_id];
  core::PredictiveRandomnessSelector selector({tile.chances.begin(), tile.chances.end()});
  const std::uint32_t drawn = selector.roll(rng_, {extra_chances_, extra_chance_increment});
  return results[drawn];
}

static std::uint32_t weightOf(const Discovery& discovery, bool is_lair) {
  return is_lair ? discovery.weight_in_lair : discovery.weight;
}

// Chooses one of the discoveries of this kind at random, and returns its value.
std::uint32_t RandomDiscoveries::drawValue(Cell::Encounter kind, bool is_lair) {
  std::uint32_t total_weight = 0;
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter == kind) total_weight += weightOf(discovery, is_lair);
  }

  // If the weights are 35, 15 and 10, numbers below 35 stand for the first one, and numbers below 50 for the
  // second one.
  const std::uint32_t drawn = rng_.Exclusive(total_weight);
  std::uint32_t end = 0;
  for (const Discovery& discovery : discoveries) {
    if (discovery.encounter != kind) continue;
    end += weightOf(discovery, is_lair);
    if (drawn < end) return discovery.value;
  }
  return 0;  // never reached, because the drawn number is below the total
}

}  // namespace lobby
