// What is fixed in this build: versions, languages, sizes, limits, and the ids of items and events.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/player_defaults.h"  // the part of StaticConfig that depends on a player

namespace platform::StaticConfig {

// The build
inline constexpr std::string_view PROJECT_ID = "pavlyte";  // part of the names of local stores and servers
// The version of the battle. Opponents and replays need the same one.
inline constexpr unsigned GAMEPLAY_VERSION = 20;
inline constexpr bool DEBUG_BUILD = false, RELEASE_BUILD = !DEBUG_BUILD;
inline constexpr bool DISABLE_TRACKING = DEBUG_BUILD;
inline constexpr bool USE_DEV_SERVLET = false;                // connects to the servers' development version
inline constexpr bool USE_FILESYSTEM_GAMEPLAY_MODULE = true;  // loads the battle module from a file
inline constexpr bool BAYEUX_DISABLE_SIGNED_TRANSPORT = false;  // messages are always signed

// Languages, in the order of the index that chooses texts
inline constexpr std::array<std::string_view, 2> SUPPORTED_LOCALIZATIONS{"ru", "en"};
inline constexpr std::string_view DEFAULT_LOCALIZATION = "en";
inline constexpr std::string_view ENFORCE_LOCALIZATION = "";  // overrides the device's language, if not ""

// Screen and timing
inline constexpr double DESIGNTIME_WIDTH = 1280, DESIGNTIME_HEIGHT = 720;
inline constexpr double DESIGNTIME_ASPECT = DESIGNTIME_WIDTH / DESIGNTIME_HEIGHT;
inline constexpr double DESIGNTIME_DPI = 96;
inline constexpr double GENERIC_PHONE_HEIGHT_CM = 14, GENERIC_TABLET_HEIGHT_CM = 24;  // heights of screens
inline constexpr double LOBBY_FRAMERATE = 30, GAMEPLAY_FRAMERATE = 60;

// Limits
inline constexpr int MAX_CHAT_HISTORY_SIZE = 15;
inline constexpr int MINERS_PER_TIER = 5;
inline constexpr int MAX_UNIT_OVERLEVEL = 3;  // extra levels that can only be gained by sacrifices
inline constexpr int MAX_TROPHY_CHEST_SLOTS = 12;
inline constexpr unsigned FREE_TROPHY_CHEST_SLOTS = 2;  // all other slots have to be bought
inline constexpr unsigned PORTAL_SEAL_SHARDS = 4;       // number of shards of each of the three seals
inline constexpr int MILITARY_RANKS_NUM = 15;           // including the lowest, which isn't an item
inline constexpr unsigned BOTPOOL_MAX_LEAGUE = 4;
inline constexpr unsigned MIN_RATING_FOR_DUEL = 0;
inline constexpr unsigned PENDING_HONOR_EXCLAMATION_THRESHOLD = 100;

// Items and events
inline constexpr char STARTER_PACK_SKU_ID[] = "starterpack";
inline constexpr char EVENT_LOTTERY[] = "lottery";
inline constexpr char EVENT_SECRETCHEST[] = "secretchest";
inline constexpr char WAREHOUSE_SLOT_ID[] = "warehouse_slot";
inline constexpr char ACHIEVEMENT_REWARD_ID[] = "ar";
inline constexpr char MILITARY_RANK_ID[] = "mrank";
inline constexpr char PORTAL_SEAL2_ID[] = "seal2";
inline constexpr char PORTAL_SEAL3_ID[] = "seal3";
inline constexpr char REFPROG_PRIZE_ID[] = "refprog";
inline constexpr char RATINGPACK_ID[] = "ratingpack";
inline constexpr char FUSE1PACK_ID[] = "fuse1pack";
inline constexpr char FUSE2PACK_ID[] = "fuse2pack";

// Battles
inline constexpr std::array<unsigned, 3> ARENA_BETS{10000, 30000, 50000};

// Returns the boards for duels in this league; none for leagues above the last one.
inline std::span<const std::string_view> battlefieldsByLeague(unsigned league) {
  // Each league uses a range of this list: higher leagues leave out easier boards and add harder ones.
  static constexpr std::string_view boards[] = {
      "l1_one_three_one", "l1_morv_4x4",   "l1_morv_5x5", "l2_b52",       "l2_crossroad",
      "l2_spidy",         "l3_boobs",      "l3_lizard",   "l3_snowflake", "l4_flower",
      "l4_hashtag",       "l4_square_4x4", "l5_swiss"};
  struct Range {
    std::size_t first, count;
  };
  static constexpr Range rangesByLeague[] = {{0, 3}, {0, 6}, {0, 9}, {2, 10}, {3, 10}};
  if (league >= std::size(rangesByLeague)) return {};
  const Range& range = rangesByLeague[league];
  return std::span(boards).subspan(range.first, range.count);
}

}  // namespace platform::StaticConfig
