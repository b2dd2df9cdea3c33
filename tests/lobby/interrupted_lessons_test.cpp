// The game is closed in the middle of a lesson, or its server restarts. The lesson continues where it was,
// and gives the same rewards as without an interruption.
#include "lobby/battles/battle_host.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_settings.h"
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
  static constexpr std::uint32_t coinsPerStep = 10;  // also for a lesson's end, which counts as another step

  Device* device = nullptr;
  Client* client = nullptr;
  std::string name;

  // New players begin with the lesson of the first duel.
  void logIn(const std::string& player) {
    name = player;
    device = &startAndLogIn(player);
    client = device->client.get();
    wait(500ms);
  }
  void restartGame() {
    device->client.reset();
    devices.clear();
    logIn(name);
  }
  // Logs in a new player, skips the first duel, and begins another lesson.
  void enterLesson(const std::string& player, const std::string& lesson) {
    logIn(player);
    client->tutorial.skip();
    wait(500ms);
    client->navigator.tryToLaunchTutorial(lesson);
  }
  User& user() { return client->session->user; }
  // Does what the lesson asks for, or wins the battle that runs.
  void doNextStep() {
    const Dialog_Process& notice = client->dialogs.get<Dialog_Process>();
    if (notice.stage() && notice.btn_close.visible) {
      tap(*device, "GOT IT");
    } else if (client->battles.running()) {
      wait(5s);
      client->battles.end({.victory = true, .has_loaded = true});
    } else if (client->tutorial.stepRuns()) {
      const auto spot = client->tutorial.spot();
      const bool isTipAbove = !spot && client->tutorial.speaksAbove();
      tap(*device, spot ? spot->center() : runtime::Point{640, isTipAbove ? 100. : 650.});
    }
  }
  // Plays the lesson until this step is shown.
  void playUntilStep(unsigned step) {
    for (int i = 0; i < 1000 && !stepIsShown(step); ++i) doNextStep(), wait(500ms);
    ASSERT_TRUE(stepIsShown(step)) << client->tutorial.steps_done();
  }
  bool stepIsShown(unsigned step) const {
    return client->tutorial.stepRuns() && client->tutorial.steps_done() == step;
  }
};

// The parameter tells when a lesson is interrupted: false for just before the tap of a step, true for right
// after it.
struct InterruptedLessonsTest : LessonFixture, testing::WithParamInterface<bool> {
  using Interruption = void (InterruptedLessonsTest::*)();
  // Plays a lesson with a new player, interrupts it at each of the given steps, and returns the player's
  // coins at the end. Removes the steps that were reached from the list.
  std::uint32_t coinsAfter(const std::string& lesson, std::set<unsigned>& steps, Interruption interrupt) {
    const bool interruptsAfterTap = GetParam();
    enterLesson("player" + std::to_string(++players_), lesson);
    for (int i = 0; i < 1000 && client->frame.tutorialRuns(); ++i) {
      const bool isDue = client->tutorial.stepRuns() && steps.erase(client->tutorial.steps_done()) > 0;
      if (!isDue || interruptsAfterTap) doNextStep();
      if (isDue) (this->*interrupt)();
      wait(500ms);
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_TRUE(waitUntil([&] { return client->requests.trySync(); }));
    return user().softCurrency();
  }
  // Plays a lesson without and with interruptions. Expects that it ends each time, with the same coins.
  void expectSameCoinsIfEachStepIsInterrupted(const std::string& lesson, Interruption interrupt) {
    std::set<unsigned> steps;
    const std::uint32_t coinsWithoutInterruption = coinsAfter(lesson, steps, interrupt);
    for (int step = Tutorial::find(lesson)->steps; step > 0; --step) steps.insert(step);
    // A restart skips steps that only close something, so some steps aren't reached. They are interrupted in
    // further runs, each with a new player.
    for (int i = 0; i < 6 && !steps.empty(); ++i) {
      EXPECT_EQ(coinsAfter(lesson, steps, interrupt), coinsWithoutInterruption);
    }
    EXPECT_THAT(steps, testing::IsEmpty()) << "these steps were never reached";
  }

 private:
  int players_ = 0;
};

TEST_P(InterruptedLessonsTest, GoldMineLessonContinuesAfterARestartOfTheGame) {
  expectSameCoinsIfEachStepIsInterrupted(goldMineLesson, &InterruptedLessonsTest::restartGame);
}
TEST_P(InterruptedLessonsTest, GoldMineLessonContinuesAfterARestartOfTheServer) {
  expectSameCoinsIfEachStepIsInterrupted(goldMineLesson, &InterruptedLessonsTest::restartServer);
}
TEST_P(InterruptedLessonsTest, LongLessonContinuesAfterARestartOfTheGame) {
  expectSameCoinsIfEachStepIsInterrupted(longLesson, &InterruptedLessonsTest::restartGame);
}
TEST_P(InterruptedLessonsTest, LongLessonContinuesAfterARestartOfTheServer) {
  expectSameCoinsIfEachStepIsInterrupted(longLesson, &InterruptedLessonsTest::restartServer);
}

INSTANTIATE_TEST_SUITE_P(Renewal, InterruptedLessonsTest, testing::Bool(),
                         [](const auto& pressed) { return pressed.param ? "AfterTheTap" : "BeforeTheTap"; });

// The server only receives the report of a lesson's end after a restart of the game. Until then, its record
// doesn't contain the end.
struct EndedLessonsTest : LessonFixture {
  static constexpr unsigned stepsOfFirstDuel = 15;

