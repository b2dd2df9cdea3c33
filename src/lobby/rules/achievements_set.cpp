/*
 * Holds the fixed table of achievement categories and turns a category, tier or bit index into the
 * texts and ids that belong to it. An achievement's bit index is split into a category, which
 * selects a table entry, and a tier counted from 0. The entry then builds its caption, picture
 * name and platform id from its own fields. Reward ids don't use the table: they come from the
 * achievement's place in the grid of six rows and four columns. Nothing here changes state.
 */
#include "lobby/rules/achievements_set.h"

#include "platform/static_config.h"

namespace lobby {

// The entries must stay in the order of `Category`, because `GetCategory` finds them by position:
// bit 13 gives 13 / 3 = 4, the duels. Moving an entry would give its bits in the players' masks
// another meaning.
constexpr std::array<AchievementCategory, AchievementsSet::WALKER + 1> AchievementsSet::all_categories{{
    {.ru = {"ЛАРЕЦ", "ЛАРЦА", "ЛАРЦОВ"},
     .en = {"TROPHY", "TROPHIES", "TROPHIES"},
     .tier_titles = {{{"Вымпел Собирателя", "Looter Pennant"},
                      {"Флаг Собирателя", "Looter Flag"},
                      {"Знамя Собирателя", "Looter Banner"}}},
     .picture = "asset_chest_0",
     .service = "ACH_GATHERER_"},
    {.ru = {"БУСТЕР", "БУСТЕРА", "БУСТЕРОВ"},
     .en = {"BOOSTER", "BOOSTERS", "BOOSTERS"},
     .tier_titles = {{{"Вымпел Коллекционера", "Collector Pennant"},
                      {"Флаг Коллекционера", "Collector Flag"},
                      {"Знамя Коллекционера", "Collector Banner"}}},
     .picture = "asset_booster_0",
     .service = "ACH_COLLECTOR_"},
    {.ru = {"АПГРЕЙД", "АПГРЕЙДА", "АПГРЕЙДОВ"},
     .en = {"UPGRADE", "UPGRADES", "UPGRADES"},
     .tier_titles = {{{"Вымпел Зачаровщика", "Enchanter Pennant"},
                      {"Флаг Зачаровщика", "Enchanter Flag"},
                      {"Знамя Зачаровщика", "Enchanter Banner"}}},
     .picture = "asset_enchant_0",
     .service = "ACH_ENCHANTER_"},
    {.tier_titles = {{{"Вымпел Строителя", "Miner Pennant"},
                      {"Флаг Строителя", "Miner Flag"},
                      {"Знамя Строителя", "Miner Banner"}}},
     .picture = "asset_builder_0",
     .service = "ACH_BUILDER_",
     .needs_mine_level = true},
    {.ru = {"ДУЭЛЬ", "ДУЭЛИ", "ДУЭЛЕЙ"},
     .en = {"DUEL", "DUELS", "DUELS"},
     .tier_titles = {{{"Значок Дуэлянта", "Duelist Badge"},
                      {"Медаль Дуэлянта", "Duelist Medal"},
                      {"Орден Дуэлянта", "Duelist Insignia"}}},
     .picture = "asset_duelist_0",
     .service = "ACH_DUELIST_"},
    {.ru = {"РЕЙД", "РЕЙДА", "РЕЙДОВ"},
     .en = {"RAID", "RAIDS", "RAIDS"},
     .tier_titles = {{{"Значок Рейдера", "Raider Badge"},
                      {"Медаль Рейдера", "Raider Medal"},
                      {"Орден Рейдера", "Raider Insignia"}}},
     .picture = "asset_raider_0",
     .service = "ACH_RAIDER_"},
    {.ru = {"БОСС", "БОССА", "БОССОВ"},
     .en = {"BOSS", "BOSSES", "BOSSES"},
     .tier_titles = {{{"Значок Охотника", "Hunter Badge"},
                      {"Медаль Охотника", "Hunter Medal"},
                      {"Орден Охотника", "Hunter Insignia"}}},
     .picture = "asset_hunter_0",
     .service = "ACH_HUNTER_"},
    {.ru = {"ПОРТАЛ", "ПОРТАЛА", "ПОРТАЛОВ"},
     .en = {"PORTAL", "PORTALS", "PORTALS"},
     .tier_titles = {{{"Значок Ходока", "Searcher Badge"},
                      {"Медаль Ходока", "Searcher Medal"},
                      {"Орден Ходока", "Searcher Insignia"}}},
     .picture = "asset_portal_0",
     .service = "ACH_WALKER_"},
}};
// The enum fixes the array's size, so a forgotten entry would still compile and leave an empty one
// at the end. This check catches that.
static_assert(!AchievementsSet::all_categories.back().picture.empty());

// For mines, `ru` and `en` are empty, so that case has to return before the plural forms are used.
std::string AchievementCategory::caption(const core::Language& language, std::uint32_t threshold) const {
  if (needs_mine_level) {
    const std::uint32_t shown_level = threshold + 1;  // levels count from 0, but players see them from 1
    return language.tr("ШАХТЫ УР. %1", "MINES LVL. %1", {shown_level});
  }
  const auto count = static_cast<std::int32_t>(threshold);
  return language.trCount(count, ru, en);  // such as "5 DUELS"
}

// `picture` already ends in "0", so the appended number completes a two-digit one: tier 2 gives
// "03".
std::string AchievementCategory::tierIcon(std::uint32_t tier) const {
  const std::string number = std::to_string(tier + 1);
  return std::string(picture) + number + "_png";  // such as "asset_chest_01_png"
}

std::string AchievementCategory::steamId(std::uint32_t tier) const {
  const std::string number = std::to_string(tier + 1);
  return std::string(service) + number;  // such as "ACH_GATHERER_1"
}

// `AllItemsDatabase` registers its reward items through this same function, so the ids looked up
// and the ids in the catalogue can't drift apart.
std::string AchievementsSet::rewardAt(std::uint32_t row, std::uint32_t column) {
  const std::string place = std::to_string(row) + "_" + std::to_string(column);
  return platform::StaticConfig::ACHIEVEMENT_REWARD_ID + place;  // such as "ar3_0"
}

// Bit 16 is category 5, tier 1, which gives group 1, row 1 * 3 + 1 = 4 and column 5 % 4 = 1, so
// the id ends in "4_1". The index must be below `ACHIEVEMENTS_NUM`; 24 would already give row 6,
// which the grid doesn't have.
std::string AchievementsSet::rewardOf(std::uint32_t bit_index) {
  const std::uint32_t category = bit_index / TIERS;
  const std::uint32_t tier = GetTier(bit_index);
  // The first four categories share the rows 0 to 2, one for each tier. The other four share the rows 3 to 5.
  const std::uint32_t group = category / COLUMNS;
  const std::uint32_t row = group * TIERS + tier;
  const std::uint32_t column = category % COLUMNS;
  return rewardAt(row, column);
}

}  // namespace lobby
