#include <fstream>

#include "game_fixture.h"

struct EventsTest : GameFixture {
  // All times are in milliseconds.
  static constexpr double second = 1000, minute = 60 * second, hour = 60 * minute, day = 24 * hour,
                          week = 7 * day;
  static constexpr double monday = 1700438400000;  // the first Monday after the fixture's start, at 0:00

  // Logs in again, since a long silence ends the session.
  void logInAt(double unixTime) {
    skipTime(Milliseconds(unixTime - clock->unixTime()));
    closeAllClients();
    anna = &logIn("anna");
  }
  void logInAgainAfter(double milliseconds) { logInAt(clock->unixTime() + milliseconds); }
  // Logs in at the beginning of the next week with this event, "GOBLINS" or "WARLOCK".
  void logInDuring(const char* event) {
    for (logInAt(monday); weeklyEvent()["type"] != event;) logInAgainAfter(week);
  }
  Record weeklyEvent() { return member(savedPlayer("anna")["session"], "weeklyevent"); }
  // Clients count all times from the player's registration.
  double registrationTime() { return savedUser("anna")["reg_date"]; }
  // Players have to wait for hours between two attempts at an event's game.
  static void skipWaitingTime(Record& player) { player["user"].erase("weeklyevent_cd_end_ms"); }

  static constexpr int riddlesInClient = 67;  // of which the server chooses one
  Record requestRiddle() {
    return anna->request("misc: start_weeklyevent_goblin_session", {{"nq", riddlesInClient}});
  }
  Record claimPrize(const Record& cards) {
    return anna->request("misc: weeklyevent_goblin_commit_prize", {{"possible_cards", cards}});
  }
  Record betOnCard(const char* card) {
    return anna->request("misc: start_weeklyevent_warlock_session", {{"target_card_id", card}});
  }
  Record openSecretChest() { return anna->request("misc: consume_secret_chest"); }
  Client* anna = nullptr;
};

// Weeks are counted from the first Monday of 1970: even ones belong to the goblins, odd ones to the warlock.
// Clients get an event's end as the time since the player's registration.
TEST_F(EventsTest, EventsAlternateWeekly) {
  const double firstMondayOf1970 = 4 * day;
  const int firstWeek = static_cast<int>((monday - firstMondayOf1970) / week);
  for (int i = 0; i < 4; ++i) {
    logInAt(monday + i * week);
    const bool isEvenWeek = (firstWeek + i) % 2 == 0;
    EXPECT_EQ(weeklyEvent()["type"], isEvenWeek ? "GOBLINS" : "WARLOCK") << i;
    const double nextMonday = monday + (i + 1) * week;
    EXPECT_EQ(weeklyEvent()["finish_time_ms"], nextMonday - minute - registrationTime())
        << "clients should show the end a minute early, so that players can finish an attempt";
  }
}

// Clients number their requests. A new request names those whose answer got lost.
TEST_F(EventsTest, RiddleCanBeRequestedAgainIfTheServersAnswerGotLost) {
  logInDuring("GOBLINS");
  const auto requestSucceeds = [&](const char* number, const Record& unanswered) {
    return !isRejected(
        anna->request("misc: start_weeklyevent_goblin_session",
                      {{"nq", riddlesInClient}, {"__once", number}, {"given_up", unanswered}}));
  };
  EXPECT_TRUE(requestSucceeds("1", nullptr));
  EXPECT_FALSE(requestSucceeds("2", nullptr)) << "the player has to wait for the next riddle";
  EXPECT_TRUE(requestSucceeds("3", {"1"}));
  EXPECT_FALSE(isRejected(claimPrize({rules().items.goblin_cards[0]})));
  EXPECT_FALSE(requestSucceeds("4", {"3"})) << "the prize of riddle 3 has been taken";
}

TEST_F(EventsTest, LotteryIsOpenOnTheFirstThreeDaysOfEachMonth) {
  constexpr double december1 = 1701392400000, january1 = december1 + 31 * day;  // at 1:00, when days begin
  const auto lotteryEnd = [&] {
    return double(savedUser("anna")["lottery_end_time_ms"]) + registrationTime();
  };
  logInAt(monday);
  logInAt(december1 - 2 * minute);
  EXPECT_LT(lotteryEnd(), clock->unixTime()) << "a new player's three days are over";
  logInAt(december1 + minute);
  EXPECT_EQ(lotteryEnd(), december1 + 3 * day);
  logInAt(january1 - minute);
  EXPECT_EQ(lotteryEnd(), december1 + 3 * day) << "January's lottery hasn't begun yet";
  logInAt(january1 + 2 * day);
  EXPECT_EQ(lotteryEnd(), january1 + 3 * day);

  // Ben registers on the third day of the month, and logs in again.
  for (int i = 0; i < 2; ++i) logIn("ben");
  const Record ben = savedUser("ben");
  EXPECT_NEAR(ben["lottery_end_time_ms"], 3 * day, minute)
      << "new players should have three days, even if this month's lottery closes earlier";
}

