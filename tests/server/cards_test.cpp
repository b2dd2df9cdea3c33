// Requests that improve cards, and when they are rejected
#include "game_fixture.h"

struct CardsTest : GameFixture {
  Client& rich() {
    restartServerWithPlayersLike("rich");
    return logIn("anna");
  }
  ~CardsTest() override {
    if (HasFailure()) {
      for (const std::string& line : serverLog) std::puts(line.c_str());
    }
  }
  static const Record& item(const Record& saved, const char* id) {
    return member(member(member(member(saved, "user"), "inv_items"), "items"), id);
  }
};

TEST_F(CardsTest, RejectedCardRequestsChangeNothing) {
  Client& anna = rich();
  deliverMessages();
  const Record before = savedPlayer("anna");
  const struct {
    const char *request, *why;
    Record data;
  } refusals[] = {
      {"unit_card.upgrade", "spells aren't upgraded like units", {{"id", "d_red_arrow"}}},
      {"support_card.upgrade", "units aren't upgraded like spells", {{"id", "c_red_knight"}}},
      {"unit_card.upgrade", "an unknown card", {{"id", "c_red_nobody"}}},
      {"unit_card.unlock_skill", "more tomes than its tier", {{"id", "c_red_musketer"}, {"tomes", 2}}},
      {"card.increase_limit", "a golden card", {{"card_id", "sp_red_banish"}}},
      {"card.dissipate", "a black card", {{"card_id", "sp_blue_clone"}, {"all", true}}},
      {"card.dissipate", "no golden card", {{"card_id", "c_red_knight"}}},
      {"fuse.card",
       "another recipe",
       {{"desired_sku", "c_red_mekka"}, {"recipe", "c_red_monk+sp_red_smash"}}},
      {"fuse.card", "a card without a recipe", {{"desired_sku", "c_red_knight"}, {"recipe", "+"}}},
      {"unit_card.unlock_skill", "a negative number of tomes", {{"id", "c_green_golem"}, {"tomes", -1}}},
      {"deck.save", "a card that the player doesn't own", {{"deck_preset1", "c_red_general:1"}}},
      {"deck.save",
       "a bad deck with a good one",
       {{"deck_preset1", "c_red_knight:1"}, {"deck_preset2", "c_red_general:1"}}},
      {"deck.save", "no such deck", {{"curr_deck_preset", 3}}},
  };
  for (const auto& [request, why, data] : refusals) {
    EXPECT_TRUE(hasFailed(anna.request(request, data))) << request << ": " << why;
  }
  EXPECT_EQ(savedPlayer("anna"), before);
}

// Each request succeeds with exactly what it needs, and fails if a single thing is missing.
TEST_F(CardsTest, CardRequestsFailIfAnythingIsMissing) {
  Client& anna = rich();
  const struct {
    const char* request;
    Record data;
    std::vector<std::pair<const char*, Record>> takes, lacks;  // JSON pointers into the player's record
  } cases[] = {
      {"fuse.card",
       {{"desired_sku", "c_blue_angel"}, {"recipe", "c_blue_archont+sp_blue_mirror"}},
       {{"/free_soft_currency", 15000},
        {"/inv_items/items/sp_blue_mirror/N", 15},
        {"/inv_items/items/c_blue_archont/L", 4}},
       {{"/free_soft_currency", 14999},
        {"/inv_items/items/sp_blue_mirror/N", 14},
        {"/inv_items/items/c_blue_archont/L", 3},
        {"/inv_items/items/bld_alchemylab/L", 3},
        {"/fuse2_recipes", "c_red_cerberus"}}},
      {"unit_card.upgrade",
       {{"id", "c_blue_archont"}, {"use_catalyst", true}},
       {{"/free_soft_currency", 180000}},
       {{"/free_soft_currency", 1}, {"/catalysts", 0}, {"/inv_items/items/bld_smith/L", 3}}},
      {"support_card.upgrade",
       {{"id", "w_blue_dragon"}},
       {{"/inv_items/items/bld_arsenal/L", 4}},
       {{"/scrolls", 1}, {"/inv_items/items/bld_arsenal/L", 3}}},
      {"unit_card.unlock_skill",
       {{"id", "c_green_golem"}, {"tomes", 3}},
       {{"/free_hard_currency", 30}},
       {{"/free_hard_currency", 29}, {"/tomes", 2}}},
      {"card.increase_limit", {{"card_id", "d_red_arrow"}}, {}, {{"/runes", 0}}},
  };
  const auto change = [](Record& player, const auto& places) {
    for (const auto& [place, value] : places) player["user"][Record::json_pointer(place)] = value;
  };
  const auto save = [&](const Record& player) { editPlayer("anna", [&](Record& saved) { saved = player; }); };
  for (const auto& [request, data, takes, lacks] : cases) {
    Record enough = savedPlayer("anna");
    for (const char* paid : {"paid_soft_currency", "paid_hard_currency"}) enough["user"][paid] = 0;
    change(enough, takes);
    for (const auto& lack : lacks) {
      Record tooLittle = enough;
      change(tooLittle, std::array{lack});
      save(tooLittle);
      EXPECT_TRUE(isRejected(anna.request(request, data))) << request << ": " << lack.first;
      EXPECT_EQ(savedPlayer("anna"), tooLittle) << request << ": " << lack.first;
    }
    save(enough);
    EXPECT_FALSE(isRejected(anna.request(request, data))) << request;
  }
}

