#include "lobby/rules/server_variables.h"

#include <algorithm>
#include <cmath>
#include <functional>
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
std::uint32_t toWhole(double value) {
  return value > 0 ? static_cast<std::uint32_t>(std::min(value, 2e9)) : 0;
}

// The tier determines the base of a power, the level its exponent.
double upgradePrice(const ServerVariables::Numbers& coefficients, unsigned tier, unsigned level) {
  const auto coefficient = [&](std::size_t i) { return ServerVariables::itemOrZero(coefficients, i); };
  const double base_at_tier_0 = coefficient(0), base_per_tier = coefficient(1);
  const double exponent_at_level_0 = coefficient(2), more_at_level_9 = coefficient(3);
  return std::pow(base_at_tier_0 + tier * base_per_tier, exponent_at_level_0 + level / 9.0 * more_at_level_9);
}

// The chance falls with each level, but never below 1%.
std::uint32_t upgradeChance(const ServerVariables::Numbers& coefficients, unsigned level, double reduction) {
  const double percent_at_level_5 = ServerVariables::itemOrZero(coefficients, 0);
  const double more_at_level_0 = ServerVariables::itemOrZero(coefficients, 1);
  const double percent = percent_at_level_5 + more_at_level_0 * (1 - level / 5.0) - reduction;
  return std::max(1u, toWhole(std::ceil(percent)));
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

  // All other values are required. If one is missing, this adds a fault and returns an empty record.
  using TypeCheck = bool (Record::*)() const noexcept;  // such as &Record::is_string
  const Record& required(const std::string& key, TypeCheck isOfType) {
    static const Record empty = Record::object();
    const Record& value = member(data_, key);
    if (std::invoke(isOfType, value)) return value;
    addFault(key, value.is_null() ? "missing" : "of the wrong type");
    return empty;
  }

  // If the value isn't a text, adds a fault and returns null.
  const std::string* requiredText(const std::string& key) {
    return required(key, &Record::is_string).get_ptr<const std::string*>();
  }

  // Splits a text into its items. If it is missing, adds a fault and returns no items.
  std::vector<std::string> requiredItems(const std::string& key, const char* separator = ";") {
    const std::string* text = requiredText(key);
    return text ? split(*text, separator) : std::vector<std::string>();
  }

  // Reads a list such as "10;20;30". If its length isn't that of the array, adds a fault and returns false.
  template <class Number, std::size_t length>
  bool readArray(const std::string& key, std::array<Number, length>& values) {
    const std::string* text = requiredText(key);
    if (!text) return false;
    const std::vector<std::string> numbers = split(*text, ";");
    if (numbers.size() != length) {
      addFault(key, "not " + std::to_string(length) + " values");
      return false;
    }
    for (std::size_t i = 0; i < length; ++i) values[i] = toInteger(std::string_view(numbers[i]));
    return true;
  }

  // Calls `readLine` with the values of each line of a text. Lines must have `columns` values.
  static constexpr std::size_t ANY_NUMBER = 0;
  template <class ReadLine>
  void forEachLine(const std::string& key, std::size_t columns, ReadLine readLine,
                   const char* separator = ",") {
    for (const std::string& line : requiredItems(key, "\n")) {
      const std::vector<std::string> values = split(line, separator);
      if (columns == ANY_NUMBER || values.size() == columns) {
        readLine(values);
      } else {
        addFault(key + ", \"" + line + '"', "not " + std::to_string(columns) + " values");
      }
    }
  }

  // Calls `readRow` with the index and the values of each row in a list of lists.
  template <class ReadRow>
  void forEachRow(const std::string& key, std::size_t columns, ReadRow readRow) {
    std::size_t index = 0;
    for (const Record& values : required(key, &Record::is_array)) {
      if (values.is_array() && values.size() >= columns) {
        readRow(index, values);
      } else {
        addFault(key + ", row " + std::to_string(index + 1), "not " + std::to_string(columns) + " values");
      }
      ++index;
    }
  }

  // Calls `readEntry` with the name and value of each entry of an object.
  template <class ReadEntry>
  void forEachEntry(const std::string& key, ReadEntry readEntry) {
    for (const auto& [id, value] : required(key, &Record::is_object).items()) readEntry(id, value);
  }

  void addFault(const std::string& key, std::string_view what) {
    faults_.add(record_name_ + ", " + key, what);
  }

 private:
  // Unlike runtime::split, returns no items for an empty text.
  static std::vector<std::string> split(std::string_view text, const char* separator) {
    return text.empty() ? std::vector<std::string>() : runtime::split(text, separator);
  }
  std::vector<std::string> optionalItems(const char* key) const {
    std::string text = toText(member(data_, key));
    std::ranges::replace(text, '\n', ';');  // items can be separated by either
    return split(text, ";");
  }

  const std::string record_name_;
  const Record& data_;
  Faults& faults_;
};

}  // namespace

