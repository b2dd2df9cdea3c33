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
  static constexpr int mostDuels = 50;  // with random taps, at least one of this many duels is won
  runtime::Random random{7};

  SuspendedDuelsTest() { checksNextLogin = false; }  // killed games have outdated data
  // Killed games run again for a moment, and end their sessions. Otherwise, each of them would wait a second
  // for the server when it is destroyed.
  ~SuspendedDuelsTest() override {
    for (const auto& device : devices) device->isStopped = false;
    wait(2s);
  }

  // Starts the game on one of Anna's devices, which all use the same account.
  Device& logIn(const std::string& name) {
    Device& device = startAndLogIn(name, "Android", answersOfDevice("facebook_anna"));
    skipLesson(device);
    wait(1s);
    return device;
  }
  void kill(Device& device) { device.isStopped = true; }  // the game's code no longer runs
  // The device is on standby for this time, and stays so until `wake` is called.
  void sleep(Device& device, Milliseconds duration) {
    device.startStandby();
    const Milliseconds frame = duration > 1h ? 5s : 250ms;  // longer frames would break the server's timers
    wait(duration, frame);
  }
  void wake(Device& device) {
    device.endStandby();
    wait(3s);
  }

  void startDuel(Device& device) {
    closeDialogs(device);
    device.client->matchmaking.search();
    ASSERT_TRUE(waitForBattle(device));
  }
  // Taps at random until the duel ends, or for this number of frames of 20 ms. Returns the result that the
  // player sees; "" if there is none.
  std::string playDuel(Device& device, int frames = 30000) {
    for (int frame = 0; frame < frames; ++frame) {
      const bool isTimeForTap = frame % 5 == 0;
      if (isTimeForTap) tap(device, host::randomTap(random, /*onlyCards=*/true));
      runFrame(20ms);
      const std::string result = battleResult(device);
      if (!result.empty()) return result;
    }
    return "";
  }
  void playHalfADuel(Device& device) {
    startDuel(device);
    EXPECT_EQ(playDuel(device, /*frames=*/600), "") << "the duel shouldn't have ended yet";
  }
  // Plays half a duel on the phone, kills the game, and restarts it. Returns the phone with the new game.
  Device& restartPhoneDuringADuel() {
    while (true) {
      Device& phone = logIn("phone");
      const Record previousDuel = idOfLastDuel(phone);
      playHalfADuel(phone);
      kill(phone);
      Device& restartedPhone = logIn("phone");
      // The duel has no result if it had no moves. It may also have ended just before the game was killed. In
      // both cases, plays another one.
      const bool hasResult = idOfLastDuel(restartedPhone) != previousDuel;
      if (hasResult && isOfUnfinishedDuel(resultOnServer(restartedPhone))) return restartedPhone;
      kill(restartedPhone);
    }
  }
  // Waits until the lobby is shown, and the server has answered all reports.
  bool waitForLobby(Device& device) {
    return waitUntil([&] { return lobbyIsShown(device) && device.client->requests.trySync(); });
  }
  // Whether the game has ended with the notice that the account is used on another device
  static bool isLoggedOut(const Device& device) {
    return device.client->frame.modalDialog() == &device.client->dialogs.get<Dialog_FatalMsgBox>();
  }
  bool waitForLogout(const Device& device) {
    return waitUntil([&] { return isLoggedOut(device); });
  }
  // Returns the id of the player's last duel that has a result; null if there is none.
  Record idOfLastDuel(const Device& device) { return member(member(savedPlayer(device), "duel"), "uuid"); }
  // Returns the result of the player's last duel, in which the player is P1.
  std::string resultOnServer(const Device& device) {
    return toText(member(member(savedPlayer(device), "duel"), "answer")["result"]);
  }
  int victoriesOnServer(const Device& device) {
    return runtime::toInteger(savedPlayer(device)["user"]["stats"]["duel_victories"]);
  }
  // Returns a matcher for the server's results that agree with what `playDuel` has returned. Without a shown
  // result, the duel was called off, or lost because the player left.
  static testing::Matcher<std::string> agreesWith(const std::string& shownResult) {
    if (shownResult.empty()) return testing::AnyOf("NOT_STARTED", "P1_GONE");
    if (shownResult == "VICTORY") return "P1_VICTORY";
    if (shownResult == "DEFEAT") return "P2_VICTORY";
    return shownResult;
  }
  // Whether the server's result is that of a duel that wasn't played to its end
  static bool isOfUnfinishedDuel(const std::string& result) { return agreesWith("").Matches(result); }
};

