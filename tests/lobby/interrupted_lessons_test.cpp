// The game is closed in the middle of a lesson, or its server restarts. The lesson continues where it was,
// and gives the same rewards as without an interruption.
#include "lobby/battles/battle_host.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/lessons/finished_lessons.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_shop.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

struct LessonFixture : LobbyFixture {
  // The ids of lessons
  static constexpr char firstDuelLesson[] = "tut_fd", goldMineLesson[] = "tut_goldmine",
                        longLesson[] = "tut_complex";
  // Each step is rewarded with 10 coins, and so is the lesson's end.
  static constexpr std::uint32_t rewardOfFirstDuel = 160;      // 15 steps
  static constexpr std::uint32_t rewardOfGoldMineLesson = 90;  // 8 steps

  Device* device = nullptr;  // the one that was started last
  Client* client = nullptr;  // the game on this device
  std::string name;          // of the device

  // New players begin with the lesson of the first duel.
  void logIn(const std::string& player, const std::string& system = "Linux", const Record& answers = {}) {
    name = player;
    device = &startAndLogIn(player, system, answers);
    client = device->client.get();
    wait(500ms);
  }
  void restartGame() {
    device->client.reset();
    devices.clear();
    logIn(name);
  }
  void skipRunningLesson() {
    client->tutorial.skip();
    wait(500ms);
  }
  // Logs in a new player, and begins this lesson.
  void enterLesson(const std::string& player, const std::string& lesson) {
    logIn(player);
    if (lesson == firstDuelLesson) return;  // has begun by itself
    skipRunningLesson();
    client->navigator.tryToLaunchTutorial(lesson);
  }
  // Returns the id of the running lesson, or "".
  std::string runningLesson() const { return client->frame.tutorial; }
  // Does what the lesson asks for, or wins the battle that runs.
  void doNextStep() {
    if (failureNoticeIsShown(*device)) {
      tap(*device, "GOT IT");
    } else if (client->battles.running()) {
      wait(5s);
      client->battles.end({.victory = true, .has_loaded = true});
    } else if (client->tutorial.stepRuns()) {
      tap(*device, whereLessonAsksToTap(*device));
    }
  }
  // Plays the lesson until this step is shown.
  void playUntilStep(unsigned step) {
    for (int i = 0; i < 1000 && !stepIsShown(step); ++i) {
      doNextStep();
      wait(500ms);
    }
    ASSERT_TRUE(stepIsShown(step)) << "stopped at step " << client->tutorial.steps_done();
  }
  void playUntilLessonEnds() {
    while (client->frame.tutorialRuns()) doNextStep();
  }
  // Ends the long lesson as if the player had just done its last step. Calls `continueLobby` when the player
  // has closed the dialog with the reward, or at once if there is no reward to show.
  void finishLongLesson(const std::function<void()>& continueLobby) {
    const int allSteps = 46;
    client->tutorial.endLesson();                                    // hides the lesson
    finalizeTutorial(*client, longLesson, allSteps, continueLobby);  // asks the server for the reward
  }
  bool stepIsShown(unsigned step) const {
    return client->tutorial.stepRuns() && client->tutorial.steps_done() == step;
  }
};

// The parameter tells when a lesson is interrupted: false for just before the tap of a step, true for right
// after it.
struct InterruptedLessonsTest : LessonFixture, testing::WithParamInterface<bool> {
  using Interruption = std::function<void()>;

  // Plays a lesson without and with interruptions. Expects that it ends each time, with the same coins.
  void expectSameRewardIfEachStepIsInterrupted(const std::string& lesson, const Interruption& interrupt) {
    const std::uint32_t coinsWithoutInterruption = playAndReturnCoins(lesson, interrupt);

    const int numSteps = Tutorial::find(lesson)->steps;
    for (int step = 1; step <= numSteps; ++step) stepsToInterrupt_.insert(step);
    // A restart skips steps that only close something, so some steps aren't reached. They are interrupted in
    // further runs, each with a new player.
    for (int run = 0; run < 6 && !stepsToInterrupt_.empty(); ++run) {
      EXPECT_EQ(playAndReturnCoins(lesson, interrupt), coinsWithoutInterruption);
    }
    EXPECT_THAT(stepsToInterrupt_, testing::IsEmpty()) << "these steps were never reached";
  }