ServerVariables::ServerVariables(const Record& config, Faults& faults) {
  Reader reader("config", config, faults);
#define VARIABLE(type, name) reader.read(#name, name);
#include "lobby/rules/server_variables.inc"
#undef VARIABLE

  // Prices
  reader.forEachLine("SHOP_PRICELIST", 3, [&](const auto& values) {
    shop_pricelist[values[0]] = {toAmount(values[1]), toAmount(values[2])};
  });
  reader.forEachLine("CLANSHOP_PRICELIST", 2, [&](const auto& values) {
    clanshop_pricelist[values[0]] = {CurrencyType::CURRENCY_HONOR, toAmount(values[1])};
  });
  const std::vector<std::string> honorPrices = reader.requiredItems("CLAN_TREASURY_PRICELIST");
  for (std::size_t i = 0; i < std::min(honorPrices.size(), honor_pricelist.size()); ++i)
    honor_pricelist[i] = toAmount(honorPrices[i]);
  if (std::array<std::int32_t, 4> vip; reader.readArray("VIP_PARAMS", vip)) {
    vip_params = {vip[0], vip[1], vip[2], vip[3]};
    // The shop's description of VIP shows a single percentage for rating and coins, and says that raids and
    // exploration are doubled.
    const bool fits_description =
        vip_params.victory_rating_mod == vip_params.softcurrency_mod && vip_params.cap_mult == 2;
    if (!fits_description) reader.addFault("VIP_PARAMS", "not N;any;N;2");
  }

  // Players
  reader.readArray("RANK_SOFTCURRENCY_MOD", military_rank_softcurrency_mod);
  reader.forEachRow("achievements_tab", 3, [&](std::size_t category, const Record& thresholds) {
    if (category >= achievement_thresholds.size()) return;
    for (std::size_t tier = 0; tier < 3; ++tier)
      achievement_thresholds[category][tier] = toUnsigned(thresholds[tier]);
  });
  reader.forEachRow("dailybonus_tab", 2, [&](std::size_t, const Record& day) {
    dailybonus_tab.push_back({toText(day[0]), toUnsigned(day[1])});
  });

  // Buildings, chests and cards
  for (const BuildingKind& kind : BuildingKind::all) {
    if (!kind.is(BuildingKind::UPGRADABLE)) continue;
    const std::string id(kind.id);
    reader.forEachLine("BUILDINGS_UPGRADE_" + kind.key(), 3, [&](const auto& values) {
      buildings_upgrade_info[id].push_back({toAmount(values[0]), toAmount(values[1]), toAmount(values[2])});
    });
    if (kind.value == BuildingKind::LEVEL) continue;  // has no configured values
    reader.forEachLine("BUILDINGS_CONFIG_" + kind.key(), Reader::ANY_NUMBER, [&](const auto& values) {
      auto& row = buildings_config_info[id].emplace_back();
      for (const std::string_view value : values) row.push_back(toInteger(value));
    });
  }
  reader.forEachLine("TROPHIES_CHESTS", 3, [&](const auto& values) {
    trophy_chests_info[values[0]] = {toAmount(values[1]), toAmount(values[2])};
  });
  const auto readRecipe = [&](const std::vector<std::string>& values) {
    const std::string& fused_card = values[0];
    const std::vector<std::string> cards = runtime::split(values[1], "+");
    if (cards.size() != 2) return reader.addFault("FUSING_RECIPES, " + fused_card, "not two cards");
    fusing_recipes[fused_card] = {cards[0], cards[1]};
  };
  reader.forEachLine("FUSING_RECIPES", 2, readRecipe, /*separator=*/"=");

  // Contents of the shop's items
  reader.forEachEntry("boosters_tab", [&](const std::string& id, const Record& booster) {
    if (!booster.is_array() || booster.empty()) return reader.addFault("boosters_tab, " + id, "not a list");
    boosters[id].amount = toUnsigned(booster[0]);
    for (std::size_t i = 1; i < booster.size(); ++i) boosters[id].cards.push_back(toText(booster[i]));
  });
  const auto readAmount = [&](const std::string& id, const Record& amount) {
    pack_amounts[id] = toUnsigned(amount);
  };
  for (const char* packs : {"catalysts_tab", "chests_tab", "vip_tab", "elixirs_tab", "respotions_tab"})
    reader.forEachEntry(packs, readAmount);
  for (const std::string_view size : reader.requiredItems("LOOTBOX_MAPPING"))
    lootbox_mapping.push_back(toInteger(size));
}

void ServerVariables::readSession(const Record& session, Faults& faults) {
  Reader reader("session", session, faults);
  reader.read("clanwar_team_size", CLANWAR_TEAM_SIZE);
  for (const std::string& threshold : reader.requiredItems("league_thresholds", ","))
    league_thresholds.push_back(toAmount(threshold));
  inapp_pricelist = runtime::share(reader.required("inapp_pricelist", &Record::is_object));
  for (const Record& factor : reader.required("inapp_pricetiers", &Record::is_array))
    inapp_price_tiers.push_back(runtime::toNumber(factor));
}

