#include <fstream>

#include "game_fixture.h"

struct EventsTest : GameFixture {
  static constexpr double hour = 3600e3, week = 7 * 24 * hour;
  static constexpr double monday = 1700438400000;  // the first Monday after the fixture's start, at 0:00
  static constexpr double minute = 60e3;

  // Logs in again, since a long silence ends the session.
  void enterAt(double unixTime) {
    skipTime(Milliseconds(unixTime - clock->unixTime()));
    closeAllClients();
    anna = &logIn("anna");
  }
  void wait(double milliseconds) { enterAt(clock->unixTime() + milliseconds); }
  Record event() { return member(savedPlayer("anna")["session"], "weeklyevent"); }
  double registered() { return savedUser("anna")["reg_date"]; }
  Record startGoblin() { return anna->request("misc: start_weeklyevent_goblin_session", {{"nq", 67}}); }
  Record claim(const Record& cards) {
    return anna->request("misc: weeklyevent_goblin_commit_prize", {{"possible_cards", cards}});
  }
  Record bet(const char* card = "c_red_general") {
    return anna->request("misc: start_weeklyevent_warlock_session", {{"target_card_id", card}});
  }
  Record open() { return anna->request("misc: consume_secret_chest"); }
  Client* anna = nullptr;
};

TEST_F(EventsTest, EventsAlternateWeekly) {
  const int first = static_cast<int>((monday - 4 * 24 * hour) / week) % 2;
  for (int i = 0; i < 4; ++i) {
    enterAt(monday + i * week);
    EXPECT_EQ(event()["type"], (first + i) % 2 ? "WARLOCK" : "GOBLINS") << i;
    EXPECT_EQ(event()["finish_time_ms"], monday + (i + 1) * week - minute - registered());
  }
}

TEST_F(EventsTest, RiddleCanBeRequestedAgainIfTheServersAnswerGotLost) {
  for (enterAt(monday); event()["type"] != "GOBLINS";) wait(week);
  const auto touch = [&](const char* number, const Record& givenUp) {
    return !isRejected(anna->request("misc: start_weeklyevent_goblin_session",
                                     {{"nq", 67}, {"__once", number}, {"given_up", givenUp}}));
  };
  EXPECT_TRUE(touch("1", nullptr));
  EXPECT_FALSE(touch("2", nullptr));
  EXPECT_TRUE(touch("3", {"1"}));
  EXPECT_FALSE(isRejected(claim({rules().items.goblin_cards[0]})));
  EXPECT_FALSE(touch("4", {"3"})) << "its prize has been taken";
}

TEST_F(EventsTest, LotteryIsOpenOnTheFirstThreeDaysOfEachMonth) {
  constexpr double december = 1701392400000, january = december + 31 * 24 * hour;  // on the first, at 1:00
  const auto end = [&] { return double(savedUser("anna")["lottery_end_time_ms"]) + registered(); };
  enterAt(monday);
  enterAt(december - 2 * minute);
  EXPECT_LT(end(), clock->unixTime()) << "a new player's three days are over";
  enterAt(december + minute);
  EXPECT_EQ(end(), december + 3 * 24 * hour);
  enterAt(january - minute);
  EXPECT_EQ(end(), december + 3 * 24 * hour);
  enterAt(january + 2 * 24 * hour);
  EXPECT_EQ(end(), january + 3 * 24 * hour);
  for (int i = 0; i < 2; ++i) logIn("ben");
  const Record ben = savedUser("ben");
  EXPECT_NEAR(ben["lottery_end_time_ms"], 3 * 24 * hour, minute) << "the player registered on the third day";
}

TEST_F(EventsTest, EachGoblinPaysOnePrizeDuringItsEvent) {
  const auto& items = rules().items;
  const std::string card = items.goblin_cards[0], shards = lobby::AllItemsDatabase::ExtractShardId(card);
  for (enterAt(monday); event()["type"] != "GOBLINS";) wait(week);
  const double end = event()["finish_time_ms"].get<double>() + registered() + minute;

  EXPECT_TRUE(isRejected(claim({card}))) << "a prize needs a riddle";
  EXPECT_TRUE(isRejected(anna->request("misc: start_weeklyevent_goblin_session", {{"nq", 0}})));
  const Record answer = startGoblin();
  EXPECT_LT(answer["qidx"], 67);
  EXPECT_EQ(answer["new_cd_ms"], savedUser("anna")["weeklyevent_cd_end_ms"]);
  pass(1s);
  EXPECT_TRUE(isRejected(startGoblin())) << "one at a time";
  EXPECT_EQ(savedUser("anna")["weeklyevent_cd_end_ms"], answer["new_cd_ms"]);

  for (const Record& wrong : {Record::array(), Record{card, items.goblin_cards[1]}, Record{"c_red_general"},
                              Record{items.default_cards[0]}, Record(card), Record()}) {
    EXPECT_TRUE(isRejected(claim(wrong))) << wrong;
  }
  EXPECT_EQ(claim({card})["shards_gain"], 2);
  EXPECT_TRUE(isRejected(claim({card}))) << "each prize is paid once";
  EXPECT_EQ(savedCopies("anna", shards), 2);

  wait(2 * minute);
  EXPECT_TRUE(isRejected(startGoblin())) << "too early";
  enterAt(end - minute - 1000);
  EXPECT_FALSE(isRejected(startGoblin()));
  enterAt(end - 10000);
  EXPECT_FALSE(isRejected(claim({card}))) << "what was begun in time is paid until the end";
  editPlayer("anna", [](Record& player) { player["user"].erase("weeklyevent_cd_end_ms"); });
  enterAt(end - 500);
  EXPECT_TRUE(isRejected(startGoblin())) << "clients already show the event as over";
  EXPECT_EQ(savedCopies("anna", shards), 4);

  enterAt(end + week);
  EXPECT_FALSE(isRejected(startGoblin()));
  wait(10 * minute);
  EXPECT_FALSE(isRejected(claim({card}))) << "a claim may arrive late";
  editPlayer("anna", [&](Record& player) {
    player["user"].erase("weeklyevent_cd_end_ms");
    for (const std::string& id : items.goblin_cards) player["user"]["inv_items"]["items"][id] = {{"N", 1}};
  });
  EXPECT_TRUE(isRejected(startGoblin())) << "nothing left to win";
}

