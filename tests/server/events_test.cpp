#include <ctime>

#include "game_fixture.h"

using testing::HasSubstr;

// Weekly events, the monthly lottery and the secret chest. Anna logs in at certain times.
struct EventsTest : GameFixture {
  // All times are in milliseconds.
  static constexpr double second = 1000, minute = 60 * second, hour = 60 * minute, day = 24 * hour,
                          week = 7 * day;
  static constexpr double monday = 1700442000000;  // the first Monday after the fixture's start, at 1:00

  // Logs in again, since a long silence ends the session.
  void logInAt(double unixTime) {
    skipTime(Milliseconds(unixTime - clock->unixTime()));
    closeAllClients();
    anna = &logIn("anna");
  }
  void logInAgainAfter(double milliseconds) { logInAt(clock->unixTime() + milliseconds); }
  // Logs in at the beginning of the next week with this event, "GOBLINS" or "WARLOCK".
  void logInDuring(const char* event) {
    logInAt(monday);
    while (weeklyEvent()["type"] != event) logInAgainAfter(week);
  }
  Record weeklyEvent() { return member(savedSession("anna"), "weeklyevent"); }
  // Clients count all times from the player's registration.
  double registrationTime() { return savedUser("anna")["reg_date"]; }
  // After an attempt to win something in an event, players have to wait for hours until the next one.
  Record savedEndOfWaitingTime() { return savedUser("anna")["weeklyevent_cd_end_ms"]; }
  void endWaitingTime() {
    editPlayer("anna", [](Record& player) { player["user"].erase("weeklyevent_cd_end_ms"); });
  }

  // During the goblins' event, players solve a riddle, and then choose a card as their prize. They get some
  // shards of it.
  static constexpr int shardsInPrize = 2;
  static constexpr int riddlesInClient = 67;  // of which the server chooses one
  const std::string goblinCard = rules().items.goblin_cards[0];
  const std::string goblinShards = lobby::AllItemsDatabase::ExtractShardId(goblinCard);

  static Record riddleRequest() { return {{"nq", riddlesInClient}}; }
  Record requestRiddle(const Record& data = riddleRequest()) {
    return anna->request("misc: start_weeklyevent_goblin_session", data);
  }
  // `cards` should be a list with a single card.
  Record claimPrize(const Record& cards) {
    return anna->request("misc: weeklyevent_goblin_commit_prize", {{"possible_cards", cards}});
  }

  // During the warlock's event, players bet catalysts to win shards of a card.
  static constexpr int priceOfBet = 3;
  Record betOnCard(const char* card) {
    return anna->request("misc: start_weeklyevent_warlock_session", {{"target_card_id", card}});
  }

  Record openSecretChest() { return anna->request("misc: consume_secret_chest"); }
  // When the chest can be opened, since the player's registration; null if there is no chest
  Record openingTimeOfChest() { return member(savedUser("anna"), "secret_end_time_ms"); }

