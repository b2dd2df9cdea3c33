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
  // The card's entry in a player's record: "N" copies of level "L"
  static const Record& cardIn(const Record& player, const char* id) {
    return member(member(member(member(player, "user"), "inv_items"), "items"), id);
  }
};

TEST_F(CardsTest, RejectedCardRequestsChangeNothing) {
  Client& anna = logInRichPlayer();
  deliverMessages();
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

// Each request succeeds if the player has exactly the `sufficient` values, and fails if one of them is
// replaced by a value from `insufficient`.
TEST_F(CardsTest, CardRequestsFailIfAnythingIsMissing) {
  Client& anna = logInRichPlayer();
  using Values = std::vector<std::pair<const char*, Record>>;  // by their JSON pointer in the player's record
  const struct {
    const char* request;
    Record data;
    Values sufficient, insufficient;
  } cases[] = {
      {.request = "fuse.card",
       .data = {{"desired_sku", "c_blue_angel"}, {"recipe", "c_blue_archont+sp_blue_mirror"}},
       .sufficient = {{"/free_soft_currency", 15000},
                      {"/inv_items/items/sp_blue_mirror/N", 15},
                      {"/inv_items/items/c_blue_archont/L", 4}},
       .insufficient = {{"/free_soft_currency", 14999},
                        {"/inv_items/items/sp_blue_mirror/N", 14},
                        {"/inv_items/items/c_blue_archont/L", 3},
                        {"/inv_items/items/bld_alchemylab/L", 3},
                        {"/fuse2_recipes", "c_red_cerberus"}}},
      {.request = "unit_card.upgrade",
       .data = {{"id", "c_blue_archont"}, {"use_catalyst", true}},
       .sufficient = {{"/free_soft_currency", 180000}},
       .insufficient = {{"/free_soft_currency", 1}, {"/catalysts", 0}, {"/inv_items/items/bld_smith/L", 3}}},
      {.request = "support_card.upgrade",
       .data = {{"id", "w_blue_dragon"}},
       .sufficient = {{"/inv_items/items/bld_arsenal/L", 4}},
       .insufficient = {{"/scrolls", 1}, {"/inv_items/items/bld_arsenal/L", 3}}},
      {.request = "unit_card.unlock_skill",
       .data = {{"id", "c_green_golem"}, {"tomes", 3}},
       .sufficient = {{"/free_hard_currency", 30}},
       .insufficient = {{"/free_hard_currency", 29}, {"/tomes", 2}}},
      {.request = "card.increase_limit",
       .data = {{"card_id", "d_red_arrow"}},
       .sufficient = {},
       .insufficient = {{"/runes", 0}}},
  };
  const auto set = [](Record& player, const char* place, const Record& value) {
    player["user"][Record::json_pointer(place)] = value;
  };
  const auto save = [&](const Record& player) { editPlayer("anna", [&](Record& saved) { saved = player; }); };
  for (const auto& [request, data, sufficient, insufficient] : cases) {
    Record ablePlayer = savedPlayer("anna");
    for (const char* bought : {"/paid_soft_currency", "/paid_hard_currency"}) set(ablePlayer, bought, 0);
    for (const auto& [place, value] : sufficient) set(ablePlayer, place, value);
    for (const auto& [place, value] : insufficient) {
      Record unablePlayer = ablePlayer;
      set(unablePlayer, place, value);
      save(unablePlayer);
      EXPECT_TRUE(isRejected(anna.request(request, data))) << request << " with " << place << " = " << value;
      EXPECT_EQ(savedPlayer("anna"), unablePlayer) << request << " with " << place << " = " << value;
    }
    save(ablePlayer);
    EXPECT_FALSE(isRejected(anna.request(request, data))) << request;
  }
}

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
  const auto coinsOf = [&](const Record& player) {
    return runtime::toUnsigned(player["user"]["free_soft_currency"]) +
           runtime::toUnsigned(player["user"]["paid_soft_currency"]);
  };
  const char *golden = "sp_red_banish", *black = "sp_blue_clone";
  const Record before = savedPlayer("anna");
  ASSERT_EQ(cardIn(before, golden)["N"], 5) << "the fusion needs five";
  EXPECT_FALSE(isRejected(
      anna.request("fuse.card", {{"desired_sku", "c_red_mekka"}, {"recipe", "c_red_knight+sp_red_banish"}})));
  Record afterGolden = savedPlayer("anna");
  EXPECT_EQ(coinsOf(before) - coinsOf(afterGolden), 5000u) << "the price of a card of tier 5";
  EXPECT_EQ(cardIn(afterGolden, "c_red_mekka"), Record({{"N", 1}}));
  EXPECT_TRUE(cardIn(afterGolden, golden).is_null());
  EXPECT_EQ(cardIn(afterGolden, "c_red_knight"), cardIn(before, "c_red_knight"));
  for (const char* deck : {"deck1", "deck2", "deck3"}) {
    EXPECT_EQ(runtime::toText(member(afterGolden["user"], deck)).find(golden), std::string::npos)
        << deck << " still has the golden card";
  }

  EXPECT_FALSE(isRejected(anna.request(
      "fuse.card", {{"desired_sku", "c_blue_naga"}, {"recipe", "c_blue_wizard+sp_blue_clone"}})));
  const Record afterBlack = savedPlayer("anna");
  EXPECT_EQ(coinsOf(afterGolden) - coinsOf(afterBlack), 2500u) << "the price of a card of tier 4";
  EXPECT_EQ(cardIn(afterBlack, black), cardIn(before, black));
}

