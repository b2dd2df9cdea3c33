#include <map>
#include <numeric>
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
  for (const ItemIds* list :
       {&items.unit_cards, &items.spell_cards, &items.weapon_cards, &items.special_cards, &items.boosters,
        &items.catalysts, &items.chests, &items.vips, &items.elixirs, &items.respotions,
        &items.factioncardshards, &items.military_ranks, &items.buildings, &items.trophies}) {
    for (const std::string& id : *list) {
      const bool isFirst = ids.insert(id).second;
      EXPECT_TRUE(items.find(id) && isFirst) << id;
    }
  }
  EXPECT_THAT(items.mines, testing::IsSupersetOf({"bld_goldmine", "bld_catalystmine", "bld_emeraldmine"}));
  EXPECT_THAT(items.goblin_cards_by_element[CardElementType::WATER], testing::Contains("c_blue_construct"));
}

constexpr std::size_t numElements = 4, numTiers = 5;

// Every player owns the default cards: a unit, a spell and a weapon for each element and tier.
TEST(AllItemsDatabase, defaultCardsAreSortedByKindThenElementThenTier) {
  const AllItemsDatabase items(cardDatabase());
  ASSERT_EQ(items.default_cards.size(), 3 * numElements * numTiers);
  EXPECT_EQ(items.default_cards.front(), "c_red_musketer");
  EXPECT_EQ(items.default_cards[numTiers], "c_green_driad") << "fire, earth, air, water";
  EXPECT_EQ(items.default_cards.back(), "w_blue_dragon");
}

TEST(AllItemsDatabase, everyTierHasTheSameNumberOfCards) {
  const AllItemsDatabase items(cardDatabase());
  constexpr std::size_t unitsPerTier = 3 * numElements;  // not fused, fused once, and fused twice
  std::size_t tierlessUnits = items.unit_cards.size();
  for (std::uint32_t tier = 1; tier < items.cards_by_tier.size(); ++tier) {
    const auto count = [&](std::uint32_t category) {
      return items.cards_by_tier[tier].retrieve(category).size();
    };
    EXPECT_EQ(count(CardCategoryType::UNIT), unitsPerTier);
    EXPECT_EQ(count(CardCategoryType::SPELL), numElements);
    EXPECT_EQ(count(CardCategoryType::WEAPON), numElements);
    EXPECT_EQ(count(CardCategoryType::SPECIAL), 0u);
    tierlessUnits -= unitsPerTier;
  }
  const CategorizedCardSet& tierless = items.cards_by_tier[CardTierType::NO_TIER];
  EXPECT_EQ(tierless.units.size(), tierlessUnits);
  EXPECT_EQ(tierless.specials, items.special_cards);
  EXPECT_EQ(tierless.spells.size() + tierless.weapons.size(), 0u);
  EXPECT_THROW(tierless.retrieve(CardCategoryType::NUM_CATEGORIES), runtime::AssertionError);
}

TEST(AllItemsDatabase, itemDatabaseMatchesTheCardFile) {
  const AllItemsDatabase items(cardDatabase());
  for (const ItemIds* list :
       {&items.unit_cards, &items.spell_cards, &items.weapon_cards, &items.special_cards}) {
    for (const std::string& id : *list)
      EXPECT_GT(items.find<InventoryCardSKU>(id)->limit, 0u) << id << " isn't in cards.json";
  }
  for (const bridge::UnitEntry& card : items.cards_database->units) {
    const bool isPlayed = !card.skillName[0].empty();  // false for heroes of the dungeon
    EXPECT_EQ(items.find(card.id) != nullptr, isPlayed) << "can players own " << card.id << "?";
  }
  for (const bridge::SpecialEntry& card : items.cards_database->specials)
    EXPECT_TRUE(items.find(card.id)) << "can players own " << card.id << "?";
}