  // When this month's lottery closes, as Unix time
  double lotteryEnd() { return double(savedUser("anna")["lottery_end_time_ms"]) + registrationTime(); }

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

// Clients number their requests. A new request names the earlier ones whose answer got lost.
TEST_F(EventsTest, RiddleCanBeRequestedAgainIfTheServersAnswerGotLost) {
  logInDuring("GOBLINS");
  EXPECT_FALSE(isRejected(requestRiddle(numbered(riddleRequest(), "1"))));
  EXPECT_TRUE(isRejected(requestRiddle(numbered(riddleRequest(), "2"))))
      << "the player has to wait for the next riddle";

  const Record afterLostAnswer = numbered(riddleRequest(), "3", /*givenUpNumbers=*/{"1"});
  EXPECT_FALSE(isRejected(requestRiddle(afterLostAnswer)));
  EXPECT_FALSE(isRejected(claimPrize({goblinCard})));

  const Record afterPrize = numbered(riddleRequest(), "4", /*givenUpNumbers=*/{"3"});
  EXPECT_TRUE(isRejected(requestRiddle(afterPrize))) << "the prize of riddle 3 has been taken";
}

TEST_F(EventsTest, LotteryIsOpenOnTheFirstThreeDaysOfEachMonth) {
  constexpr double december1 = 1701392400000, january1 = december1 + 31 * day;  // at 1:00, when days begin
  logInAt(monday);  // registers the player in November, with a lottery for three days

  logInAt(december1 - minute);
  EXPECT_LT(lotteryEnd(), clock->unixTime()) << "the three days are over, and December hasn't begun";
  logInAt(december1 + minute);
  EXPECT_EQ(lotteryEnd(), december1 + 3 * day);

  logInAt(january1 - minute);
  EXPECT_EQ(lotteryEnd(), december1 + 3 * day) << "January's lottery hasn't begun yet";
  logInAt(january1 + 2 * day);
  EXPECT_EQ(lotteryEnd(), january1 + 3 * day);
}

// On 3 January, the month's lottery closes after a day.
TEST_F(EventsTest, NewPlayersHaveThreeDaysForTheLottery) {
  constexpr double january3 = 1704243600000;  // at 1:00
  logInAt(january3);                          // registers the player
  EXPECT_EQ(lotteryEnd(), january3 + 3 * day);
  logInAgainAfter(hour);
  EXPECT_EQ(lotteryEnd(), january3 + 3 * day) << "later logins shouldn't shorten the three days";
}

// Waiting times are shortened after the system clock was ahead.
TEST_F(EventsTest, LotteryIsOpenForThreeDaysEvenIfTheSystemClockWasAhead) {
  logInAt(monday);  // registers the player in November, with a lottery for three days
  moveSystemClock(24h);
  logInAgainAfter(minute);
  moveSystemClock(-24h);

  logInAgainAfter(minute);
  EXPECT_EQ(lotteryEnd(), monday + 3 * day);
}

// Goblins ask players a riddle. Those who solve it choose a card, and get some shards of it.
TEST_F(EventsTest, EachRiddleOfTheGoblinsHasOnePrize) {
  logInDuring("GOBLINS");
  EXPECT_TRUE(isRejected(claimPrize({goblinCard}))) << "the player hasn't got a riddle yet";

  requestRiddle();
  EXPECT_EQ(claimPrize({goblinCard})["shards_gain"], shardsInPrize);
  EXPECT_TRUE(isRejected(claimPrize({goblinCard}))) << "each prize is paid once";
  EXPECT_EQ(savedCopies("anna", goblinShards), shardsInPrize);
}

TEST_F(EventsTest, PlayersHaveToWaitEightHoursForTheNextRiddle) {
  logInDuring("GOBLINS");
  const Record riddle = requestRiddle();
  const int riddleIndex = riddle["qidx"];
  EXPECT_LT(riddleIndex, riddlesInClient);
  EXPECT_EQ(riddle["new_cd_ms"], savedEndOfWaitingTime());

  letTimePass(1s);
  EXPECT_TRUE(isRejected(requestRiddle())) << "the waiting time has just begun";
  EXPECT_EQ(savedEndOfWaitingTime(), riddle["new_cd_ms"])
      << "a rejected request shouldn't prolong the waiting time";

  EXPECT_FALSE(isRejected(claimPrize({goblinCard}))) << "the first riddle should still have its prize";
  logInAgainAfter(7 * hour);
  EXPECT_TRUE(isRejected(requestRiddle())) << "players have to wait even if they have claimed the prize";
  logInAgainAfter(hour);
  EXPECT_FALSE(isRejected(requestRiddle()));
}

TEST_F(EventsTest, GoblinsAskNothingIfTheClientHasNoRiddles) {
  logInDuring("GOBLINS");
  EXPECT_TRUE(isRejected(requestRiddle({{"nq", 0}})));
  EXPECT_FALSE(isRejected(requestRiddle())) << "the player shouldn't have to wait after that";
}

TEST_F(EventsTest, GoblinPrizeMustBeExactlyOneOfTheirCards) {
  logInDuring("GOBLINS");
  requestRiddle();

  const auto& items = rules().items;
  const Record noCard = Record::array(), twoCards = Record::array({goblinCard, items.goblin_cards[1]}),
               warlocksCard = Record::array({"c_red_general"}),
               everybodysCard = Record::array({items.default_cards[0]}), notAList = goblinCard, missing;
  for (const Record& wrong : {noCard, twoCards, warlocksCard, everybodysCard, notAList, missing}) {
    EXPECT_TRUE(isRejected(claimPrize(wrong))) << wrong;
  }
  EXPECT_FALSE(isRejected(claimPrize({goblinCard}))) << "the player should still have a prize to claim";
}

// In the event's last minute, players get no new riddle, but can finish the one that they have begun. Clients
// already show the event as over.
TEST_F(EventsTest, GoblinsLastRiddleCanBeFinishedUntilTheEventEnds) {
  logInDuring("GOBLINS");
  const double shownEnd = double(weeklyEvent()["finish_time_ms"]) + registrationTime();
  const double end = shownEnd + minute;

  logInAt(shownEnd - second);
  EXPECT_FALSE(isRejected(requestRiddle())) << "the last minute hasn't begun yet";
  logInAt(end - 10 * second);
  EXPECT_FALSE(isRejected(claimPrize({goblinCard})));
  EXPECT_EQ(savedCopies("anna", goblinShards), shardsInPrize);

  endWaitingTime();  // so that only the event's end prevents another riddle
  logInAt(end - second);
  EXPECT_TRUE(isRejected(requestRiddle()));
  logInAt(end + week);
  EXPECT_FALSE(isRejected(requestRiddle())) << "the goblins return after a week of the warlock";
}

// The client may have lost its connection meanwhile.
TEST_F(EventsTest, GoblinPrizeCanBeClaimedTenMinutesAfterTheRiddle) {
  logInDuring("GOBLINS");
  requestRiddle();
  logInAgainAfter(10 * minute);
  EXPECT_FALSE(isRejected(claimPrize({goblinCard})));
}

TEST_F(EventsTest, GoblinsHaveNoRiddlesForPlayersWhoOwnAllTheirCards) {
  logInDuring("GOBLINS");
  for (const std::string& card : rules().items.goblin_cards) giveItem("anna", card, {});
  EXPECT_TRUE(isRejected(requestRiddle()));
}

TEST_F(EventsTest, WarlockBetsCostThreeCatalysts) {
  logInDuring("WARLOCK");
  EXPECT_TRUE(isRejected(betOnCard("c_red_hammerite"))) << "that card is a goblin's prize";
  const int catalystsOfNewPlayer = 3;
  EXPECT_EQ(betOnCard("c_red_general")["catalysts"], catalystsOfNewPlayer - priceOfBet);

  endWaitingTime();
  EXPECT_TRUE(isRejected(betOnCard("c_red_general"))) << "no catalysts are left";
}

TEST_F(EventsTest, WarlockBetsWinOneOfThreeTimes) {
  logInDuring("WARLOCK");
  int wonBets = 0;
  for (int i = 0; i < 90; ++i) {
    // The player can bet again, and has none of the prizes yet.
    endWaitingTime();
    takeItemAway("anna", "c_red_general");
    takeItemAway("anna", "shrd_general");
    editUser("anna", {{"catalysts", priceOfBet}});

    const Record answer = betOnCard("c_red_general");
    ASSERT_EQ(answer["catalysts"], 0) << "the bet should cost all catalysts";
    const bool hasWon = answer.contains("card_id");
    EXPECT_EQ(savedCopies("anna", "shrd_general"), hasWon ? 6 : 0) << "a prize has six shards of the card";
    if (hasWon) ++wonBets;
  }
  // About 30 of the 90 bets should win. It is practically impossible that chance alone exceeds these limits.
  EXPECT_GT(wonBets, 10);
  EXPECT_LT(wonBets, 55);
}

// New players have a chest, and get the next one in the following week.
TEST_F(EventsTest, SecretChestCanBeOpenedOnceAfterAnHour) {
  logInAt(monday);  // registers the player
  EXPECT_EQ(openingTimeOfChest(), hour) << "clients count this time from the registration";
  EXPECT_TRUE(isRejected(openSecretChest())) << "the hour has just begun";

  logInAgainAfter(hour - second);  // the client's clock may be a second ahead
  const int coins = savedCoins("anna");
  const int gain = openSecretChest()["softcurrency_gain"];
  EXPECT_EQ(savedCoins("anna"), coins + gain);
  EXPECT_TRUE(isRejected(openSecretChest())) << "the chest is already open";

  EXPECT_TRUE(openingTimeOfChest().is_null()) << "no chest is left";
  logInAgainAfter(2 * day);
  EXPECT_TRUE(isRejected(openSecretChest())) << "logins in the same week should bring no other chest";
}

TEST_F(EventsTest, SecretChestAppearsWeeklyUnlessAnotherIsUnopened) {
  logInAt(monday);
  logInAgainAfter(hour);  // the first chest can be opened now
  openSecretChest();

  logInAt(monday + week);
  const Record secondChest = openingTimeOfChest();
  EXPECT_FALSE(secondChest.is_null());
  logInAt(monday + 2 * week);
  EXPECT_EQ(openingTimeOfChest(), secondChest) << "no other chest comes while one is unopened";
}

// Each week, the first login brings a chest that can be opened after an hour. If the player has left by then,
// the chest stays until the next visit.
TEST_F(EventsTest, PlayersWhoComeOnceAWeekCanOpenThePreviousChest) {
  logInAt(monday);
  for (int visit = 1; visit <= 4; ++visit) {
    logInAt(monday + visit * week);
    const Record opened = openSecretChest();
    EXPECT_GT(opened["softcurrency_gain"], 0) << "last week's chest, visit " << visit;
    EXPECT_EQ(opened["secret_end_time_ms"], openingTimeOfChest())
        << "the answer says when this week's chest can be opened";
    EXPECT_TRUE(isRejected(openSecretChest())) << "this week's chest can't be opened yet";
  }
}

// The server's time zone, written as in the variable TZ
class TimeZone {
 public:
  explicit TimeZone(const char* zone) {
    setenv("TZ", zone, /*overwrite=*/1);
    tzset();
  }
  ~TimeZone() {
    unsetenv("TZ");
    tzset();
  }

