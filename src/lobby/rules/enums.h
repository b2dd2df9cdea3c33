// Enumerations of the lobby and the server, with the names that players see. Values that are part of records
// and messages are plain numbers or texts, which a struct groups. Those that only select a tab are enum
// classes.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "core/language.h"
#include "runtime/color.h"

namespace lobby {

// Cards
struct CardElementType {
  enum : std::uint32_t { FIRE, WATER, EARTH, AIR, MAX_ELEMENTS };
  static constexpr std::array<core::Text, MAX_ELEMENTS> names{
      {{"огонь", "fire"}, {"вода", "water"}, {"земля", "earth"}, {"воздух", "air"}}};
  static constexpr std::array<runtime::Rgb, MAX_ELEMENTS> hex_colors{0xFF7A66, 0x7CC4FF, 0x9BE07A, 0xFFC066};
  static_assert(!names.back().en.empty() && hex_colors.back());
  static std::uint32_t CounterElement(std::uint32_t id);  // the opposite one: fire and water, earth and air
};

struct CardTierType {
  enum : std::uint32_t { NO_TIER, TIER1, TIER2, TIER3, TIER4, TIER5, NUM_TIERS };
  static constexpr std::array<core::Text, NUM_TIERS> tier_names{
      {{},
       {"Карты бронзовой лиги", "Bronze league cards"},
       {"Карты серебряной лиги", "Silver league cards"},
       {"Карты золотой лиги", "Gold league cards"},
       {"Карты мифриловой лиги", "Mythril league cards"},
       {"Карты бриллиантовой лиги", "Diamond league cards"}}};
  static_assert(!tier_names.back().en.empty());
  static constexpr core::Text tierless_name{"Карты завоеваний", "Conquest cards"};
  static constexpr core::Text special_card_tier_name{"Золотые карты", "Golden cards"};
};

// Families of units
struct CardSubtierType {
  enum : std::uint32_t {
    NO_SUBTIER,
    SUBTIER_FUSE1,
    SUBTIER_FUSE2,
    UNIT_SUBTIERS_NUM = 2,
    // Families of tierless units
    SUBTIER_BOSS = 100,
    SUBTIER_PORTAL,
    SUBTIER_FACTION,
    SUBTIER_LOYALTY,
    SUBTIER_EVENT
  };
  static constexpr std::array<std::uint32_t, 5> SUPERUNIT_SUBTIERS{
      SUBTIER_BOSS, SUBTIER_PORTAL, SUBTIER_FACTION, SUBTIER_LOYALTY, SUBTIER_EVENT};
  static core::Text CategoryName(std::uint32_t subtier);  // only for tierless units; otherwise empty
};

struct CardCategoryType {
  enum : std::uint32_t { UNIT, WEAPON, SPELL, SPECIAL, NUM_CATEGORIES };
};

// The tabs of the deck editor
enum class DeckCategory : std::uint32_t { UNIT, SUPERUNIT, WEAPON, SPELL, SPECIAL, NUM_CATEGORIES };

// Duels, leagues and ranks
struct DuelResultType {
  // Converts the server's result code to one of bridge::result, as seen by the first (0) or second (1) player
  // of the duel. Returns "" for unknown codes.
  static std::string_view fromServer(std::string_view code, std::uint32_t my_index);
  static bool isVictory(std::string_view duel_result);
};

struct ScoreTableType {
  static constexpr char RATING_CURRENT[] = "RATING", COINS[] = "COINSINCOME", MMR[] = "DUELMMR",
                        CLAN[] = "CLANPOINTS";
  struct Table {
    std::string_view id;
    core::Text name;
  };
  // In the order of the ranking screen
  static constexpr std::array<Table, 4> all{{{RATING_CURRENT, {"РЕЙТИНГ", "RATING"}},
                                             {MMR, {"MMR", "MMR"}},
                                             {COINS, {"МОНЕТЫ", "COINS"}},
                                             {CLAN, {"КЛАНЫ", "CLANS"}}}};
};

// League L admits cards up to tier L + 1.
struct LeagueType {
  enum : std::uint32_t {
    NOVICES,
    EXPERIENCED,
    SKILLED,
    MASTERS,
    VETERANS,
    NUM_LEAGUES,
    TOP_LEAGUE = VETERANS
  };
  static constexpr std::array<core::Text, NUM_LEAGUES> names{{{"Бронзовая", "Bronze"},
                                                              {"Серебряная", "Silver"},
                                                              {"Золотая", "Gold"},
                                                              {"Мифриловая", "Mythril"},
                                                              {"Бриллиантовая", "Diamond"}}};
  static_assert(!names.back().en.empty());
};

struct MilitaryRankType {
  static constexpr std::uint32_t NUM_RANKS = 15;
  static constexpr std::array<core::Text, NUM_RANKS> names{{{"ученик", "scholar"},
                                                            {"послушник", "apprentice"},
                                                            {"оруженосец", "squire"},
                                                            {"рыцарь", "knight"},
                                                            {"мейстер", "meister"},
                                                            {"магистр", "magister"},
                                                            {"барон", "baron"},
                                                            {"виконт", "viscount"},
                                                            {"граф", "earl"},
                                                            {"маркиз", "marquess"},
                                                            {"герцог", "duke"},
                                                            {"князь", "grand duke"},
                                                            {"принц", "prince"},
                                                            {"король", "king"},
                                                            {"император", "emperor"}}};
  static_assert(!names.back().en.empty());
};

// Kingdom and events
struct WeeklyEventType {
  static constexpr char GOBLINS[] = "GOBLINS", WARLOCK[] = "WARLOCK";
  static constexpr std::array<std::string_view, 2> all_known{GOBLINS, WARLOCK};
};

// The player's buildings; see ClanBuildingType for those of clans
struct BuildingType {
  static constexpr char CASTLE[] = "bld_castle", ALCHEMYLAB[] = "bld_alchemylab", CLANHALL[] = "bld_clanhall",
                        GOLDMINE[] = "bld_goldmine", CATALYSTMINE[] = "bld_catalystmine",
                        EMERALDMINE[] = "bld_emeraldmine", WAREHOUSE[] = "bld_warehouse",
                        SMITH[] = "bld_smith", LIBRARY[] = "bld_library", ARSENAL[] = "bld_arsenal";
};

struct TrophyChestType {
  static constexpr char SMALL[] = "SMALL", MEDIUM[] = "MEDIUM", BIG[] = "BIG";
};

// What players earn and pay with. resources.h describes most of these.
struct ResourceType {
  static constexpr char COINS[] = "coins", EMERALDS[] = "emeralds", CATALYSTS[] = "catalysts",
                        MINERS[] = "miners", SPECIALCARDS[] = "specialcards", SCROLLS[] = "scrolls",
                        RUNES[] = "runes", TOMES[] = "tomes", HEARTS[] = "hearts", CHESTKEYS[] = "chestkeys",
                        HONOR[] = "honor", EXPLORATIONPOINTS[] = "expts", REVIVALPOINTS[] = "respts",
                        LOTTERYTICKETS[] = "lottery", RAIDS[] = "raids";
};

// The resources in which prices are given
struct CurrencyType {
  enum : std::uint32_t {
    CURRENCY_COINS,
    CURRENCY_EMERALDS,
    CURRENCY_SCROLLS,
    CURRENCY_HONOR,
    CURRENCY_CATALYSTS,
    CURRENCY_INVALID = ~0u
  };
  static constexpr std::array<const char*, 5> resources{ResourceType::COINS, ResourceType::EMERALDS,
                                                        ResourceType::SCROLLS, ResourceType::HONOR,
                                                        ResourceType::CATALYSTS};
};

// The possible rewards for watching a video
struct RewardedVideoType {
  static constexpr char CATALYSTS[] = "catalysts", SCROLLS[] = "scrolls", RAIDS[] = "raids",
                        BOSSCOINS[] = "bosscoins", COINS[] = "coins", EMERALDS[] = "emeralds";
};

// The tabs of the shop
enum class ShopItemType : std::uint32_t {
  CATEGORY_BOOSTERS,
  CATEGORY_CATALYSTS,
  CATEGORY_CHESTS,
  CATEGORY_ELIXIRS,
  CATEGORY_VIP,
  CATEGORY_PACKS,
  NUM_CATEGORIES
};

// The tabs of the clan shop
enum class ClanShopItemType : std::uint32_t {
  CATEGORY_MILITARYRANK,
  CATEGORY_RESPOTIONS,
  CATEGORY_FACTIONCARD,
  CATEGORY_DUNGEONHERO,
  NUM_CATEGORIES
};

}  // namespace lobby