 private:
  // Plays the lesson with a new player, and interrupts it at each of `stepsToInterrupt_`, which are then
  // removed from that list. Returns the player's coins at the end.
  std::uint32_t playAndReturnCoins(const std::string& lesson, const Interruption& interrupt) {
    const bool interruptsAfterTap = GetParam();
    enterLesson("player" + std::to_string(++players_), lesson);
    for (int i = 0; i < 1000 && client->frame.tutorialRuns(); ++i) {
      const bool isInterrupted = takeRunningStepFromList();
      if (isInterrupted && !interruptsAfterTap) {
        interrupt();
      } else {
        doNextStep();
        if (isInterrupted) interrupt();
      }
      wait(500ms);
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_TRUE(waitUntil([&] { return client->requests.trySync(); }))
        << "the server should answer all reports";
    return device->coins();
  }
  // Removes the running step from the steps to interrupt. Returns false if it isn't one of them.
  bool takeRunningStepFromList() {
    if (!client->tutorial.stepRuns()) return false;
    const std::size_t removedSteps = stepsToInterrupt_.erase(client->tutorial.steps_done());
    return removedSteps > 0;
  }

  std::set<unsigned> stepsToInterrupt_;
  int players_ = 0;
};

TEST_P(InterruptedLessonsTest, GoldMineLessonContinuesAfterARestartOfTheGame) {
  expectSameRewardIfEachStepIsInterrupted(goldMineLesson, /*interrupt=*/[&] { restartGame(); });
}
TEST_P(InterruptedLessonsTest, GoldMineLessonContinuesAfterARestartOfTheServer) {
  expectSameRewardIfEachStepIsInterrupted(goldMineLesson, /*interrupt=*/[&] { restartServer(); });
}
TEST_P(InterruptedLessonsTest, LongLessonContinuesAfterARestartOfTheGame) {
  expectSameRewardIfEachStepIsInterrupted(longLesson, /*interrupt=*/[&] { restartGame(); });
}
TEST_P(InterruptedLessonsTest, LongLessonContinuesAfterARestartOfTheServer) {
  expectSameRewardIfEachStepIsInterrupted(longLesson, /*interrupt=*/[&] { restartServer(); });
}

INSTANTIATE_TEST_SUITE_P(Renewal, InterruptedLessonsTest, testing::Bool(),
                         [](const auto& interruptsAfterTap) {
                           return interruptsAfterTap.param ? "AfterTheTap" : "BeforeTheTap";
                         });

// The game is closed when a lesson has just ended.
struct EndedLessonsTest : LessonFixture {
  // Starts the game again, and waits until the server knows what the player did before the game was closed.
  void logInAgain() {
    logIn(name);
    EXPECT_TRUE(waitUntil([&] { return client->requests.trySync(); }))
        << "the server should answer all reports";
    wait(500ms);
  }
  // Ends the lesson of the first duel as if the player had won its battle.
  void finishFirstDuel() {
    client->tutorial.setStepsDone(15);  // all steps
    client->first_duel.finalize();
  }
  bool waitForReward() {
    const auto& reward = client->dialogs.get<Dialog_CollectedResources>();
    return waitUntil([&] { return client->frame.modalDialog() == &reward; });
  }
};

// The server doesn't answer when the player skips a lesson, and the game is closed.
TEST_F(EndedLessonsTest, SkippedLessonsDontBeginAgain) {
  for (const char* lesson : {firstDuelLesson, goldMineLesson, longLesson}) {
    SCOPED_TRACE(lesson);
    const std::string newPlayer = lesson;  // a different one for each lesson
    enterLesson(newPlayer, lesson);
    ASSERT_EQ(runningLesson(), lesson);

    pauseServer();
    client->tutorial.skip();
    wait(100ms);
    closeGame(*device);

    resumeServer();
    logInAgain();
    EXPECT_EQ(runningLesson(), "");
    EXPECT_TRUE(device->user().tutorialStagePassed(lesson));
  }
}

// The server doesn't answer when the player finishes a lesson, and the game is closed.
TEST_F(EndedLessonsTest, FinishedLessonIsRewardedAfterARestart) {
  enterLesson("anna", goldMineLesson);
  playUntilStep(8);  // the last one
  const std::uint32_t coins = device->coins();
  pauseServer();
  playUntilLessonEnds();
  closeGame(*device);

  resumeServer();
  logInAgain();
  EXPECT_EQ(runningLesson(), "") << "the lesson shouldn't begin again";
  EXPECT_EQ(device->coins(), coins + rewardOfGoldMineLesson);
}

TEST_F(EndedLessonsTest, LongLessonBeginsIfTheGameIsClosedAtTheFirstDuelsReward) {
  logIn("anna");
  ASSERT_EQ(runningLesson(), firstDuelLesson);
  const std::uint32_t coins = device->coins();
  finishFirstDuel();
  ASSERT_TRUE(waitForReward());
  closeGame(*device);

  logInAgain();
  EXPECT_EQ(runningLesson(), longLesson);
  EXPECT_EQ(device->coins(), coins + rewardOfFirstDuel);
}

// The player is in the middle of a lesson, and begins it again on a friend's server, which doesn't know the
// player yet.
TEST_F(EndedLessonsTest, LessonContinuesAfterAVisitToAFriendsServer) {
  const unsigned firstSteps = 5, buildForge = 19;  // in the long lesson
  enterLesson("anna", longLesson);
  playUntilStep(buildForge);
  closeGame(*device);

  replaceServer("own server", "friend's server");
  logInAgain();
  EXPECT_EQ(runningLesson(), firstDuelLesson) << "new players begin with this lesson";
  skipRunningLesson();
  client->navigator.tryToLaunchTutorial(longLesson);
  playUntilStep(firstSteps);
  closeGame(*device);

  replaceServer("friend's server", "own server");
  logInAgain();
  EXPECT_EQ(runningLesson(), longLesson);
  EXPECT_TRUE(stepIsShown(buildForge));
}

TEST_F(EndedLessonsTest, GoldMineLessonContinuesAtItsLastStepEvenIfTheMineIsFullAgain) {
  const unsigned lastStep = 8;
  enterLesson("anna", goldMineLesson);
  playUntilStep(lastStep);
  closeGame(*device);
  wait(31min, /*frame=*/1s);  // the mine fills in 30 minutes

  logInAgain();
  EXPECT_TRUE(stepIsShown(lastStep));
}

// Somebody switches the computer off at the wall. The device has stored the lesson's latest step, but the
// server's database lacks the last changes. In the tests, it is replaced by an earlier copy.
struct PowerFailureTest : EndedLessonsTest {
  const std::filesystem::path copy = folder / "earlier.db";
  void copyDatabase() {
    stopServer();
    std::filesystem::copy_file(databaseFile(), copy);
    startServer();
    wait(5s);  // until the game has reconnected
  }
  void failPower() {
    closeGame(*device);
    stopServer();
    std::filesystem::rename(copy, databaseFile());
    startServer();
  }
};

TEST_F(PowerFailureTest, LessonContinuesAfterTheLastStepThatTheServerHasSaved) {
  const unsigned buildForge = 19, upgradeUnit = 24;
  enterLesson("anna", longLesson);
  playUntilStep(buildForge);
  copyDatabase();
  playUntilStep(upgradeUnit);
  failPower();

  logInAgain();
  EXPECT_TRUE(stepIsShown(buildForge)) << "units can't be upgraded without a forge";
}

TEST_F(PowerFailureTest, PlayerBeginsWithTheFirstDuelIfTheServerHasntSavedIt) {
  logIn("anna");
  copyDatabase();
  skipRunningLesson();
  client->navigator.tryToLaunchTutorial(longLesson);
  playUntilStep(/*step=*/4);
  failPower();

  logInAgain();
  EXPECT_EQ(runningLesson(), firstDuelLesson);
}

// An older version of the game has stored the settings for all servers together. After the update, the player
// visits a friend's server first.
TEST_F(EndedLessonsTest, SettingsStoredByAnOlderVersionAreKept) {
  const unsigned buildForge = 19;  // a step of the long lesson
  enterLesson("anna", longLesson);
  playUntilStep(buildForge);
  const std::string player = device->user().qvuid(), serverId = client->server.transport->serverId();
  closeGame(*device);

  // The older version has named the server only in the key of unanswered requests.
  const Record victory = {"misc.commands", {{"command", "practice_reward"}}, /*number=*/"17.5"};
  const Record requests = {{player + " " + serverId, {victory}}};
  const Record settings = {
      {"lesson", longLesson}, {"lesson_step", buildForge - 1}, {"unanswered", requests.dump()}};
  const std::string file = (folder / "anna/pavlyte%2F").string() + User::UIDFromQVUID(player);
  std::filesystem::remove(file + "%2F" + serverId + ".json");
  std::ofstream(file + ".json") << settings;

  replaceServer("own server", "friend's server");
  logInAgain();
  EXPECT_EQ(runningLesson(), firstDuelLesson) << "the player is new on this server";
  closeGame(*device);

  replaceServer("friend's server", "own server");
  logInAgain();
  ASSERT_TRUE(waitForReward()) << "the victory should be reported";
  tap(*device, "OK");
  wait(1s);
  EXPECT_TRUE(stepIsShown(buildForge));
}

// The server doesn't answer when the player finishes the first duel, and the game is closed.
TEST_F(EndedLessonsTest, LongLessonBeginsAfterTheFirstDuelsLateReward) {
  logIn("anna");
  ASSERT_EQ(runningLesson(), firstDuelLesson);
  const std::uint32_t coins = device->coins();
  pauseServer();
  finishFirstDuel();
  closeGame(*device);

  resumeServer();
  logInAgain();
  ASSERT_TRUE(waitForReward()) << "first the reward should be shown";
  tap(*device, "OK");
  wait(1s);
  EXPECT_EQ(runningLesson(), longLesson);
  EXPECT_EQ(device->coins(), coins + rewardOfFirstDuel);
}

TEST_F(EndedLessonsTest, LessonFinishedOnAnotherDeviceCounts) {
  enterLesson("anna", longLesson);
  playUntilStep(7);  // of 46
  editPlayerOnServer(device->user().qvuid(), [](server::Player& anna) {
    anna.addItem(longLesson);  // marks the lesson as finished
  });
  restartGame();
  EXPECT_EQ(runningLesson(), "") << "the lesson shouldn't continue here";
}

// A phone that is logged in to Google. So its player has two accounts: one of Google, and one of the phone
// itself.
struct LessonsOfTwoAccountsTest : LessonFixture {
  const std::string googlePlayer = "ga@g1";  // the id of Google's account