// Random taps can also lose a duel. Plays until one is won, because the server must count this victory, and
// only once.
TEST_F(SuspendedDuelsTest, DuelCanBeFinishedTheNextMorning) {
  Device& phone = logIn("phone");
  std::string shownResult;
  for (int duel = 0; duel < mostDuels && shownResult != "VICTORY"; ++duel) {
    playHalfADuel(phone);
    sleep(phone, 12h);
    wake(phone);
    shownResult = playDuel(phone);
    ASSERT_TRUE(waitForLobby(phone));
    EXPECT_THAT(resultOnServer(phone), agreesWith(shownResult));
    EXPECT_EQ(victoriesOnServer(phone), shownResult == "VICTORY" ? 1 : 0);
  }
  EXPECT_EQ(shownResult, "VICTORY") << "one of the duels should be won";
}

// Repeated with four duels, since each one can end differently with random taps.
TEST_F(SuspendedDuelsTest, ShownDuelResultCountsEvenIfTheGameIsKilled) {
  for (int duel = 0; duel < 4; ++duel) {
    Device& phone = logIn("phone");
    startDuel(phone);
    const std::string shownResult = playDuel(phone);
    kill(phone);
    Device& restartedPhone = logIn("phone");
    EXPECT_THAT(resultOnServer(restartedPhone), agreesWith(shownResult));
    kill(restartedPhone);
  }
}

TEST_F(SuspendedDuelsTest, ThirdDuelInterruptedByKillingTheGameIsLost) {
  struct Interruption {
    const char *result, *notice;  // on the server, and after the restart of the game
  };
  const Interruption interruptions[] = {
      {.result = "NOT_STARTED",
       .notice = "The game was closed during your duel, so it has been called off: nobody has won or lost."},
      {.result = "NOT_STARTED",
       .notice = "The game was closed during a duel again, so it has been called off. The next time it will "
                 "be a defeat."},
      {.result = "P1_GONE", .notice = "DEFEAT"}};
  for (const auto& [result, notice] : interruptions) {
    Device& restartedPhone = restartPhoneDuringADuel();
    EXPECT_EQ(resultOnServer(restartedPhone), result);
    EXPECT_TRUE(waitForText(restartedPhone, notice)) << notice;
    kill(restartedPhone);
  }
}

// A resumed device usually logs in by itself, and takes over the account from the player's other devices. But
// here, the player is in a duel on the phone.
TEST_F(SuspendedDuelsTest, DuelContinuesEvenIfAnotherDeviceIsResumed) {
  Device& tablet = logIn("tablet");
  sleep(tablet, 1min);
  Device& phone = logIn("phone");
  playHalfADuel(phone);
  wake(tablet);
  EXPECT_TRUE(waitForLogout(tablet));

  const std::string shownResult = playDuel(phone);
  ASSERT_NE(shownResult, "") << "the duel should continue on the phone";
  ASSERT_TRUE(waitForLobby(phone));
  EXPECT_THAT(resultOnServer(phone), agreesWith(shownResult));
  EXPECT_TRUE(isLoggedOut(tablet)) << "the tablet shouldn't log in by itself after the duel";
  EXPECT_FALSE(isLoggedOut(phone));

  // Only a restart of the game lets the tablet take over.
  Device& restartedTablet = logIn("tablet");
  EXPECT_TRUE(restartedTablet.isLoggedIn());
  EXPECT_TRUE(waitForLogout(phone));
}

// A resumed device usually logs in by itself, and takes over the account from the player's other devices. But
// the server rejects this login while the player is in a battle on another device: here, in a raid on the
// phone. The server only knows of the raid from the phone's polls.
TEST_F(SuspendedDuelsTest, RaidContinuesEvenIfAnotherDeviceIsResumed) {
  Device& tablet = logIn("tablet");
  sleep(tablet, 1min);
  Device& phone = logIn("phone");
  phone.client->navigator.searchRaid();
  wait(2s);
  const gui::Button& firstVictim = phone.client->screens.get<Screen_Raid>().wg_slots[0].btn_select;
  tap(phone, firstVictim);
  ASSERT_TRUE(waitForBattle(phone));

  wake(tablet);
  EXPECT_TRUE(waitForLogout(tablet)) << "the server should know of the raid, and reject the tablet's login";
  EXPECT_TRUE(phone.client->battles.running()) << "the raid should continue";
}

