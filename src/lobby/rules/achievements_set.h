// Achievements: eight categories, each in three tiers. Players earn an achievement, and then collect its
// reward.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/language.h"

namespace lobby {

struct AchievementCategory {
  core::Plural ru = {}, en = {};  // what is counted, such as duels; empty if `needs_mine_level`
  std::array<core::Text, 3> tier_titles;
  std::string_view picture;       // start of the picture's name; the tier follows, as in "asset_chest_01_png"
  std::string_view service;       // start of its id on the platform; the tier follows, as in "ACH_GATHERER_1"
  bool needs_mine_level = false;  // the threshold is a level of mines, not a number

  // What the player has to do, such as "5 DUELS"
  std::string caption(const core::Language& language, std::uint32_t threshold) const;
  std::string tierIcon(std::uint32_t tier) const;  // the picture's name
  std::string steamId(std::uint32_t tier) const;   // the achievement's id on the platform
};

struct AchievementsSet {
  enum Category { GATHERER, COLLECTOR, ENCHANTER, BUILDER, DUELIST, RAIDER, HUNTER, WALKER };
  static const std::array<AchievementCategory, WALKER + 1> all_categories;
  static constexpr std::uint32_t TIERS = 3, ACHIEVEMENTS_NUM = TIERS * (WALKER + 1);

  // Each achievement is a bit in the players' masks: first the three tiers of the first category, and so on.
  static std::uint32_t bitOf(std::uint32_t category, std::uint32_t tier) { return TIERS * category + tier; }
  static const AchievementCategory& GetCategory(std::uint32_t bit_index) {
    return all_categories.at(bit_index / TIERS);
  }
  static std::uint32_t GetTier(std::uint32_t bit_index) { return bit_index % TIERS; }

  // Players see the achievements in six rows of four: one row for each tier of the first four categories,
  // then one for each tier of the others.
  static constexpr std::uint32_t COLUMNS = 4;
  static constexpr std::array<core::Text, 6> row_titles{{{"вымпелы", "pennants"},
                                                         {"флаги", "flags"},
                                                         {"знамена", "banners"},
                                                         {"значки", "badges"},
                                                         {"медали", "medals"},
                                                         {"ордена", "insignia"}}};
  static_assert(row_titles.size() * COLUMNS == ACHIEVEMENTS_NUM, "players can't see all achievements");
  static_assert(ACHIEVEMENTS_NUM <= 32, "the players' masks have 32 bits");

  // Players who have collected an achievement's reward own an item that says so. These return the item's id.
  static std::string rewardOf(std::uint32_t bit_index);
  static std::string rewardAt(std::uint32_t row, std::uint32_t column);
};

}  // namespace lobby
