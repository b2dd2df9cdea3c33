// What players have seen before they leave the game is still true when they return.
#include "core/cell.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/start/preloader.h"
#include "lobby/worldmap/viewport.h"
#include "tests/host/random_taps.h"
#include "tests/lobby/bad_connection_fixture.h"

namespace lobby {
namespace {

struct LeavingTest : BadConnectionFixture {
  LeavingTest() {
    closeGame();
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      settings["rules"]["dungeon"]["least_difficulty"] = 300;  // strong enemies end the run soon
      // The bots in raids have the player's cards. All of them are one level lower, so that the player wins
      // some raids by tapping at random.
      settings["rules"]["raid_stand_ins"] = {-100, -100, -100};  // percent; for each of the three bots
    });
  }
  // Starts the game on the player's device with this system, such as "Android", and waits until it has logged
  // in.
  void startGameOn(const std::string& system) {
    device = &startAndLogIn(system, system);
    client = device->client.get();
    skipLesson(*device);
    wait(1s);
    ASSERT_TRUE(waitForSync(*device));
  }

  // Battles
  void startRaid() {
    client->navigator.searchRaid();
    wait(2s);
    const gui::Button& firstVictim = client->screens.get<Screen_Raid>().wg_slots[0].btn_select;
    tap(*device, firstVictim);
  }
  bool resultIsShown() const { return !battleResult(*device).empty(); }
  // Taps at random until the result is shown, but doesn't close it. Returns whether the battle was won.
  bool playUntilResult() {
    tapUntilResult();
    return battleResult(*device) == "VICTORY";
  }

  // The world map
  static constexpr core::OffsetCoord castle{32, 32}, cellBelowCastle{32, 33}, cellAboveCastle{32, 31};
  void showMap() {
    client->navigator.showWorldMap();
    ASSERT_TRUE(waitForScreen<Screen_WorldMap>(*device));
    runFrame();
  }
  // The castle must be in the middle of the display.
  void tapCell(core::OffsetCoord cell) {
    const runtime::Stage& stage = device->application->stage;
    const runtime::Point middle{stage.stageWidth() / 2., stage.stageHeight() / 2.};
    const runtime::Point distance = centerOf(cell) - centerOf(castle);
    tap(*device, middle + distance * Viewport(*device->application).scale());
  }

  // Closes the game as usual: the server still answers its last requests.
  void closeGameProperly() {
    const runtime::Listener serving =
        device->application->stage.frame.add([this](double) { server->turn(0); });
    closeGame();
  }
  // Quits the game as the program does: the lobby is destroyed, and its last requests are still sent.
  void quitProgram() {
    device->client.reset();
    device->application->network.finish(/*milliseconds=*/50);
    closeGame();
  }
  // The player changes to another app. Then the system ends the game to free memory, without running its code
  // once more. The server doesn't answer meanwhile.
  void killGameInBackground() {
    pauseServer();
    device->goToBackground();
    wait(30ms);
    client->preloader = std::make_shared<PreloaderScreen>(client->gui);
    closeGame();
    resumeServer();
  }
  runtime::Random random;

 private:
  void tapUntilResult() {
    runtime::Stage& stage = device->application->stage;
    const auto runFrames = [&](int frames) {
      for (int i = 0; i < frames && !resultIsShown(); ++i) runFrame(20ms);
    };
    for (int taps = 0; taps < 20000 && !resultIsShown(); ++taps) {
      runtime::Point place{200 + 900 * random.next(), 30 + 600 * random.next()};
      const bool isEverySecondTap = taps % 2 == 1;
      if (isEverySecondTap) place = host::randomTap(random, /*onlyCards=*/true);
      stage.press(place);
      runFrames(1);
      stage.release(place);  // the lobby renews nothing while a finger is down
      runFrames(5);
    }
    ASSERT_TRUE(resultIsShown());
    ASSERT_TRUE(client->battles.running());
  }
};

struct KindOfBattle {
  const char* name;
  void (*begin)(LeavingTest& test);
  // Compares the player's records on the server before and after the battle. Expects that the battle is
  // counted once, with this result.
  void (*expectRecorded)(const Record& before, const Record& after, bool isWon);
  const char* rewardDialog;  // shown by the next start after a victory; null if the battle is never won
  friend void PrintTo(const KindOfBattle& battle, std::ostream* stream) { *stream << battle.name; }
};