TEST_F(EventsTest, WarlockBetsCostCatalystsAndWinOneOfThreeTimes) {
  for (enterAt(monday); event()["type"] != "WARLOCK";) wait(week);
  EXPECT_TRUE(isRejected(bet("c_red_hammerite"))) << "that card is a goblin's prize";
  EXPECT_EQ(bet()["catalysts"], 0) << "new players can pay one bet";
  editPlayer("anna", [](Record& player) { player["user"].erase("weeklyevent_cd_end_ms"); });
  wait(minute + 1);
  EXPECT_TRUE(isRejected(bet())) << "no catalysts are left";

  int won = 0;
  for (int i = 0; i < 90; ++i) {
    wait(minute + 1);
    editPlayer("anna", [](Record& player) {
      player["user"].erase("weeklyevent_cd_end_ms");
      player["user"]["inv_items"]["items"].erase("c_red_general");
      player["user"]["inv_items"]["items"].erase("shrd_general");
      player["user"]["catalysts"] = 3;
    });
    const Record answer = bet();
    ASSERT_EQ(answer["catalysts"], 0);
    const bool win = answer.contains("card_id");
    EXPECT_EQ(savedCopies("anna", "shrd_general"), win ? 6 : 0);
    won += win;
  }
  EXPECT_GT(won, 10);  // a third of the bets should win
  EXPECT_LT(won, 55);
}

TEST_F(EventsTest, SecretChestAppearsWeeklyUnlessAnotherIsUnopened) {
  const auto due = [&] { return member(savedUser("anna"), "secret_end_time_ms"); };
  enterAt(monday + week);
  EXPECT_TRUE(isRejected(open())) << "too early";
  EXPECT_EQ(due(), hour);
  wait(hour - 500);
  const int coins = savedCoins("anna"), gain = open()["softcurrency_gain"];
  EXPECT_TRUE(isRejected(open()));
  EXPECT_EQ(savedCoins("anna"), coins + gain);
  EXPECT_TRUE(due().is_null()) << "one chest a week";
  wait(2 * minute);
  EXPECT_TRUE(isRejected(open()));

  enterAt(monday + 2 * week);
  const Record second = due();
  EXPECT_FALSE(second.is_null());
  enterAt(monday + 3 * week);
  EXPECT_EQ(due(), second) << "no other chest comes while one is unopened";

  // Players who come once a week open the last chest, and then this week's appears.
  for (int visit = 4; visit < 8; ++visit) {
    const Record opened = open();
    EXPECT_GT(opened["softcurrency_gain"], 0) << visit;
    EXPECT_EQ(opened["secret_end_time_ms"], due());
    EXPECT_TRUE(isRejected(open())) << "too early";
    enterAt(monday + visit * week);
  }
}

TEST(Calendar, ErrorsNameTheInvalidEventRule) {
  const std::pair<const char*, const char*> files[] = {
      {R"({"order": []})", "rules.events.order"},
      {R"({"order": ["GOBLINS", "DRAGONS"]})", "rules.events.order.1"},
      {R"({"days": 0})", "rules.events.days"},
      {R"({"days": null})", "rules.events.days"},
      {R"({"wait": 60})", "rules.events.wait"}};
  const auto file = std::filesystem::temp_directory_path() / ("calendar" + std::to_string(getpid()));
  for (const auto& [events, path] : files) {
    std::ofstream(file) << R"({"rules": {"events": )" << events << "}}";
    const server::Rules rules(applicationFolder() / "assets", file);
    try {
      server::Calendar{rules};
      ADD_FAILURE() << events;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), testing::HasSubstr(path));
    }
  }
  for (const char* sample : {"goblins", "warlock"}) {
    const server::Rules rules(applicationFolder() / "assets",
                              projectFolder() / "tests/server" / (std::string(sample) + ".json"));
    EXPECT_EQ(server::Calendar(rules).at(0).type, rules.value("rules.events.order")[0].get<std::string>());
  }
  std::filesystem::remove(file);
}
