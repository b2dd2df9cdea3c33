#include "lobby/rules/inventory_item.h"

#include <algorithm>
#include <numeric>

#include "platform/static_config.h"
#include "runtime/log.h"
#include "runtime/text.h"

namespace lobby {

void InventoryUnitCard::setLevel(std::uint32_t level) {
  this->level = level;
  for (std::size_t i = 0; i < corners_grind.size(); ++i)
    corners_grind[i] = sku().default_corners[i] ? level : 0;
}

std::uint32_t InventoryUnitCard::cornersPower() const {
  const auto& initial = sku().default_corners;
  const auto& added_by_level = corners_grind;
  return std::accumulate(added_by_level.begin(), added_by_level.end(), 0u) +
         std::accumulate(initial.begin(), initial.end(), 0u);
}

double InventoryUnitCard::rankValue() const {
  double value = 0;
  for (std::size_t i = 0; i < corners_grind.size(); ++i) {
    const std::uint32_t added_by_level = corners_grind[i];
    const double corner = static_cast<double>(sku().default_corners[i]) + added_by_level;
    value += corner * corner;
  }
  const double skill_factor = 1.0 + fused_skill_level;
  return value * skill_factor;
}

InventoryBuilding::InventoryBuilding(const InventoryBuildingSKU& sku, std::uint32_t next_upgrade_tier)
    : ItemOf(sku), next_upgrade_tier(next_upgrade_tier) {}

void InventoryBuilding::startUpgrade(double end_time) {
  upgrade_complete = false;
  upgrade_end_time = end_time;
}

void InventoryBuilding::completeUpgrade() {
  ASSERT(upgrading() && !upgrade_complete);
  ++next_upgrade_tier;
  upgrade_end_time.reset();
  upgrade_complete = true;
}

InventoryBuildingMine::InventoryBuildingMine(const InventoryBuildingSKU& sku, std::uint32_t next_upgrade_tier,
                                             std::size_t num_tiers)
    : InventoryBuilding(sku, next_upgrade_tier), slots(num_tiers * platform::StaticConfig::MINERS_PER_TIER) {}

void InventoryBuildingMine::assignSlot(std::size_t index, std::string content) {
  slots.at(index) = std::move(content);
}

void InventoryBuildingMine::deserialize(std::string_view serialized_slots) {
  std::vector<std::string> entries = runtime::split(serialized_slots, ";");
  entries.pop_back();  // the empty text behind the last ";"
  const std::size_t count = std::min(entries.size(), slots.size());
  for (std::size_t i = 0; i < count; ++i)
    slots[i] = entries[i] == "-" ? std::string(EMPTY) : std::move(entries[i]);
}

unsigned InventoryBuildingMine::assigned_miners() const { return std::ranges::count(slots, MINER); }
unsigned InventoryBuildingMine::occupied_slots() const {
  return slots.size() - std::ranges::count(slots, EMPTY);
}

void InventoryBuildingMine::startRegen(double end_time) {
  regen_complete = false;
  regen_end_time = end_time;
}

void InventoryBuildingMine::completeRegen() {
  ASSERT(regenerating() && !regen_complete);
  regen_end_time.reset();
  regen_complete = true;
}

}  // namespace lobby