// A mistyped number breaks the balance of a family of cards. The test names the cards that differ from most
// of their family.
TEST(AllItemsDatabase, everyFamilyOfCardsIsBalanced) {
  const AllItemsDatabase items(cardDatabase());
  std::map<std::array<std::uint32_t, 4>, std::vector<const InventoryUnitCardSKU*>> families;
  for (const std::string& id : items.unit_cards) {
    const auto* card = items.find<InventoryUnitCardSKU>(id);
    const bool isGoblins = runtime::holds(items.goblin_cards, id),
               isWarlocks = runtime::holds(items.warlock_cards, id);
    families[{card->tier, card->subtier, isGoblins, isWarlocks}].push_back(card);
  }
  const auto strength = [](const InventoryUnitCardSKU* card) {
    const auto& corners = card->default_corners;
    return std::pair(std::accumulate(corners.begin(), corners.end(), 0u), card->limit);
  };
  for (const auto& [key, family] : families) {
    std::vector<std::pair<std::uint32_t, std::uint32_t>> usual;
    std::ranges::transform(family, std::back_inserter(usual), strength);
    std::ranges::sort(usual);
    for (const auto* card : family)
      EXPECT_EQ(strength(card), usual[usual.size() / 2]) << card->id << ": sum of its corners, limit";
  }
}

TEST(AllItemsDatabase, cardsAreFoundByIdAndSubtier) {
  const AllItemsDatabase items(cardDatabase());
  EXPECT_FALSE(items.find("d_green_stench")) << "players can't own it: only a skill puts it on the board";
  EXPECT_FALSE(items.find<InventorySpellCardSKU>("c_red_musketer")) << "the musketeer is a unit";

  EXPECT_EQ(items.GatherFusedCardIds(CardSubtierType::SUBTIER_FUSE2), items.fuse2_cards);
  EXPECT_THAT(items.GatherFusedCardIds(CardSubtierType::NO_SUBTIER), IsEmpty());

  // Found cards have the values of cards.json.
  EXPECT_EQ(items.find<InventorySpellCardSKU>("d_blue_comet")->spell_power, 5u);
  EXPECT_EQ(items.find<InventoryWeaponCardSKU>("w_blue_dragon")->limit, 1u);
}

// Players restore cards without a tier from shards, such as the executor of the factions' family. The last
// word of the card's id names its shards.
TEST(AllItemsDatabase, tierlessCardsHaveShards) {
  const AllItemsDatabase items(cardDatabase());
  const auto* executor = items.find<InventoryUnitCardSKU>("c_red_executor");
  EXPECT_THAT(executor->default_corners, ElementsAre(8, 2, 2, 8)) << "top, right, bottom, left";
  EXPECT_EQ(executor->subtier, CardSubtierType::SUBTIER_FACTION);
  EXPECT_TRUE(executor->tierless() && executor->fused) << "all units except the base ones count as fused";
  EXPECT_EQ(items.find<InventoryFactionCardShardSKU>("shrd_executor")->unit_sku, executor);
  EXPECT_EQ(items.find("shrd_scorpio")->name, "") << "these shards have no name";
  EXPECT_EQ(AllItemsDatabase::ExtractShardId("c_yellow_mercenary"), "shrd_mercenary");
  EXPECT_THROW(AllItemsDatabase::ExtractShardId("empty"), runtime::AssertionError);
}

