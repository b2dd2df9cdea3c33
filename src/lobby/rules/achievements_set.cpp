#include "lobby/rules/achievements_set.h"

#include "platform/static_config.h"

namespace lobby {

constexpr std::array<AchievementCategory, AchievementsSet::WALKER + 1> AchievementsSet::all_categories{{
    {{"ЛАРЕЦ", "ЛАРЦА", "ЛАРЦОВ"},
     {"TROPHY", "TROPHIES", "TROPHIES"},
     {{{"Вымпел Собирателя", "Looter Pennant"},
       {"Флаг Собирателя", "Looter Flag"},
       {"Знамя Собирателя", "Looter Banner"}}},
     "asset_chest_0",
     "ACH_GATHERER_"},
    {{"БУСТЕР", "БУСТЕРА", "БУСТЕРОВ"},
     {"BOOSTER", "BOOSTERS", "BOOSTERS"},
     {{{"Вымпел Коллекционера", "Collector Pennant"},
       {"Флаг Коллекционера", "Collector Flag"},
       {"Знамя Коллекционера", "Collector Banner"}}},
     "asset_booster_0",
     "ACH_COLLECTOR_"},
    {{"АПГРЕЙД", "АПГРЕЙДА", "АПГРЕЙДОВ"},
     {"UPGRADE", "UPGRADES", "UPGRADES"},
     {{{"Вымпел Зачаровщика", "Enchanter Pennant"},
       {"Флаг Зачаровщика", "Enchanter Flag"},
       {"Знамя Зачаровщика", "Enchanter Banner"}}},
     "asset_enchant_0",
     "ACH_ENCHANTER_"},
    {{},
     {},
     {{{"Вымпел Строителя", "Miner Pennant"},
       {"Флаг Строителя", "Miner Flag"},
       {"Знамя Строителя", "Miner Banner"}}},
     "asset_builder_0",
     "ACH_BUILDER_",
     /*needs_mine_level=*/true},
    {{"ДУЭЛЬ", "ДУЭЛИ", "ДУЭЛЕЙ"},
     {"DUEL", "DUELS", "DUELS"},
     {{{"Значок Дуэлянта", "Duelist Badge"},
       {"Медаль Дуэлянта", "Duelist Medal"},
       {"Орден Дуэлянта", "Duelist Insignia"}}},
     "asset_duelist_0",
     "ACH_DUELIST_"},
    {{"РЕЙД", "РЕЙДА", "РЕЙДОВ"},
     {"RAID", "RAIDS", "RAIDS"},
     {{{"Значок Рейдера", "Raider Badge"},
       {"Медаль Рейдера", "Raider Medal"},
       {"Орден Рейдера", "Raider Insignia"}}},
     "asset_raider_0",
     "ACH_RAIDER_"},
    {{"БОСС", "БОССА", "БОССОВ"},
     {"BOSS", "BOSSES", "BOSSES"},
     {{{"Значок Охотника", "Hunter Badge"},
       {"Медаль Охотника", "Hunter Medal"},
       {"Орден Охотника", "Hunter Insignia"}}},
     "asset_hunter_0",
     "ACH_HUNTER_"},
    {{"ПОРТАЛ", "ПОРТАЛА", "ПОРТАЛОВ"},
     {"PORTAL", "PORTALS", "PORTALS"},
     {{{"Значок Ходока", "Searcher Badge"},
       {"Медаль Ходока", "Searcher Medal"},
       {"Орден Ходока", "Searcher Insignia"}}},
     "asset_portal_0",
     "ACH_WALKER_"},
}};
static_assert(!AchievementsSet::all_categories.back().picture.empty());

std::string AchievementCategory::caption(const core::Language& language, std::uint32_t threshold) const {
  if (needs_mine_level) {
    const std::uint32_t shown_level = threshold + 1;  // levels count from 0, but players see them from 1
    return language.tr("ШАХТЫ УР. %1", "MINES LVL. %1", {shown_level});
  }
  const auto count = static_cast<std::int32_t>(threshold);
  return language.trCount(count, ru, en);  // such as "5 DUELS"
}

std::string AchievementCategory::tier_icon(std::uint32_t tier) const {
  const std::string number = std::to_string(tier + 1);
  return std::string(picture) + number + "_png";  // such as "asset_chest_01_png"
}

std::string AchievementCategory::Steam_id(std::uint32_t tier) const {
  const std::string number = std::to_string(tier + 1);
  return std::string(service) + number;  // such as "ACH_GATHERER_1"
}

std::string AchievementsSet::rewardID(std::uint32_t row, std::uint32_t column) {
  const std::string place = std::to_string(row) + "_" + std::to_string(column);
  return platform::StaticConfig::ACHIEVEMENT_REWARD_ID + place;  // such as "ar3_0"
}

std::string AchievementsSet::rewardOf(std::uint32_t bit_index) {
  const std::uint32_t category = bit_index / TIERS;
  const std::uint32_t tier = GetTier(bit_index);

  // The first four categories share the rows 0 to 2, one for each tier. The other four share the rows 3 to 5.
  const std::uint32_t group = category / COLUMNS;
  const std::uint32_t row = group * TIERS + tier;
  const std::uint32_t column = category % COLUMNS;
  return rewardID(row, column);
}

}  // namespace lobby
