#include "lobby/rules/server_variables.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "core/numbers.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/clan_record.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/inventory_item.h"
#include "runtime/text.h"

namespace lobby {

using runtime::member;
using runtime::Record;
using runtime::toInteger;
using runtime::toText;
using runtime::toUnsigned;

namespace {

std::uint32_t toAmount(std::string_view text) { return static_cast<std::uint32_t>(toInteger(text)); }

// Rounds a formula's result down, and limits it to the range from 0 to two billion.
std::uint32_t toWholeNumber(double value) {
  const bool is_positive = value > 0;  // false for NaN
  if (!is_positive) return 0;
  return static_cast<std::uint32_t>(std::min(value, 2e9));
}

// The price of a card's upgrade is a power: the tier determines its base, the level its exponent.
double upgradePrice(const ServerVariables::Numbers& coefficients, unsigned tier, unsigned level) {
  const double base_at_tier_0 = ServerVariables::itemOrZero(coefficients, 0);
  const double base_per_tier = ServerVariables::itemOrZero(coefficients, 1);
  const double base = base_at_tier_0 + tier * base_per_tier;

  const double exponent_at_level_0 = ServerVariables::itemOrZero(coefficients, 2);
  const double more_at_level_9 = ServerVariables::itemOrZero(coefficients, 3);
  const double exponent = exponent_at_level_0 + level / 9.0 * more_at_level_9;
  return std::pow(base, exponent);
}

// Returns the chance of a card's upgrade in percent. It falls with each level, but never below 1%.
std::uint32_t upgradeChance(const ServerVariables::Numbers& coefficients, unsigned level, double reduction) {
  const double percent_at_level_5 = ServerVariables::itemOrZero(coefficients, 0);
  const double more_at_level_0 = ServerVariables::itemOrZero(coefficients, 1);
  const double more_at_this_level = more_at_level_0 * (1 - level / 5.0);  // negative above level 5
  const double percent = percent_at_level_5 + more_at_this_level - reduction;
  const std::uint32_t whole_percent = toWholeNumber(std::ceil(percent));
  return std::max(1u, whole_percent);
}

// Reads values from a record, and collects what is wrong with them.
class Reader {
 public:
  Reader(std::string record_name, const Record& data, Faults& faults)
      : record_name_(std::move(record_name)), data_(data), faults_(faults) {}

  // Single values and lists of them are optional.
  void read(const char* key, std::int32_t& value) const { value = toInteger(member(data_, key)); }
  void read(const char* key, std::uint32_t& value) const { value = toUnsigned(member(data_, key)); }
  void read(const char* key, std::string& value) const { value = toText(member(data_, key)); }
  void read(const char* key, ServerVariables::Amounts& values) const {
    for (const std::string& item : optionalItems(key)) values.push_back(toAmount(item));
  }
  void read(const char* key, ServerVariables::Numbers& values) const {
    for (const std::string_view item : optionalItems(key)) values.push_back(runtime::toNumber(item));
  }

  // All other values are required. If one is missing or has another type, this adds a fault and returns an
  // empty record.
  const Record& required(const std::string& key, Record::value_t type) {
    static const Record empty = Record::object();
    const Record& value = member(data_, key);
    if (value.type() == type) return value;

    if (value.is_null()) {
      addFault(key, "missing");
    } else {
      addFault(key, "of the wrong type");
    }
    return empty;
  }

  // If the value isn't a text, adds a fault and returns null.
  const std::string* requiredText(const std::string& key) {
    const Record& value = required(key, Record::value_t::string);
    return value.get_ptr<const std::string*>();  // null for the empty record
  }

  // Splits a text into its items. If it is missing, adds a fault and returns no items.
  std::vector<std::string> requiredItems(const std::string& key, const char* separator = ";") {
    const std::string* text = requiredText(key);
    if (!text) return {};
    return split(*text, separator);
  }

  // Reads a list such as "10;20;30". If its length isn't that of the array, adds a fault and returns false.
  template <class Number, std::size_t length>
  bool readArray(const std::string& key, std::array<Number, length>& values) {
    const std::string* text = requiredText(key);
    if (!text) return false;
    const std::vector<std::string> items = split(*text, ";");
    if (items.size() != length) {
      addFault(key, "not " + std::to_string(length) + " values");
      return false;
    }
    for (std::size_t i = 0; i < length; ++i) {
      const std::string_view item = items[i];
      values[i] = toInteger(item);
    }
    return true;
  }

