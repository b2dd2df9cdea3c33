// The configuration that a login contains: how it is read, and checks of the shipped one.
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/rules/enums.h"
#include "lobby_fixture.h"
#include "runtime/text.h"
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
  config["SHOP_PRICELIST"] = "booster_1,0,400\nbooster_1,1,50";  // item, currency, price
  config["CLAN_TREASURY_PRICELIST"] = "1;2";                     // is read as honor_pricelist

  const ServerVariables variables = read(config);
  EXPECT_EQ(variables.RAID_MAX_TRIALS, 7);
  EXPECT_EQ(variables.CATALYST_EFFECT, 0) << "a text without a number is 0";
  EXPECT_EQ(variables.DUNGEON_PRICE, 12u);
  EXPECT_THAT(variables.CARD_DOWNGRADE_TIERS, ElementsAre(0.5, 1.5, 0)) << "the text ends with an empty line";
  EXPECT_EQ(variables.CLAN_SEARCH_PRICE, 0) << "a missing number is 0";
  EXPECT_EQ(variables.shop_pricelist.at("booster_1").price, 50u) << "the later line counts";
  EXPECT_THAT(variables.honor_pricelist, ElementsAre(1, 2, 0)) << "the third price is missing";
}

TEST(ServerVariables, allFaultsOfTheConfigurationAreReportedAtOnce) {
  Record config = shippedConfig();
  config["SHOP_PRICELIST"] = "booster_1,0,400\nbooster_2,1";  // item, currency, price
  config["VIP_PARAMS"] = "20;20;30;2";  // the third number should be the same as the first
  config["RANK_SOFTCURRENCY_MOD"] = "0;2;4";
  config["achievements_tab"] = Record::array({"first row", Record::array({1, 2, 3})});
  config.erase("BUILDINGS_UPGRADE_SMITH");
  config.erase("FUSING_RECIPES");
  config["boosters_tab"] = 5;

  const std::vector<std::string> faults = runtime::split(faultsOf(config), "\n");
  EXPECT_THAT(
      faults,
      ElementsAre("config, SHOP_PRICELIST, \"booster_2,1\": not 3 values",
                  "config, VIP_PARAMS: not N;any;N;2", "config, RANK_SOFTCURRENCY_MOD: not 15 values",
                  "config, achievements_tab, row 1: not 3 values", "config, BUILDINGS_UPGRADE_SMITH: missing",
                  "config, FUSING_RECIPES: missing", "config, boosters_tab: of the wrong type"));
}

// This record lacks two variables: the size of the teams in clan wars, and "inapp_pricetiers".
TEST(ServerVariables, sessionRecordAddsVariablesToTheConfiguration) {
  ServerVariables variables = read(shippedConfig());
  const Record session = {{"league_thresholds", "10,20"}, {"inapp_pricelist", Record::object()}};
  Faults faults;
  variables.readSession(session, faults);

  EXPECT_THAT(variables.league_thresholds, ElementsAre(10, 20));
  EXPECT_EQ(variables.CLANWAR_TEAM_SIZE, 0u) << "a missing number is 0";
  EXPECT_THAT([&] { faults.throwIfAny(); },
              testing::ThrowsMessage<std::runtime_error>("session, inapp_pricetiers: missing"))
      << "lists are required";
}

// Units cost (4 + 2 * tier) to the power of (2 + level / 9), and a quarter more for each subtier, rounded up
// to a multiple of 5. Spells and weapons cost (1 + tier) squared.
TEST(ServerVariables, upgradePricesFollowTheFormulas) {
  ServerVariables variables;
  variables.FORMULA_UPGRADE_UNIT = {4, /*perTier=*/2, /*exponent=*/2, /*moreAtLevel9=*/1,
                                    /*morePerSubtier=*/0.25};
  variables.FORMULA_UPGRADE_SUPPORT = {1, /*perTier=*/1, /*exponent=*/2, /*moreAtLevel9=*/0};

  EXPECT_EQ(variables.UnitCardUpgradePrice(/*tier=*/1, /*subtier=*/0, /*level=*/0), 40u)
      << "6 * 6, up to a multiple of 5";
  EXPECT_EQ(variables.UnitCardUpgradePrice(/*tier=*/1, /*subtier=*/2, /*level=*/9), 325u)
      << "6 * 6 * 6, half as much again, and up to a multiple of 5";
  constexpr unsigned familyOfBosses = 100;  // the subtier of cards without a tier is their family
  EXPECT_EQ(variables.UnitCardUpgradePrice(/*tier=*/0, familyOfBosses, /*level=*/0), 325u)
      << "a tierless card counts as tier 7, whatever its family: 18 * 18, up to a multiple of 5";
  EXPECT_EQ(variables.SupportCardUpgradePrice(/*tier=*/5, /*level=*/3), 6u * 6u)
      << "the level doesn't matter for spells and weapons here";
}