struct FightTest : LeavingTest, testing::WithParamInterface<KindOfBattle> {};

// The game is closed on a computer, or killed by a phone's system, while it shows the result of a battle. The
// server must record this result. The player hasn't seen the reward yet, so the next start has to show it.
TEST_P(FightTest, RecordedBattleResultIsTheOneThatWasShown) {
  const KindOfBattle& battle = GetParam();
  random.seed(1);  // with this seed, one of the two raids is usually won, and one lost
  for (const std::string system : {"Linux", "Android"}) {
    startGameOn(system);
    const Record before = savedPlayer();
    battle.begin(*this);
    ASSERT_TRUE(waitForBattle(*device));
    const bool isWon = playUntilResult();
    if (system == "Linux") {
      closeGameProperly();
    } else {
      killGameInBackground();
    }

    startGameOn(system);
    SCOPED_TRACE(system + (isWon ? ", won" : ", lost"));
    battle.expectRecorded(before, savedPlayer(), isWon);
    const bool isRewardExpected = isWon && battle.rewardDialog != nullptr;
    if (isRewardExpected) {
      const auto isRewardShown = [&] {
        const gui::Symbol* dialog = client->frame.modalDialog();
        return dialog && dialog->name == battle.rewardDialog;
      };
      EXPECT_TRUE(waitUntil(isRewardShown));
    }
    closeGame();
  }
}

// Returns by how much a number in the player's record has grown. `path`: such as "/user/stats/raids_made"
static std::uint32_t growth(const Record& before, const Record& after, const char* path) {
  const Record::json_pointer place(path);
  return after.value(place, 0u) - before.value(place, 0u);
}

const KindOfBattle kindsOfBattle[] = {
    {.name = "ARaid",
     .begin = [](LeavingTest& test) { test.startRaid(); },
     .expectRecorded =
         [](const Record& before, const Record& after, bool isWon) {
           EXPECT_EQ(growth(before, after, "/user/stats/raids_made"), 1u);
           const bool hasWonCoins = growth(before, after, "/user/free_soft_currency") > 0;
           EXPECT_EQ(hasWonCoins, isWon) << "only a victory brings coins";
         },
     .rewardDialog = "asset_dlg_msgbox_collected_resources"},
    {.name = "ADuel",
     .begin =
         [](LeavingTest& test) {
           test.user().adjustLeague(0);  // beginners meet weak bots
           test.user().adjustMMR(0);
           test.client->matchmaking.search();
         },
     .expectRecorded =
         [](const Record& before, const Record& after, bool isWon) {
           EXPECT_EQ(growth(before, after, "/user/stats/duels_played"), 1u);
           EXPECT_EQ(growth(before, after, "/user/stats/duel_victories"), isWon ? 1u : 0u);
         },
     .rewardDialog = "asset_dlg_match_results"},
    {.name = "ARun",  // in the dungeon
     .begin = [](LeavingTest& test) { test.client->navigator.enterDungeon(); },
     .expectRecorded =
         [](const Record&, const Record& after, bool) {
           EXPECT_FALSE(after.contains("dungeon")) << "the run's end should have been reported";
         },
     .rewardDialog = nullptr}};  // the strong enemies always win
INSTANTIATE_TEST_SUITE_P(Leaving, FightTest, testing::ValuesIn(kindsOfBattle),
                         [](const auto& battle) { return std::string(battle.param.name); });

// The phone goes on standby while it shows the result of a raid. This closes the result, as a tap would. As
// soon as the player can use the lobby again, it must contain the reward. The server ends the player's
// session after 30 s of standby, and a new day begins after some hours.
TEST_F(LeavingTest, ResumedPhoneKnowsWhatWasWon) {
  random.seed(18);  // with this seed, the first raid is usually lost, and the others are won
  startGameOn("Android");
  for (const Milliseconds standby : std::initializer_list<Milliseconds>{20s, 25min, 9h}) {
    const std::uint32_t coins = user().softCurrency();
    startRaid();
    ASSERT_TRUE(waitForBattle(*device));
    const bool isWon = playUntilResult();
    device->startStandby();
    wait(standby, /*frame=*/5s);
    device->endStandby();

    const auto isLobbyReady = [&] { return !client->battles.running() && !client->frame.player_waits; };
    ASSERT_TRUE(waitUntil([&] { return failureNoticeIsShown() || isLobbyReady(); }));
    EXPECT_FALSE(failureNoticeIsShown()) << "there should be no message about a missing answer";
    const bool hasWonCoins = user().softCurrency() > coins;
    EXPECT_EQ(hasWonCoins, isWon) << "only a victory brings coins; after a standby of " << standby / 1s
                                  << " s";

    // Back to the home screen, for the next raid
    wait(1s);
    closeDialogs();
    client->frame.closeScreensAbove(client->screens.get<Screen_Lobby>());
    EXPECT_TRUE(waitUntil([&] { return user().hardCurrency() == emeraldsOnServer(); }))
        << "the client should also know the player's emeralds";
    wait(1s);
  }
}

