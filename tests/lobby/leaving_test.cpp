// What players have seen before they leave the game is still true when they return.
#include "core/cell.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/preloader.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_worldmap.h"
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
      settings["rules"]["dungeon"]["least_difficulty"] = 300;  // makes the run short
    });
  }
  void enterOn(const std::string& system) {
    device = &startAndLogIn(system, system);
    client = device->client.get();
    if (client->frame.tutorialRuns()) client->tutorial.skip();
    wait(1s);
    ASSERT_TRUE(waitUntil([&] { return client->requests.trySync(); }));
  }
  const runtime::TextField* result() const {
    const runtime::TextField* victory = findText(device->application->stage, "VICTORY");
    return victory ? victory : findText(device->application->stage, "DEFEAT");
  }
  void raid() {
    client->navigator.searchRaid();
    wait(2s);
    const auto& screen = client->screens.get<Screen_Raid>();
    tap(*device, screen.wg_slots[0].btn_select);
  }
  void showMap() {
    client->navigator.showWorldMap();
    ASSERT_TRUE(waitUntil([&] { return client->frame.screen() == &client->screens.get<Screen_WorldMap>(); }));
    runFrame();
  }
  void touch(core::OffsetCoord cell) {  // taps a cell; the castle must be in the middle of the display
    const runtime::Stage& stage = device->application->stage;
    const runtime::Point middle{stage.stageWidth() / 2., stage.stageHeight() / 2.};
    tap(*device, middle + (centerOf(cell) - centerOf({32, 32})) * Viewport(*device->application).scale());
  }
  // Taps at random until the result is shown, but doesn't close it.
  void fight() {
    runtime::Stage& stage = device->application->stage;
    const auto looksOn = [&](int turns) {
      while (turns-- > 0 && !result()) runFrame(20ms);
    };
    for (int i = 0; i < 20000 && !result(); ++i) {
      const runtime::Point anywhere{200 + 900 * random.next(), 30 + 600 * random.next()},
          place = i % 2 ? host::randomTap(random, true) : anywhere;
      stage.press(place);
      looksOn(1);
      stage.release(place);  // the lobby renews nothing while a finger is down
      looksOn(5);
    }
    ASSERT_TRUE(result());
    ASSERT_TRUE(client->battles.running());
  }
  // Closes the game while the server answers its last requests.
  void close() {
    const runtime::Listener serving =
        device->application->stage.frame.add([this](double) { server->turn(0); });
    closeGame();
  }
  // Ends the game as the system does to free memory: in the background, and without running its code once
  // more. The server doesn't answer meanwhile.
  void kill() {
    pauseServer();
    device->application->stage.setActive(false);
    wait(30ms);
    client->preloader = std::make_shared<PreloaderScreen>(client->gui);
    closeGame();
    resumeServer();
  }
  runtime::Random random;
};

struct Fight {
  const char* name;
  void (*begin)(LeavingTest& test);
  // Returns whether the player's record contains the result. A battle whose end isn't reported doesn't count.
  bool (*isRecorded)(const Record& before, const Record& now, bool won);
  const char* told;  // dialog that the next start shows after a victory; null if there may be no reward
  friend void PrintTo(const Fight& fight, std::ostream* stream) { *stream << fight.name; }
};

struct FightTest : LeavingTest, testing::WithParamInterface<Fight> {};

TEST_P(FightTest, RecordedBattleResultIsTheOneThatWasShown) {
  random.seed(4);  // with this seed, most battles are won
  for (const char* system : {"Linux", "Android"}) {
    enterOn(system);
    const Record before = recordOnServer();
    GetParam().begin(*this);
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client); }));
    fight();
    const bool won = result()->text() == "VICTORY";
    system == std::string("Linux") ? close() : kill();
    enterOn(system);
    EXPECT_TRUE(GetParam().isRecorded(before, recordOnServer(), won)) << system << (won ? ", won" : ", lost");
    const char* const told = GetParam().told;
    EXPECT_TRUE(!won || !told || waitUntil([&] {
      const gui::Symbol* box = client->frame.modalDialog();
      return box && box->name == told;
    })) << system
        << ": the reward wasn't shown";
    closeGame();
  }
}