  // Logs in with the account that was used last; the first time, with Google's.
  void startPhone() {
    const Record google{{"Login", networkSignature(googlePlayer)},
                        {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
    logIn("phone", "Android", google);
  }
  // Changes to Google's account, as players do it in the settings.
  void changeToGoogle() {
    const std::shared_ptr<GameSession> sessionBefore = client->session;
    client->navigator.showSettings();
    wait(500ms);
    tapAndWait(client->dialogs.get<Dialog_Settings>().btn_switch_account);
    const auto& accounts = client->dialogs.get<Dialog_SwitchAccount>().btn_accounts;
    tapAndWait(*accounts[1]);  // the phone's own account is the first one
    ASSERT_TRUE(waitUntil([&] { return client->session != sessionBefore; }));
    wait(1s);
    tapAndWait(client->frame.modalDialog()->button("btn_close"));
    wait(1s);
    tapAndWait(client->dialogs.get<Dialog_Settings>().btn_close);
  }

 private:
  void tapAndWait(const runtime::DisplayObject& control) {
    tap(*device, control);
    wait(500ms);
  }
};

// The player begins the long lesson with Google's account. The next start of the game uses the phone's own
// account. Then the player changes back in the settings.
TEST_F(LessonsOfTwoAccountsTest, EachAccountContinuesItsOwnLesson) {
  startPhone();
  skipRunningLesson();  // the first duel
  client->navigator.tryToLaunchTutorial(longLesson);
  const unsigned openDeck = 4, readAboutDeck = 5;  // steps of the lesson
  playUntilStep(readAboutDeck);

  client->options.last_account_id = "gp";  // the phone's own account
  closeGame(*device);
  startPhone();
  EXPECT_TRUE(device->user().qvuid().starts_with("gp@")) << "the phone's own account should be used";
  EXPECT_EQ(runningLesson(), firstDuelLesson) << "this account should begin with its first lesson";
  skipRunningLesson();

  changeToGoogle();
  EXPECT_EQ(device->user().qvuid(), googlePlayer);
  EXPECT_EQ(runningLesson(), longLesson);
  EXPECT_TRUE(stepIsShown(openDeck)) << "the player has to open the deck again before reading about it";
}

// Controls that lessons point at

TEST_F(LessonFixture, TheLessonsUnitCantBeRemovedFromTheDeck) {
  enterLesson("anna", longLesson);
  const unsigned chooseUnit = 23, upgradeUnit = 24;  // steps of the lesson
  playUntilStep(chooseUnit);

  auto& unit = dynamic_cast<gui::Symbol&>(*client->screens.get<Screen_Deck>().first_unit_card_slot);
  const gui::Button& removeFromDeck = unit.button("btn_decrease");
  const std::string deck = device->user().currentDeck().serialize();
  tap(*device, removeFromDeck);
  wait(500ms);
  EXPECT_EQ(device->user().currentDeck().serialize(), deck) << "the button should be blocked";
  EXPECT_TRUE(stepIsShown(chooseUnit)) << "the tap shouldn't count as choosing the unit";

  doNextStep();
  EXPECT_TRUE(waitUntil([&] { return stepIsShown(upgradeUnit); })) << "the lesson should continue";
}

// The player has already finished this lesson on another device, and has earned 1000 coins there. This device
// learns of these coins when the lesson ends here, too, but they aren't the lesson's reward.
TEST_F(LessonFixture, RewardReceivedOnAnotherDeviceIsNotShown) {
  enterLesson("anna", longLesson);
  const std::uint32_t coins = device->coins();
  editPlayerOnServer(device->user().qvuid(), [](server::Player& anna) {
    anna.addItem(longLesson);  // marks the lesson as finished
    anna.gain("softcurrency", 1000);
  });

  bool hasLobbyContinued = false;
  finishLongLesson(/*continueLobby=*/[&] { hasLobbyContinued = true; });
  ASSERT_TRUE(waitUntil([&] { return hasLobbyContinued || client->frame.modalDialog(); }));
  EXPECT_TRUE(hasLobbyContinued) << "no dialog should show the 1000 coins as the lesson's reward";
  EXPECT_EQ(device->coins(), coins + 1000);
}

// In this lesson, the player buys a card in the shop, which then closes by itself, because the lesson
// continues elsewhere. Here, the player restarts the game after the purchase, and opens the shop again.
TEST_F(LessonFixture, ShopStaysOpenIfTheLessonsCardWasBoughtEarlier) {
  enterLesson("anna", longLesson);
  const unsigned lookAtPurchasedCard = 13;  // a step of the lesson
  playUntilStep(lookAtPurchasedCard);
  restartGame();
  ASSERT_EQ(runningLesson(), longLesson) << "the lesson should continue";

  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(500ms);
  client->frame.refill();  // lets the shop check whether the card has been bought since it opened
  wait(500ms);
  ASSERT_TRUE(screenIsShown<Screen_Shop>(*device));

  skipLesson(*device);  // because lessons block taps on all other controls
  const Screen_Shop& shop = client->screens.get<Screen_Shop>();
  const gui::Button& catalysts = *shop.buttons_by_category[1];  // the second button, after boosters
  tap(*device, catalysts);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CATALYSTS) << "the shop should respond to taps";
}

// The mine's screen replaces its list of miners whenever the player's data have changed. Here, this happens
// just before the lesson points at the first miner in the list. A lesson that waited for the old list would
// never continue.
TEST_F(LessonFixture, GoldMineLessonContinuesWhenTheListOfMinersIsRefilled) {
  enterLesson("anna", goldMineLesson);
  const unsigned closeCoinsDialog = 6, readAboutFirstMiner = 7;  // steps of the lesson
  playUntilStep(closeCoinsDialog);

  // Called when the lobby announces that the lesson can continue, which it does after this call.
  const auto replaceList = [&](std::string_view, const runtime::DisplayObject&) { client->frame.refill(); };
  const runtime::Listener listener = client->frame.moments.add(replaceList);
  doNextStep();
  EXPECT_TRUE(waitUntil([&] { return stepIsShown(readAboutFirstMiner); }));
}

}  // namespace
}  // namespace lobby
