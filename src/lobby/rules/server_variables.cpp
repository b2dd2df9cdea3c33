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
std::uint32_t toWhole(double value) {
  return value > 0 ? static_cast<std::uint32_t>(std::min(value, 2e9)) : 0;
}

double upgradePrice(const ServerVariables::Numbers& formula, unsigned tier, unsigned level) {
  const auto line = [&](std::size_t index) { return ServerVariables::itemOrZero(formula, index); };
  return std::pow(line(0) + tier * line(1), line(2) + level / 9.0 * line(3));
}

std::uint32_t upgradeChance(const ServerVariables::Numbers& formula, unsigned level, double less) {
  const auto line = [&](std::size_t index) { return ServerVariables::itemOrZero(formula, index); };
  return std::max(1u, toWhole(std::ceil(line(0) + line(1) * (1 - level / 5.0) - less)));
}

// Reads values from a record, and collects what is wrong with them.
class Reader {
 public:
  Reader(std::string record, const Record& data, Faults& faults)
      : record_(std::move(record)), data_(data), faults_(faults) {}

  // Single values and lists of them are optional.
  void read(const char* key, std::int32_t& value) const { value = toInteger(member(data_, key)); }
  void read(const char* key, std::uint32_t& value) const { value = toUnsigned(member(data_, key)); }
  void read(const char* key, std::string& value) const { value = toText(member(data_, key)); }
  void read(const char* key, ServerVariables::Amounts& values) const {
    for (const std::string& item : lines(key)) values.push_back(toAmount(item));
  }
  void read(const char* key, ServerVariables::Numbers& values) const {
    for (const std::string_view item : lines(key)) values.push_back(runtime::toNumber(item));
  }

  // All other values are required. If one is missing, this adds a fault and returns an empty record.
  const Record& required(const std::string& key, bool (Record::*isOfType)() const noexcept) {
    static const Record none = Record::object();
    const Record& value = member(data_, key);
    if ((value.*isOfType)()) return value;
    fault(key, value.is_null() ? "missing" : "of the wrong type");
    return none;
  }

  std::vector<std::string> items(const std::string& key, const char* separator = ";") {
    const Record& text = required(key, &Record::is_string);
    return text.is_string() ? split(text.get_ref<const std::string&>(), separator)
                            : std::vector<std::string>();
  }

  // Reads a list that must have as many numbers as the array. Returns false if it has another length.
  template <class Number, std::size_t length>
  bool list(const std::string& key, std::array<Number, length>& values) {
    const std::vector<std::string> numbers = items(key);
    if (numbers.size() == length) {
      for (std::size_t i = 0; i < length; ++i) values[i] = toInteger(std::string_view(numbers[i]));
      return true;
    }
    if (member(data_, key).is_string()) fault(key, "not " + std::to_string(length) + " values");
    return false;
  }

  // Calls `row` with the values of each line. Lines must have `columns` values; 0 allows any number.
  template <class Row>
  void table(const std::string& key, std::size_t columns, Row row, const char* separator = ",") {
    for (const std::string& line : items(key, "\n")) {
      const std::vector<std::string> values = split(line, separator);
      if (columns == 0 || values.size() == columns) {
        row(values);
      } else {
        fault(key + ", \"" + line + '"', "not " + std::to_string(columns) + " values");
      }
    }
  }

  // Calls `row` with the index and the values of each row in a list of lists.
  template <class Row>
  void rows(const std::string& key, std::size_t columns, Row row) {
    std::size_t index = 0;
    for (const Record& values : required(key, &Record::is_array)) {
      if (values.is_array() && values.size() >= columns) {
        row(index, values);
      } else {
        fault(key + ", row " + std::to_string(index + 1), "not " + std::to_string(columns) + " values");
      }
      ++index;
    }
  }

  template <class Entry>
  void entries(const std::string& key, Entry entry) {
    for (const auto& [id, value] : required(key, &Record::is_object).items()) entry(id, value);
  }

  void fault(const std::string& key, std::string_view what) { faults_.add(record_ + ", " + key, what); }

 private:
  static std::vector<std::string> split(std::string_view text, const char* separator) {
    return text.empty() ? std::vector<std::string>() : runtime::split(text, separator);
  }
  std::vector<std::string> lines(const char* key) const {
    std::string text = toText(member(data_, key));
    std::ranges::replace(text, '\n', ';');
    return split(text, ";");
  }

