// The configuration that a login contains: how it is read, and checks of the shipped one.
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "lobby_fixture.h"
#include "server/login_record.h"

namespace lobby {
namespace {

Record shippedConfig() {
  const Record login = server::loginRecord(serverFile(), serverFile()["players"]["new"], "se@1", 1.7e12);
  return partOf(login, "config");
}

ServerVariables read(const Record& config) {
  Faults faults;
  const ServerVariables variables(config, faults);
  faults.throwIfAny();
  return variables;
}

std::string faultsOf(const Record& config) {
  try {
    read(config);
  } catch (const std::runtime_error& error) {
    return error.what();
  }
  return "";
}

TEST(ServerVariables, numbersOfTheConfigurationAreReadTolerantly) {
  Record config = shippedConfig();
  config["RAID_MAX_TRIALS"] = "7";
  config["CATALYST_EFFECT"] = "many";
  config["DUNGEON_PRICE"] = 12.9;
  config["CARD_DOWNGRADE_TIERS"] = "0.5\r\n1.5\r\n";
  config.erase("CLAN_SEARCH_PRICE");
  config["SHOP_PRICELIST"] = "booster_1,0,400\nbooster_1,1,50";
  config["CLAN_TREASURY_PRICELIST"] = "1;2";
  const ServerVariables variables = read(config);
  EXPECT_EQ(variables.RAID_MAX_TRIALS, 7);
  EXPECT_EQ(variables.CATALYST_EFFECT, 0);
  EXPECT_EQ(variables.DUNGEON_PRICE, 12u);
  EXPECT_THAT(variables.CARD_DOWNGRADE_TIERS, ElementsAre(0.5, 1.5, 0));
  EXPECT_EQ(variables.CLAN_SEARCH_PRICE, 0);
  EXPECT_EQ(variables.shop_pricelist.at("booster_1").price, 50u) << "the later line counts";
  EXPECT_THAT(variables.honor_pricelist, ElementsAre(1, 2, 0));
}

TEST(ServerVariables, allFaultsOfTheConfigurationAreReportedAtOnce) {
  Record config = shippedConfig();
  config.erase("BUILDINGS_UPGRADE_SMITH");
  config.erase("FUSING_RECIPES");
  config["SHOP_PRICELIST"] = "booster_1,0,400\nbooster_2,1";
  config["RANK_SOFTCURRENCY_MOD"] = "0;2;4";
  config["VIP_PARAMS"] = "20;20;30;2";
  config["achievements_tab"] = Record::array({1, Record::array({1, 2, 3})});
  config["boosters_tab"] = 5;
  EXPECT_EQ(faultsOf(config),
            "config, SHOP_PRICELIST, \"booster_2,1\": not 3 values\n"
            "config, VIP_PARAMS: not N;any;N;2\n"
            "config, RANK_SOFTCURRENCY_MOD: not 15 values\n"
            "config, achievements_tab, row 1: not 3 values\n"
            "config, BUILDINGS_UPGRADE_SMITH: missing\n"
            "config, FUSING_RECIPES: missing\n"
            "config, boosters_tab: of the wrong type");
}

TEST(ServerVariables, sessionRecordAddsVariablesToTheConfiguration) {
  ServerVariables variables = read(shippedConfig());
  Faults faults;
  variables.readSession({{"league_thresholds", "10,20"}, {"inapp_pricelist", Record::object()}}, faults);
  EXPECT_THAT(variables.league_thresholds, ElementsAre(10, 20));
  EXPECT_EQ(variables.CLANWAR_TEAM_SIZE, 0u);
  EXPECT_THROW(faults.throwIfAny(), std::runtime_error) << "inapp_pricetiers is missing";
}

TEST(ServerVariables, upgradePricesFollowTheFormulas) {
  ServerVariables variables;
  variables.FORMULA_UPGRADE_UNIT = {4, 2, 2, 1, 0.25};
  variables.FORMULA_UPGRADE_UNIT_PERC = {20, 70};
  variables.FORMULA_UPGRADE_SUPPORT = {1, 1, 2, 0};
  variables.FORMULA_UPGRADE_SUPPORT_PERC = {-30.2, 60};
  variables.UNIT_SKILL_PRICE_PER_TIER = 15;
  variables.CARD_DOWNGRADE_CHANCES = {0, 15};
  variables.CARD_DOWNGRADE_TIERS = {1, 0.5};
  EXPECT_EQ(variables.UnitCardUpgradePrice(1, 0, 0), 40u) << "6 to the power of 2, up to a multiple of 5";
  EXPECT_EQ(variables.UnitCardUpgradePrice(1, 2, 9), 325u) << "6 to the power of 3, half as much again";
  EXPECT_EQ(variables.UnitCardUpgradePrice(0, 100, 0), 325u)
      << "a tierless card counts as tier 7, whatever its family";
  EXPECT_EQ(variables.UnitCardUpgradeChance(0, false), 90u);
  EXPECT_EQ(variables.UnitCardUpgradeChance(3, true), 43u);
  EXPECT_EQ(variables.SupportCardUpgradePrice(5, 3), 36u);
  EXPECT_EQ(variables.SupportCardUpgradeChance(0), 30u);
  EXPECT_EQ(variables.SupportCardUpgradeChance(4), 1u) << "at least 1%";
  EXPECT_EQ(variables.UnitCardSkillUnlockEmeraldsPrice(5, 2), 45u);
  EXPECT_EQ(variables.CardDowngradeChance(1, 1), 7u);
  EXPECT_EQ(variables.CardDowngradeChance(9, 9), 0u);
  EXPECT_EQ(ServerVariables().UnitCardUpgradePrice(1, 0, 0), 5u) << "the default price without a formula";

  EXPECT_EQ(ServerVariables::speedupPrice(15, 60, 1800), 8u);
  EXPECT_EQ(ServerVariables::speedupPrice(15, 60, 0), 15u);
  EXPECT_EQ(ServerVariables::speedupPrice(15, 0, 1800), 15u);
}

// Views and the server look up entries in these tables, and the tutorial relies on some prices.
TEST(ServerFile, shippedServerFileIsComplete) {
  const ServerVariables variables = read(shippedConfig());
  AllItemsDatabase items(cardDatabase());

  for (const auto& [id, price] : variables.shop_pricelist) EXPECT_TRUE(items.find(id)) << id;
  for (const ItemIds* list : {&items.boosters, &items.catalysts, &items.chests, &items.elixirs, &items.vips,
                              &items.allowed_buildings, &items.allowed_clan_buildings}) {
    for (const std::string& id : *list) EXPECT_TRUE(variables.shop_pricelist.contains(id)) << id;
  }
  for (const ItemIds* list : {&items.respotions, &items.factioncardshards, &items.military_ranks}) {
    for (const std::string& id : *list) EXPECT_TRUE(variables.clanshop_pricelist.contains(id)) << id;
  }

  for (const auto& [id, building] : serverFile()["buildings"].items()) {
    EXPECT_EQ(variables.buildings_upgrade_info.contains(id), !runtime::member(building, "upgrades").empty())
        << id;
    EXPECT_EQ(variables.buildings_config_info.contains(id), building.contains("levels")) << id;
  }
  for (const auto& [id, upgrades] : variables.buildings_upgrade_info) {
    const char* highest = BuildingKind::of(id).is(BuildingKind::CLAN) ? "bld_clancitadel" : "bld_castle";
    EXPECT_LE(upgrades.size(), variables.buildings_upgrade_info.at(highest).size()) << id;
    EXPECT_EQ(variables.buildingRows(id), id == "bld_castle" ? 0 : upgrades.size() + 1) << id;
    EXPECT_LE(upgrades.front().time_minutes, 60u) << id;
  }
  const struct {
    const char* building;
    std::size_t rows, columns;
  } shapes[] = {{"bld_alchemylab", 5, 2}, {"bld_library", 4, 1},      {"bld_warehouse", 5, 3},
                {"bld_goldmine", 5, 3},   {"bld_catalystmine", 5, 3}, {"bld_emeraldmine", 5, 3}};
  for (const auto& [building, rows, columns] : shapes) {
    EXPECT_EQ(variables.buildingRows(building), rows) << building;
    for (const auto& row : variables.buildings_config_info.at(building))
      EXPECT_EQ(row.size(), columns) << building;
  }

  for (const ItemIds* list : {&items.fuse1_cards, &items.fuse2_cards}) {
    for (const std::string& id : *list) EXPECT_TRUE(variables.fusing_recipes.contains(id)) << id;
  }
  for (const auto& [id, recipe] : variables.fusing_recipes) {
    EXPECT_TRUE(items.find<InventoryUnitCardSKU>(id)->fused) << id;
    EXPECT_EQ(items.find<InventoryUnitCardSKU>(recipe[0])->tier, items.find<InventoryUnitCardSKU>(id)->tier)
        << id;
    EXPECT_TRUE(items.find<InventorySpecialCardSKU>(recipe[1])) << id;
  }
  EXPECT_EQ(variables.ACHIEVEMENT_REWARDS.size(), 6u);
  EXPECT_EQ(variables.REWARD_RAID.size(), 3u);
  EXPECT_EQ(variables.LOOTBOX_SHARDS.size(), 3u);
  EXPECT_EQ(variables.LOOTBOX_EMERALDS.size(), 3u);
  EXPECT_EQ(variables.CARD_DOWNGRADE_TIERS.size(), 6u);
  EXPECT_EQ(variables.CARD_DOWNGRADE_CHANCES.size(), variables.MAX_UNIT_CARD_LEVEL + 3u)
      << "the altar adds three levels";
  const Record& session = serverFile()["session"];
  EXPECT_EQ(variables.lootbox_mapping.size(), session["inapp_pricelist"]["emeralds"].size());

  const std::uint32_t road =
      variables.shop_pricelist.at("booster_1").price + variables.UnitCardUpgradePrice(1, 0, 0) +
      variables.shop_pricelist.at("bld_smith").price + variables.shop_pricelist.at("bld_alchemylab").price +
      variables.buildingValue("bld_alchemylab", 0, 1) + variables.shop_pricelist.at("bld_goldmine").price;
  EXPECT_LE(road, serverFile()["players"]["new"]["user"]["free_soft_currency"]);
  EXPECT_EQ(variables.shop_pricelist.at("booster_1").currency, CurrencyType::CURRENCY_COINS);
  EXPECT_THAT(variables.boosters.at("booster_1").cards, testing::Contains("sp_red_smash"));
}

}  // namespace
}  // namespace lobby