// Returns by how much a number in the player's record has grown.
static std::uint32_t grown(const Record& before, const Record& now, const char* path) {
  const Record::json_pointer place(path);
  return now.value(place, 0u) - before.value(place, 0u);
}

const Fight fights[] = {
    {"ARaid", [](LeavingTest& test) { test.raid(); },
     [](const Record& before, const Record& now, bool won) {
       return grown(before, now, "/user/stats/raids_made") == 1 &&
              won == (grown(before, now, "/user/free_soft_currency") > 0);
     },
     "asset_dlg_msgbox_collected_resources"},
    {"ADuel",
     [](LeavingTest& test) {
       test.user().adjustLeague(0);  // beginners meet weak bots
       test.user().adjustMMR(0);
       test.client->matchmaking.search();
     },
     [](const Record& before, const Record& now, bool won) {
       return grown(before, now, "/user/stats/duels_played") == 1 &&
              grown(before, now, "/user/stats/duel_victories") == won;
     },
     "asset_dlg_match_results"},
    {"ARun", [](LeavingTest& test) { test.client->navigator.enterDungeon(); },
     [](const Record&, const Record& now, bool) { return !now.contains("dungeon"); }, nullptr}};
INSTANTIATE_TEST_SUITE_P(Leaving, FightTest, testing::ValuesIn(fights),
                         [](const auto& fight) { return std::string(fight.param.name); });

// The phone goes on standby while it shows the result of a battle.
TEST_F(LeavingTest, ResumedPhoneFirstShowsWhatWasWon) {
  random.seed(4);
  enterOn("Android");
  for (const double seconds : {20., 1500., 9 * 3600.}) {
    const std::uint32_t coins = user().softCurrency();
    raid();
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client); }));
    fight();
    const bool won = result()->text() == "VICTORY";
    device->startStandby();
    for (double left = seconds; left > 0; left -= 5) runFrame(5s);
    device->endStandby();
    ASSERT_TRUE(waitUntil([&] {
      return failureNoticeIsShown() || (!client->battles.running() && !client->frame.player_waits);
    }));
    EXPECT_FALSE(failureNoticeIsShown()) << "there is no message about a missing answer";
    EXPECT_EQ(user().softCurrency() > coins, won) << seconds;
    wait(1s);
    closeDialogs();
    client->frame.closeScreensAbove(client->screens.get<Screen_Lobby>());
    EXPECT_TRUE(waitUntil([&] { return user().hardCurrency() == emeraldsOnServer(); }))
        << "including the daily bonus";
  }
}

// The attempt is given back, because the player hasn't seen the raid's result.
TEST_F(LeavingTest, AnInterruptedRaidCostsNoAttempt) {
  enterOn("Android");
  const std::uint32_t attempts = user().raidTrials();
  raid();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client); }));
  EXPECT_EQ(user().raidTrials(), attempts - 1);
  kill();
  enterOn("Android");
  EXPECT_EQ(user().raidTrials(), attempts);
}

TEST_F(LeavingTest, ExplorationIsReportedBeforeAPhoneCanEndTheGame) {
  enterOn("Android");
  const std::uint32_t points = user().explorationPoints();
  showMap();
  touch({32, 33});
  EXPECT_EQ(user().explorationPoints(), points - 1);
  device->application->stage.setActive(false);
  device->application->stage.setActive(true);
  EXPECT_TRUE(waitUntil([&] { return recordOnServer().contains("worldmap"); }));
  touch({32, 31});  // explores another cell
  kill();
  enterOn("Android");
  EXPECT_EQ(user().explorationPoints(), points - 2);
}

TEST_F(LeavingTest, ExplorationIsSoonAvailableOnOtherDevices) {
  enterOn("Android");
  const std::uint32_t points = user().explorationPoints();
  showMap();
  touch({32, 33});
  wait(1s);
  touch({32, 31});
  EXPECT_FALSE(recordOnServer().contains("worldmap")) << "not reported while the player explores";
  wait(4s);
  EXPECT_TRUE(recordOnServer().contains("worldmap"));
  EXPECT_EQ(user().explorationPoints(), points - 2);
}