std::uint32_t ServerVariables::UnitCardUpgradePrice(unsigned tier, unsigned subtier, unsigned level) const {
  constexpr unsigned price_tier_of_tierless = 7;
  const bool is_tierless = tier == 0;
  double price = upgradePrice(FORMULA_UPGRADE_UNIT, is_tierless ? price_tier_of_tierless : tier, level);
  if (!is_tierless) {
    const double increase_per_subtier = itemOrZero(FORMULA_UPGRADE_UNIT, 4);  // upgradePrice uses 0 to 3
    price *= 1 + subtier * increase_per_subtier;
  }
  return core::snap_up(toWhole(price), 5);
}

std::uint32_t ServerVariables::SupportCardUpgradePrice(unsigned tier, unsigned level) const {
  return toWhole(upgradePrice(FORMULA_UPGRADE_SUPPORT, tier, level));
}

std::uint32_t ServerVariables::UnitCardUpgradeChance(unsigned level, bool fused) const {
  const double reduction = fused ? 5 : 0;  // percentage points
  return upgradeChance(FORMULA_UPGRADE_UNIT_PERC, level, reduction);
}

std::uint32_t ServerVariables::SupportCardUpgradeChance(unsigned level) const {
  return upgradeChance(FORMULA_UPGRADE_SUPPORT_PERC, level, 0);
}

std::uint32_t ServerVariables::CardDowngradeChance(unsigned tier, unsigned level) const {
  return toWhole(itemOrZero(CARD_DOWNGRADE_CHANCES, level) * itemOrZero(CARD_DOWNGRADE_TIERS, tier));
}

std::uint32_t ServerVariables::UnitCardSkillUnlockEmeraldsPrice(unsigned tier, unsigned paid_tomes) const {
  // A skill costs one tome for each tier, and nobody can pay more than that. Emeralds replace the rest.
  const double missing_tomes = static_cast<double>(tier) - paid_tomes;
  return toWhole(missing_tomes * UNIT_SKILL_PRICE_PER_TIER);
}

const BuildingUpgradeInfo* ServerVariables::buildingUpgrade(std::string_view id, unsigned level) const {
  const auto found = buildings_upgrade_info.find(id);
  if (found == buildings_upgrade_info.end()) return nullptr;
  const std::vector<BuildingUpgradeInfo>& upgrades = found->second;
  return level < upgrades.size() ? &upgrades[level] : nullptr;
}

std::int32_t ServerVariables::buildingValue(std::string_view id, unsigned row, unsigned column) const {
  const auto found = buildings_config_info.find(id);
  if (found == buildings_config_info.end()) return 0;
  const std::vector<std::vector<std::int32_t>>& rows = found->second;
  return row < rows.size() ? itemOrZero(rows[row], column) : 0;
}

unsigned ServerVariables::buildingRows(std::string_view id) const {
  const auto rows = buildings_config_info.find(id);
  return rows == buildings_config_info.end() ? 0 : static_cast<unsigned>(rows->second.size());
}

std::uint32_t ServerVariables::mineYield(std::string_view id, unsigned level, unsigned occupied_slots) const {
  const double percent = 100.0 + occupied_slots * BUILDING_MINE_MINER_EFFECT;
  return toWhole(buildingValue(id, level) * percent / 100);
}

double ServerVariables::mineMinutes(std::string_view id, unsigned level,
                                    std::optional<unsigned> masonry) const {
  const int percent_saved = masonry ? buildingValue(ClanBuildingType::MASONRY, *masonry) : 0;
  return buildingValue(id, level, MINE_MINUTES) * (100 - std::clamp(percent_saved, 0, 100)) / 100.0;
}

std::uint32_t ServerVariables::earnedCoins(std::uint32_t reward, std::uint32_t rank, bool vip,
                                           bool in_duel) const {
  const auto& bonuses_by_rank = military_rank_softcurrency_mod;
  const std::uint32_t rank_bonus = bonuses_by_rank[std::min<std::size_t>(rank, bonuses_by_rank.size() - 1)];
  const double coins = std::floor(reward * (100.0 + rank_bonus) / 100);
  if (!vip) return toWhole(coins);
  if (in_duel) return toWhole(std::ceil(coins * (100 + vip_params.softcurrency_mod) / 100));
  return toWhole(coins + std::floor(coins / 2));  // 50% more
}

std::uint32_t ServerVariables::buildingUpgradeSpeedupPrice(const InventoryBuilding& building,
                                                           double now) const {
  const BuildingUpgradeInfo* upgrade = buildingUpgrade(building.sku().id, building.next_upgrade_tier);
  if (!upgrade) return 0;
  const double seconds_left = building.upgrade_end_time.value_or(now) - now;
  return speedupPrice(upgrade->speedup_price, upgrade->time_minutes, seconds_left);
}

std::uint32_t ServerVariables::speedupPrice(std::uint32_t full_price, std::uint32_t minutes,
                                            double seconds_left) {
  const bool is_no_wait_running = minutes == 0 || seconds_left <= 0;
  if (is_no_wait_running) return full_price;  // what skipping the whole next wait will cost
  const double whole_wait = minutes * 60.0;   // seconds
  return toWhole(std::ceil(full_price * seconds_left / whole_wait));
}

}  // namespace lobby
