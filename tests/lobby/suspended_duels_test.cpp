// Duels against bots that are interrupted, and a player with a phone and a tablet.
#include "lobby/battles/battle_host.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_raid.h"
#include "tests/host/random_taps.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using runtime::member, runtime::toText;

struct SuspendedDuelsTest : LobbyFixture {
  static constexpr int enough = 50;  // with random taps, at least one of this many duels is won
  runtime::Random random{7};

  SuspendedDuelsTest() { checksNextLogin = false; }  // killed games have outdated data

  // Starts the game on one of Anna's devices, which all use the same account.
  Device& logIn(const std::string& name) {
    Device& device = startAndLogIn(name, "Android", answersOfDevice("facebook_anna"));
    if (device.client->frame.tutorialRuns()) device.client->tutorial.skip();
    wait(1s);
    return device;
  }
  void kill(Device& device) { device.isStopped = true; }  // the game's code no longer runs
  void sleep(Device& device, double seconds) {
    device.startStandby();
    const double step = seconds > 3600 ? 5 : 0.25;  // longer steps would break the server's timers
    for (double left = seconds; left > 0; left -= step) runFrame(step * 1s);
  }
  void wake(Device& device) {
    device.endStandby();
    wait(3s);
  }

  void closeDialogs(Device& device) {
    Frame& frame = device.client->frame;
    while (frame.modalDialog()) frame.closeModalDialog(*frame.modalDialog()), wait(1s);
  }
  void fight(Device& device) {
    closeDialogs(device);
    device.client->matchmaking.search();
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*device.client); }));
  }
  // Taps at random until the result is shown, or for the given number of turns. Returns the result.
  std::string play(Device& device, int turns = 30000) {
    for (int i = 0; i < turns; ++i) {
      if (i % 5 == 0) tap(device, host::randomTap(random, true));
      runFrame(20ms);
      for (const char* end : {"VICTORY", "DEFEAT"}) {
        if (textIsShown(device, end)) return end;
      }
    }
    return "";
  }
  void playHalf(Device& device) { EXPECT_EQ(play(device, 600), ""); }
  bool awaitLobby(Device& device) {
    return waitUntil([&] { return lobbyIsShown(*device.client) && device.client->requests.trySync(); });
  }
  bool awaitConflict(Device& device) {
    return waitUntil([&] {
      return device.client->frame.modalDialog() == &device.client->dialogs.get<Dialog_FatalMsgBox>();
    });
  }
  // Returns the duel's result from the player's record on the server.
  std::string endOf(Device& device) {
    return toText(member(member(recordOnServer(device), "duel"), "answer")["result"]);
  }
  // Returns a matcher for recorded results that fit the shown one; `seen` is "" if none was shown. The board
  // shows a draw as a defeat.
  static testing::Matcher<std::string> fits(const std::string& seen) {
    if (seen.empty()) return testing::AnyOf("NOT_STARTED", "P1_GONE");
    if (seen == "VICTORY") return "P1_VICTORY";
    return testing::AnyOf("P2_VICTORY", "DRAW");
  }
};

TEST_F(SuspendedDuelsTest, DuelCanBeFinishedTheNextMorning) {
  Device& phone = logIn("phone");
  int victories = 0;
  for (int duels = 0; victories == 0 && duels < enough; ++duels) {
    fight(phone);
    playHalf(phone);
    sleep(phone, 12 * 3600);
    wake(phone);
    const std::string seen = play(phone);
    ASSERT_TRUE(awaitLobby(phone));
    EXPECT_THAT(endOf(phone), fits(seen));
    victories = runtime::toInteger(recordOnServer(phone)["user"]["stats"]["duel_victories"]);
    EXPECT_EQ(victories, seen == "VICTORY");
  }
  EXPECT_EQ(victories, 1);
}

TEST_F(SuspendedDuelsTest, ShownDuelResultCountsEvenIfTheGameIsKilled) {
  for (int i = 0; i < 4; ++i) {
    Device& phone = logIn("phone");
    fight(phone);
    const std::string seen = play(phone);
    kill(phone);
    Device& next = logIn("phone");
    EXPECT_THAT(endOf(next), fits(seen));
    kill(next);
  }
}

TEST_F(SuspendedDuelsTest, ThirdDuelInterruptedByKillingTheGameIsLost) {
  const std::pair<const char*, const char*> cases[] = {
      {"NOT_STARTED",
       "The game was closed during your duel, so it has been called off: nobody has won or lost."},
      {"NOT_STARTED",
       "The game was closed during a duel again, so it has been called off. The next time it will be a "
       "defeat."},
      {"P1_GONE", "DEFEAT"}};
  Record last;
  for (const auto& [code, told] : cases) {
    Device* next = nullptr;
    // Plays another duel if this one has no result because it had no moves, or if it had just ended when the
    // game was killed.
    for (const Record before = last; last == before || !fits("").Matches(endOf(*next));) {
      Device& phone = logIn("phone");
      fight(phone);
      playHalf(phone);
      kill(phone);
      next = &logIn("phone");
      last = member(member(recordOnServer(*next), "duel"), "uuid");
      kill(*next);
    }
    next->isStopped = false;
    EXPECT_EQ(endOf(*next), code);
    EXPECT_TRUE(waitForText(*next, told)) << told;
    kill(*next);
  }
}