// During the goblins' event, players solve a riddle and then choose a card, of which they get two shards.
TEST_F(EventsTest, EachGoblinPaysOnePrize) {
  const auto& items = rules().items;
  const std::string card = items.goblin_cards[0], shards = lobby::AllItemsDatabase::ExtractShardId(card);
  logInDuring("GOBLINS");

  EXPECT_TRUE(isRejected(claimPrize({card}))) << "a prize needs a riddle";
  EXPECT_TRUE(isRejected(anna->request("misc: start_weeklyevent_goblin_session", {{"nq", 0}})))
      << "the client has no riddles";
  const Record riddle = requestRiddle();
  EXPECT_LT(riddle["qidx"], riddlesInClient);
  EXPECT_EQ(riddle["new_cd_ms"], savedUser("anna")["weeklyevent_cd_end_ms"]);
  letTimePass(1s);
  EXPECT_TRUE(isRejected(requestRiddle())) << "one at a time";
  EXPECT_EQ(savedUser("anna")["weeklyevent_cd_end_ms"], riddle["new_cd_ms"])
      << "a rejected request shouldn't prolong the waiting time";

  const Record noCard = Record::array(), twoCards = Record::array({card, items.goblin_cards[1]}),
               warlocksCard = Record::array({"c_red_general"}),
               everybodysCard = Record::array({items.default_cards[0]}), notAList = card, missing;
  for (const Record& wrong : {noCard, twoCards, warlocksCard, everybodysCard, notAList, missing}) {
    EXPECT_TRUE(isRejected(claimPrize(wrong))) << wrong;
  }
  EXPECT_EQ(claimPrize({card})["shards_gain"], 2);
  EXPECT_TRUE(isRejected(claimPrize({card}))) << "each prize is paid once";
  EXPECT_EQ(savedCopies("anna", shards), 2);

  logInAgainAfter(2 * minute);
  EXPECT_TRUE(isRejected(requestRiddle())) << "the waiting time isn't over";
}

// Clients show the event's end a minute early, so that players can finish a riddle that they have begun.
TEST_F(EventsTest, GoblinsLastRiddleCanBeFinishedUntilTheEventEnds) {
  const std::string card = rules().items.goblin_cards[0];
  logInDuring("GOBLINS");
  const double shownEnd = weeklyEvent()["finish_time_ms"].get<double>() + registrationTime(),
               end = shownEnd + minute;

  logInAt(shownEnd - second);
  EXPECT_FALSE(isRejected(requestRiddle())) << "clients still show the event";
  logInAt(end - 10 * second);
  EXPECT_FALSE(isRejected(claimPrize({card}))) << "the event hasn't ended yet";
  editPlayer("anna", skipWaitingTime);
  logInAt(end - second / 2);
  EXPECT_TRUE(isRejected(requestRiddle())) << "clients already show the event as over";
  EXPECT_EQ(savedCopies("anna", lobby::AllItemsDatabase::ExtractShardId(card)), 2)
      << "one prize has two shards";

  // The goblins return after a week of the warlock.
  logInAt(end + week);
  EXPECT_FALSE(isRejected(requestRiddle()));
  logInAgainAfter(10 * minute);
  EXPECT_FALSE(isRejected(claimPrize({card}))) << "a claim may arrive late";
}

TEST_F(EventsTest, GoblinsHaveNoRiddlesForPlayersWhoOwnAllTheirCards) {
  logInDuring("GOBLINS");
  editPlayer("anna", [&](Record& player) {
    for (const std::string& card : rules().items.goblin_cards) {
      player["user"]["inv_items"]["items"][card] = {{"N", 1}};
    }
  });
  EXPECT_TRUE(isRejected(requestRiddle()));
}

// New players have three catalysts, which is the price of one bet.
TEST_F(EventsTest, WarlockBetsCostThreeCatalysts) {
  logInDuring("WARLOCK");
  EXPECT_TRUE(isRejected(betOnCard("c_red_hammerite"))) << "that card is a goblin's prize";
  EXPECT_EQ(betOnCard("c_red_general")["catalysts"], 3 - 3);
  // Only the catalysts prevent another bet: there is no waiting time, and the first attempt is over.
  editPlayer("anna", skipWaitingTime);
  logInAgainAfter(minute + 1);
  EXPECT_TRUE(isRejected(betOnCard("c_red_general"))) << "no catalysts are left";
}