TEST(AllItemsDatabase, itemTextsContainTheAmountsOfTheLogin) {
  AllItemsDatabase items(cardDatabase()), russianItems(cardDatabase());
  const InventorySKU* chest = items.find("chest_1");
  ServerVariables variables;
  variables.boosters["booster_1"] = {.amount = 3, .cards = {"sp_red_smash", "sp_green_toxin"}};
  variables.pack_amounts = {{"chest_1", 500}, {"vip_1", 3}};
  variables.CLAN_SEARCH_PRICE = 100;
  constexpr std::size_t knight = 3;
  variables.military_rank_softcurrency_mod[knight] = 6;
  variables.vip_params.victory_rating_mod = 20;
  describeItems(items, english, variables);
  describeItems(russianItems, russian, variables);
  EXPECT_EQ(items.find("booster_3")->name, "Giant Booster");
  EXPECT_EQ(items.find("booster_1")->description, "A set of 3 cards. Can contain: Smash, Toxin.");
  EXPECT_EQ(russianItems.find("booster_1")->description,
            "Набор из 3 случайных карт. Может содержать: Удар, Токсин.");
  EXPECT_EQ(items.find("vip_1")->name, "3 days");
  EXPECT_EQ(russianItems.find("vip_1")->name, "3 дня");
  EXPECT_THAT(items.find("vip_1")->description, HasSubstr("Duel rewards +20%;"));
  EXPECT_EQ(items.find("bld_clanhall")->description, "Create a clan, or find one for 100 coins");
  EXPECT_EQ(items.find("mrank_3")->name, "rank\nknight");
  EXPECT_EQ(items.find("mrank_3")->description, "The rank 'Knight' increases all income in coins by 6%.");

  variables.pack_amounts["chest_1"] = 800;
  describeItems(items, english, variables);
  EXPECT_EQ(chest->name, "800\ncoins") << "the next login has other amounts";
}

// Each category of achievements has three tiers, and so three bits. Rewards are named after their row and
// column on the screen: the first four categories use the rows 0 to 2, the others the rows 3 to 5.
TEST(AchievementsSet, achievementBitsMatchCategoriesTiersAndRewards) {
  constexpr std::uint32_t highestForBuilders = 11, lowestForDuelists = 12, middleForDuelists = 13;
  const AchievementCategory& builder = AchievementsSet::GetCategory(highestForBuilders);
  EXPECT_EQ(&builder, &AchievementsSet::all_categories[AchievementsSet::BUILDER]);
  EXPECT_EQ(AchievementsSet::GetTier(highestForBuilders), 2u);
  EXPECT_EQ(builder.tier_icon(2), "asset_builder_03_png");
  EXPECT_EQ(AchievementsSet::rewardOf(highestForBuilders), "ar2_3");
  EXPECT_EQ(AchievementsSet::rewardOf(lowestForDuelists), "ar3_0");
  EXPECT_EQ(AchievementsSet::rewardOf(middleForDuelists), "ar4_0");
}

TEST(AchievementsSet, achievementCaptionShowsItsThreshold) {
  const AchievementCategory& builder = AchievementsSet::GetCategory(/*bit_index=*/11);
  EXPECT_EQ(builder.caption(english, 4), "MINES LVL. 5") << "players see levels counted from 1";
  const AchievementCategory& collector = AchievementsSet::GetCategory(/*bit_index=*/3);
  EXPECT_EQ(collector.caption(russian, 3), "3 БУСТЕРА");
}

// A unit's subtier is the number of times that it was fused, or the family of a unit without a tier.
TEST(Enumerations, oppositeElementsAndFamilyNamesAreKnown) {
  constexpr std::uint32_t unknownElement = 4, loyalty = 103, fusedOnce = 1;
  EXPECT_EQ(CardElementType::CounterElement(CardElementType::EARTH), CardElementType::AIR);
  EXPECT_THROW(CardElementType::CounterElement(unknownElement), runtime::AssertionError);
  EXPECT_EQ(english.tr(CardSubtierType::CategoryName(loyalty)), "Loyalty Cards");
  EXPECT_EQ(english.tr(CardSubtierType::CategoryName(fusedOnce)), "") << "this isn't a family";
}

TEST(Enumerations, duelResultIsSeenFromThePlayersSide) {
  constexpr std::uint32_t secondPlayer = 1, invalidPlayer = 2;
  EXPECT_EQ(DuelResultType::fromServer("P1_GONE", secondPlayer), "enemy_lost_connection");
  EXPECT_EQ(DuelResultType::fromServer("P1_GONE", invalidPlayer), "");
  EXPECT_TRUE(DuelResultType::isVictory("enemy_retreat"));
  EXPECT_FALSE(DuelResultType::isVictory("draw"));
}

}  // namespace
}  // namespace lobby