TEST(ServerVariables, upgradeWithoutAFormulaHasTheLowestPrice) {
  const ServerVariables withoutFormula;
  EXPECT_EQ(withoutFormula.UnitCardUpgradePrice(/*tier=*/1, /*subtier=*/0, /*level=*/0), 5u)
      << "prices are multiples of 5";
}

// All chances are in percent. Between the levels 0 and 5, they fall evenly.
TEST(ServerVariables, upgradeChancesFallWithTheLevel) {
  ServerVariables variables;
  variables.FORMULA_UPGRADE_UNIT_PERC = {/*atLevel5=*/20, /*moreAtLevel0=*/70};
  variables.FORMULA_UPGRADE_SUPPORT_PERC = {/*atLevel5=*/-30.2, /*moreAtLevel0=*/60};

  EXPECT_EQ(variables.UnitCardUpgradeChance(/*level=*/0, /*fused=*/false), 20u + 70u);
  constexpr unsigned lessForFusedCards = 5;
  EXPECT_EQ(variables.UnitCardUpgradeChance(/*level=*/3, /*fused=*/true),
            20u + 70u * (5u - 3u) / 5u - lessForFusedCards);
  EXPECT_EQ(variables.SupportCardUpgradeChance(/*level=*/0), 30u) << "60 - 30.2, rounded up";
  EXPECT_EQ(variables.SupportCardUpgradeChance(/*level=*/4), 1u)
      << "the formula gives a negative number, but the chance is at least 1%";
}

TEST(ServerVariables, failedUpgradeCanLowerTheLevel) {
  ServerVariables variables;
  variables.CARD_DOWNGRADE_CHANCES = {0, 15};  // by level, in percent
  variables.CARD_DOWNGRADE_TIERS = {1, 0.5};   // factors by tier

  EXPECT_EQ(variables.CardDowngradeChance(/*tier=*/1, /*level=*/1), 7u) << "15 * 0.5, rounded down";
  EXPECT_EQ(variables.CardDowngradeChance(/*tier=*/9, /*level=*/9), 0u) << "both tables are shorter";
}

TEST(ServerVariables, emeraldsReplaceMissingTomes) {
  ServerVariables variables;
  variables.UNIT_SKILL_PRICE_PER_TIER = 15;  // emeralds for each missing tome
  constexpr unsigned tier = 5;               // a skill costs one tome for each tier of its card
  EXPECT_EQ(variables.UnitCardSkillUnlockEmeraldsPrice(tier, /*paid_tomes=*/2), (5u - 2u) * 15u);
}

TEST(ServerVariables, priceForSkippingAWaitDependsOnTheTimeLeft) {
  constexpr std::uint32_t fullPrice = 15, minutes = 60;
  EXPECT_EQ(ServerVariables::speedupPrice(fullPrice, minutes, /*seconds_left=*/1800), 8u)
      << "half of the price, rounded up";
  EXPECT_EQ(ServerVariables::speedupPrice(fullPrice, minutes, /*seconds_left=*/0), fullPrice)
      << "no wait is running, so this is what skipping the next one will cost";
  EXPECT_EQ(ServerVariables::speedupPrice(fullPrice, /*minutes=*/0, /*seconds_left=*/1800), fullPrice)
      << "a wait of 0 minutes can't be running";
}