  const std::string record_;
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
  reader.table("SHOP_PRICELIST", 3, [&](const auto& values) {
    shop_pricelist[values[0]] = {toAmount(values[1]), toAmount(values[2])};
  });
  reader.table("CLANSHOP_PRICELIST", 2, [&](const auto& values) {
    clanshop_pricelist[values[0]] = {CurrencyType::CURRENCY_HONOR, toAmount(values[1])};
  });
  const std::vector<std::string> honorPrices = reader.items("CLAN_TREASURY_PRICELIST");
  for (std::size_t i = 0; i < std::min(honorPrices.size(), honor_pricelist.size()); ++i)
    honor_pricelist[i] = toAmount(honorPrices[i]);
  if (std::array<std::int32_t, 4> vip; reader.list("VIP_PARAMS", vip)) {
    vip_params = {vip[0], vip[1], vip[2], vip[3]};
    // Other values would contradict the shop's description of VIP: it shows a single percentage for rating
    // and coins, and says that raids and exploration are doubled.
    if (vip[0] != vip[2] || vip[3] != 2) reader.fault("VIP_PARAMS", "not N;any;N;2");
  }

  // Players
  reader.list("RANK_SOFTCURRENCY_MOD", military_rank_softcurrency_mod);
  reader.rows("achievements_tab", 3, [&](std::size_t row, const Record& thresholds) {
    if (row >= achievement_thresholds.size()) return;
    std::ranges::transform(thresholds.begin(), thresholds.begin() + 3, achievement_thresholds[row].begin(),
                           [](const Record& threshold) { return toUnsigned(threshold); });
  });
  reader.rows("dailybonus_tab", 2, [&](std::size_t, const Record& day) {
    dailybonus_tab.push_back({toText(day[0]), toUnsigned(day[1])});
  });

  // Buildings, chests and cards
  for (const BuildingKind& kind : BuildingKind::all) {
    if (!kind.is(BuildingKind::UPGRADABLE)) continue;
    const std::string id(kind.id);
    reader.table("BUILDINGS_UPGRADE_" + kind.key(), 3, [&](const auto& values) {
      buildings_upgrade_info[id].push_back({toAmount(values[0]), toAmount(values[1]), toAmount(values[2])});
    });
    if (kind.value == BuildingKind::LEVEL) continue;
    reader.table("BUILDINGS_CONFIG_" + kind.key(), 0, [&](const auto& values) {
      auto& row = buildings_config_info[id].emplace_back();
      for (const std::string_view value : values) row.push_back(toInteger(value));
    });
  }
  reader.table("TROPHIES_CHESTS", 3, [&](const auto& values) {
    trophy_chests_info[values[0]] = {toAmount(values[1]), toAmount(values[2])};
  });
  reader.table(
      "FUSING_RECIPES", 2,
      [&](const auto& values) {
        const std::vector<std::string> cards = runtime::split(values[1], "+");
        if (cards.size() != 2) return reader.fault("FUSING_RECIPES, " + values[0], "not two cards");
        fusing_recipes[values[0]] = {cards[0], cards[1]};
      },
      "=");

  // Contents of the shop's items
  reader.entries("boosters_tab", [&](const std::string& id, const Record& booster) {
    if (!booster.is_array() || booster.empty()) return reader.fault("boosters_tab, " + id, "not a list");
    boosters[id].amount = toUnsigned(booster[0]);
    for (std::size_t i = 1; i < booster.size(); ++i) boosters[id].cards.push_back(toText(booster[i]));
  });
  for (const char* packs : {"catalysts_tab", "chests_tab", "vip_tab", "elixirs_tab", "respotions_tab"}) {
    reader.entries(
        packs, [&](const std::string& id, const Record& amount) { pack_amounts[id] = toUnsigned(amount); });
  }
  for (const std::string_view size : reader.items("LOOTBOX_MAPPING"))
    lootbox_mapping.push_back(toInteger(size));
}

void ServerVariables::readSession(const Record& session, Faults& faults) {
  Reader reader("session", session, faults);
  reader.read("clanwar_team_size", CLANWAR_TEAM_SIZE);
  for (const std::string& threshold : reader.items("league_thresholds", ",")) {
    league_thresholds.push_back(toAmount(threshold));
  }
  inapp_pricelist = runtime::share(reader.required("inapp_pricelist", &Record::is_object));
  for (const Record& factor : reader.required("inapp_pricetiers", &Record::is_array)) {
    inapp_price_tiers.push_back(runtime::toNumber(factor));
  }
}

