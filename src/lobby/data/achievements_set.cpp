/*
 * Holds the fixed table of achievement categories and derives texts and identifiers from it. A
 * category has three tiers, and its picture and service names are only prefixes, to which the
 * methods append a tier number that starts at 1. Rewards are addressed by row and column instead,
 * and `rewardOf` calculates both from the index of an achievement's bit.
 */
#include "lobby/data/achievements_set.h"

#include "platform/static_config.h"

namespace lobby {

// An entry contains the condition in Russian and English, whether it counts levels, the names of
// the three tiers from lowest to highest, and the two prefixes. The array's size is part of its
// type, so a ninth entry doesn't compile until the 8 is changed here and in the declaration.
const std::array<AchievementCategory, 8> AchievementsSet::all_categories{{
    {{"%1 ЛАРЦОВ", "%1 TROPHIES"},
     false,
     {{{"Вымпел Собирателя", "Looter Stripe"},
       {"Флаг Собирателя", "Looter Flag"},
       {"Знамя Собирателя", "Looter Banner"}}},
     "asset_chest_0",
     "ACH_GATHERER_"},
    {{"%1 БУСТЕРОВ", "%1 BOOSTERS"},
     false,
     {{{"Вымпел Коллекционера", "Collector Stripe"},
       {"Флаг Коллекционера", "Collector Flag"},
       {"Знамя Коллекционера", "Collector Banner"}}},
     "asset_booster_0",
     "ACH_COLLECTOR_"},
    {{"%1 АПГРЕЙДОВ", "%1 UPGRADES"},
     false,
     {{{"Вымпел Зачаровщика", "Enchanter Stripe"},
       {"Флаг Зачаровщика", "Enchanter Flag"},
       {"Знамя Зачаровщика", "Enchanter Banner"}}},
     "asset_enchant_0",
     "ACH_ENCHANTER_"},
    {{"ШАХТЫ %1ур.", "MINES %1 lvl."},
     true,
     {{{"Вымпел Строителя", "Miner Stripe"},
       {"Флаг Строителя", "Miner Flag"},
       {"Знамя Строителя", "Miner Banner"}}},
     "asset_builder_0",
     "ACH_BUILDER_"},
    {{"%1 ДУЭЛЕЙ", "%1 DUELS"},
     false,
     {{{"Значок Дуэлянта", "Duelist Badge"},
       {"Медаль Дуэлянта", "Duelist Medal"},
       {"Орден Дуэлянта", "Duelist Insignia"}}},
     "asset_duelist_0",
     "ACH_DUELIST_"},
    {{"%1 РЕЙДОВ", "%1 RAIDS"},
     false,
     {{{"Значок Рейдера", "Raider Badge"},
       {"Медаль Рейдера", "Raider Medal"},
       {"Орден Рейдера", "Raider Insignia"}}},
     "asset_raider_0",
     "ACH_RAIDER_"},
    {{"%1 БОССОВ", "%1 BOSSES"},
     false,
     {{{"Значок Охотника", "Hunter Badge"},
       {"Медаль Охотника", "Hunter Medal"},
       {"Орден Охотника", "Hunter Insignia"}}},
     "asset_hunter_0",
     "ACH_HUNTER_"},
    {{"%1 ПОРТАЛОВ", "%1 PORTALS"},
     false,
     {{{"Значок Ходока", "Searcher Badge"},
       {"Медаль Ходока", "Searcher Medal"},
       {"Орден Ходока", "Searcher Insignia"}}},
     "asset_portal_0",
     "ACH_WALKER_"},
}};

// Levels are shown one higher than the threshold: with 4, the mines' caption gets 5, while the
// duels' caption gets 4.
std::string AchievementCategory::caption(const core::Language& language, std::uint32_t threshold) const {
  return language.tr(condition, {threshold + (counts_levels ? 1 : 0)});
}
// `tier` counts from 0 but the pictures from 1: tier 0 of the first category gives
// "asset_chest_01_png".
std::string AchievementCategory::tier_icon(std::uint32_t tier) const {
  return std::string(picture) + std::to_string(tier + 1) + "_png";
}
// Shifts the tier in the same way: tier 2 of the first category gives "ACH_GATHERER_3".
std::string AchievementCategory::Steam_id(std::uint32_t tier) const {
  return std::string(service) + std::to_string(tier + 1);
}

// The underscore keeps the numbers apart; without it, row 1, column 12 and row 11, column 2 would
// give the same ID.
std::string AchievementsSet::rewardID(std::uint32_t row, std::uint32_t column) {
  return platform::StaticConfig::ACHIEVEMENT_REWARD_ID + std::to_string(row) + "_" + std::to_string(column);
}
// Three successive bits belong to one category. Four categories stand side by side, and the next
// four begin three rows further down. Bit 13, for example, is in category 4, so its column is 0
// and its row is 3 plus its tier.
std::string AchievementsSet::rewardOf(std::uint32_t bit_index) {
  const std::uint32_t category = bit_index / 3;
  return rewardID(GetTier(bit_index) + 3 * (category / 4), category % 4);
}

}  // namespace lobby