// The device goes on standby right after a victory, and loses its connection before the answer arrives. The
// game notices this before the window reports that it is active again, which computers don't do at all.
TEST_F(LeavingTest, NoFailureIsShownWhileTheGameReconnectsAfterStandby) {
  startGameOn("Android");
  const std::uint32_t coins = user().softCurrency();
  pauseServer();
  client->requests.modalReport("misc", "practice_reward", Record::object(), [&](const auto& answer) {
    if (answer) client->requests.applyTotals(*answer);
  });
  runFrame();
  device->isStopped = true;
  wait(1min, /*frame=*/5s);
  restartServer();  // closes all connections
  resumeServer();
  device->isStopped = false;

  EXPECT_TRUE(waitUntil([&] { return failureNoticeIsShown() || user().softCurrency() > coins; }));
  EXPECT_FALSE(failureNoticeIsShown());
}

// The sample player has completed a quest, but not collected its reward of 5 emeralds. The server pays it
// when the next day begins, a few hours after the start of the test.
TEST_F(LeavingTest, ResumedPhoneKnowsTheRewardOfYesterdaysQuest) {
  startGameOn("Android");
  const std::uint32_t emeralds = user().hardCurrency();
  device->startStandby();
  wait(9h, /*frame=*/5s);
  device->endStandby();
  EXPECT_TRUE(waitUntil([&] { return user().hardCurrency() == emeralds + 5; }));
  EXPECT_EQ(emeraldsOnServer(), emeralds + 5);
}

// The attempt is given back, because the player hasn't seen the raid's result.
TEST_F(LeavingTest, AnInterruptedRaidCostsNoAttempt) {
  startGameOn("Android");
  const std::uint32_t attempts = user().raidTrials();
  startRaid();
  ASSERT_TRUE(waitForBattle(*device));
  EXPECT_EQ(user().raidTrials(), attempts - 1);

  killGameInBackground();
  startGameOn("Android");
  EXPECT_EQ(user().raidTrials(), attempts);
}

// The next start has to tell the server that the run was interrupted. But the connection breaks right after
// the login, so this message gets lost, and has to be repeated.
TEST_F(LeavingTest, AnInterruptedDungeonRunIsFreeEvenAfterALostConnection) {
  startGameOn("Android");
  client->navigator.enterDungeon();
  ASSERT_TRUE(waitForBattle(*device));
  killGameInBackground();

  device = &startAndLogIn("Android", "Android");
  client = device->client.get();
  stopServer();
  wait(2s);
  startServer();
  EXPECT_TRUE(waitForText(*device, "Your run in the dungeon was cut off. You can begin it again for free."));
}

// Each explored cell costs an exploration point.
TEST_F(LeavingTest, ExploredCellsAreKeptWhenThePlayerLeavesTheGame) {
  startGameOn("Android");
  const std::uint32_t points = user().explorationPoints();
  showMap();
  tapCell(cellBelowCastle);
  EXPECT_EQ(user().explorationPoints(), points - 1);

  // The game reports the cell at once when the player leaves. Otherwise it would do so after 3 s.
  device->goToBackground();
  wait(1s);
  EXPECT_TRUE(savedPlayer().contains("worldmap"));

  // The next time, the system ends the game before the server has received the report.
  device->returnToForeground();
  tapCell(cellAboveCastle);
  killGameInBackground();
  startGameOn("Android");
  EXPECT_EQ(user().explorationPoints(), points - 2) << "the next start should report the second cell, too";
}