  static constexpr std::size_t ANY_NUMBER = 0;  // for `columns`
  // Calls `read_line` with the values of each line of a text. A line that doesn't have `columns` values adds
  // a fault instead.
  template <class ReadLine>
  void forEachLine(const std::string& key, std::size_t columns, ReadLine read_line,
                   const char* separator = ",") {
    for (const std::string& line : requiredItems(key, "\n")) {
      const std::vector<std::string> values = split(line, separator);
      const bool is_valid = columns == ANY_NUMBER || values.size() == columns;
      if (is_valid) {
        read_line(values);
      } else {
        addFault(key + ", \"" + line + '"', "not " + std::to_string(columns) + " values");
      }
    }
  }

  // Calls `read_row` with the index and the values of each row in a list of lists. A row with fewer than
  // `columns` values adds a fault instead.
  template <class ReadRow>
  void forEachRow(const std::string& key, std::size_t columns, ReadRow read_row) {
    std::size_t index = 0;
    for (const Record& values : required(key, Record::value_t::array)) {
      const bool is_valid = values.is_array() && values.size() >= columns;
      if (is_valid) {
        read_row(index, values);
      } else {
        const std::string row_number = std::to_string(index + 1);
        addFault(key + ", row " + row_number, "not " + std::to_string(columns) + " values");
      }
      ++index;
    }
  }

  // Calls `read_entry` with the name and value of each entry of an object.
  template <class ReadEntry>
  void forEachEntry(const std::string& key, ReadEntry read_entry) {
    const Record& entries = required(key, Record::value_t::object);
    for (const auto& [name, value] : entries.items()) read_entry(name, value);
  }

  void addFault(const std::string& key, std::string_view what) {
    faults_.add(record_name_ + ", " + key, what);
  }

 private:
  // Unlike runtime::split, returns no items for an empty text.
  static std::vector<std::string> split(std::string_view text, const char* separator) {
    if (text.empty()) return {};
    return runtime::split(text, separator);
  }
  // Splits a text into its items. If it is missing, returns no items.
  std::vector<std::string> optionalItems(const char* key) const {
    std::string text = toText(member(data_, key));
    std::ranges::replace(text, '\n', ';');  // items can be separated by either
    return split(text, ";");
  }

