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
  std::uint32_t savedCoinsInAll() {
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
};

TEST_F(CardsTest, RejectedCardRequestsChangeNothing) {
  Client& anna = logInRichPlayer();
  const Record before = savedPlayer("anna");
  const struct {
    const char *request, *fault;
    Record data;
  } cases[] = {
      {"unit_card.upgrade", "spells aren't upgraded like units", {{"id", "d_red_arrow"}}},
      {"support_card.upgrade", "units aren't upgraded like spells", {{"id", "c_red_knight"}}},
      {"unit_card.upgrade", "the card is unknown", {{"id", "c_red_nobody"}}},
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
  Record value;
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
static SavedValue onlyFoundRecipe(const std::string& card) { return {"/fuse2_recipes", card}; }

// Each request succeeds if the player has exactly the `sufficient` values, and fails if one of them is
// replaced by a value from `insufficient`.
TEST_F(CardsTest, CardRequestsFailIfAnythingIsMissing) {
  Client& anna = logInRichPlayer();
  const struct {
    const char* request;
    Record data;
    std::vector<SavedValue> sufficient, insufficient;
  } cases[] = {
      {.request = "fuse.card",
       .data = {{"desired_sku", "c_blue_angel"}, {"recipe", "c_blue_archont+sp_blue_mirror"}},
       .sufficient = {coins(15000), copiesOf("sp_blue_mirror", 15), levelOf("c_blue_archont", 4)},
       .insufficient = {coins(14999), copiesOf("sp_blue_mirror", 14), levelOf("c_blue_archont", 3),
                        levelOf("bld_alchemylab", 3), onlyFoundRecipe("c_red_cerberus")}},
      {.request = "unit_card.upgrade",
       .data = {{"id", "c_blue_archont"}, {"use_catalyst", true}},
       .sufficient = {coins(180000)},
       .insufficient = {coins(1), resource("catalysts", 0), levelOf("bld_smith", 3)}},
      {.request = "support_card.upgrade",
       .data = {{"id", "w_blue_dragon"}},
       .sufficient = {levelOf("bld_arsenal", 4)},
       .insufficient = {resource("scrolls", 1), levelOf("bld_arsenal", 3)}},
      {.request = "unit_card.unlock_skill",
       .data = {{"id", "c_green_golem"}, {"tomes", 3}},
       .sufficient = {emeralds(30)},
       .insufficient = {emeralds(29), resource("tomes", 2)}},
      {.request = "card.increase_limit",
       .data = {{"card_id", "d_red_arrow"}},
       .sufficient = {},
       .insufficient = {resource("runes", 0)}},
  };
  const auto change = [](Record& player, const SavedValue& changed) {
    player["user"][Record::json_pointer(changed.place)] = changed.value;
  };
  const auto save = [&](const Record& player) { editPlayer("anna", [&](Record& saved) { saved = player; }); };
  for (const auto& [request, data, sufficient, insufficient] : cases) {
    Record ablePlayer = savedPlayer("anna");
    // Bought coins and emeralds are saved apart. They would replace missing ones.
    for (const char* bought : {"/paid_soft_currency", "/paid_hard_currency"}) change(ablePlayer, {bought, 0});
    for (const SavedValue& value : sufficient) change(ablePlayer, value);

    for (const SavedValue& missing : insufficient) {
      Record unablePlayer = ablePlayer;
      change(unablePlayer, missing);
      save(unablePlayer);
      const std::string situation =
          std::string(request) + " with " + missing.place + " = " + missing.value.dump();
      EXPECT_TRUE(isRejected(anna.request(request, data))) << situation;
      EXPECT_EQ(savedPlayer("anna"), unablePlayer) << situation << " should change nothing";
    }

    save(ablePlayer);
    EXPECT_FALSE(isRejected(anna.request(request, data))) << request << " with sufficient values";
  }
}

// New players are in the first league.
TEST_F(CardsTest, DecksWithCardsOfHigherLeaguesAreRejected) {
  Client& anna = logIn("anna");
  const char *cardOfNextLeague = "c_red_duelist:1", *cardOfFirstLeague = "c_red_musketer:1";
  EXPECT_TRUE(hasFailed(anna.request("deck.save", {{"deck_preset1", cardOfNextLeague}})));
  EXPECT_FALSE(hasFailed(anna.request("deck.save", {{"deck_preset1", cardOfFirstLeague}})));
}

// Golden cards can be played once, black ones always. Fusion makes a new card from a unit, which the player
// keeps, and golden cards.
TEST_F(CardsTest, FusionUsesUpCoinsAndGoldenCardsButNoBlackOnes) {
  Client& anna = logInRichPlayer();
  const char *unit = "c_red_knight", *golden = "sp_red_banish", *black = "sp_blue_clone";
  ASSERT_EQ(savedCopies("anna", golden), 5) << "the fusion needs five";
  const Record unitBefore = savedItem("anna", unit), blackBefore = savedItem("anna", black);

  const std::uint32_t coinsBefore = savedCoinsInAll();
  EXPECT_FALSE(isRejected(fuse(anna, "c_red_mekka", "c_red_knight+sp_red_banish")));
  const std::uint32_t coinsAfterFirst = savedCoinsInAll();
  EXPECT_EQ(coinsBefore - coinsAfterFirst, 5000u) << "the price of a card of tier 5";
  EXPECT_EQ(savedItem("anna", "c_red_mekka"), Record({{"N", 1}})) << "one copy of the new card";
  EXPECT_TRUE(savedItem("anna", golden).is_null()) << "the golden cards are used up";
  EXPECT_EQ(savedItem("anna", unit), unitBefore) << "the player keeps the unit";
  for (const char* deck : {"deck1", "deck2", "deck3"}) {
    EXPECT_THAT(runtime::toText(member(savedUser("anna"), deck)), testing::Not(testing::HasSubstr(golden)))
        << "used up cards should leave " << deck;
  }

  EXPECT_FALSE(isRejected(fuse(anna, "c_blue_naga", "c_blue_wizard+sp_blue_clone")));
  EXPECT_EQ(coinsAfterFirst - savedCoinsInAll(), 2500u) << "the price of a card of tier 4";
  EXPECT_EQ(savedItem("anna", black), blackBefore) << "the player keeps the black card";
}

TEST_F(CardsTest, UpgradeAttemptsCostCoinsEvenIfTheyFail) {
  const char* card = "c_red_musketer";
  constexpr int highestLevel = 5;
  Client& anna = logInRichPlayer();
  int level = savedLevel("anna", card);
  int upgrades = 0;
  for (int i = 0; i < 40 && level < highestLevel; ++i) {
    const bool useCatalyst = i < 5;
    const Record answer = upgradeUnit(anna, card, useCatalyst);
    ASSERT_TRUE(answer.is_object()) << "attempt " << i;
    EXPECT_TRUE(answer.contains("softcurrency")) << "each attempt is paid, and returns the new balance";
    const bool hasSucceeded = answer.contains("new_level");
    if (!hasSucceeded) continue;

    ++upgrades;
    const int newLevel = answer["new_level"];
    EXPECT_EQ(newLevel, level + 1) << "attempt " << i;
    level = newLevel;
  }
  EXPECT_GT(upgrades, 0);
  EXPECT_EQ(savedLevel("anna", card), level);
  EXPECT_GE(savedCopies("anna", card), 1) << "the next login needs an amount";

  const bool isHighest = level == highestLevel;
  EXPECT_EQ(isRejected(upgradeUnit(anna, card, /*useCatalyst=*/false)), isHighest)
      << "there is no higher level";
}

// Upgrades succeed by chance, and failed ones can lower the level. So each case is tried 30 times.
TEST_F(CardsTest, CatalystsAndVipProtectCardsDuringUpgrades) {
  Client& anna = logInRichPlayer();
  // Returns null if the level hasn't changed.
  const auto levelAfterUpgrade = [&](const char* card, int level, bool useCatalyst) {
    setCoins("anna", 100'000);
    editPlayer("anna", [&](Record& player) { player["user"]["inv_items"]["items"][card]["L"] = level; });
    return member(upgradeUnit(anna, card, useCatalyst), "new_level");
  };
  for (int i = 0; i < 30; ++i) {
    EXPECT_EQ(levelAfterUpgrade("c_red_musketer", /*level=*/1, /*useCatalyst=*/true), 2)
        << "with a catalyst and the clan's help it is certain";
    EXPECT_NE(levelAfterUpgrade("c_red_knight", /*level=*/4, /*useCatalyst=*/false), 3)
        << "VIPs' cards keep their level";
  }

  editPlayer("anna", [](Record& player) { player["session"]["vip_ends_ms"] = 0; });
  editUser("anna", {{"catalysts", 1000}});
  for (int i = 0; i < 30; ++i) {
    EXPECT_NE(levelAfterUpgrade("c_red_alchemist", /*level=*/4, /*useCatalyst=*/true), 3)
        << "without VIP, a catalyst protects the level";
  }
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
