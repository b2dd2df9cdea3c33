// Achievements: eight categories, each in three tiers. Bit 3c + t of a player's mask is tier t of category c.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "core/language.h"

namespace lobby {

struct AchievementCategory {
  core::Plural ru, en;  // what is counted; empty if `needs_mine_level`
  std::array<core::Text, 3> tier_titles;
  std::string_view picture;       // start of the picture's name; the tier follows, as in "asset_chest_01_png"
  std::string_view service;       // start of the platform's id; the tier follows, as in "ACH_GATHERER_1"
  bool needs_mine_level = false;  // the threshold is a level of mines, not a number

  // What the player has to do, such as "5 DUELS"
  std::string caption(const core::Language& language, std::uint32_t threshold) const;
  std::string tier_icon(std::uint32_t tier) const;  // the picture's name
  std::string Steam_id(std::uint32_t tier) const;   // the platform's id of the achievement
};

// Views and rewards arrange the achievements in six rows of four: one row for each tier of the first four
// categories, then one for each tier of the others.
struct AchievementsSet {
  static constexpr std::uint32_t ACHIEVEMENTS_NUM = 24, TIERS = 3, COLUMNS = 4;
  enum Category { GATHERER, COLLECTOR, ENCHANTER, BUILDER, DUELIST, RAIDER, HUNTER, WALKER };

  static const std::array<AchievementCategory, WALKER + 1> all_categories;
  static constexpr std::array<core::Text, 6> row_titles{{{"вымпелы", "pennants"},
                                                         {"флаги", "flags"},
                                                         {"знамена", "banners"},
                                                         {"значки", "badges"},
                                                         {"медали", "medals"},
                                                         {"ордена", "insignia"}}};

  static std::uint32_t bitOf(std::uint32_t category, std::uint32_t tier) { return TIERS * category + tier; }
  static const AchievementCategory& GetCategory(std::uint32_t bit_index) {
    return all_categories.at(bit_index / TIERS);
  }
  static std::uint32_t GetTier(std::uint32_t bit_index) { return bit_index % TIERS; }
  // Once the reward of an achievement has been collected, the player owns an item with this id.
  static std::string rewardID(std::uint32_t row, std::uint32_t column);
  // Returns the id of the item that players own once they have collected an achievement's reward. `bit_index`
  // is the achievement's bit in their masks.
  static std::string rewardOf(std::uint32_t bit_index);
};

}  // namespace lobby