TEST_F(CardsTest, UpgradeAttemptsCostCoinsEvenIfTheyFail) {
  constexpr std::uint32_t highestLevel = 5;
  Client& anna = logInRichPlayer();
  std::uint32_t level = runtime::toUnsigned(member(cardIn(savedPlayer("anna"), "c_red_musketer"), "L"));
  int upgrades = 0;
  for (int i = 0; i < 40 && level < highestLevel; ++i) {
    const bool useCatalyst = i < 5;
    const Record answer =
        anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}, {"use_catalyst", useCatalyst}});
    ASSERT_TRUE(answer.is_object()) << i;
    EXPECT_TRUE(answer.contains("softcurrency")) << "each attempt is paid, and returns the new balance";
    const bool hasSucceeded = answer.contains("new_level");
    if (!hasSucceeded) continue;
    const auto newLevel = runtime::toUnsigned(answer["new_level"]);
    EXPECT_EQ(newLevel, level + 1) << i;
    ++upgrades;
    level = newLevel;
  }
  EXPECT_GT(upgrades, 0);
  EXPECT_EQ(cardIn(savedPlayer("anna"), "c_red_musketer")["L"], level);
  EXPECT_GE(cardIn(savedPlayer("anna"), "c_red_musketer")["N"], 1) << "the next login needs an amount";
  EXPECT_EQ(isRejected(anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}})), level == highestLevel)
      << "there is no higher level";
}

// Upgrades succeed by chance, and failed ones can lower the level. So each case is tried 30 times.
TEST_F(CardsTest, CatalystsAndVipProtectCardsDuringUpgrades) {
  Client& anna = logInRichPlayer();
  const auto levelAfterUpgrade = [&](const char* card, int level, bool useCatalyst) {
    editPlayer("anna", [&](Record& player) {
      player["user"]["free_soft_currency"] = 100'000;
      player["user"]["inv_items"]["items"][card]["L"] = level;
    });
    return member(anna.request("unit_card.upgrade", {{"id", card}, {"use_catalyst", useCatalyst}}),
                  "new_level");  // null if the level hasn't changed
  };
  for (int i = 0; i < 30; ++i) {
    EXPECT_EQ(levelAfterUpgrade("c_red_musketer", 1, /*useCatalyst=*/true), 2)
        << "with a catalyst and the clan's help it is certain";
    EXPECT_NE(levelAfterUpgrade("c_red_knight", 4, /*useCatalyst=*/false), 3)
        << "VIPs' cards keep their level";
  }
  editPlayer("anna", [](Record& player) {
    player["session"]["vip_ends_ms"] = 0;
    player["user"]["catalysts"] = 1000;
  });
  for (int i = 0; i < 30; ++i) {
    EXPECT_NE(levelAfterUpgrade("c_red_alchemist", 4, /*useCatalyst=*/true), 3)
        << "a catalyst protects the level";
  }
}

// New players have no smith.
TEST_F(CardsTest, UpgradingUnitsNeedsASmith) {
  Client& anna = logIn("anna");
  EXPECT_TRUE(isRejected(anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}, {"tutorial", true}})));
}

TEST_F(CardsTest, GoldenCardsCanBeTurnedIntoScrolls) {
  Client& anna = logInRichPlayer();
  const auto scrolls = runtime::toUnsigned(savedUser("anna")["scrolls"]);
  const Record answer = anna.request("card.dissipate", {{"card_id", "sp_red_banish"}, {"all", true}});
  EXPECT_EQ(answer["cards_dissipated"], 5);
  EXPECT_EQ(answer["scrolls"], scrolls + 5 * 2) << "two scrolls for each card";
  EXPECT_TRUE(cardIn(savedPlayer("anna"), "sp_red_banish").is_null());
  EXPECT_TRUE(isRejected(anna.request("card.dissipate", {{"card_id", "sp_red_banish"}})))
      << "no copy is left";
}

// The limit is how many copies of a card a deck can have. Anna has three runes, and this card costs one.
TEST_F(CardsTest, LimitOfACardCanBeRaisedOnceForRunes) {
  Client& anna = logInRichPlayer();
  const Record answer = anna.request("card.increase_limit", {{"card_id", "d_red_arrow"}, {"runes", 0}});
  EXPECT_EQ(answer["limit_bonus"], 1);
  EXPECT_EQ(answer["runes"], 3 - 1) << "the price comes from the catalogue, not from the client";
  EXPECT_TRUE(isRejected(anna.request("card.increase_limit", {{"card_id", "d_red_arrow"}})));
}
