// Requests that improve cards, and when they are rejected
#include "game_fixture.h"

struct CardsTest : GameFixture {
  // A player in the highest league who has many cards and buildings, VIP, and a clan
  Client& logInRichPlayer() {
    restartServerWithPlayersLike("rich");
    return logIn("anna");
  }
  ~CardsTest() override {
    if (HasFailure()) {
      for (const std::string& line : serverLog) std::puts(line.c_str());
    }
  }
  // Free and bought coins, which are saved apart
  std::uint32_t savedFreeAndBoughtCoins() {
    const Record user = savedUser("anna");
    return runtime::toUnsigned(user["free_soft_currency"]) + runtime::toUnsigned(user["paid_soft_currency"]);
  }
  // Makes a new card from a unit and a golden or black card.
  Record fuse(Client& client, const std::string& newCard, const std::string& recipe) {
    return client.request("fuse.card", {{"desired_sku", newCard}, {"recipe", recipe}});
  }
  // One attempt, which can fail
  Record upgradeUnit(Client& client, const char* card, bool useCatalyst) {
    return client.request("unit_card.upgrade", {{"id", card}, {"use_catalyst", useCatalyst}});
  }
  // Gives the card this level, and tries to upgrade it once. Returns the card's level after that.
  int levelAfterAttempt(Client& client, const char* card, int level, bool useCatalyst) {
    giveItem("anna", card, {.copies = 1, .level = level});
    setCoins("anna", 100'000);
    EXPECT_FALSE(isRejected(upgradeUnit(client, card, useCatalyst)));
    return savedLevel("anna", card);
  }
};

TEST_F(CardsTest, RejectedCardRequestsChangeNothing) {
  Client& anna = logInRichPlayer();
  giveItem("anna", "c_blue_frost", {.copies = 1, .level = 0});
  const Record before = savedPlayer("anna");
  const struct {
    const char *request, *fault;
    Record data;
  } cases[] = {
      {"unit_card.upgrade", "spells aren't upgraded like units", {{"id", "d_red_arrow"}}},
      {"support_card.upgrade", "units aren't upgraded like spells", {{"id", "c_red_knight"}}},
      {"unit_card.upgrade", "the card is unknown", {{"id", "c_red_nobody"}}},
      {"unit_card.upgrade", "upgrades don't raise corners of 0", {{"id", "c_blue_frost"}}},
      {"unit_card.unlock_skill",
       "a card of tier 1 needs only one tome",
       {{"id", "c_red_musketer"}, {"tomes", 2}}},
      {"card.increase_limit", "the limit of golden cards can't be raised", {{"card_id", "sp_red_banish"}}},
      {"card.dissipate", "the card is black", {{"card_id", "sp_blue_clone"}, {"all", true}}},
      {"card.dissipate", "the card isn't golden", {{"card_id", "c_red_knight"}}},
      {"fuse.card",
       "the card has another recipe",
       {{"desired_sku", "c_red_mekka"}, {"recipe", "c_red_monk+sp_red_smash"}}},
      {"fuse.card", "the card has no recipe", {{"desired_sku", "c_red_knight"}, {"recipe", "+"}}},
      {"unit_card.unlock_skill", "the number of tomes is negative", {{"id", "c_green_golem"}, {"tomes", -1}}},
      {"deck.save", "the player doesn't own the card", {{"deck_preset1", "c_red_general:1"}}},
      {"deck.save",
       "the second deck has a card that the player doesn't own",
       {{"deck_preset1", "c_red_knight:1"}, {"deck_preset2", "c_red_general:1"}}},
      {"deck.save", "there are only decks 0 to 2", {{"curr_deck_preset", 3}}},
  };
  for (const auto& [request, fault, data] : cases) {
    EXPECT_TRUE(hasFailed(anna.request(request, data))) << request << ": " << fault;
  }
  EXPECT_EQ(savedPlayer("anna"), before);
}

// A value in a player's record, such as a number of coins
struct SavedValue {
  std::string place;  // a JSON pointer in the record's "user"
  int value;
};
static SavedValue coins(int amount) { return {"/free_soft_currency", amount}; }
static SavedValue emeralds(int amount) { return {"/free_hard_currency", amount}; }
static SavedValue resource(const std::string& name, int amount) { return {"/" + name, amount}; }
static SavedValue copiesOf(const std::string& card, int copies) {
  return {"/inv_items/items/" + card + "/N", copies};
}
static SavedValue levelOf(const std::string& cardOrBuilding, int level) {
  return {"/inv_items/items/" + cardOrBuilding + "/L", level};
}

// Each request is accepted if the player has exactly the needed values, and rejected if one of them is lower
// by 1.
TEST_F(CardsTest, CardRequestsFailIfAnythingIsMissing) {
  Client& anna = logInRichPlayer();
  const struct {
    const char* request;
    Record data;
    std::vector<SavedValue> needed;
  } cases[] = {
      {.request = "fuse.card",
       .data = {{"desired_sku", "c_blue_angel"}, {"recipe", "c_blue_archont+sp_blue_mirror"}},
       .needed = {coins(15000), copiesOf("sp_blue_mirror", 15), levelOf("c_blue_archont", 4),
                  levelOf("bld_alchemylab", 4)}},
      {.request = "unit_card.upgrade",
       .data = {{"id", "c_blue_archont"}, {"use_catalyst", true}},
       .needed = {coins(9215), resource("catalysts", 1), levelOf("bld_smith", 4)}},
      // Cards without a tier need one more catalyst for each level. This one has level 2.
      {.request = "unit_card.upgrade",
       .data = {{"id", "c_red_scorpio"}, {"use_catalyst", true}},
       .needed = {coins(6080), resource("catalysts", 1 + 2)}},
      {.request = "support_card.upgrade",
       .data = {{"id", "w_blue_dragon"}},
       .needed = {resource("scrolls", 48), levelOf("bld_arsenal", 4)}},
      {.request = "unit_card.unlock_skill",
       .data = {{"id", "c_green_golem"}, {"tomes", 3}},
       .needed = {resource("tomes", 3), emeralds(30)}},
      {.request = "card.increase_limit",
       .data = {{"card_id", "d_red_arrow"}},
       .needed = {resource("runes", 1)}},
  };
  const auto change = [](Record& player, const std::string& place, int value) {
    player["user"][Record::json_pointer(place)] = value;
  };
  const auto save = [&](const Record& player) { editPlayer("anna", [&](Record& saved) { saved = player; }); };
  for (const auto& [request, data, needed] : cases) {
    Record ablePlayer = savedPlayer("anna");
    // Bought coins and emeralds are saved apart. They would replace missing ones.
    for (const char* bought : {"/paid_soft_currency", "/paid_hard_currency"}) change(ablePlayer, bought, 0);
    for (const auto& [place, value] : needed) change(ablePlayer, place, value);

    for (const auto& [place, value] : needed) {
      Record unablePlayer = ablePlayer;
      change(unablePlayer, place, value - 1);
      save(unablePlayer);
      EXPECT_TRUE(isRejected(anna.request(request, data))) << request << " with too low " << place;
      EXPECT_EQ(savedPlayer("anna"), unablePlayer) << request << " should change nothing";
    }

    save(ablePlayer);
    EXPECT_FALSE(isRejected(anna.request(request, data))) << request << " with all needed values";
  }
}

// An angel is made of an archont of level 4 and 15 mirrors. Players also have to find its recipe.
TEST_F(CardsTest, AdvancedFusionNeedsItsRecipe) {
  Client& anna = logInRichPlayer();
  giveItem("anna", "c_blue_archont", {.copies = 1, .level = 4});
  giveItem("anna", "sp_blue_mirror", {.copies = 15});
  const auto fuseAngel = [&] { return fuse(anna, "c_blue_angel", "c_blue_archont+sp_blue_mirror"); };

  editUser("anna", {{"fuse2_recipes", "c_red_cerberus"}});
  const Record before = savedPlayer("anna");
  EXPECT_TRUE(isRejected(fuseAngel())) << "the player only has the recipe of another card";
  EXPECT_EQ(savedPlayer("anna"), before);

  editUser("anna", {{"fuse2_recipes", "c_red_cerberus;c_blue_angel"}});
  EXPECT_FALSE(isRejected(fuseAngel()));
}

// Fusion makes a new card from a unit, which the player keeps, and five golden cards.
TEST_F(CardsTest, FusionUsesUpCoinsAndGoldenCards) {
  Client& anna = logInRichPlayer();
  const std::string unit = "c_red_knight", golden = "sp_red_banish";
  ASSERT_EQ(savedCopies("anna", golden), 5);
  editUser("anna", {{"deck3", golden + ":1"}});
  const Record unitBefore = savedItem("anna", unit);
  const std::uint32_t coinsBefore = savedFreeAndBoughtCoins();

  EXPECT_FALSE(isRejected(fuse(anna, "c_red_mekka", unit + "+" + golden)));
  EXPECT_EQ(coinsBefore - savedFreeAndBoughtCoins(), 5000u) << "the price of a card of tier 5";
  EXPECT_EQ(savedItem("anna", "c_red_mekka"), Item{.copies = 1}.record());
  EXPECT_TRUE(savedItem("anna", golden).is_null()) << "the golden cards are used up";
  EXPECT_EQ(savedItem("anna", unit), unitBefore) << "the player keeps the unit";
  for (const char* deck : {"deck1", "deck2", "deck3"}) {
    EXPECT_THAT(runtime::toText(member(savedUser("anna"), deck)), testing::Not(testing::HasSubstr(golden)))
        << "used up cards should leave " << deck;
  }
}

// A single black card replaces several golden ones.
TEST_F(CardsTest, FusionKeepsBlackCards) {
  Client& anna = logInRichPlayer();
  const std::string black = "sp_blue_clone";
  const Record blackBefore = savedItem("anna", black);
  const std::uint32_t coinsBefore = savedFreeAndBoughtCoins();

  EXPECT_FALSE(isRejected(fuse(anna, "c_blue_naga", "c_blue_wizard+" + black)));
  EXPECT_EQ(coinsBefore - savedFreeAndBoughtCoins(), 2500u) << "the price of a card of tier 4";
  EXPECT_EQ(savedItem("anna", black), blackBefore);
}

TEST_F(CardsTest, UpgradeAttemptsCostCoinsEvenIfTheyFail) {
  const char* card = "c_red_musketer";
  constexpr int priceAtLevel4 = 495;
  Client& anna = logInRichPlayer();
  int successes = 0, failures = 0;
  for (int i = 0; i < 50; ++i) {
    giveItem("anna", card, {.copies = 1, .level = 4});  // at this level, a third of the attempts succeeds
    const std::uint32_t coinsBefore = savedFreeAndBoughtCoins();
    const bool useCatalyst = i < 5;  // doesn't change the price in coins
    const Record answer = upgradeUnit(anna, card, useCatalyst);
    EXPECT_EQ(answer["softcurrency"], coinsBefore - priceAtLevel4);

    const bool hasSucceeded = answer.contains("new_level");
    ++(hasSucceeded ? successes : failures);
  }
  EXPECT_GT(successes, 0);
  EXPECT_GT(failures, 0);
}

// Attempts fail by chance. The card keeps its level then, because the player has VIP.
TEST_F(CardsTest, UnitsCanBeUpgradedToLevel5) {
  const char* card = "c_green_driad";
  Client& anna = logInRichPlayer();
  ASSERT_TRUE(savedItem("anna", card).is_null()) << "all players have this card, without a record at first";
  int level = 0;
  for (int attempt = 0; attempt < 100 && level < 5; ++attempt) {
    const Record answer = upgradeUnit(anna, card, /*useCatalyst=*/false);
    const bool hasSucceeded = answer.contains("new_level");
    if (!hasSucceeded) continue;
    ++level;
    EXPECT_EQ(answer["new_level"], level);
  }
  const Record oneCopyOfLevel5 = {{"N", 1}, {"L", 5}};
  EXPECT_EQ(savedItem("anna", card), oneCopyOfLevel5);
  EXPECT_TRUE(isRejected(upgradeUnit(anna, card, /*useCatalyst=*/false))) << "there is no higher level";
}

// At level 1, the chance is 76%. A catalyst adds 20%, and the obelisk of the rich player's clan another 6%.
TEST_F(CardsTest, CatalystAndObeliskMakeUpgradesCertain) {
  Client& anna = logInRichPlayer();
  for (int i = 0; i < 30; ++i) {
    EXPECT_EQ(levelAfterAttempt(anna, "c_red_musketer", /*level=*/1, /*useCatalyst=*/true), 2);
  }
}

// A failed upgrade can lower the card's level. This happens by chance, so there are many attempts.
TEST_F(CardsTest, CatalystsAndVipProtectCardsDuringUpgrades) {
  Client& anna = logInRichPlayer();
  const char* card = "c_red_knight";
  for (int i = 0; i < 30; ++i) {
    EXPECT_GE(levelAfterAttempt(anna, card, /*level=*/4, /*useCatalyst=*/false), 4) << "the player has VIP";
  }

  editPlayer("anna", [](Record& player) { player["session"]["vip_ends_ms"] = 0; });
  for (int i = 0; i < 30; ++i) {
    EXPECT_GE(levelAfterAttempt(anna, card, /*level=*/4, /*useCatalyst=*/true), 4) << "with a catalyst";
  }
  int lowestLevel = 4;
  for (int i = 0; i < 200; ++i) {
    const int level = levelAfterAttempt(anna, card, /*level=*/4, /*useCatalyst=*/false);
    lowestLevel = std::min(lowestLevel, level);
  }
  EXPECT_EQ(lowestLevel, 3) << "without VIP or a catalyst, some attempts should lower the level";
}

// New players have no smith.
TEST_F(CardsTest, UpgradingUnitsNeedsASmith) {
  Client& anna = logIn("anna");
  EXPECT_TRUE(isRejected(anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}, {"tutorial", true}})));
}

