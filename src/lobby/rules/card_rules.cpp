/*
 * Computes from a card's catalogue entry, its level and the server's variables what the card may
 * do, cost and contribute. Nothing is kept between calls, so callers pass in the level, workshop
 * and league each time. A unit's highest level comes from a server variable, a support card's from
 * its tier. Upgrades are checked in a chain: cardUpgrade asks upgradeAvailable, which in turn
 * compares the level with cardMaxLevel.
 */
#include "lobby/rules/card_rules.h"

#include <algorithm>

#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/server_variables.h"
#include "platform/static_config.h"

namespace lobby {

std::uint32_t highestTierIn(std::uint32_t league) {
  return league + 1;  // leagues count from 0, tiers from 1
}

static bool isUnit(const InventoryCardSKU& card) { return card.category() == CardCategoryType::UNIT; }

// Special cards get the arsenal too, although upgradeAvailable rejects them at any workshop level.
const char* workshopOf(const InventoryCardSKU& card) {
  return isUnit(card) ? BuildingType::SMITH : BuildingType::ARSENAL;
}

std::uint32_t supportCardMaxLevel(std::uint32_t tier) { return tier; }

std::uint32_t cardMaxLevel(const ServerVariables& variables, const InventoryCardSKU& card) {
  const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&card);
  if (!unit) return supportCardMaxLevel(card.tier);

  const std::uint32_t highest_corner = std::ranges::max(unit->default_corners);
  if (highest_corner == 0) return 0;  // upgrades would change nothing, since they only raise corners above 0

  const std::int32_t num_levels = variables.MAX_UNIT_CARD_LEVEL;
  const std::int32_t highest_level = num_levels - 1;  // levels count from 0
  // Without the lower bound, a configured count of 0 would give -1, which the cast turns into
  // 4294967295. A count of 10 gives 9.
  return static_cast<std::uint32_t>(std::max(highest_level, 0));
}

std::uint32_t altarMaxLevel(const ServerVariables& variables) {
  // With 10 normal and 5 extra levels the result is 14, where cardMaxLevel stops at 9.
  const std::int32_t num_levels = variables.MAX_UNIT_CARD_LEVEL + platform::StaticConfig::MAX_UNIT_OVERLEVEL;
  return static_cast<std::uint32_t>(num_levels - 1);  // levels count from 0
}

bool upgradeAvailable(const ServerVariables& variables, const InventoryCardSKU& card, std::uint32_t level,
                      std::optional<std::uint32_t> workshop_level) {
  const bool has_levels = card.category() != CardCategoryType::SPECIAL;
  if (!has_levels) return false;
  if (!workshop_level) return false;  // the player hasn't built the workshop

  const std::uint32_t highest_tier = *workshop_level + 1;  // levels count from 0, tiers from 1
  if (card.tier > highest_tier) return false;
  // The comparison is strict because an upgrade leads to level + 1: a support card of tier 3 can
  // be upgraded at level 2, but not at 3.
  return level < cardMaxLevel(variables, card);
}

CardUpgrade cardUpgrade(const ServerVariables& variables, const InventoryCardSKU& card, std::uint32_t level,
                        std::optional<std::uint32_t> workshop_level) {
  CardUpgrade upgrade;
  // Both chances are filled in even if no upgrade is possible; only the price then stays 0.
  upgrade.downgrade_chance = variables.CardDowngradeChance(card.tier, level);
  const bool is_possible = upgradeAvailable(variables, card, level, workshop_level);
  if (isUnit(card)) {
    upgrade.chance = variables.UnitCardUpgradeChance(level, card.fused);
    if (is_possible) upgrade.price = variables.UnitCardUpgradePrice(card.tier, card.subtier, level);
    if (card.tierless()) upgrade.catalysts = level + 1;  // other cards need one catalyst at all levels
  } else {
    upgrade.chance = variables.SupportCardUpgradeChance(level);
    if (is_possible) upgrade.price = variables.SupportCardUpgradePrice(card.tier, level);
  }
  return upgrade;
}

std::uint32_t catalysedChance(const ServerVariables& variables, std::uint32_t chance,
                              std::uint32_t clan_bonus) {
  const auto catalyst_bonus = static_cast<std::uint32_t>(variables.CATALYST_EFFECT);
  // The bonuses are percentage points, not factors: 70 + 20 + 15 makes 105, which is cut to 100.
  const std::uint32_t percent = chance + catalyst_bonus + clan_bonus;
  return std::min(percent, 100u);
}

std::uint32_t raiseLimitPrice(const InventoryCardSKU& card) {
  const bool is_fused_unit = isUnit(card) && card.fused;
  if (!is_fused_unit) return card.tier;

  const std::uint32_t num_fusions = card.subtier;  // 1 for SUBTIER_FUSE1, 2 for SUBTIER_FUSE2
  // A unit of tier 3 costs 5 runes after one fusion and 7 after two, against 3 for an unfused one.
  return card.tier + 2 * num_fusions;
}

std::uint32_t fusingPrice(const ServerVariables& variables, const InventoryCardSKU& card) {
  // The tier must be at least 1, as 0 would wrap around to a huge row.
  const std::uint32_t row = card.tier - 1;  // the laboratory's table lists these prices by tier
  const std::int32_t table_price =
      variables.buildingValue(BuildingType::ALCHEMYLAB, row, ServerVariables::FUSING_PRICE);
  const auto price = static_cast<std::uint32_t>(table_price);

  const bool is_second_fusion = card.subtier > CardSubtierType::SUBTIER_FUSE1;
  if (is_second_fusion) return price * variables.FUSE2_RESOURCES_MOD;
  return price;
}

std::array<std::uint32_t, 3> clanWarPowers(const InventoryCardSKU& card, std::uint32_t level,
                                           std::uint32_t limit_bonus, std::uint32_t league) {
  const std::uint32_t highest_tier = highestTierIn(league);
  if (card.tier > highest_tier) return {};

  if (const auto* sku = dynamic_cast<const InventoryUnitCardSKU*>(&card)) {
    InventoryUnitCard unit(*sku);
    unit.setLevel(level);
    const std::uint32_t copies = sku->limit + limit_bonus;  // as many as a deck can contain
    // A corner power of 20 with a limit of 2 and a bonus of 1 adds 60. Spells and weapons below
    // ignore the limit and count once.
    const std::uint32_t power = unit.cornersPower() * copies;
    return {/*units=*/power, /*spells=*/0, /*weapons=*/0};
  }
  if (const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&card)) {
    const std::uint32_t power = spell->spell_power + level;
    return {/*units=*/0, /*spells=*/power, /*weapons=*/0};
  }
  if (const auto* weapon = dynamic_cast<const InventoryWeaponCardSKU*>(&card)) {
    const std::uint32_t power = weapon->power + level;
    return {/*units=*/0, /*spells=*/0, /*weapons=*/power};
  }
  return {};  // special cards have no power
}

}  // namespace lobby
