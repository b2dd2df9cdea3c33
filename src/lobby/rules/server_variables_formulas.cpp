// What follows from the variables: prices, chances and durations
#include <algorithm>
#include <cmath>

#include "core/numbers.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/server_variables.h"

namespace lobby {

// Rounds a formula's result down, and limits it to the range from 0 to two billion.
static std::uint32_t toWholeNumber(double value) {
  // std::pow in upgradePrice returns NaN for a negative base with a fractional exponent. Testing
  // `value <= 0` instead would let it through to the cast.
  const bool is_positive = value > 0;  // false for NaN
  if (!is_positive) return 0;
  // The limit comes before the cast, since converting a double that doesn't fit the integer type
  // is undefined behavior. Infinity becomes two billion as well.
  return static_cast<std::uint32_t>(std::min(value, 2e9));
}

// The price of a card's upgrade is a power: the tier determines its base, the level its exponent.
static double upgradePrice(const ServerVariables::Numbers& coefficients, unsigned tier, unsigned level) {
  // Coefficients missing from a short list count as 0. An empty list thus gives 0 to the power of
  // 0, which is 1, so the price isn't zero.
  const double base_at_tier_0 = ServerVariables::itemOrZero(coefficients, 0);
  const double base_per_tier = ServerVariables::itemOrZero(coefficients, 1);
  const double base = base_at_tier_0 + tier * base_per_tier;

  const double exponent_at_level_0 = ServerVariables::itemOrZero(coefficients, 2);
  const double more_at_level_9 = ServerVariables::itemOrZero(coefficients, 3);
  // Dividing by 9.0 keeps the fraction; with whole numbers, levels 1 to 8 would all count as 0.
  // With coefficients 10, 5, 1.5 and 0.9, tier 2 at level 3 has the base 20 and the exponent 1.8,
  // which makes about 219.7.
  const double exponent = exponent_at_level_0 + level / 9.0 * more_at_level_9;
  return std::pow(base, exponent);
}

// Returns the chance of a card's upgrade in percent. It falls with each level, but never below 1%.
static std::uint32_t upgradeChance(const ServerVariables::Numbers& coefficients, unsigned level,
                                   double reduction) {
  const double percent_at_level_5 = ServerVariables::itemOrZero(coefficients, 0);
  const double more_at_level_0 = ServerVariables::itemOrZero(coefficients, 1);
  // Level 0 adds the whole coefficient and level 5 nothing. With 40 and 52, level 2 adds 31.2, so
  // the chance is 71.2 and is rounded up to 72.
  const double more_at_this_level = more_at_level_0 * (1 - level / 5.0);  // negative above level 5
  const double percent = percent_at_level_5 + more_at_this_level - reduction;
  // A negative result becomes 0 here instead of wrapping around, and the minimum below then lifts
  // it to 1.
  const std::uint32_t whole_percent = toWholeNumber(std::ceil(percent));
  return std::max(1u, whole_percent);
}

std::uint32_t ServerVariables::UnitCardUpgradePrice(unsigned tier, unsigned subtier, unsigned level) const {
  double price = 0;
  // Without this case, tier 0 would get the smallest base and so the lowest price. The subtier has
  // no effect on these cards.
  const bool is_tierless = tier == 0;
  if (is_tierless) {
    constexpr unsigned substitute_tier = 7;  // makes them more expensive than the highest tier, 5
    price = upgradePrice(FORMULA_UPGRADE_UNIT, substitute_tier, level);
  } else {
    // `upgradePrice` uses the formula's first four numbers. The fifth one makes fused units more expensive.
    const double increase_per_subtier = itemOrZero(FORMULA_UPGRADE_UNIT, 4);
    // With 0.25 as the fifth number, subtier 2 costs 1.5 times as much. Subtier 0 or a missing
    // fifth number leaves the price as it is.
    const double factor = 1 + subtier * increase_per_subtier;
    price = upgradePrice(FORMULA_UPGRADE_UNIT, tier, level) * factor;
  }
  // The fraction is dropped first: 219.7 becomes 219 and then 220, while 220.9 stays at 220.
  return core::snap_up(toWholeNumber(price), 5);  // rounds up to a multiple of 5
}

std::uint32_t ServerVariables::SupportCardUpgradePrice(unsigned tier, unsigned level) const {
  // Not rounded to a multiple of 5 as for units: 219.7 becomes 219.
  return toWholeNumber(upgradePrice(FORMULA_UPGRADE_SUPPORT, tier, level));
}

std::uint32_t ServerVariables::UnitCardUpgradeChance(unsigned level, bool fused) const {
  // Taken off before the rounding and the minimum, so a fused card with 4% left still gets 1%.
  const double reduction = fused ? 5 : 0;  // percentage points
  return upgradeChance(FORMULA_UPGRADE_UNIT_PERC, level, reduction);
}

std::uint32_t ServerVariables::SupportCardUpgradeChance(unsigned level) const {
  return upgradeChance(FORMULA_UPGRADE_SUPPORT_PERC, level, /*reduction=*/0);
}

std::uint32_t ServerVariables::CardDowngradeChance(unsigned tier, unsigned level) const {
  // A level or tier beyond its list makes the chance 0. Otherwise 25 percent with a factor of 0.5
  // gives 12. VIP and catalysts aren't known here, so the caller has to consider them.
  const std::uint32_t percent = itemOrZero(CARD_DOWNGRADE_CHANCES, level);
  const double factor = itemOrZero(CARD_DOWNGRADE_TIERS, tier);
  return toWholeNumber(percent * factor);
}

std::uint32_t ServerVariables::UnitCardSkillUnlockEmeraldsPrice(unsigned tier, unsigned paid_tomes) const {
  const double price_in_tomes = tier;  // one tome for each tier
  // Computed as double because the difference can be negative: 5 paid tomes for tier 3 give -2 and
  // a price of 0, where unsigned numbers would wrap to about four billion.
  const double missing_tomes = price_in_tomes - paid_tomes;
  return toWholeNumber(missing_tomes * UNIT_SKILL_PRICE_PER_TIER);
}

const BuildingUpgradeInfo* ServerVariables::buildingUpgrade(std::string_view id, unsigned level) const {
  const auto found = buildings_upgrade_info.find(id);
  if (found == buildings_upgrade_info.end()) return nullptr;
  const std::vector<BuildingUpgradeInfo>& upgrades = found->second;
  if (level >= upgrades.size()) return nullptr;  // the building has reached its highest level
  // Points into the table, so don't keep it after the variables are replaced.
  return &upgrades[level];
}

std::int32_t ServerVariables::buildingValue(std::string_view id, unsigned row, unsigned column) const {
  const auto found = buildings_config_info.find(id);
  if (found == buildings_config_info.end()) return 0;
  const std::vector<std::vector<std::int32_t>>& rows = found->second;
  if (row >= rows.size()) return 0;
  // Rows may differ in length, so the column is checked as well. A 0 can be a real value or a
  // missing one; buildingRows tells whether the row exists.
  return itemOrZero(rows[row], column);
}

unsigned ServerVariables::buildingRows(std::string_view id) const {
  const auto found = buildings_config_info.find(id);
  if (found == buildings_config_info.end()) return 0;
  return static_cast<unsigned>(found->second.size());
}

std::uint32_t ServerVariables::mineYield(std::string_view id, unsigned level, unsigned occupied_slots) const {
  const std::int32_t yield_of_empty_mine = buildingValue(id, level);
  const double percent = 100.0 + occupied_slots * BUILDING_MINE_MINER_EFFECT;
  // Multiplying before dividing keeps whole numbers exact, so rounding down loses nothing. With an
  // effect of 10, three occupied slots raise 200 to 260.
  return toWholeNumber(yield_of_empty_mine * percent / 100);
}

double ServerVariables::mineMinutes(std::string_view id, unsigned level,
                                    std::optional<unsigned> masonry) const {
  const std::int32_t minutes = buildingValue(id, level, MINE_MINUTES);
  // Level 0 still reads the first row of the masonry's table; only an unset level means no saving.
  const std::int32_t percent_saved = masonry ? buildingValue(ClanBuildingType::MASONRY, *masonry) : 0;
  // The limits keep the time from becoming negative or longer than in the table. Saving 15 percent
  // of 30 minutes leaves 25.5, which isn't rounded.
  const std::int32_t percent_left = 100 - std::clamp(percent_saved, 0, 100);
  return minutes * percent_left / 100.0;
}

std::uint32_t ServerVariables::earnedCoins(std::uint32_t reward, std::uint32_t rank, bool vip,
                                           bool in_duel) const {
  const std::size_t highest_rank = military_rank_softcurrency_mod.size() - 1;
  // A rank beyond the table gets the bonus of the highest one instead of reading past the array.
  const std::size_t known_rank = std::min<std::size_t>(rank, highest_rank);
  const std::uint32_t rank_bonus = military_rank_softcurrency_mod[known_rank];  // percent
  // Rounded down before VIP is applied: 55 coins with a rank bonus of 12 percent make 61.
  const double coins = std::floor(reward * (100.0 + rank_bonus) / 100);
  if (!vip) return toWholeNumber(coins);

  // The duel's percentage replaces the usual VIP bonus and is rounded up. At 20 percent, 61 coins
  // become 74; outside duels they become 61 + 30 = 91.
  if (in_duel) {
    const std::int32_t percent = 100 + vip_params.softcurrency_mod;
    return toWholeNumber(std::ceil(coins * percent / 100));
  }
  const double vip_bonus = std::floor(coins * VIP_INCOME_BONUS / 100);
  return toWholeNumber(coins + vip_bonus);
}

std::uint32_t ServerVariables::buildingUpgradeSpeedupPrice(const InventoryBuilding& building,
                                                           double now) const {
  const BuildingUpgradeInfo* upgrade = buildingUpgrade(building.sku().id, building.next_upgrade_tier());
  if (!upgrade) return 0;
  // Falling back to `now` leaves 0 seconds, for which speedupPrice returns the full price.
  const double end_time = building.upgrade_end_time.value_or(now);  // not set if no upgrade is running
  const double seconds_left = end_time - now;
  return speedupPrice(upgrade->speedup_price, upgrade->time_minutes, seconds_left);
}

std::uint32_t ServerVariables::speedupPrice(std::uint32_t full_price, std::uint32_t minutes,
                                            double seconds_left) {
  // Checking the minutes also prevents a division by zero below.
  const bool is_no_wait_running = minutes == 0 || seconds_left <= 0;
  if (is_no_wait_running) return full_price;  // what skipping the whole next wait will cost

  const double seconds_of_whole_wait = minutes * 60.0;
  const double price = full_price * seconds_left / seconds_of_whole_wait;
  // Rounding up keeps a short rest from being free: at a full price of 10 for 60 minutes, 900
  // seconds cost 2.5, so 3.
  return toWholeNumber(std::ceil(price));
}

}  // namespace lobby