// The game reports explored cells once the player has explored nothing for 3 s.
TEST_F(LeavingTest, ExplorationIsSoonAvailableOnOtherDevices) {
  startGameOn("Android");
  const std::uint32_t points = user().explorationPoints();
  showMap();
  tapCell(cellBelowCastle);
  wait(1s);
  tapCell(cellAboveCastle);
  EXPECT_FALSE(savedPlayer().contains("worldmap")) << "not reported while the player explores";

  wait(4s);
  EXPECT_TRUE(savedPlayer().contains("worldmap"));
  EXPECT_EQ(user().explorationPoints(), points - 2) << "each of the two cells costs a point";
}

// The player explores two cells without a connection. Ten minutes after each of them, its exploration point
// has regenerated.
TEST_F(LeavingTest, PointsRegenerateBetweenCellsExploredWithoutAConnection) {
  const auto phonesClock = std::make_shared<WrongClock>();
  phonesClock->right = clock;
  phonesClock->error = 24 * 60 * 60e3;  // a day ahead, which shouldn't matter
  deviceClock = phonesClock;
  startGameOn("Android");
  editPlayerOnServer([](server::Player& player) {
    player.user()["expts_extra"] = 0;
    player.user()["expts_regen_start_ms"] = 0;  // long ago, so that all points have regenerated
  });
  const std::uint32_t allPoints = user().explorationPointsCap();

  showMap();
  stopServer();
  for (const core::OffsetCoord cell : {cellBelowCastle, cellAboveCastle}) {
    tapCell(cell);
    wait(11min, /*frame=*/1s);
  }
  closeGame();
  startServer();
  startGameOn("Android");
  EXPECT_TRUE(savedPlayer().contains("worldmap")) << "the cells should be saved";
  EXPECT_EQ(user().explorationPoints(), allPoints);
}

// The player has revived a boss above the castle, and can fight it until one side has won.
struct RevivedBossTest : LeavingTest {
  RevivedBossTest() { startGameOn("Android"); }
  void reviveBoss() {
    using core::Cell;
    const Cell deadBoss{.state = Cell::STATE_DISCOVERED,
                        .content = Cell::CONTENT_CONSUMED_ENCOUNTER,
                        .encounter = Cell::ENCOUNTER_BOSS,
                        .encounter_value = Cell::ENCOUNTERVALUE_BOSS_RUNE};
    const std::uint32_t savedBoss =
        core::CellWord::PackCellWithCoords(deadBoss.storageValue(), cellAboveCastle.col, cellAboveCastle.row);
    // The map contains the dead boss, and the list of revived bosses refers to it by the same packed cell.
    editPlayerOnServer([&](server::Player& player) {
      player.record["worldmap"] = Record::array({savedBoss});
      player.record["revived"] = Record::array({savedBoss});
    });
  }
  std::size_t revivedBosses() { return savedPlayer()["revived"].size(); }
  void startBossFight() {
    showMap();
    tapCell(cellAboveCastle);
    wait(1s);
    tap(*device, "YES");
    ASSERT_TRUE(waitForBattle(*device));
    EXPECT_EQ(revivedBosses(), 1u) << "the boss should stay revived during the fight";
  }
  void endBossFight(bool victory) {
    client->battles.end({.victory = victory});
    wait(1s);
  }
};

TEST_F(RevivedBossTest, ARevivedBossStaysUntilItIsBeaten) {
  reviveBoss();
  startBossFight();
  killGameInBackground();
  startGameOn("Android");

  // After the interrupted fight, the boss can be fought again. This time, the player wins.
  startBossFight();
  endBossFight(/*victory=*/true);
  EXPECT_TRUE(waitUntil([&] { return revivedBosses() == 0; })) << "a beaten boss should be dead";
}

// For each revival, a boss can only be fought until one side has won. So it is also dead after the player's
// defeat. The player closes the game, and the defeat is reported when the map is opened again.
TEST_F(RevivedBossTest, ARevivedBossIsDeadAgainAfterItHasWon) {
  reviveBoss();
  startBossFight();
  endBossFight(/*victory=*/false);
  closeGame();

  startGameOn("Android");
  showMap();
  EXPECT_TRUE(waitUntil([&] { return revivedBosses() == 0; }));
}

TEST_F(LeavingTest, TheDeckChosenOnAnotherDeviceIsUsed) {
  startGameOn("Android");
  constexpr std::uint32_t deckOfOtherDevice = 1;
  editPlayerOnServer([&](server::Player& player) { player.user()["curr_deck_preset"] = deckOfOtherDevice; });
  client->requests.renewSession();
  EXPECT_TRUE(waitUntil([&] { return user().currentDeckIndex() == deckOfOtherDevice; }));
}

