/*
 * Turns progress into achievement bits in the player's user record. One entry point takes a
 * statistic's total, the other works out the lowest mine level itself; both pass a category and a
 * value to the same helper, which compares the value with that category's thresholds.
 */
#include "server/achievements.h"

#include <algorithm>
#include <limits>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/rules/achievements_set.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "server/player.h"
#include "server/rules.h"

using lobby::AchievementsSet, lobby::ItemKey, lobby::StatisticKey, lobby::UserKey;

namespace server {

// Marks the achievements of a category for which `reached` is enough, such as a number of duels. Each
// achievement is a bit of one number.
static void markReached(Player& player, std::uint32_t category, std::uint32_t reached) {
  // Starting from the saved bits means that achievements are only added: a smaller value later
  // removes none.
  std::uint32_t achieved = runtime::toUnsigned(runtime::member(player.user(), UserKey::ACHIEVEMENTS));
  const auto& thresholds = player.rules.variables.achievement_thresholds[category];
  for (std::uint32_t tier = 0; tier < thresholds.size(); ++tier) {
    const std::uint32_t bit = AchievementsSet::bitOf(category, tier);
    // Each tier is checked, so one call can mark several: with thresholds 10, 100 and 500, a value
    // of 120 marks tiers 0 and 1.
    if (reached >= thresholds[tier]) achieved |= 1u << bit;
  }
  player.user()[UserKey::ACHIEVEMENTS] = achieved;
}

void markAchievements(Player& player, std::string_view statistic, std::uint32_t total) {
  static constexpr std::pair<std::string_view, std::uint32_t> categories[] = {
      {StatisticKey::TROPHIES_GOT, AchievementsSet::GATHERER},
      {StatisticKey::BOOSTERS_GOT, AchievementsSet::COLLECTOR},
      {StatisticKey::CARD_UPGRADE_ATTEMPTS, AchievementsSet::ENCHANTER},
      {StatisticKey::DUELS_PLAYED, AchievementsSet::DUELIST},
      {StatisticKey::RAIDS_MADE, AchievementsSet::RAIDER},
      {StatisticKey::BOSS_KILLS, AchievementsSet::HUNTER},
      {StatisticKey::PORTALS_COMPLETED, AchievementsSet::WALKER}};
  for (const auto& [countedStatistic, category] : categories) {
    // A statistic outside the table matches no row and changes nothing.
    if (countedStatistic == statistic) markReached(player, category, total);
  }
}

void markBuilderAchievements(Player& player) {
  std::uint32_t lowestLevel = std::numeric_limits<std::uint32_t>::max();
  for (const std::string& mine : player.rules.items.mines) {
    const bool isBuilt = player.amountOf(mine) > 0;
    // A mine that isn't built counts as level 0, so levels 3, 5 and an unbuilt mine give 0.
    const std::uint32_t level = isBuilt ? player.itemValue(mine, ItemKey::LEVEL) : 0;
    lowestLevel = std::min(lowestLevel, level);
  }
  markReached(player, AchievementsSet::BUILDER, lowestLevel);
}

}  // namespace server
