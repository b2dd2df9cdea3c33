#include <map>
#include <set>

#include "lobby/data/item_texts.h"
#include "lobby/rules/achievements_set.h"
#include "lobby/rules/enums.h"
#include "lobby_fixture.h"
#include "runtime/lists.h"

namespace lobby {
namespace {

const core::Language english(core::Language::english), russian(core::Language::russian);

TEST(AllItemsDatabase, itemDatabaseContainsEveryItemOnce) {
  const AllItemsDatabase items(cardDatabase());
  std::set<std::string_view> ids;
  for (const CatalogueList* list :
       {&items.unit_cards, &items.spell_cards, &items.weapon_cards, &items.special_cards, &items.boosters,
        &items.catalysts, &items.chests, &items.vips, &items.elixirs, &items.respotions,
        &items.factioncardshards, &items.military_ranks, &items.buildings, &items.trophies}) {
    for (const std::string& id : *list) {
      EXPECT_TRUE(items.find(id)) << id << " is in a list, but not in the database";
      EXPECT_FALSE(ids.contains(id)) << id << " is listed twice";
      ids.insert(id);
    }
  }

  // Mines and goblins also have lists of their own.
  EXPECT_THAT(items.mines, testing::IsSupersetOf({"bld_goldmine", "bld_catalystmine", "bld_emeraldmine"}));
  EXPECT_THAT(items.goblin_cards_by_element[CardElementType::WATER], testing::Contains("c_blue_construct"));
}

constexpr std::size_t numElements = 4, numTiers = 5;
// For each element: a unit that isn't fused, one that is fused once, and one that is fused twice
constexpr std::size_t unitsPerTier = 3 * numElements;

// Every player owns the default cards: a unit, a spell and a weapon for each element and tier.
TEST(AllItemsDatabase, defaultCardsAreSortedByKindThenElementThenTier) {
  const AllItemsDatabase items(cardDatabase());
  constexpr std::size_t numKinds = 3;  // units, spells and weapons
  ASSERT_EQ(items.default_cards.size(), numKinds * numElements * numTiers);

  EXPECT_EQ(items.default_cards.front(), "c_red_musketer") << "units should be first, beginning with fire";
  EXPECT_EQ(items.default_cards[numTiers], "c_green_driad") << "earth should follow the five tiers of fire";
  EXPECT_EQ(items.default_cards.back(), "w_blue_dragon") << "weapons should be last, ending with water";
}

TEST(AllItemsDatabase, everyTierHasTheSameNumberOfCards) {
  const AllItemsDatabase items(cardDatabase());

  for (std::size_t tier = 1; tier <= numTiers; ++tier) {
    const CategorizedCardSet& cards = items.cards_by_tier[tier];
    EXPECT_EQ(cards.retrieve(CardCategoryType::UNIT).size(), unitsPerTier);
    EXPECT_EQ(cards.retrieve(CardCategoryType::SPELL).size(), numElements);
    EXPECT_EQ(cards.retrieve(CardCategoryType::WEAPON).size(), numElements);
    EXPECT_EQ(cards.retrieve(CardCategoryType::SPECIAL).size(), 0u) << "special cards have no tier";
  }
}

TEST(AllItemsDatabase, tierlessCardsAreSpecialCardsAndTheRemainingUnits) {
  const AllItemsDatabase items(cardDatabase());
  const CategorizedCardSet& tierless = items.cards_by_tier[CardTierType::NO_TIER];
  EXPECT_EQ(tierless.units.size(), items.unit_cards.size() - numTiers * unitsPerTier);
  EXPECT_THAT(tierless.specials, testing::ElementsAreArray(items.special_cards));
  EXPECT_EQ(tierless.spells.size(), 0u) << "all spells have a tier";
  EXPECT_EQ(tierless.weapons.size(), 0u) << "all weapons have a tier";
}

TEST(AllItemsDatabase, unknownCategoryOfCardsIsRejected) {
  const AllItemsDatabase items(cardDatabase());
  const CategorizedCardSet& cards = items.cards_by_tier[1];
  EXPECT_THROW(cards.retrieve(CardCategoryType::NUM_CATEGORIES), runtime::AssertionError);
}

// The database knows the ids of all cards. Their values are read from cards.json.
TEST(AllItemsDatabase, itemDatabaseMatchesTheCardFile) {
  const AllItemsDatabase items(cardDatabase());
  for (const CatalogueList* list :
       {&items.unit_cards, &items.spell_cards, &items.weapon_cards, &items.special_cards}) {
    for (const std::string& id : *list) {
      const std::uint32_t copiesInADeck = items.find<InventoryCardSKU>(id)->limit;
      EXPECT_GT(copiesInADeck, 0u) << id << " has no values, so it isn't in cards.json";
    }
  }

  for (const bridge::UnitEntry& card : items.cards_database->units) {
    const bool isInDatabase = items.find(card.id) != nullptr;
    const std::string& russianSkillName = card.skillName[0];
    const bool isHeroOfTheDungeon = russianSkillName.empty();  // all other units have a skill
    EXPECT_EQ(isInDatabase, !isHeroOfTheDungeon)
        << card.id << ": players can own all units except for the heroes of the dungeon";
  }
  for (const bridge::SpecialEntry& card : items.cards_database->specials)
    EXPECT_TRUE(items.find(card.id)) << "players can't own " << card.id;
}

// The values by which the cards of a family are compared
struct Strength {
  std::uint32_t sumOfCorners = 0;
  std::uint32_t copiesInADeck = 0;  // at most