TEST_F(LeavingTest, AChosenDeckThatIsNotSavedYetIsKept) {
  startGameOn("Android");
  const std::uint32_t savedDeck = user().currentDeckIndex();
  constexpr std::uint32_t chosenDeck = 2;
  user().switchCurrentDeck(chosenDeck);
  client->requests.renewSession();  // the server's data still contain the old choice
  ASSERT_TRUE(waitForSync(*device));
  EXPECT_EQ(user().currentDeckIndex(), chosenDeck);
  user().switchCurrentDeck(savedDeck);  // as on the server, for the fixture's comparison at the end
}

// The server's login record lacks the players' health, so the game can't start. A running game would save the
// player's changes when it goes to the background, but here is no player.
TEST_F(LeavingTest, LeavingTheGameAfterAnUnreadableLoginCausesNoError) {
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  device = &startGame("anna");
  ASSERT_TRUE(waitForButton(*device, "TRY AGAIN"));
  device->log.clear();
  device->goToBackground();
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// The phone shows the map when the player explores the cell below the castle on another device, and finds
// nothing there. If the phone then explored the cell, too, it would find a boss. But the server wouldn't know
// this boss, and a victory would bring no reward.
struct ExploredElsewhereTest : LeavingTest {
  std::uint32_t pointsAtFirst = 0;  // the player's exploration points; exploring a cell costs one

  ExploredElsewhereTest() {
    startGameOn("Android");
    // Each cell that this phone explores contains a boss.
    constexpr std::uint32_t certain = 10000;
    client->options.worldmap_encounter_generators = {/*nothing*/ 0, /*resource*/ 0, /*boss*/ certain,
                                                     /*chest*/ 0};
    pointsAtFirst = user().explorationPoints();
    showMap();
    exploreCellOnOtherDevice();
  }
  void exploreCellOnOtherDevice() {
    const core::Cell emptyCell{.state = core::Cell::STATE_DISCOVERED};
    const std::uint32_t savedCell = core::CellWord::PackCellWithCoords(
        emptyCell.storageValue(), cellBelowCastle.col, cellBelowCastle.row);
    editPlayerOnServer(
        [&](server::Player& player) { player.record["worldmap"] = Record::array({savedCell}); });
  }
  // If the cell contained a boss, the tap would start a fight.
  void tapCellAndExpectNoBoss(core::OffsetCoord cell) {
    tapCell(cell);
    wait(2s);
    EXPECT_FALSE(client->battles.running()) << "the cell should have no boss";
  }
};

TEST_F(ExploredElsewhereTest, ResumedPhoneKnowsTheCellExploredOnAnotherDevice) {
  device->startStandby();
  wait(100s, /*frame=*/1s);
  device->endStandby();
  wait(5s);

  tapCell(cellBelowCastle);
  EXPECT_EQ(user().explorationPoints(), pointsAtFirst) << "the phone should know that the cell is explored";
  wait(4s);  // if the phone had explored the cell, it would have reported it by now
  tapCellAndExpectNoBoss(cellBelowCastle);
  EXPECT_EQ(user().explorationPoints(), pointsAtFirst) << "the second tap should cost no point, either";
}

TEST_F(ExploredElsewhereTest, ACellExploredOnAnotherDeviceGetsNoNewBoss) {
  tapCell(cellBelowCastle);
  EXPECT_EQ(user().explorationPoints(), pointsAtFirst - 1)
      << "the phone can't know yet that the cell is explored";

  wait(4s);  // the phone reports the cell, and learns that it was explored before
  tapCellAndExpectNoBoss(cellBelowCastle);
  EXPECT_EQ(user().explorationPoints(), pointsAtFirst) << "the used point should be returned";
}

// The player quits while searching for an opponent. When the server knows that a player has left, it also
// removes them from the queue. Otherwise the next player would wait for them.
TEST_F(LeavingTest, QuittingDuringASearchEndsTheSession) {
  startGameOn("Linux");
  const std::string player = user().qvuid();
  client->matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return client->opponent_wait.running(); }));

  quitProgram();
  wait(100ms);
  EXPECT_FALSE(server->sessions().online(player)) << "the server should know that the player has left";
}

}  // namespace
}  // namespace lobby