TEST_F(CardsTest, DecksWithCardsOfHigherLeaguesAreRejected) {
  Client& anna = logIn("anna");
  EXPECT_TRUE(hasFailed(anna.request("deck.save", {{"deck_preset1", "c_red_duelist:1"}})));
  EXPECT_FALSE(hasFailed(anna.request("deck.save", {{"deck_preset1", "c_red_musketer:1"}})));
}

TEST_F(CardsTest, FusionUsesUpCoinsAndGoldenCardsButNoBlackOnes) {
  Client& anna = rich();
  const Record before = savedPlayer("anna");
  const auto coins = [&](const Record& record) {
    return runtime::toUnsigned(record["user"]["free_soft_currency"]) +
           runtime::toUnsigned(record["user"]["paid_soft_currency"]);
  };
  ASSERT_EQ(item(before, "sp_red_banish")["N"], 5);
  EXPECT_FALSE(isRejected(
      anna.request("fuse.card", {{"desired_sku", "c_red_mekka"}, {"recipe", "c_red_knight+sp_red_banish"}})));
  Record after = savedPlayer("anna");
  EXPECT_EQ(coins(before) - coins(after), 5000u);
  EXPECT_EQ(item(after, "c_red_mekka"), Record({{"N", 1}}));
  EXPECT_TRUE(item(after, "sp_red_banish").is_null());
  EXPECT_EQ(item(after, "c_red_knight"), item(before, "c_red_knight"));
  for (const char* deck : {"deck1", "deck2", "deck3"}) {
    EXPECT_EQ(runtime::toText(member(after["user"], deck)).find("sp_red_banish"), std::string::npos) << deck;
  }
  EXPECT_FALSE(isRejected(anna.request(
      "fuse.card", {{"desired_sku", "c_blue_naga"}, {"recipe", "c_blue_wizard+sp_blue_clone"}})));
  const Record last = savedPlayer("anna");
  EXPECT_EQ(coins(after) - coins(last), 2500u);
  EXPECT_EQ(item(last, "sp_blue_clone"), item(before, "sp_blue_clone"));
}

TEST_F(CardsTest, UpgradeAttemptsCostCoinsEvenIfTheyFail) {
  Client& anna = rich();
  std::uint32_t level = runtime::toUnsigned(member(item(savedPlayer("anna"), "c_red_musketer"), "L"));
  int raised = 0;
  for (int i = 0; i < 40 && level < 5; ++i) {
    const Record answer =
        anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}, {"use_catalyst", i < 5}});
    ASSERT_TRUE(answer.is_object()) << i;
    EXPECT_TRUE(answer.contains("softcurrency"));
    if (!answer.contains("new_level")) continue;
    const auto next = runtime::toUnsigned(answer["new_level"]);
    EXPECT_EQ(next, level + 1) << i;
    ++raised;
    level = next;
  }
  EXPECT_GT(raised, 0);
  EXPECT_EQ(item(savedPlayer("anna"), "c_red_musketer")["L"], level);
  EXPECT_GE(item(savedPlayer("anna"), "c_red_musketer")["N"], 1) << "the next login needs an amount";
  EXPECT_EQ(isRejected(anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}})), level == 5)
      << "there is no higher level";

  const auto levelAfter = [&](const char* card, int level, bool isCatalysed) {
    editPlayer("anna", [&](Record& player) {
      player["user"]["free_soft_currency"] = 100'000;
      player["user"]["inv_items"]["items"][card]["L"] = level;
    });
    return member(anna.request("unit_card.upgrade", {{"id", card}, {"use_catalyst", isCatalysed}}),
                  "new_level");
  };
  for (int i = 0; i < 30; ++i) {
    EXPECT_EQ(levelAfter("c_red_musketer", 1, true), 2)
        << "with a catalyst and the clan's help it is certain";
    EXPECT_NE(levelAfter("c_red_knight", 4, false), 3) << "VIPs' cards keep their level";
  }
  editPlayer("anna", [](Record& player) {
    player["session"]["vip_ends_ms"] = 0;
    player["user"]["catalysts"] = 1000;
  });
  for (int i = 0; i < 30; ++i) {
    EXPECT_NE(levelAfter("c_red_alchemist", 4, true), 3) << "a catalyst protects the level";
  }
}

TEST_F(CardsTest, UpgradingUnitsNeedsASmith) {
  Client& anna = logIn("anna");
  EXPECT_TRUE(isRejected(anna.request("unit_card.upgrade", {{"id", "c_red_musketer"}, {"tutorial", true}})));
}

TEST_F(CardsTest, CardRequestsUseUpGoldenCardsAndRunes) {
  Client& anna = rich();
  const Record before = savedPlayer("anna");
  Record answer = anna.request("card.dissipate", {{"card_id", "sp_red_banish"}, {"all", true}});
  EXPECT_EQ(answer["cards_dissipated"], 5);
  EXPECT_EQ(answer["scrolls"], runtime::toUnsigned(before["user"]["scrolls"]) + 10);
  EXPECT_TRUE(item(savedPlayer("anna"), "sp_red_banish").is_null());
  EXPECT_TRUE(isRejected(anna.request("card.dissipate", {{"card_id", "sp_red_banish"}})));

  answer = anna.request("card.increase_limit", {{"card_id", "d_red_arrow"}, {"runes", 0}});
  EXPECT_EQ(answer["limit_bonus"], 1);
  EXPECT_EQ(answer["runes"], 2) << "the price comes from the catalogue, not from the client";
  EXPECT_TRUE(isRejected(anna.request("card.increase_limit", {{"card_id", "d_red_arrow"}})));
}