  auto operator<=>(const Strength&) const = default;
};

Strength strengthOf(const InventoryUnitCardSKU& card) {
  Strength strength{.copiesInADeck = card.limit};
  for (const std::uint32_t corner : card.default_corners) strength.sumOfCorners += corner;
  return strength;
}

// Returns the strength in the middle of the family, which is that of most of its cards.
Strength usualStrength(const std::vector<const InventoryUnitCardSKU*>& family) {
  std::vector<Strength> strengths;
  for (const InventoryUnitCardSKU* card : family) strengths.push_back(strengthOf(*card));
  std::ranges::sort(strengths);
  return strengths[strengths.size() / 2];
}

// A mistyped number breaks the balance of a family of cards. The test names the cards that differ from most
// of their family.
TEST(AllItemsDatabase, everyFamilyOfCardsIsBalanced) {
  const AllItemsDatabase items(cardDatabase());
  using FamilyKey = std::tuple<std::uint32_t, std::uint32_t, bool, bool>;
  std::map<FamilyKey, std::vector<const InventoryUnitCardSKU*>> families;
  for (const std::string& id : items.unit_cards) {
    const auto* card = items.find<InventoryUnitCardSKU>(id);
    const bool isGoblins = runtime::holds(items.goblin_cards, id);
    const bool isWarlocks = runtime::holds(items.warlock_cards, id);
    families[{card->tier, card->subtier, isGoblins, isWarlocks}].push_back(card);
  }

  for (const auto& [key, family] : families) {
    const Strength usual = usualStrength(family);
    for (const InventoryUnitCardSKU* card : family) {
      const Strength strength = strengthOf(*card);
      EXPECT_EQ(strength.sumOfCorners, usual.sumOfCorners) << card->id << " differs from its family";
      EXPECT_EQ(strength.copiesInADeck, usual.copiesInADeck) << card->id << " differs from its family";
    }
  }
}

TEST(AllItemsDatabase, everyEventCardCanBeWonInAnEvent) {
  const AllItemsDatabase items(cardDatabase());
  for (const std::string& id : items.unit_cards) {
    const bool isEventCard = items.find<InventoryUnitCardSKU>(id)->subtier == CardSubtierType::SUBTIER_EVENT;
    const bool isPrize = runtime::holds(items.goblin_cards, id) || runtime::holds(items.warlock_cards, id);
    EXPECT_EQ(isPrize, isEventCard) << id;
  }
}

TEST(AllItemsDatabase, cardsAreFoundByIdAndSubtier) {
  const AllItemsDatabase items(cardDatabase());
  EXPECT_FALSE(items.find("d_green_stench")) << "players can't own it: only a skill puts it on the board";
  EXPECT_FALSE(items.find<InventorySpellCardSKU>("c_red_musketer")) << "the musketeer is a unit";

  EXPECT_THAT(items.GatherFusedCardIds(CardSubtierType::SUBTIER_FUSE2),
              testing::ElementsAreArray(items.fuse2_cards));
  EXPECT_THAT(items.GatherFusedCardIds(CardSubtierType::NO_SUBTIER), IsEmpty())
      << "cards without a subtier aren't fused";

  const auto* comet = items.find<InventorySpellCardSKU>("d_blue_comet");
  EXPECT_EQ(comet->spell_power, 5u) << "its power in cards.json";
  const auto* dragon = items.find<InventoryWeaponCardSKU>("w_blue_dragon");
  EXPECT_EQ(dragon->limit, 1u) << "its limit in cards.json";
}

TEST(AllItemsDatabase, valuesOfATierlessUnitAreRead) {
  const AllItemsDatabase items(cardDatabase());
  const auto* executor = items.find<InventoryUnitCardSKU>("c_red_executor");
  EXPECT_THAT(executor->default_corners, ElementsAre(8, 2, 2, 8)) << "top, right, bottom, left";
  EXPECT_EQ(executor->subtier, CardSubtierType::SUBTIER_FACTION) << "the executor's family";
  EXPECT_TRUE(executor->tierless());
  EXPECT_TRUE(executor->fused) << "all units except the base ones count as fused";
}

// Players restore cards without a tier from shards. The last word of the card's id names its shards.
TEST(AllItemsDatabase, tierlessCardsHaveShards) {
  const AllItemsDatabase items(cardDatabase());
  EXPECT_EQ(items.find<InventoryFactionCardShardSKU>("shrd_executor")->unit_sku,
            items.find<InventoryUnitCardSKU>("c_red_executor"));
  EXPECT_EQ(AllItemsDatabase::ExtractShardId("c_yellow_mercenary"), "shrd_mercenary");
  EXPECT_THROW(AllItemsDatabase::ExtractShardId("empty"), runtime::AssertionError)
      << "this isn't a card's id";
}

TEST(AllItemsDatabase, itemsAreNamed) {
  AllItemsDatabase items(cardDatabase());
  describeItems(items, english, ServerVariables());
  EXPECT_EQ(items.find("booster_3")->name, "Giant Booster");
  EXPECT_EQ(items.find("mrank_3")->name, "Rank: Knight");
  EXPECT_EQ(items.find("shrd_executor")->name, "Card Shard");
  EXPECT_EQ(items.find("shrd_scorpio")->name, "") << "only the shards of the factions' cards have a name";
}

// The amounts are part of the configuration that the server sends with each login.
TEST(AllItemsDatabase, itemTextsContainTheAmountsOfTheLogin) {
  AllItemsDatabase items(cardDatabase());
  AllItemsDatabase russianItems(cardDatabase());
  ServerVariables variables;
  variables.boosters["booster_1"] = {.amount = 3, .cards = {"sp_red_smash", "sp_green_toxin"}};
  variables.pack_amounts["vip_1"] = 3;  // days
  variables.CLAN_SEARCH_PRICE = 100;
  constexpr std::size_t knight = 3;  // the number of this rank
  variables.military_rank_softcurrency_mod[knight] = 6;
  variables.vip_params.victory_rating_mod = 20;

  describeItems(items, english, variables);
  describeItems(russianItems, russian, variables);

  EXPECT_EQ(items.find("booster_1")->description, "A set of 3 cards. Can contain: Smash, Toxin.");
  EXPECT_EQ(russianItems.find("booster_1")->description,
            "Набор из 3 случайных карт. Может содержать: Удар, Токсин.");
  EXPECT_EQ(items.find("vip_1")->name, "3 days");
  EXPECT_EQ(russianItems.find("vip_1")->name, "3 дня");
  EXPECT_THAT(items.find("vip_1")->description, HasSubstr("Duel rewards +20%;"));
  EXPECT_EQ(items.find("bld_clanhall")->description,
            "Find a clan for 100 coins, or create one with a VIP account");
  EXPECT_EQ(items.find("mrank_3")->description, "The rank 'Knight' increases all income in coins by 6%.");
}

TEST(AllItemsDatabase, nextLoginReplacesTheAmountsInItemTexts) {
  AllItemsDatabase items(cardDatabase());
  const InventorySKU* chest = items.find("chest_1");
  ServerVariables variables;
  variables.pack_amounts["chest_1"] = 500;
  describeItems(items, english, variables);

  variables.pack_amounts["chest_1"] = 800;
  describeItems(items, english, variables);
  EXPECT_EQ(chest->name, "800 coins");
}

// Each category of achievements has three tiers, and so three bits. Rewards are named after their row and
// column on the screen: the first four categories use the rows 0 to 2, the others the rows 3 to 5.
TEST(AchievementsSet, achievementBitsMatchCategoriesTiersAndRewards) {
  // The builders are the fourth category, with the bits 9 to 11. The duelists follow, with the bits 12 to 14.
  constexpr std::uint32_t highestBitOfBuilders = 11, lowestBitOfDuelists = 12, middleBitOfDuelists = 13;

  const AchievementCategory& builder = AchievementsSet::GetCategory(highestBitOfBuilders);
  EXPECT_EQ(&builder, &AchievementsSet::all_categories[AchievementsSet::BUILDER]);
  EXPECT_EQ(AchievementsSet::GetTier(highestBitOfBuilders), 2u) << "tiers are counted from 0";
  EXPECT_EQ(builder.tierIcon(/*tier=*/2), "asset_builder_03_png") << "pictures are counted from 1";

  EXPECT_EQ(AchievementsSet::rewardOf(highestBitOfBuilders), "ar2_3")
      << "row 2 for the highest tier, and column 3 for the fourth category";
  EXPECT_EQ(AchievementsSet::rewardOf(lowestBitOfDuelists), "ar3_0")
      << "the fifth category begins in the first column again, below the others";
  EXPECT_EQ(AchievementsSet::rewardOf(middleBitOfDuelists), "ar4_0");
}

TEST(AchievementsSet, achievementCaptionShowsItsThreshold) {
  const AchievementCategory& builder = AchievementsSet::GetCategory(/*bit_index=*/11);
  EXPECT_EQ(builder.caption(english, /*threshold=*/4), "MINES LVL. 5") << "players see levels counted from 1";

  const AchievementCategory& collector = AchievementsSet::GetCategory(/*bit_index=*/3);
  EXPECT_EQ(collector.caption(russian, /*threshold=*/3), "3 БУСТЕРА");
}

TEST(Enumerations, earthAndAirAreOppositeElements) {
  EXPECT_EQ(CardElementType::CounterElement(CardElementType::EARTH), CardElementType::AIR);
  constexpr std::uint32_t unknownElement = 4;  // the elements are 0 to 3
  EXPECT_THROW(CardElementType::CounterElement(unknownElement), runtime::AssertionError);
}

// A unit's subtier is the number of times that it was fused, or the family of a unit without a tier.
TEST(Enumerations, onlyFamiliesOfTierlessUnitsHaveNames) {
  constexpr std::uint32_t loyalty = 103, fusedOnce = 1;
  EXPECT_EQ(english.tr(CardSubtierType::CategoryName(loyalty)), "Loyalty Cards");
  EXPECT_EQ(english.tr(CardSubtierType::CategoryName(fusedOnce)), "") << "this isn't a family";
}

TEST(Enumerations, duelResultIsSeenFromThePlayersSide) {
  constexpr std::uint32_t secondPlayer = 1, invalidPlayer = 2;
  EXPECT_EQ(DuelResultType::fromServer("P1_GONE", secondPlayer), "enemy_lost_connection")
      << "P1 is the first player, and so the enemy";
  EXPECT_EQ(DuelResultType::fromServer("P1_GONE", invalidPlayer), "") << "a duel has only two players";

  EXPECT_TRUE(DuelResultType::isVictory("enemy_retreat"));
  EXPECT_FALSE(DuelResultType::isVictory("draw"));
}

}  // namespace
}  // namespace lobby