TEST_F(LeavingTest, ARevivedBossStaysUntilTheFightHasEnded) {
  using core::Cell, core::CellWord;
  enterOn("Android");
  const Cell boss{.state = Cell::STATE_DISCOVERED,
                  .content = Cell::CONTENT_ENCOUNTER,
                  .encounter = Cell::ENCOUNTER_BOSS,
                  .encounter_value = Cell::ENCOUNTERVALUE_BOSS_RUNE};
  const std::uint32_t dead = CellWord::PackCellWithCoords(
      Cell::EncodeContent(boss.storageValue(), Cell::CONTENT_CONSUMED_ENCOUNTER), 32, 31);
  const auto revive = [&] {
    editPlayerOnServer([&](server::Player& player) {
      player.record["revived"] = player.record["worldmap"] = Record::array({dead});
    });
  };
  const auto revived = [&] { return recordOnServer()["revived"].size(); };
  const auto fightHim = [&] {
    showMap();
    touch({32, 31});
    wait(1s);
    tap(*device, "YES");
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client); }));
    EXPECT_EQ(revived(), 1u);
  };
  revive();
  fightHim();
  kill(), enterOn("Android");
  for (const bool hasWon : {true, false}) {
    fightHim();
    client->battles.end({.victory = hasWon});
    wait(1s);
    if (!hasWon) closeGame(), enterOn("Android"), showMap();
    EXPECT_TRUE(waitUntil([&] { return revived() == 0; }));
    if (hasWon) closeGame(), enterOn("Android"), revive();
  }
}

TEST_F(LeavingTest, TheDeckChosenOnAnotherDeviceIsUsed) {
  enterOn("Android");
  editPlayerOnServer([](server::Player& player) { player.user()["curr_deck_preset"] = 1; });
  client->requests.renewSession();
  EXPECT_TRUE(waitUntil([&] { return user().currentDeckIndex() == 1; }));
  user().switchCurrentDeck(2);  // this choice isn't saved yet
  client->requests.renewSession();
  ASSERT_TRUE(waitUntil([&] { return client->requests.trySync(); }));
  EXPECT_EQ(user().currentDeckIndex(), 2u);
  user().switchCurrentDeck(1);
}

TEST_F(LeavingTest, NothingIsSavedAfterAnUnreadableLogin) {
  restartServerWith([](Record& settings) { settings["session"].erase("hp_tab"); });
  device = &startGame("anna");
  ASSERT_TRUE(waitForButton(*device, "TRY AGAIN"));
  device->log.clear();
  device->application->stage.setActive(false);
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// The cell has been explored on another device, either while the phone was on standby with its map open, or
// just before the tap. A boss that only the phone knows would bring no reward.
TEST_F(LeavingTest, ACellExploredOnAnotherDeviceGetsNoNewBoss) {
  enterOn("Android");
  client->options.worldmap_encounter_generators = {0, 0, 10000, 0};  // the next encounter is a boss
  const core::Cell land{.state = core::Cell::STATE_DISCOVERED};
  const Record explored = Record::array({core::CellWord::PackCellWithCoords(land.storageValue(), 32, 33)});
  const std::uint32_t points = user().explorationPoints();
  for (const bool sleeps : {true, false}) {
    editPlayerOnServer([](server::Player& player) { player.record.erase("worldmap"); });
    showMap();
    editPlayerOnServer([&](server::Player& player) { player.record["worldmap"] = explored; });
    if (sleeps) {
      device->startStandby();
      wait(100s, /*frame=*/1s);
      device->endStandby();
      wait(5s);
    }
    touch({32, 33});
    EXPECT_EQ(user().explorationPoints(), points - !sleeps) << "a resumed phone knows the explored cell";
    wait(4s);
    touch({32, 33});
    wait(2s);
    EXPECT_FALSE(client->battles.running());
    EXPECT_EQ(user().explorationPoints(), points);
    client->frame.leaveScreen();
    wait(2s);
  }
}

// Otherwise the next player in the queue would wait for an opponent who has left.
TEST_F(LeavingTest, ClosingTheGameEndsTheSearch) {
  enterOn("Linux");
  const std::string seeker = user().qvuid();
  client->matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return client->opponent_wait.running(); }));
  device->client.reset();
  device->application->network.finish(50);  // the program also sends its last requests when it ends
  closeGame();
  wait(100ms);
  EXPECT_FALSE(server->sessions.online(seeker));
}

}  // namespace
}  // namespace lobby