TEST_F(EventsTest, WarlockBetsWinOneOfThreeTimes) {
  logInDuring("WARLOCK");
  int won = 0;
  for (int i = 0; i < 90; ++i) {
    logInAgainAfter(minute + 1);
    // The player can pay one bet, and has none of the prizes yet.
    editPlayer("anna", [](Record& player) {
      skipWaitingTime(player);
      player["user"]["inv_items"]["items"].erase("c_red_general");
      player["user"]["inv_items"]["items"].erase("shrd_general");
      player["user"]["catalysts"] = 3;
    });
    const Record answer = betOnCard("c_red_general");
    ASSERT_EQ(answer["catalysts"], 3 - 3) << "the price is three catalysts";
    const bool hasWon = answer.contains("card_id");
    EXPECT_EQ(savedCopies("anna", "shrd_general"), hasWon ? 6 : 0) << "a prize has six shards of the card";
    won += hasWon;
  }
  // About 30 of the 90 bets should win. It is practically impossible that chance alone exceeds these limits.
  EXPECT_GT(won, 10);
  EXPECT_LT(won, 55);
}

// A new chest can be opened after an hour.
TEST_F(EventsTest, SecretChestAppearsWeeklyUnlessAnotherIsUnopened) {
  // Since the player's registration, in milliseconds; null if there is no chest
  const auto openingTime = [&] { return member(savedUser("anna"), "secret_end_time_ms"); };
  logInAt(monday + week);  // registers the player
  EXPECT_TRUE(isRejected(openSecretChest())) << "too early";
  EXPECT_EQ(openingTime(), hour);
  logInAgainAfter(hour - 500);  // the client's clock may be slightly fast
  const int coins = savedCoins("anna"), gain = openSecretChest()["softcurrency_gain"];
  EXPECT_TRUE(isRejected(openSecretChest())) << "the chest is already open";
  EXPECT_EQ(savedCoins("anna"), coins + gain);
  EXPECT_TRUE(openingTime().is_null()) << "one chest a week";
  logInAgainAfter(2 * minute);
  EXPECT_TRUE(isRejected(openSecretChest())) << "there is no chest until next week";

  // The player leaves the second week's chest unopened.
  logInAt(monday + 2 * week);
  const Record secondChest = openingTime();
  EXPECT_FALSE(secondChest.is_null());
  logInAt(monday + 3 * week);
  EXPECT_EQ(openingTime(), secondChest) << "no other chest comes while one is unopened";

  // Players who come once a week open the last chest, and then this week's appears.
  for (int visit = 4; visit < 8; ++visit) {
    const Record opened = openSecretChest();
    EXPECT_GT(opened["softcurrency_gain"], 0) << visit;
    EXPECT_EQ(opened["secret_end_time_ms"], openingTime())
        << "the answer names the time of this week's chest";
    EXPECT_TRUE(isRejected(openSecretChest())) << "this week's chest can't be opened yet";
    logInAt(monday + visit * week);
  }
}

TEST(Calendar, ErrorsNameTheInvalidEventRule) {
  struct Case {
    const char *events, *invalidRule;
  };
  const Case cases[] = {{R"({"order": []})", "rules.events.order"},
                        {R"({"order": ["GOBLINS", "DRAGONS"]})", "rules.events.order.1"},
                        {R"({"days": 0})", "rules.events.days"},
                        {R"({"days": null})", "rules.events.days"},
                        {R"({"wait": 60})", "rules.events.wait"}};  // must be more than 60 s
  const auto file = std::filesystem::temp_directory_path() / ("calendar" + std::to_string(getpid()));
  for (const auto& [events, invalidRule] : cases) {
    std::ofstream(file) << R"({"rules": {"events": )" << events << "}}";
    const server::Rules rules(applicationFolder() / "assets", file);
    try {
      server::Calendar{rules};
      ADD_FAILURE() << "accepted: " << events;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), testing::HasSubstr(invalidRule));
    }
  }
  std::filesystem::remove(file);
}

// These files let developers try an event in any week.
TEST(Calendar, SampleRulesHaveOnlyTheirOwnEvent) {
  const std::pair<const char*, std::string> samples[] = {{"goblins.json", "GOBLINS"},
                                                         {"warlock.json", "WARLOCK"}};
  for (const auto& [file, event] : samples) {
    const server::Rules rules(applicationFolder() / "assets", projectFolder() / "tests/server" / file);
    const server::Calendar calendar(rules);
    for (const double unixTime : {0., EventsTest::week})
      EXPECT_EQ(calendar.eventAt(unixTime).type, event) << file;
  }
}