  const std::string record_name_;
  const Record& data_;
  Faults& faults_;
};

using Values = std::vector<std::string>;  // of one line in a table

void readVipParams(ServerVariables& variables, Reader& reader) {
  std::array<std::int32_t, 4> numbers{};
  const bool is_readable = reader.readArray("VIP_PARAMS", numbers);
  if (!is_readable) return;

  VipParams& vip = variables.vip_params;
  vip.victory_rating_mod = numbers[0];
  vip.defeat_rating_mod = numbers[1];
  vip.softcurrency_mod = numbers[2];
  vip.cap_mult = numbers[3];

  // The shop promises VIPs the same percentage of additional rating and coins, and twice as many raids and
  // explorations. So a valid line is such as "20;5;20;2".
  const bool has_same_percentage = vip.victory_rating_mod == vip.softcurrency_mod;
  const bool keeps_promise = has_same_percentage && vip.cap_mult == 2;
  if (!keeps_promise) reader.addFault("VIP_PARAMS", "not N;any;N;2");
}

void readPrices(ServerVariables& variables, Reader& reader) {
  const auto read_shop_price = [&](const Values& line) {  // such as "booster_1", "0", "400"
    const std::string& item = line[0];
    variables.shop_pricelist[item] = {.currency = toAmount(line[1]), .price = toAmount(line[2])};
  };
  reader.forEachLine("SHOP_PRICELIST", /*columns=*/3, read_shop_price);

  const auto read_clan_shop_price = [&](const Values& line) {  // such as "mrank_1", "20"
    const std::string& item = line[0];
    variables.clanshop_pricelist[item] = {.currency = CurrencyType::CURRENCY_HONOR,
                                          .price = toAmount(line[1])};
  };
  reader.forEachLine("CLANSHOP_PRICELIST", /*columns=*/2, read_clan_shop_price);

  // The three amounts of coins that players can donate to their clan's treasury
  const std::vector<std::string> donations = reader.requiredItems("CLAN_TREASURY_PRICELIST");
  const std::size_t num_donations = std::min(donations.size(), variables.honor_pricelist.size());
  for (std::size_t i = 0; i < num_donations; ++i) variables.honor_pricelist[i] = toAmount(donations[i]);

  readVipParams(variables, reader);
}

// Reads the tables for ranks, achievements and daily bonuses.
void readPlayerTables(ServerVariables& variables, Reader& reader) {
  reader.readArray("RANK_SOFTCURRENCY_MOD", variables.military_rank_softcurrency_mod);

  const auto read_thresholds = [&](std::size_t category, const Record& thresholds) {
    const bool is_known = category < variables.achievement_thresholds.size();
    if (!is_known) return;  // surplus rows are ignored
    for (std::size_t tier = 0; tier < 3; ++tier) {
      variables.achievement_thresholds[category][tier] = toUnsigned(thresholds[tier]);
    }
  };
  reader.forEachRow("achievements_tab", /*columns=*/3, read_thresholds);

  const auto read_daily_bonus = [&](std::size_t /*day*/, const Record& bonus) {
    const std::string kind = toText(bonus[0]);  // such as "SOFTCURRENCY"
    const std::uint32_t amount = toUnsigned(bonus[1]);
    variables.dailybonus_tab.push_back({kind, amount});
  };
  reader.forEachRow("dailybonus_tab", /*columns=*/2, read_daily_bonus);
}

// Reads what the upgrade from each level costs: coins, minutes, and emeralds for skipping the wait.
void readBuildingUpgrades(ServerVariables& variables, Reader& reader, const BuildingKind& building) {
  const std::string id(building.id);
  const auto read_upgrade = [&](const Values& line) {  // such as "500", "5", "3"
    const BuildingUpgradeInfo upgrade{
        .price = toAmount(line[0]), .time_minutes = toAmount(line[1]), .speedup_price = toAmount(line[2])};
    variables.buildings_upgrade_info[id].push_back(upgrade);
  };
  reader.forEachLine("BUILDINGS_UPGRADE_" + building.key(), /*columns=*/3, read_upgrade);
}

// Reads what the building does at each level. Each line contains the values of one level, such as "150,30,5"
// for a mine: yield, minutes and slots.
void readBuildingValues(ServerVariables& variables, Reader& reader, const BuildingKind& building) {
  const std::string id(building.id);
  const auto read_level = [&](const Values& line) {
    std::vector<std::int32_t> numbers;
    for (const std::string_view value : line) numbers.push_back(toInteger(value));
    variables.buildings_config_info[id].push_back(numbers);
  };
  reader.forEachLine("BUILDINGS_CONFIG_" + building.key(), Reader::ANY_NUMBER, read_level);
}

void readBuildings(ServerVariables& variables, Reader& reader) {
  for (const BuildingKind& building : BuildingKind::all) {
    if (!building.is(BuildingKind::UPGRADABLE)) continue;
    readBuildingUpgrades(variables, reader, building);
    const bool has_values = building.value != BuildingKind::LEVEL;  // the castle only has its level
    if (has_values) readBuildingValues(variables, reader, building);
  }
}

void readChestsAndRecipes(ServerVariables& variables, Reader& reader) {
  const auto read_chest = [&](const Values& line) {  // such as "SMALL", "30", "1"
    const std::string& size = line[0];
    variables.trophy_chests_info[size] = {.time_to_open_minutes = toAmount(line[1]),
                                          .speedup_price = toAmount(line[2])};
  };
  reader.forEachLine("TROPHIES_CHESTS", /*columns=*/3, read_chest);

  const auto read_recipe =
      [&](const Values& line) {  // such as "c_red_pirate", "c_red_duelist+sp_red_berserk"
        const std::string& fused_card = line[0];
        const std::vector<std::string> ingredients = runtime::split(line[1], "+");
        if (ingredients.size() == 2) {
          variables.fusing_recipes[fused_card] = {ingredients[0], ingredients[1]};
        } else {
          reader.addFault("FUSING_RECIPES, " + fused_card, "not two cards");
        }
      };
  reader.forEachLine("FUSING_RECIPES", /*columns=*/2, read_recipe, /*separator=*/"=");
}

void readContentsOfShopItems(ServerVariables& variables, Reader& reader) {
  const auto read_booster = [&](const std::string& id, const Record& values) {
    const bool is_valid = values.is_array() && !values.empty();
    if (!is_valid) {
      reader.addFault("boosters_tab, " + id, "not a list");
      return;
    }
    // The first value is the number of cards. The others are ids of special cards that it may contain.
    Booster& booster = variables.boosters[id];
    booster.amount = toUnsigned(values[0]);
    for (std::size_t i = 1; i < values.size(); ++i) {
      const std::string card_id = toText(values[i]);
      booster.cards.push_back(card_id);
    }
  };
  reader.forEachEntry("boosters_tab", read_booster);

  const auto read_amount = [&](const std::string& id, const Record& amount) {
    variables.pack_amounts[id] = toUnsigned(amount);
  };
  for (const char* table : {"catalysts_tab", "chests_tab", "vip_tab", "elixirs_tab", "respotions_tab"}) {
    reader.forEachEntry(table, read_amount);
  }

  for (const std::string_view gift_size : reader.requiredItems("LOOTBOX_MAPPING")) {
    variables.lootbox_mapping.push_back(toInteger(gift_size));  // -1: no gift
  }
}

}  // namespace

ServerVariables::ServerVariables(const Record& config, Faults& faults) {
  Reader reader("config", config, faults);
  // Reads each variable of the list below, such as `reader.read("DUNGEON_PRICE", DUNGEON_PRICE)`.
#define VARIABLE(type, name) reader.read(#name, name);
#include "lobby/rules/server_variables.inc"
#undef VARIABLE

  readPrices(*this, reader);
  readPlayerTables(*this, reader);
  readBuildings(*this, reader);
  readChestsAndRecipes(*this, reader);
  readContentsOfShopItems(*this, reader);
}

void ServerVariables::readSession(const Record& session, Faults& faults) {
  Reader reader("session", session, faults);
  reader.read("clanwar_team_size", CLANWAR_TEAM_SIZE);
  for (const std::string& threshold : reader.requiredItems("league_thresholds", ",")) {
    league_thresholds.push_back(toAmount(threshold));
  }
  inapp_pricelist = runtime::share(reader.required("inapp_pricelist", Record::value_t::object));
  for (const Record& factor : reader.required("inapp_pricetiers", Record::value_t::array)) {
    inapp_price_tiers.push_back(runtime::toNumber(factor));
  }
}

std::uint32_t ServerVariables::UnitCardUpgradePrice(unsigned tier, unsigned subtier, unsigned level) const {
  double price = 0;
  const bool is_tierless = tier == 0;
  if (is_tierless) {
    constexpr unsigned substitute_tier = 7;  // makes them more expensive than the highest tier, 5
    price = upgradePrice(FORMULA_UPGRADE_UNIT, substitute_tier, level);
  } else {
    // `upgradePrice` uses the formula's first four numbers. The fifth one makes fused units more expensive.
    const double increase_per_subtier = itemOrZero(FORMULA_UPGRADE_UNIT, 4);
    const double factor = 1 + subtier * increase_per_subtier;
    price = upgradePrice(FORMULA_UPGRADE_UNIT, tier, level) * factor;
  }
  return core::snap_up(toWholeNumber(price), 5);  // rounds up to a multiple of 5
}

std::uint32_t ServerVariables::SupportCardUpgradePrice(unsigned tier, unsigned level) const {
  return toWholeNumber(upgradePrice(FORMULA_UPGRADE_SUPPORT, tier, level));
}

std::uint32_t ServerVariables::UnitCardUpgradeChance(unsigned level, bool fused) const {
  const double reduction = fused ? 5 : 0;  // percentage points
  return upgradeChance(FORMULA_UPGRADE_UNIT_PERC, level, reduction);
}

std::uint32_t ServerVariables::SupportCardUpgradeChance(unsigned level) const {
  return upgradeChance(FORMULA_UPGRADE_SUPPORT_PERC, level, /*reduction=*/0);
}

std::uint32_t ServerVariables::CardDowngradeChance(unsigned tier, unsigned level) const {
  const std::uint32_t percent = itemOrZero(CARD_DOWNGRADE_CHANCES, level);
  const double factor = itemOrZero(CARD_DOWNGRADE_TIERS, tier);
  return toWholeNumber(percent * factor);
}

std::uint32_t ServerVariables::UnitCardSkillUnlockEmeraldsPrice(unsigned tier, unsigned paid_tomes) const {
  const double price_in_tomes = tier;  // one tome for each tier
  const double missing_tomes = price_in_tomes - paid_tomes;
  return toWholeNumber(missing_tomes * UNIT_SKILL_PRICE_PER_TIER);
}

const BuildingUpgradeInfo* ServerVariables::buildingUpgrade(std::string_view id, unsigned level) const {
  const auto found = buildings_upgrade_info.find(id);
  if (found == buildings_upgrade_info.end()) return nullptr;
  const std::vector<BuildingUpgradeInfo>& upgrades = found->second;
  if (level >= upgrades.size()) return nullptr;  // the building has reached its highest level
  return &upgrades[level];
}

std::int32_t ServerVariables::buildingValue(std::string_view id, unsigned row, unsigned column) const {
  const auto found = buildings_config_info.find(id);
  if (found == buildings_config_info.end()) return 0;
  const std::vector<std::vector<std::int32_t>>& rows = found->second;
  if (row >= rows.size()) return 0;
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
  return toWholeNumber(yield_of_empty_mine * percent / 100);
}

double ServerVariables::mineMinutes(std::string_view id, unsigned level,
                                    std::optional<unsigned> masonry) const {
  const std::int32_t minutes = buildingValue(id, level, MINE_MINUTES);
  const std::int32_t percent_saved = masonry ? buildingValue(ClanBuildingType::MASONRY, *masonry) : 0;
  const std::int32_t percent_left = 100 - std::clamp(percent_saved, 0, 100);
  return minutes * percent_left / 100.0;
}

std::uint32_t ServerVariables::earnedCoins(std::uint32_t reward, std::uint32_t rank, bool vip,
                                           bool in_duel) const {
  const std::size_t highest_rank = military_rank_softcurrency_mod.size() - 1;
  const std::size_t known_rank = std::min<std::size_t>(rank, highest_rank);
  const std::uint32_t rank_bonus = military_rank_softcurrency_mod[known_rank];  // percent
  const double coins = std::floor(reward * (100.0 + rank_bonus) / 100);
  if (!vip) return toWholeNumber(coins);

  if (in_duel) {
    const std::int32_t percent = 100 + vip_params.softcurrency_mod;
    return toWholeNumber(std::ceil(coins * percent / 100));
  }
  const double vip_bonus = std::floor(coins / 2);  // 50%
  return toWholeNumber(coins + vip_bonus);
}

std::uint32_t ServerVariables::buildingUpgradeSpeedupPrice(const InventoryBuilding& building,
                                                           double now) const {
  const BuildingUpgradeInfo* upgrade = buildingUpgrade(building.sku().id, building.next_upgrade_tier);
  if (!upgrade) return 0;
  const double end_time = building.upgrade_end_time.value_or(now);  // not set if no upgrade is running
  const double seconds_left = end_time - now;
  return speedupPrice(upgrade->speedup_price, upgrade->time_minutes, seconds_left);
}

std::uint32_t ServerVariables::speedupPrice(std::uint32_t full_price, std::uint32_t minutes,
                                            double seconds_left) {
  const bool is_no_wait_running = minutes == 0 || seconds_left <= 0;
  if (is_no_wait_running) return full_price;  // what skipping the whole next wait will cost

  const double seconds_of_whole_wait = minutes * 60.0;
  const double price = full_price * seconds_left / seconds_of_whole_wait;
  return toWholeNumber(std::ceil(price));
}

}  // namespace lobby
