// Reads the variables from the records of a login
#include "lobby/rules/server_variables.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/building_kinds.h"
#include "lobby/rules/config_reader.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using runtime::Record;
using runtime::toInteger;
using runtime::toText;
using runtime::toUnsigned;

namespace {

using Values = ConfigReader::Values;  // of one line in a table

std::uint32_t toAmount(std::string_view text) { return static_cast<std::uint32_t>(toInteger(text)); }

void readVipParams(ServerVariables& variables, ConfigReader& reader) {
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

void readPrices(ServerVariables& variables, ConfigReader& reader) {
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
void readPlayerTables(ServerVariables& variables, ConfigReader& reader) {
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
void readBuildingUpgrades(ServerVariables& variables, ConfigReader& reader, const BuildingKind& building) {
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
void readBuildingValues(ServerVariables& variables, ConfigReader& reader, const BuildingKind& building) {
  const std::string id(building.id);
  const auto read_level = [&](const Values& line) {
    std::vector<std::int32_t> numbers;
    for (const std::string_view value : line) numbers.push_back(toInteger(value));
    variables.buildings_config_info[id].push_back(numbers);
  };
  reader.forEachLine("BUILDINGS_CONFIG_" + building.key(), ConfigReader::ANY_NUMBER, read_level);
}

void readBuildings(ServerVariables& variables, ConfigReader& reader) {
  for (const BuildingKind& building : BuildingKind::all) {
    if (!building.is(BuildingKind::UPGRADABLE)) continue;
    readBuildingUpgrades(variables, reader, building);
    const bool has_values = building.value != BuildingKind::LEVEL;  // the castle only has its level
    if (has_values) readBuildingValues(variables, reader, building);
  }
}

void readChestsAndRecipes(ServerVariables& variables, ConfigReader& reader) {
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

void readContentsOfShopItems(ServerVariables& variables, ConfigReader& reader) {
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
  ConfigReader reader("config", config, faults);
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
  ConfigReader reader("session", session, faults);
  reader.read("clanwar_team_size", CLANWAR_TEAM_SIZE);
  league_thresholds.clear();
  for (const std::string& threshold : reader.requiredItems("league_thresholds", ",")) {
    league_thresholds.push_back(toAmount(threshold));
  }
  inapp_pricelist = runtime::share(reader.required("inapp_pricelist", Record::value_t::object));
  inapp_price_tiers.clear();
  for (const Record& factor : reader.required("inapp_pricetiers", Record::value_t::array)) {
    inapp_price_tiers.push_back(runtime::toNumber(factor));
  }
}

}  // namespace lobby