TEST_F(SuspendedDuelsTest, DuelContinuesEvenIfAnotherDeviceIsResumed) {
  Device& tablet = logIn("tablet");
  sleep(tablet, 60);
  Device& phone = logIn("phone");
  fight(phone);
  playHalf(phone);
  wake(tablet);
  EXPECT_TRUE(awaitConflict(tablet));
  const std::string seen = play(phone);
  ASSERT_NE(seen, "");
  ASSERT_TRUE(awaitLobby(phone));
  EXPECT_THAT(endOf(phone), fits(seen));
  EXPECT_TRUE(awaitConflict(tablet)) << "the tablet doesn't reconnect by itself";
  EXPECT_FALSE(phone.client->frame.modalDialog() == &phone.client->dialogs.get<Dialog_FatalMsgBox>());

  Device& again = logIn("tablet");
  EXPECT_TRUE(again.isLoggedIn());
  EXPECT_TRUE(awaitConflict(phone)) << "a restarted game takes over";
}

// The raid continues even if the tablet is resumed in the raid's first second.
TEST_F(SuspendedDuelsTest, RaidContinuesEvenIfAnotherDeviceIsResumed) {
  Device& tablet = logIn("tablet");
  sleep(tablet, 60);
  Device& phone = logIn("phone");
  phone.client->navigator.searchRaid();
  wait(2s);
  tap(phone, phone.client->screens.get<Screen_Raid>().wg_slots[0].btn_select);
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*phone.client); }));
  wake(tablet);
  EXPECT_TRUE(awaitConflict(tablet));
  EXPECT_TRUE(phone.client->battles.running());
}

// The phone is put away during a duel, which is then suspended.
TEST_F(SuspendedDuelsTest, SuspendedDuelDoesNotBlockAnotherDevice) {
  Device& tablet = logIn("tablet");
  sleep(tablet, 60);
  Device& phone = logIn("phone");
  fight(phone);
  playHalf(phone);
  sleep(phone, 600);
  wake(tablet);
  EXPECT_FALSE(tablet.client->frame.modalDialog() == &tablet.client->dialogs.get<Dialog_FatalMsgBox>());
  wake(phone);
  EXPECT_TRUE(awaitConflict(tablet));
  const std::string seen = play(phone);
  ASSERT_TRUE(awaitLobby(phone));
  EXPECT_THAT(endOf(phone), fits(seen));

  // If the game is restarted on the tablet, the suspended duel no longer counts. The phone must not continue
  // it.
  fight(phone);
  playHalf(phone);
  sleep(phone, 600);
  Device& fresh = logIn("tablet");
  EXPECT_TRUE(fresh.isLoggedIn());
  wake(phone);
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(*phone.client); }));
}

// The server is restarted after an update, or after a power failure. Duels must still end as the player sees
// them end.
struct RestartedServerTest : SuspendedDuelsTest, testing::WithParamInterface<const char*> {
  void restart() {
    const auto copyTo = [&](const std::filesystem::path& to, const std::filesystem::path& from) {
      for (const char* file : {"server.db", "server.db-wal"}) {
        std::filesystem::remove(to / file);
        if (std::filesystem::exists(from / file)) std::filesystem::copy(from / file, to / file);
      }
    };
    const std::filesystem::path killed = folder / "killed";
    std::filesystem::create_directories(killed);
    const bool isKilled = GetParam() == std::string("killed");
    if (isKilled) copyTo(killed, folder);
    stopServer();
    if (isKilled) copyTo(folder, killed);
    wait(5s);
    startServer();
  }
};
INSTANTIATE_TEST_SUITE_P(Servers, RestartedServerTest, testing::Values("ended", "killed"),
                         [](const auto& info) { return info.param; });

TEST_P(RestartedServerTest, RunningDuelSurvivesAServerRestart) {
  int victories = 0;
  for (int duels = 0; victories == 0 && duels < enough; ++duels) {
    Device& phone = logIn("phone");
    fight(phone);
    playHalf(phone);
    restart();
    const std::string seen = play(phone);
    ASSERT_TRUE(awaitLobby(phone));
    EXPECT_THAT(endOf(phone), fits(seen));
    victories = runtime::toInteger(recordOnServer(phone)["user"]["stats"]["duel_victories"]);
    EXPECT_EQ(victories, seen == "VICTORY");
    kill(phone);
  }
  EXPECT_EQ(victories, 1);
}

TEST_P(RestartedServerTest, SuspendedDuelSurvivesAServerRestart) {
  Device& phone = logIn("phone");
  fight(phone);
  playHalf(phone);
  sleep(phone, 3600);
  restart();
  sleep(phone, 3600);
  wake(phone);
  const std::string seen = play(phone);
  ASSERT_TRUE(awaitLobby(phone));
  EXPECT_THAT(endOf(phone), fits(seen));
}

TEST_P(RestartedServerTest, ShownDuelResultSurvivesAServerRestart) {
  for (int i = 0; i < 4; ++i) {
    Device& phone = logIn("phone");
    fight(phone);
    const std::string seen = play(phone);
    kill(phone);
    restart();
    Device& next = logIn("phone");
    EXPECT_THAT(endOf(next), fits(seen));
    kill(next);
  }
}

}  // namespace
}  // namespace lobby
