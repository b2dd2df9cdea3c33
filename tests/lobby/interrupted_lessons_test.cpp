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
  Device* device = nullptr;
  Client* client = nullptr;
  std::string name;

  void logIn(const std::string& player) {
    name = player;
    device = &startAndLogIn(player);
    client = device->client.get();
    wait(500ms);
  }
  void restartTheGame() {
    device->client.reset();
    devices.clear();
    logIn(name);
  }
  void enterLesson(const std::string& player, const std::string& lesson) {
    logIn(player);
    client->tutorial.skip();
    wait(500ms);
    client->navigator.tryToLaunchTutorial(lesson);
  }
  User& user() { return client->session->user; }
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
  void comeTo(unsigned step) {
    for (int i = 0; i < 1000 && !isShown(step); ++i) doNextStep(), wait(500ms);
    ASSERT_TRUE(isShown(step)) << client->tutorial.steps_done();
  }
  bool isShown(unsigned step) const {
    return client->tutorial.stepRuns() && client->tutorial.steps_done() == step;
  }
};

// The parameter tells when a lesson is interrupted: false for just before the tap of a step, true for right
// after it.
struct InterruptedLessonsTest : LessonFixture, testing::WithParamInterface<bool> {
  using Disturb = void (InterruptedLessonsTest::*)();
  // Plays a lesson, calls `disturb` at each of the given steps, and returns the player's coins at the end.
  // Removes the steps that were reached from the list.
  std::uint32_t coinsAfter(const std::string& lesson, std::set<unsigned>& steps, Disturb disturb) {
    enterLesson("player" + std::to_string(++players_), lesson);
    for (int i = 0; i < 1000 && client->frame.tutorialRuns(); ++i) {
      const bool isDue = client->tutorial.stepRuns() && steps.erase(client->tutorial.steps_done()) > 0;
      if (!isDue || GetParam()) doNextStep();
      if (isDue) (this->*disturb)();
      wait(500ms);
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_TRUE(waitUntil([&] { return client->requests.trySync(); }));
    return user().softCurrency();
  }
  void disturbEachStep(const std::string& lesson, Disturb disturb) {
    std::set<unsigned> steps;
    const std::uint32_t coins = coinsAfter(lesson, steps, disturb);
    for (int step = Tutorial::find(lesson)->steps; step > 0; --step) steps.insert(step);
    // A restart skips steps that only close something, so some steps aren't reached. They are interrupted in
    // further runs, each with a new player.
    for (int i = 0; i < 6 && !steps.empty(); ++i) EXPECT_EQ(coinsAfter(lesson, steps, disturb), coins);
    EXPECT_THAT(steps, testing::IsEmpty());
  }

 private:
  int players_ = 0;
};

TEST_P(InterruptedLessonsTest, GoldMineLessonContinuesAfterARestartOfTheGame) {
  disturbEachStep("tut_goldmine", &InterruptedLessonsTest::restartTheGame);
}
TEST_P(InterruptedLessonsTest, GoldMineLessonContinuesAfterARestartOfTheServer) {
  disturbEachStep("tut_goldmine", &InterruptedLessonsTest::restartServer);
}
TEST_P(InterruptedLessonsTest, LongLessonContinuesAfterARestartOfTheGame) {
  disturbEachStep("tut_complex", &InterruptedLessonsTest::restartTheGame);
}
TEST_P(InterruptedLessonsTest, LongLessonContinuesAfterARestartOfTheServer) {
  disturbEachStep("tut_complex", &InterruptedLessonsTest::restartServer);
}

INSTANTIATE_TEST_SUITE_P(Renewal, InterruptedLessonsTest, testing::Bool(),
                         [](const auto& pressed) { return pressed.param ? "AfterTheTap" : "BeforeTheTap"; });

// The server only receives the report of a lesson's end after a restart of the game. Until then, its record
// doesn't contain the end.
struct EndedLessonsTest : LessonFixture {
  void closeUnheard() {
    device->client.reset();
    devices.clear();
    resumeServer();
    logIn(name);
    EXPECT_TRUE(waitUntil([&] { return client->requests.trySync(); }));
    wait(500ms);
  }
};

TEST_F(EndedLessonsTest, FinishedLessonsDontStartAgain) {
  for (const char* lesson : {"tut_fd", "tut_goldmine", "tut_complex"}) {
    lesson == std::string("tut_fd") ? logIn(lesson) : enterLesson(lesson, lesson);
    ASSERT_EQ(client->frame.tutorial, lesson);
    pauseServer();
    client->tutorial.skip();
    wait(100ms);
    closeUnheard();
    EXPECT_EQ(client->frame.tutorial, "") << lesson;
    EXPECT_TRUE(user().tutorialStagePassed(lesson));
  }
  enterLesson("anna", "tut_goldmine");
  comeTo(8);
  const std::uint32_t coins = user().softCurrency();
  pauseServer();
  while (client->frame.tutorialRuns()) doNextStep();
  closeUnheard();
  EXPECT_EQ(client->frame.tutorial, "");
  EXPECT_EQ(user().softCurrency(), coins + 90);
}

TEST_F(EndedLessonsTest, TheLongLessonStartsAfterTheFirstDuelsReward) {
  for (const bool isHeard : {true, false}) {
    logIn(isHeard ? "heard" : "unheard");
    ASSERT_EQ(client->frame.tutorial, "tut_fd");
    const std::uint32_t coins = user().softCurrency();
    if (!isHeard) pauseServer();
    client->tutorial.setStepsDone(15);
    client->first_duel.finalize();
    const auto isTold = [this] {
      return client->frame.modalDialog() == &client->dialogs.get<Dialog_CollectedResources>();
    };
    if (isHeard) {
      ASSERT_TRUE(waitUntil(isTold));
    }
    closeUnheard();
    if (!isHeard) {
      ASSERT_TRUE(waitUntil(isTold)) << "first the reward is shown";
      tap(*device, "OK");
      wait(1s);
    }
    EXPECT_EQ(client->frame.tutorial, "tut_complex");
    EXPECT_EQ(user().softCurrency(), coins + 160);
  }
}

TEST_F(EndedLessonsTest, LessonFinishedOnAnotherDeviceCounts) {
  enterLesson("anna", "tut_complex");
  comeTo(7);
  const std::string player = user().qvuid();
  editPlayerOnServer(player, [](server::Player& owner) { owner.give("tut_complex"); });
  restartTheGame();
  EXPECT_EQ(client->frame.tutorial, "");
}

TEST_F(LessonFixture, EachAccountContinuesItsOwnLesson) {
  const Record google{{"Login", networkSignature("ga@g1")},
                      {"UserLoggedIn", {{"id", "g1"}, {"name", "Anna"}}}};
  const auto enterPhone = [&] {
    devices.clear();
    device = &startAndLogIn("phone", "Android", google);
    client = device->client.get();
    wait(500ms);
  };
  const auto click = [&](runtime::DisplayObject& control) {
    tap(*device, control);
    wait(500ms);
  };
  const auto changeTo = [&](std::size_t account) {
    const std::shared_ptr<GameSession> before = client->session;
    client->navigator.showSettings();
    wait(500ms);
    click(client->dialogs.get<Dialog_Settings>().btn_switch_account);
    click(*client->dialogs.get<Dialog_SwitchAccount>().accounts[account]);
    ASSERT_TRUE(waitUntil([&] { return client->session != before; }));
    wait(1s);
    click(client->frame.modalDialog()->button("btn_close"));
    wait(1s);
  };
  enterPhone();
  client->tutorial.skip();
  wait(500ms);
  client->navigator.tryToLaunchTutorial("tut_complex");
  comeTo(5);
  client->options.last_account_id = "gp";
  device->client.reset();
  enterPhone();
  EXPECT_TRUE(user().qvuid().starts_with("gp@"));
  EXPECT_EQ(client->frame.tutorial, "tut_fd");
  client->tutorial.skip();
  wait(500ms);
  changeTo(1);
  EXPECT_EQ(user().qvuid(), "ga@g1");
  EXPECT_EQ(client->frame.tutorial, "tut_complex");
  EXPECT_EQ(client->tutorial.steps_done(), 4) << "the lesson leads back to the deck";
}

// Controls that lessons point at

TEST_F(LessonFixture, TheLessonsUnitCantBeRemovedFromTheDeck) {
  enterLesson("anna", "tut_complex");
  comeTo(23);
  gui::Symbol& card = dynamic_cast<gui::Symbol&>(*client->screens.get<Screen_Deck>().first_unit_card_slot);
  tap(*device, card.button("btn_decrease"));
  wait(500ms);
  EXPECT_TRUE(isShown(23));
  doNextStep();
  EXPECT_TRUE(waitUntil([&] { return isShown(24); }));
}

// The lesson was finished on another device, where the player has also won some coins.
TEST_F(LessonFixture, RewardReceivedOnAnotherDeviceIsNotShown) {
  enterLesson("anna", "tut_complex");
  editPlayerOnServer(client->session->user.qvuid(), [](server::Player& player) {
    player.give("tut_complex");
    player.gain("softcurrency", 1000);
  });
  bool is_over = false;
  client->tutorial.EnableStage("");
  client->tutorial.finalizeTutorial("tut_complex", 3, [&] { is_over = true; });
  ASSERT_TRUE(waitUntil([&] { return is_over || client->frame.modalDialog(); }));
  EXPECT_TRUE(is_over);
}

// When the lesson begins, the player already has the golden card that it sells.
TEST_F(LessonFixture, ShopWorksAfterALessonWhoseCardThePlayerAlreadyHad) {
  enterLesson("anna", "tut_complex");
  comeTo(13);
  restartTheGame();
  ASSERT_EQ(client->frame.tutorial, "tut_complex");
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(500ms);
  client->frame.refill();  // fills the views again, as after a purchase
  wait(500ms);
  client->tutorial.skip();
  Screen_Shop& shop = client->screens.get<Screen_Shop>();
  ASSERT_EQ(client->frame.screen(), &shop);
  tap(*device, *shop.buttons_by_category[1]);
  EXPECT_EQ(shop.activeCategory(), ShopItemType::CATEGORY_CATALYSTS);
}

TEST_F(LessonFixture, GoldMineLessonContinuesWhenTheListOfMinersIsRefilled) {
  enterLesson("anna", "tut_goldmine");
  comeTo(6);
  doNextStep();
  EXPECT_TRUE(waitUntil([&] {
    client->frame.refill();
    return isShown(7);
  }));
}

}  // namespace
}  // namespace lobby
