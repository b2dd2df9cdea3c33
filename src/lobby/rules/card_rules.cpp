#include "lobby/rules/card_rules.h"

#include <algorithm>

#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/server_variables.h"
#include "platform/static_config.h"

namespace lobby {

static const InventoryUnitCardSKU* asUnit(const InventoryCardSKU& kind) {
  return dynamic_cast<const InventoryUnitCardSKU*>(&kind);
}

const char* workshopOf(const InventoryCardSKU& kind) {
  return asUnit(kind) ? BuildingType::SMITH : BuildingType::ARSENAL;
}

std::uint32_t supportCardMaxLevel(std::uint32_t tier) { return tier; }

std::uint32_t cardMaxLevel(const ServerVariables& variables, const InventoryCardSKU& kind) {
  if (!asUnit(kind)) return supportCardMaxLevel(kind.tier);
  return static_cast<std::uint32_t>(std::max(variables.MAX_UNIT_CARD_LEVEL - 1, 0));  // levels count from 0
}

std::uint32_t altarMaxLevel(const ServerVariables& variables) {
  // Levels count from 0.
  return static_cast<std::uint32_t>(variables.MAX_UNIT_CARD_LEVEL - 1 +
                                    platform::StaticConfig::MAX_UNIT_OVERLEVEL);
}

bool upgradeAvailable(const ServerVariables& variables, const InventoryCardSKU& kind, std::uint32_t level,
                      std::optional<std::uint32_t> workshop_level) {
  const bool hasLevels =
      dynamic_cast<const InventoryElementalAffectedCardSKU*>(&kind);  // unlike golden cards
  // Levels count from 0, tiers from 1.
  const bool isWorkshopReady = workshop_level && *workshop_level + 1 >= kind.tier;
  return hasLevels && isWorkshopReady && level < cardMaxLevel(variables, kind);
}

CardUpgrade cardUpgrade(const ServerVariables& variables, const InventoryCardSKU& kind, std::uint32_t level,
                        std::optional<std::uint32_t> workshop_level) {
  const bool isUnit = asUnit(kind);
  CardUpgrade upgrade;
  if (upgradeAvailable(variables, kind, level, workshop_level)) {
    upgrade.price = isUnit ? variables.UnitCardUpgradePrice(kind.tier, kind.subtier, level)
                           : variables.SupportCardUpgradePrice(kind.tier, level);
  }
  upgrade.chance =
      isUnit ? variables.UnitCardUpgradeChance(level, kind.fused) : variables.SupportCardUpgradeChance(level);
  upgrade.downgrade_chance = variables.CardDowngradeChance(kind.tier, level);
  if (isUnit && kind.tierless()) upgrade.catalysts = 1 + level;
  return upgrade;
}

std::uint32_t catalysedChance(const ServerVariables& variables, std::uint32_t chance,
                              std::uint32_t clan_bonus) {
  return std::min(chance + static_cast<std::uint32_t>(variables.CATALYST_EFFECT) + clan_bonus, 100u);
}

std::uint32_t raiseLimitPrice(const InventoryCardSKU& kind) {
  const bool isFusedUnit = asUnit(kind) && kind.fused;
  return isFusedUnit ? kind.tier + 2 * kind.subtier : kind.tier;  // subtier 1: fused once, 2: fused twice
}

std::uint32_t fusingPrice(const ServerVariables& variables, const InventoryCardSKU& kind) {
  const std::uint32_t row = kind.tier - 1;  // the laboratory's table lists these prices by tier
  const std::int32_t price =
      variables.buildingValue(BuildingType::ALCHEMYLAB, row, ServerVariables::FUSING_PRICE);
  const bool isSecondFusion = kind.subtier > CardSubtierType::SUBTIER_FUSE1;
  return static_cast<std::uint32_t>(price) * (isSecondFusion ? variables.FUSE2_RESOURCES_MOD : 1);
}

std::array<std::uint32_t, 3> clanWarPowers(const InventoryCardSKU& kind, std::uint32_t level,
                                           std::uint32_t limit_bonus, std::uint32_t league) {
  const bool isAdmitted = kind.tier <= league + 1;
  if (!isAdmitted) return {};

  if (const InventoryUnitCardSKU* sku = asUnit(kind)) {
    InventoryUnitCard card(*sku);
    card.setLevel(level);
    const std::uint32_t copies = sku->limit + limit_bonus;
    return {card.cornersPower() * copies, 0, 0};  // the sum of its four values, for each copy
  }
  if (const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind)) {
    return {0, spell->spell_power + level, 0};
  }
  const auto* weapon = dynamic_cast<const InventoryWeaponCardSKU*>(&kind);
  return {0, 0, weapon ? weapon->power + level : 0};
}

}  // namespace lobby