  // Closes the game, lets a paused server continue, and logs in again.
  void restartGameAndResumeServer() {
    device->client.reset();
    devices.clear();
    resumeServer();
    logIn(name);
    EXPECT_TRUE(waitUntil([&] { return client->requests.trySync(); }));
    wait(500ms);
  }
  void finishFirstDuel() {
    client->tutorial.setStepsDone(stepsOfFirstDuel);
    client->first_duel.finalize();
  }
  bool rewardIsShown() const {
    return client->frame.modalDialog() == &client->dialogs.get<Dialog_CollectedResources>();
  }
};

// The server doesn't answer when the player skips a lesson, and the game is closed.
TEST_F(EndedLessonsTest, SkippedLessonsDontBeginAgain) {
  for (const char* lesson : {firstDuelLesson, goldMineLesson, longLesson}) {
    const std::string player = lesson;  // a new one for each lesson
    const bool beginsAtLogin = lesson == std::string(firstDuelLesson);
    beginsAtLogin ? logIn(player) : enterLesson(player, lesson);
    ASSERT_EQ(client->frame.tutorial, lesson);
    pauseServer();
    client->tutorial.skip();
    wait(100ms);
    restartGameAndResumeServer();
    EXPECT_EQ(client->frame.tutorial, "") << "no lesson should run after " << lesson;
    EXPECT_TRUE(user().tutorialStagePassed(lesson));
  }
}

// The server doesn't answer when the player finishes a lesson, and the game is closed.
TEST_F(EndedLessonsTest, FinishedLessonIsRewardedAfterARestart) {
  enterLesson("anna", goldMineLesson);
  const unsigned lastStep = 8;
  playUntilStep(lastStep);
  const std::uint32_t coins = user().softCurrency();
  pauseServer();
  while (client->frame.tutorialRuns()) doNextStep();
  restartGameAndResumeServer();
  EXPECT_EQ(client->frame.tutorial, "") << "the lesson shouldn't begin again";
  EXPECT_EQ(user().softCurrency(), coins + (lastStep + 1) * coinsPerStep)
      << "each step should be rewarded, and the lesson's end like another step";
}

TEST_F(EndedLessonsTest, LongLessonBeginsIfTheGameIsClosedAtTheFirstDuelsReward) {
  logIn("anna");
  ASSERT_EQ(client->frame.tutorial, firstDuelLesson);
  const std::uint32_t coins = user().softCurrency();
  finishFirstDuel();
  ASSERT_TRUE(waitUntil([&] { return rewardIsShown(); }));
  restartGameAndResumeServer();
  EXPECT_EQ(client->frame.tutorial, longLesson);
  EXPECT_EQ(user().softCurrency(), coins + (stepsOfFirstDuel + 1) * coinsPerStep)
      << "each step should be rewarded, and the lesson's end like another step";
}

// The server doesn't answer when the player finishes the first duel, and the game is closed.
TEST_F(EndedLessonsTest, LongLessonBeginsAfterTheFirstDuelsLateReward) {
  logIn("anna");
  ASSERT_EQ(client->frame.tutorial, firstDuelLesson);
  const std::uint32_t coins = user().softCurrency();
  pauseServer();
  finishFirstDuel();
  restartGameAndResumeServer();
  ASSERT_TRUE(waitUntil([&] { return rewardIsShown(); })) << "first the reward should be shown";
  tap(*device, "OK");
  wait(1s);
  EXPECT_EQ(client->frame.tutorial, longLesson);
  EXPECT_EQ(user().softCurrency(), coins + (stepsOfFirstDuel + 1) * coinsPerStep)
      << "each step should be rewarded, and the lesson's end like another step";
}

TEST_F(EndedLessonsTest, LessonFinishedOnAnotherDeviceCounts) {
  enterLesson("anna", longLesson);
  playUntilStep(7);  // of 46
  const std::string player = user().qvuid();
  editPlayerOnServer(player,
                     [](server::Player& owner) { owner.addItem(longLesson); });  // marks it as finished
  restartGame();
  EXPECT_EQ(client->frame.tutorial, "") << "the lesson shouldn't continue here";
}

// A phone has two accounts: a Google account, and one of the phone itself. The player begins the long lesson
// with the Google account, changes to the other one, and back.
TEST_F(LessonFixture, EachAccountContinuesItsOwnLesson) {
  const Record google{{"Login", networkSignature("ga@g1")},
                      {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
  const auto startPhone = [&] {
    devices.clear();
    device = &startAndLogIn("phone", "Android", google);
    client = device->client.get();
    wait(500ms);
  };
  const auto tapAndWait = [&](runtime::DisplayObject& control) {
    tap(*device, control);
    wait(500ms);
  };
  const auto changeToAccount = [&](std::size_t placeInList) {
    const std::shared_ptr<GameSession> sessionBefore = client->session;
    client->navigator.showSettings();
    wait(500ms);
    tapAndWait(client->dialogs.get<Dialog_Settings>().btn_switch_account);
    tapAndWait(*client->dialogs.get<Dialog_SwitchAccount>().accounts[placeInList]);
    ASSERT_TRUE(waitUntil([&] { return client->session != sessionBefore; }));
    wait(1s);
    tapAndWait(client->frame.modalDialog()->button("btn_close"));
    wait(1s);
  };
  startPhone();
  client->tutorial.skip();  // the first duel
  wait(500ms);
  client->navigator.tryToLaunchTutorial(longLesson);
  const unsigned openDeck = 4;  // a step of the lesson; the next one is in the deck
  playUntilStep(openDeck + 1);

  client->options.last_account_id = "gp";  // the next start logs in with the phone's own account
  device->client.reset();
  startPhone();
  EXPECT_TRUE(user().qvuid().starts_with("gp@"));
  EXPECT_EQ(client->frame.tutorial, firstDuelLesson)
      << "the other account should begin with its first lesson";
  client->tutorial.skip();
  wait(500ms);

  const std::size_t googleAccount = 1;
  changeToAccount(googleAccount);
  EXPECT_EQ(user().qvuid(), "ga@g1");
  EXPECT_EQ(client->frame.tutorial, longLesson);
  EXPECT_EQ(client->tutorial.steps_done(), openDeck)
      << "the lesson should continue by leading back to the deck";
}

// Controls that lessons point at

TEST_F(LessonFixture, TheLessonsUnitCantBeRemovedFromTheDeck) {
  enterLesson("anna", longLesson);
  const unsigned chooseUnit = 23, upgradeUnit = 24;  // steps of the lesson
  playUntilStep(chooseUnit);
  gui::Symbol& card = dynamic_cast<gui::Symbol&>(*client->screens.get<Screen_Deck>().first_unit_card_slot);
  tap(*device, card.button("btn_decrease"));
  wait(500ms);
  EXPECT_TRUE(stepIsShown(chooseUnit)) << "the button that removes the unit should be blocked";
  doNextStep();
  EXPECT_TRUE(waitUntil([&] { return stepIsShown(upgradeUnit); })) << "the lesson should continue";
}

// The lesson was finished on another device, where the player has also won some coins.
TEST_F(LessonFixture, RewardReceivedOnAnotherDeviceIsNotShown) {
  enterLesson("anna", longLesson);
  editPlayerOnServer(client->session->user.qvuid(), [](server::Player& player) {
    player.addItem(longLesson);  // marks it as finished
    player.gain("softcurrency", 1000);
  });

  // The lesson also ends on this device.
  bool isOver = false;
  client->tutorial.EnableStage("");  // no lesson runs any more
  client->tutorial.finalizeTutorial(longLesson, /*steps_done=*/3, /*on_close=*/[&] { isOver = true; });
  ASSERT_TRUE(waitUntil([&] { return isOver || client->frame.modalDialog(); }));
  EXPECT_TRUE(isOver) << "no dialog should show the coins as the lesson's reward";
}

// The game restarts after the lesson's purchase. When the lesson continues, the player already has the golden
// card that it sells. The shop closes when the lesson's card is bought, but has to stay open here.
TEST_F(LessonFixture, ShopWorksAfterALessonWhoseCardThePlayerAlreadyHad) {
  enterLesson("anna", longLesson);
  const unsigned showPurchasedCards = 13;  // a step of the lesson
  playUntilStep(showPurchasedCards);
  restartGame();
  ASSERT_EQ(client->frame.tutorial, longLesson);
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(500ms);
  client->frame.refill();  // fills the views again, as after a purchase
  wait(500ms);
  client->tutorial.skip();
  Screen_Shop& shop = client->screens.get<Screen_Shop>();
  ASSERT_EQ(client->frame.screen(), &shop) << "the shop should stay open";
  gui::Button& catalysts = *shop.buttons_by_category[1];
  tap(*device, catalysts);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CATALYSTS)
      << "the shop should respond to taps again after the lesson";
}

// A step of the lesson points at the first miner in the list. Here, the list is filled again in each frame.
TEST_F(LessonFixture, GoldMineLessonContinuesWhenTheListOfMinersIsRefilled) {
  enterLesson("anna", goldMineLesson);
  const unsigned closeCoinsDialog = 6, readAboutMiners = 7;  // steps of the lesson
  playUntilStep(closeCoinsDialog);
  doNextStep();
  EXPECT_TRUE(waitUntil([&] {
    client->frame.refill();
    return stepIsShown(readAboutMiners);
  }));
}

}  // namespace
}  // namespace lobby