std::uint32_t ServerVariables::UnitCardUpgradePrice(unsigned tier, unsigned subtier, unsigned level) const {
  const auto& formula = FORMULA_UPGRADE_UNIT;
  double price = upgradePrice(formula, tier ? tier : 7, level);
  if (tier) price *= 1 + subtier * itemOrZero(formula, 4);
  return core::snap_up(toWhole(price), 5);
}

std::uint32_t ServerVariables::SupportCardUpgradePrice(unsigned tier, unsigned level) const {
  return toWhole(upgradePrice(FORMULA_UPGRADE_SUPPORT, tier, level));
}

std::uint32_t ServerVariables::UnitCardUpgradeChance(unsigned level, bool fused) const {
  return upgradeChance(FORMULA_UPGRADE_UNIT_PERC, level, fused ? 5 : 0);
}

std::uint32_t ServerVariables::SupportCardUpgradeChance(unsigned level) const {
  return upgradeChance(FORMULA_UPGRADE_SUPPORT_PERC, level, 0);
}

std::uint32_t ServerVariables::CardDowngradeChance(unsigned tier, unsigned level) const {
  return toWhole(itemOrZero(CARD_DOWNGRADE_CHANCES, level) * itemOrZero(CARD_DOWNGRADE_TIERS, tier));
}

std::uint32_t ServerVariables::UnitCardSkillUnlockEmeraldsPrice(unsigned tier, unsigned tomes) const {
  return toWhole((static_cast<double>(tier) - tomes) * UNIT_SKILL_PRICE_PER_TIER);
}

const BuildingUpgradeInfo* ServerVariables::buildingUpgrade(std::string_view id, unsigned level) const {
  const auto upgrades = buildings_upgrade_info.find(id);
  return upgrades != buildings_upgrade_info.end() && level < upgrades->second.size()
             ? &upgrades->second[level]
             : nullptr;
}

std::int32_t ServerVariables::buildingValue(std::string_view id, unsigned row, unsigned column) const {
  const auto rows = buildings_config_info.find(id);
  return rows != buildings_config_info.end() && row < rows->second.size()
             ? itemOrZero(rows->second[row], column)
             : 0;
}

unsigned ServerVariables::buildingRows(std::string_view id) const {
  const auto rows = buildings_config_info.find(id);
  return rows == buildings_config_info.end() ? 0 : static_cast<unsigned>(rows->second.size());
}

std::uint32_t ServerVariables::mineYield(std::string_view id, unsigned level, unsigned occupied_slots) const {
  return toWhole(buildingValue(id, level) * (100.0 + occupied_slots * BUILDING_MINE_MINER_EFFECT) / 100);
}

double ServerVariables::mineMinutes(std::string_view id, unsigned level,
                                    std::optional<unsigned> masonry) const {
  const int saved = masonry ? buildingValue(ClanBuildingType::MASONRY, *masonry) : 0;
  return buildingValue(id, level, 1) * (100 - std::clamp(saved, 0, 100)) / 100.0;
}

std::uint32_t ServerVariables::earnedCoins(std::uint32_t reward, std::uint32_t rank, bool vip,
                                           bool in_duel) const {
  const auto& bonuses = military_rank_softcurrency_mod;
  const std::uint32_t bonus = bonuses[std::min<std::size_t>(rank, bonuses.size() - 1)];
  const double coins = std::floor(reward * (100.0 + bonus) / 100);
  if (!vip) return toWhole(coins);
  return toWhole(in_duel ? std::ceil(coins * (100 + vip_params.softcurrency_mod) / 100)
                         : coins + std::floor(coins / 2));
}

std::uint32_t ServerVariables::buildingUpgradeSpeedupPrice(const InventoryBuilding& building,
                                                           double now) const {
  const BuildingUpgradeInfo* upgrade = buildingUpgrade(building.sku().id, building.next_upgrade_tier);
  if (!upgrade) return 0;
  return speedupPrice(upgrade->speedup_price, upgrade->time_minutes,
                      building.upgrade_end_time.value_or(now) - now);
}

std::uint32_t ServerVariables::speedupPrice(std::uint32_t full_price, std::uint32_t minutes,
                                            double seconds_left) {
  if (minutes == 0 || seconds_left <= 0) return full_price;
  return toWhole(std::ceil(full_price * seconds_left / (minutes * 60.0)));
}

}  // namespace lobby