// Views and the server look up entries in the tables of the shipped server.json.
struct ServerFile : testing::Test {
  const ServerVariables variables = read(shippedConfig());
  const AllItemsDatabase items{cardDatabase()};
};

TEST_F(ServerFile, everyItemForSaleHasAPrice) {
  for (const auto& [id, price] : variables.shop_pricelist) {
    EXPECT_TRUE(items.find(id)) << id << " has a price, but there is no such item";
  }
  for (const CatalogueList* list : {&items.boosters, &items.catalysts, &items.chests, &items.elixirs,
                                    &items.vips, &items.allowed_buildings, &items.allowed_clan_buildings}) {
    for (const std::string& id : *list) {
      EXPECT_TRUE(variables.shop_pricelist.contains(id)) << id << " has no price";
    }
  }
  for (const CatalogueList* list : {&items.respotions, &items.factioncardshards, &items.military_ranks}) {
    for (const std::string& id : *list) {
      EXPECT_TRUE(variables.clanshop_pricelist.contains(id)) << id << " has no price in the clan shop";
    }
  }
}

TEST_F(ServerFile, upgradesAndValuesOfAllBuildingsAreRead) {
  for (const auto& [id, building] : serverFile()["buildings"].items()) {
    const bool hasUpgrades = !runtime::member(building, "upgrades").empty();
    EXPECT_EQ(variables.buildings_upgrade_info.contains(id), hasUpgrades) << id;
    const bool hasValues = building.contains("levels");
    EXPECT_EQ(variables.buildings_config_info.contains(id), hasValues) << id;
  }
}

// A player's buildings can't exceed the level of the castle, and those of a clan can't exceed that of its
// citadel. So a level that the castle or the citadel lacks could never be reached.
TEST_F(ServerFile, castleAndCitadelHaveTheMostLevels) {
  for (const auto& [id, upgrades] : variables.buildings_upgrade_info) {
    const bool isOfAClan = BuildingKind::of(id).is(BuildingKind::CLAN);
    const char* highest = isOfAClan ? "bld_clancitadel" : "bld_castle";
    EXPECT_LE(upgrades.size(), variables.buildings_upgrade_info.at(highest).size())
        << id << " has more levels than " << highest;
  }
}

TEST_F(ServerFile, firstUpgradeOfEachBuildingTakesAtMostAnHour) {
  for (const auto& [id, upgrades] : variables.buildings_upgrade_info) {
    EXPECT_LE(upgrades.front().time_minutes, 60u) << id;
  }
}

// `buildingRows` counts the levels for which a building has values, such as a mine's yield.
TEST_F(ServerFile, everyBuildingHasValuesForEachOfItsLevels) {
  for (const auto& [id, upgrades] : variables.buildings_upgrade_info) {
    if (id == "bld_castle") continue;
    const std::size_t levels = upgrades.size() + 1;  // the first level needs no upgrade
    EXPECT_EQ(variables.buildingRows(id), levels) << id;
  }
  EXPECT_EQ(variables.buildingRows("bld_castle"), 0u) << "the castle has no values";
}

// Mines, for example, have three values for each level: yield, minutes and slots.
TEST_F(ServerFile, buildingsHaveAllValuesOfALevel) {
  const struct {
    const char* building;
    std::size_t levels, valuesPerLevel;
  } cases[] = {{"bld_alchemylab", 5, 2}, {"bld_library", 4, 1},      {"bld_warehouse", 5, 3},
               {"bld_goldmine", 5, 3},   {"bld_catalystmine", 5, 3}, {"bld_emeraldmine", 5, 3}};
  for (const auto& [building, levels, valuesPerLevel] : cases) {
    EXPECT_EQ(variables.buildingRows(building), levels) << building;
    for (const auto& valuesOfLevel : variables.buildings_config_info.at(building))
      EXPECT_EQ(valuesOfLevel.size(), valuesPerLevel) << building;
  }
}