TEST_F(CardsTest, GoldenCardsCanBeTurnedIntoScrolls) {
  Client& anna = logInRichPlayer();
  const char* golden = "sp_red_banish";
  constexpr int copies = 5, scrollsForEach = 2;
  const int scrollsBefore = savedUser("anna")["scrolls"];

  const Record answer = anna.request("card.dissipate", {{"card_id", golden}, {"all", true}});
  EXPECT_EQ(answer["cards_dissipated"], copies);
  EXPECT_EQ(answer["scrolls"], scrollsBefore + copies * scrollsForEach);
  EXPECT_TRUE(savedItem("anna", golden).is_null());
  EXPECT_TRUE(isRejected(anna.request("card.dissipate", {{"card_id", golden}}))) << "no copy is left";
}

// The limit is how many copies of a card a deck can have. Anna has three runes, and this card costs one.
TEST_F(CardsTest, LimitOfACardCanBeRaisedOnceForRunes) {
  Client& anna = logInRichPlayer();
  const Record answer = anna.request("card.increase_limit", {{"card_id", "d_red_arrow"}, {"runes", 0}});
  EXPECT_EQ(answer["limit_bonus"], 1);
  EXPECT_EQ(answer["runes"], 3 - 1) << "the price comes from the catalogue, not from the client";
  EXPECT_TRUE(isRejected(anna.request("card.increase_limit", {{"card_id", "d_red_arrow"}})))
      << "the limit can be raised only once";
}

TEST_F(CardsTest, SkillOfAUnitIsUnlockedOnceForTomes) {
  Client& anna = logInRichPlayer();
  editUser("anna", {{"tomes", 10}});
  const auto unlockSkill = [&] {
    return anna.request("unit_card.unlock_skill", {{"id", "c_green_golem"}, {"tomes", 5}});
  };
  EXPECT_EQ(unlockSkill()["tomes"], 10 - 5);
  EXPECT_EQ(savedItem("anna", "c_green_golem")["S"], 1);
  EXPECT_TRUE(isRejected(unlockSkill())) << "it is already unlocked";
}