  // Converts a local time such as "2026-07-15 20:00" to Unix time in milliseconds.
  static double toUnixMs(const char* localTime) {
    std::tm time{};
    strptime(localTime, "%F %R", &time);
    time.tm_isdst = -1;  // unknown
    return static_cast<double>(std::mktime(&time)) * 1000;
  }
  // The reverse, with the name of the zone's winter or summer time, such as "2026-07-15 20:00 EDT"
  static std::string toLocalTime(double unixMs) {
    const auto seconds = static_cast<std::time_t>(unixMs / 1000);
    char text[100];
    std::strftime(text, sizeof text, "%F %R %Z", std::localtime(&seconds));
    return text;
  }
};

TEST(Calendar, DaysBeginAt1OClockInTheServersTimeZoneInSummerAndWinter) {
  constexpr char newYork[] = "EST5EDT,M3.2.0,M11.1.0", lisbon[] = "WET0WEST,M3.5.0/1,M10.5.0/2",
                 azores[] = "AZOT1AZOST,M3.5.0/0,M10.5.0/1";
  const struct {
    const char *zone, *time, *endOfDay;
  } cases[] = {
      {newYork, "2026-01-15 20:00", "2026-01-16 01:00 EST"},
      {newYork, "2026-07-15 00:59", "2026-07-15 01:00 EDT"},
      {newYork, "2026-07-15 01:00", "2026-07-16 01:00 EDT"},
      // In these nights, the clocks are set forward or back at 2:00, 1:00 or 0:00.
      {newYork, "2026-03-07 20:00", "2026-03-08 01:00 EST"},
      {newYork, "2026-03-08 20:00", "2026-03-09 01:00 EDT"},
      {newYork, "2026-10-31 20:00", "2026-11-01 01:00 EDT"},  // the first of two
      {newYork, "2026-11-01 01:30", "2026-11-02 01:00 EST"},
      {lisbon, "2026-03-28 20:00", "2026-03-29 02:00 WEST"},  // 1:00 is missing
      {lisbon, "2026-10-24 20:00", "2026-10-25 01:00 WEST"},  // the first of two
      {azores, "2026-03-28 20:00", "2026-03-29 01:00 AZOST"},
      {azores, "2026-10-24 20:00", "2026-10-25 01:00 AZOT"},
  };
  const server::Rules rules = rulesWith("{}");
  const runtime::SystemClock clock;
  const server::Calendar calendar(rules, clock);
  for (const auto& [zone, time, endOfDay] : cases) {
    const TimeZone timeZone(zone);
    const double unixMs = TimeZone::toUnixMs(time);
    const double end = calendar.endOfDay(unixMs);
    EXPECT_EQ(TimeZone::toLocalTime(end), endOfDay) << time;
    EXPECT_EQ(calendar.dayAt(end - 1), calendar.dayAt(unixMs)) << time;
    EXPECT_EQ(calendar.dayAt(end), calendar.dayAt(unixMs) + 1) << time;
  }
}

TEST(Calendar, WeeklyEventsEndOnMondayAt1OClockInTheServersTimeZone) {
  const server::Rules rules = rulesWith("{}");
  const runtime::SystemClock clock;
  const server::Calendar calendar(rules, clock);
  const TimeZone newYork("EST5EDT,M3.2.0,M11.1.0");
  const double friday = TimeZone::toUnixMs("2026-03-06 20:00");
  EXPECT_EQ(TimeZone::toLocalTime(calendar.eventAt(friday).endUnixMs), "2026-03-09 01:00 EDT");
}

TEST(Calendar, ErrorsNameTheInvalidEventRule) {
  const std::pair<const char*, const char*> cases[] = {
      {R"({"order": []})", "rules.events.order"},
      {R"({"order": ["GOBLINS", "DRAGONS"]})", "rules.events.order.1"},
      {R"({"days": 0})", "rules.events.days"},
      {R"({"days": null})", "rules.events.days"},
      {R"({"wait": 60})", "rules.events.wait"}};  // must be more than 60 s
  for (const auto& [events, invalidRule] : cases) {
    const server::Rules rules = rulesWith(R"({"rules": {"events": )" + std::string(events) + "}}");
    const runtime::ManualClock clock;
    const auto createCalendar = [&] { server::Calendar{rules, clock}; };
    EXPECT_THAT(errorThrownBy(createCalendar), HasSubstr(invalidRule)) << events;
  }
}

// These files let developers try an event in any week.
TEST(Calendar, SampleRulesHaveOnlyTheirOwnEvent) {
  const std::pair<const char*, std::string> samples[] = {{"goblins.json", "GOBLINS"},
                                                         {"warlock.json", "WARLOCK"}};
  const double inFirstWeek = 0, inSecondWeek = EventsTest::week;  // Unix time
  for (const auto& [file, event] : samples) {
    const server::Rules rules(applicationFolder() / "assets", projectFolder() / "tests/server" / file);
    const runtime::ManualClock clock;
    const server::Calendar calendar(rules, clock);
    EXPECT_EQ(calendar.eventAt(inFirstWeek).type, event) << file;
    EXPECT_EQ(calendar.eventAt(inSecondWeek).type, event) << file;
  }
}