// A player can only be logged in on one device. A resumed device logs in by itself, and takes over the
// account from the other one, unless a battle is being played there. Here, the player puts the phone away
// during a duel, which is then suspended, and continues on the tablet.
TEST_F(SuspendedDuelsTest, SuspendedDuelDoesNotBlockAnotherDevice) {
  Device& tablet = logIn("tablet");
  sleep(tablet, 1min);
  Device& phone = logIn("phone");
  playHalfADuel(phone);
  sleep(phone, 10min);
  wake(tablet);
  EXPECT_FALSE(isLoggedOut(tablet)) << "the tablet should be usable while the phone is on standby";

  wake(phone);
  EXPECT_TRUE(waitForLogout(tablet)) << "the phone should take over the account, and continue the duel";
  const std::string shownResult = playDuel(phone);
  ASSERT_TRUE(waitForLobby(phone));
  EXPECT_THAT(resultOnServer(phone), agreesWith(shownResult));
}

// The game is started on the tablet while the phone is on standby. The suspended duel then no longer counts.
TEST_F(SuspendedDuelsTest, SuspendedDuelDoesNotContinueAfterAStartOnAnotherDevice) {
  Device& phone = logIn("phone");
  playHalfADuel(phone);
  sleep(phone, 10min);
  Device& tablet = logIn("tablet");
  EXPECT_TRUE(tablet.isLoggedIn());

  wake(phone);
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(phone); })) << "the phone should leave the duel";
}

// The server is restarted after an update, or after a power failure. Duels must still end as the player sees
// them end.
struct RestartedServerTest : SuspendedDuelsTest, testing::WithParamInterface<const char*> {
  // Ends or kills the server, as the test's parameter says, and starts it again after 5 s.
  void endOrKillServerFor5s() {
    const auto copyDatabase = [](const std::filesystem::path& from, const std::filesystem::path& to) {
      for (const char* file : {"server.db", "server.db-wal"}) {
        std::filesystem::remove(to / file);
        if (std::filesystem::exists(from / file)) std::filesystem::copy(from / file, to / file);
      }
    };
    // What a killed server leaves behind is the database before `stopServer`, which may still save something.
    const std::filesystem::path leftBehind = folder / "killed";
    std::filesystem::create_directories(leftBehind);
    const bool isKilled = GetParam() == std::string("killed");
    if (isKilled) copyDatabase(folder, leftBehind);
    stopServer();
    if (isKilled) copyDatabase(leftBehind, folder);
    wait(5s);
    startServer();
  }
};
INSTANTIATE_TEST_SUITE_P(Servers, RestartedServerTest, testing::Values("ended", "killed"),
                         [](const auto& info) { return info.param; });

// Random taps can also lose a duel. Plays until one is won, because the server must count this victory, and
// only once.
TEST_P(RestartedServerTest, RunningDuelSurvivesAServerRestart) {
  std::string shownResult;
  for (int duel = 0; duel < mostDuels && shownResult != "VICTORY"; ++duel) {
    Device& phone = logIn("phone");
    playHalfADuel(phone);
    endOrKillServerFor5s();
    shownResult = playDuel(phone);
    ASSERT_TRUE(waitForLobby(phone));
    EXPECT_THAT(resultOnServer(phone), agreesWith(shownResult));
    EXPECT_EQ(victoriesOnServer(phone), shownResult == "VICTORY" ? 1 : 0);
    kill(phone);
  }
  EXPECT_EQ(shownResult, "VICTORY") << "one of the duels should be won";
}

TEST_P(RestartedServerTest, SuspendedDuelSurvivesAServerRestart) {
  Device& phone = logIn("phone");
  playHalfADuel(phone);
  sleep(phone, 1h);
  endOrKillServerFor5s();
  sleep(phone, 1h);
  wake(phone);
  const std::string shownResult = playDuel(phone);
  ASSERT_TRUE(waitForLobby(phone));
  EXPECT_THAT(resultOnServer(phone), agreesWith(shownResult));
}

// Repeated with four duels, since each one can end differently with random taps.
TEST_P(RestartedServerTest, ShownDuelResultSurvivesAServerRestart) {
  for (int duel = 0; duel < 4; ++duel) {
    Device& phone = logIn("phone");
    startDuel(phone);
    const std::string shownResult = playDuel(phone);
    kill(phone);
    endOrKillServerFor5s();
    Device& restartedPhone = logIn("phone");
    EXPECT_THAT(resultOnServer(restartedPhone), agreesWith(shownResult));
    kill(restartedPhone);
  }
}

}  // namespace
}  // namespace lobby
