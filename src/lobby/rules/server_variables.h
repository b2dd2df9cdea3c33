// The server's tunable values: prices, timings, rewards and tables. They only change when a login or an
// update of the session replaces all of them.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/enums.h"
#include "lobby/rules/faults.h"
#include "runtime/record.h"

namespace lobby {

struct ShopPricelistEntry {
  std::uint32_t currency = 0;  // a CurrencyType
  std::uint32_t price = 0;

  bool operator==(const ShopPricelistEntry&) const = default;
};

struct BuildingUpgradeInfo {
  std::uint32_t price = 0;  // coins
  std::uint32_t time_minutes = 0;
  std::uint32_t speedup_price = 0;  // emeralds for skipping the whole time

  bool operator==(const BuildingUpgradeInfo&) const = default;
};

struct TrophyChestConfig {
  std::uint32_t time_to_open_minutes = 0;
  std::uint32_t speedup_price = 0;  // chest keys for skipping the whole time

  bool operator==(const TrophyChestConfig&) const = default;
};

struct VipParams {
  std::int32_t victory_rating_mod = 0;  // percent more rating for a victory; always equal to softcurrency_mod
  std::int32_t defeat_rating_mod = 0;   // percent less rating lost by a defeat
  std::int32_t softcurrency_mod = 0;
  std::int32_t cap_mult = 0;  // factor for the maximum numbers of exploration points and raids

  bool operator==(const VipParams&) const = default;
};

struct DailyBonus {
  std::string kind;  // "SOFTCURRENCY", "HARDCURRENCY" or "LOYALTY_CARD_SHARDS"
  std::uint32_t amount = 0;

  bool operator==(const DailyBonus&) const = default;
};

struct Booster {
  std::uint32_t amount = 0;        // number of cards
  std::vector<std::string> cards;  // special cards that it may contain

  bool operator==(const Booster&) const = default;
};

struct ServerVariables {
  using Amounts = std::vector<std::uint32_t>;
  using Numbers = std::vector<double>;
  template <class Value>
  using ById = std::map<std::string, Value, std::less<>>;

  ServerVariables() = default;
  // Reads the "config" record of a login; `readSession` adds the values of its "session" record. Missing or
  // malformed values are added to `faults`.
  ServerVariables(const runtime::Record& config, Faults& faults);
  void readSession(const runtime::Record& session, Faults& faults);
  bool operator==(const ServerVariables&) const = default;  // compares `inapp_pricelist` by pointer

  // Card upgrades: prices in coins or scrolls, chances in percent. The level is the current one, from 0.
  std::uint32_t UnitCardUpgradePrice(unsigned tier, unsigned subtier, unsigned level) const;
  std::uint32_t UnitCardUpgradeChance(unsigned level, bool fused) const;
  std::uint32_t SupportCardUpgradePrice(unsigned tier, unsigned level) const;
  std::uint32_t SupportCardUpgradeChance(unsigned level) const;
  // The chance that a failed upgrade lowers the card's level, unless the player has VIP or uses catalysts.
  std::uint32_t CardDowngradeChance(unsigned tier, unsigned level) const;
  // Unlocking a unit's skill costs tomes. Returns the price in emeralds for those that the player lacks.
  std::uint32_t UnitCardSkillUnlockEmeraldsPrice(unsigned tier, unsigned paid_tomes) const;

  // Buildings. Each has a table of values, mostly with one row for each level. Column 0 contains the
  // building's main value. Some tables have further columns:
  static constexpr unsigned MINE_MINUTES = 1, MINE_SLOTS = 2;  // of mines
  static constexpr unsigned FUSING_PRICE = 1;                  // of the laboratory
  static constexpr unsigned CHEST_TIME_SAVED = 1;              // of the warehouse, in percent
  // Returns a value of the building's table; 0 if there is no such row or column.
  std::int32_t buildingValue(std::string_view id, unsigned row, unsigned column = 0) const;
  unsigned buildingRows(std::string_view id) const;  // the number of rows in the building's table
  // Returns the price and duration of the upgrade from this level; null at the highest level.
  const BuildingUpgradeInfo* buildingUpgrade(std::string_view id, unsigned level) const;
  // Returns how much one load of a mine yields at this level, with this number of occupied slots.
  std::uint32_t mineYield(std::string_view id, unsigned level, unsigned occupied_slots) const;
  // Returns how long a mine needs for one load. The masonry of the player's clan shortens this time.
  // `masonry` is its level, and isn't set if there is none.
  double mineMinutes(std::string_view id, unsigned level, std::optional<unsigned> masonry) const;
  // A reward in coins, increased by the bonus of the player's rank. VIP then adds VIP_INCOME_BONUS or, in
  // duels, softcurrency_mod percent.
  static constexpr std::int32_t VIP_INCOME_BONUS = 50;
  std::uint32_t earnedCoins(std::uint32_t reward, std::uint32_t rank, bool vip, bool in_duel = false) const;
  // Emeralds for finishing the building's current upgrade at once; `now` is a time of the game clock
  std::uint32_t buildingUpgradeSpeedupPrice(const class InventoryBuilding& building, double now) const;

  // Returns the price for skipping the rest of a wait that takes `minutes` altogether. It is proportional to
  // the time left. `seconds_left` isn't positive if no wait is running; this then returns the full price.
  static std::uint32_t speedupPrice(std::uint32_t full_price, std::uint32_t minutes, double seconds_left);
  // Returns 0 if the index is beyond the end of the list.
  template <class Number>
  static Number itemOrZero(const std::vector<Number>& list, std::size_t index) {
    return index < list.size() ? list[index] : Number();
  }

  // Single values and short lists, by the server's names
#define VARIABLE(type, name) type name{};
#include "lobby/rules/server_variables.inc"
#undef VARIABLE

  // Prices
  ById<ShopPricelistEntry> shop_pricelist, clanshop_pricelist;  // by item
  std::array<std::uint32_t, 3> honor_pricelist{};  // sizes of donations to the treasury, in coins
  runtime::RecordPtr inapp_pricelist;              // for the bank, as the server sent it
  Numbers inapp_price_tiers;                       // price factors in the bank, by User::purchasePowerTier
  VipParams vip_params;

  // Players
  Amounts league_thresholds;  // rating at which each league above the first begins
  std::array<std::uint32_t, MilitaryRankType::NUM_RANKS>
      military_rank_softcurrency_mod{};                                  // by rank: percent more coins
  std::array<std::array<std::uint32_t, 3>, 8> achievement_thresholds{};  // by category and tier
  std::vector<DailyBonus> dailybonus_tab;                                // by day

  // Buildings, chests and cards
  ById<std::vector<BuildingUpgradeInfo>> buildings_upgrade_info;       // by level
  ById<std::vector<std::vector<std::int32_t>>> buildings_config_info;  // rows of values, mostly one per level
  ById<TrophyChestConfig> trophy_chests_info;                          // by TrophyChestType
  ById<std::array<std::string, 2>> fusing_recipes;  // fused card: its base unit and its special card

  // Contents of the shop's items
  ById<Booster> boosters;
  ById<std::uint32_t> pack_amounts;  // by item: catalysts, coins, VIP days, exploration or revival points
  // Sizes of the free gifts that come with the bank's packages of emeralds, in the same order; -1: no gift
  std::vector<std::int32_t> lootbox_mapping;
};

}  // namespace lobby