TEST_F(ServerFile, everyFusedCardHasARecipeOfItsOwnTier) {
  for (const CatalogueList* list : {&items.fuse1_cards, &items.fuse2_cards}) {
    for (const std::string& id : *list) {
      EXPECT_TRUE(variables.fusing_recipes.contains(id)) << id << " has no recipe";
    }
  }

  for (const auto& [id, recipe] : variables.fusing_recipes) {
    const auto& [baseId, specialId] = recipe;
    const auto* fusedCard = items.find<InventoryUnitCardSKU>(id);
    const auto* baseCard = items.find<InventoryUnitCardSKU>(baseId);
    EXPECT_TRUE(fusedCard->fused) << id;
    EXPECT_EQ(baseCard->tier, fusedCard->tier) << id;
    EXPECT_TRUE(items.find<InventorySpecialCardSKU>(specialId)) << specialId << " isn't a special card";
  }
}

TEST_F(ServerFile, listsHaveAValueForEachCase) {
  EXPECT_EQ(variables.ACHIEVEMENT_REWARDS.size(), 6u) << "one for each row of achievements";
  EXPECT_EQ(variables.REWARD_RAID.size(), 3u) << "one for each opponent";
  EXPECT_EQ(variables.LOOTBOX_SHARDS.size(), 3u) << "one for each size of the bank's gifts";
  EXPECT_EQ(variables.LOOTBOX_EMERALDS.size(), 3u) << "one for each size of the bank's gifts";
  EXPECT_EQ(variables.CARD_DOWNGRADE_TIERS.size(), 1u + 5u) << "tierless cards, and five tiers";
  EXPECT_EQ(variables.CARD_DOWNGRADE_CHANCES.size(), variables.MAX_UNIT_CARD_LEVEL + 3u)
      << "the altar adds three levels";
  const Record& session = serverFile()["session"];
  EXPECT_EQ(variables.lootbox_mapping.size(), session["inapp_pricelist"]["emeralds"].size())
      << "one for each package of emeralds";
}

TEST_F(ServerFile, everyDailyQuestIsGivenToNewPlayers) {
  const Record& quests = serverFile()["players"]["new"]["session"]["daily_quests"];
  for (const QuestType& quest : QuestType::all_known) {
    EXPECT_TRUE(quests.contains(quest.id)) << quest.id;
  }
}

TEST_F(ServerFile, everyLoyaltyCardBringsABonusInDuels) {
  const Record& bonuses = serverFile()["rules"]["duel"]["bonuses"];
  for (const std::string& id : items.unit_cards) {
    const bool isLoyaltyCard =
        items.find<InventoryUnitCardSKU>(id)->subtier == CardSubtierType::SUBTIER_LOYALTY;
    EXPECT_EQ(bonuses.contains(id), isLoyaltyCard) << id;
  }
}

// In the tutorial, players buy a booster, a forge, a laboratory and a gold mine. They also upgrade a card,
// and fuse the exorcist.
TEST_F(ServerFile, newPlayerCanAffordTheTutorial) {
  std::uint32_t purchases = 0;
  for (const char* item : {"booster_1", "bld_smith", "bld_alchemylab", "bld_goldmine"}) {
    const ShopPricelistEntry& entry = variables.shop_pricelist.at(item);
    EXPECT_EQ(entry.currency, CurrencyType::CURRENCY_COINS) << item;
    purchases += entry.price;
  }
  const std::uint32_t cardUpgrade = variables.UnitCardUpgradePrice(/*tier=*/1, /*subtier=*/0, /*level=*/0);
  // Each level of the laboratory has two values: the highest tier that it can fuse, and the price of a
  // fusion.
  constexpr unsigned firstLevel = 0, priceOfAFusion = 1;
  const std::uint32_t fusion = variables.buildingValue("bld_alchemylab", firstLevel, priceOfAFusion);

  const Record& coinsOfNewPlayers = serverFile()["players"]["new"]["user"]["free_soft_currency"];
  EXPECT_LE(purchases + cardUpgrade + fusion, coinsOfNewPlayers);
  EXPECT_THAT(variables.boosters.at("booster_1").cards, testing::Contains("sp_red_smash"))
      << "fusing the exorcist uses up this card";
}

}  // namespace
}  // namespace lobby
