// The game is closed in the middle of a lesson, or its server restarts: the lesson goes on where it was, and
// brings what an undisturbed one does.
#include "lobby/battles/battle_host.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/lessons/tutorial.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

// Before the press of a step, or just after it
struct InterruptedLessonsTest : LobbyFixture, testing::WithParamInterface<bool> {
  Device* device = nullptr;
  Client* client = nullptr;
  std::string name;

  void enter(const std::string& player) {
    name = player;
    device = &start(player);
    client = device->client.get();
    ASSERT_TRUE(until([&] { return device->isIn(); }));
    wait(50);
  }
  void closeTheGame() {
    device->client.reset();
    devices.clear();
    enter(name);
  }
  void restartTheServer() {
    server.reset();
    startServer();
  }
  void enterLesson(const std::string& player, const std::string& lesson) {
    enter(player);
    client->tutorial.skip();
    wait(50);
    client->navigator.tryToLaunchTutorial(lesson);
  }
  User& user() { return client->session->user; }
  void follow() {
    const Dialog_Process& notice = client->dialogs.get<Dialog_Process>();
    if (notice.stage() && notice.btn_close.visible) {
      press(*device, "GOT IT");
    } else if (client->battles.running()) {
      wait(500);
      client->battles.end({.victory = true, .was_seen = true});
    } else if (client->tutorial.stepRuns()) {
      const auto spot = client->tutorial.spot();
      const bool isTipAbove = !spot && client->tutorial.speaksAbove();
      press(*device, spot ? spot->center() : runtime::Point{640, isTipAbove ? 100. : 650.});
    }
  }
  // What the lesson leaves him. All these steps are disturbed that he comes to.
  using Disturb = void (InterruptedLessonsTest::*)();
  std::uint32_t coinsAfter(const std::string& lesson, std::set<unsigned>& steps, Disturb disturb) {
    enterLesson("player" + std::to_string(++players_), lesson);
    for (int i = 0; i < 1000 && client->frame.tutorialRuns(); ++i) {
      const bool isDue = client->tutorial.stepRuns() && steps.erase(client->tutorial.steps_done()) > 0;
      if (!isDue || GetParam()) follow();
      if (isDue) (this->*disturb)();
      wait(50);
    }
    EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
    EXPECT_TRUE(until([&] { return client->requests.isSettled(); }));
    return user().softCurrency();
  }
  void disturbEachStep(const std::string& lesson, unsigned number, Disturb disturb) {
    std::set<unsigned> steps;
    const std::uint32_t coins = coinsAfter(lesson, steps, disturb);
    for (unsigned step = 1; step <= number; ++step) steps.insert(step);
    // Several players, since a closed game spares him the steps that only close something.
    for (int i = 0; i < 6 && !steps.empty(); ++i) EXPECT_EQ(coinsAfter(lesson, steps, disturb), coins);
    EXPECT_THAT(steps, testing::IsEmpty());
  }

 private:
  int players_ = 0;
};

TEST_P(InterruptedLessonsTest, TheGoldMineGoesOnInTheNextGame) {
  disturbEachStep("tut_goldmine", 8, &InterruptedLessonsTest::closeTheGame);
}
TEST_P(InterruptedLessonsTest, TheGoldMineGoesOnWithAnotherServer) {
  disturbEachStep("tut_goldmine", 8, &InterruptedLessonsTest::restartTheServer);
}
TEST_P(InterruptedLessonsTest, TheLongLessonGoesOnInTheNextGame) {
  disturbEachStep("tut_complex", 46, &InterruptedLessonsTest::closeTheGame);
}
TEST_P(InterruptedLessonsTest, TheLongLessonGoesOnWithAnotherServer) {
  disturbEachStep("tut_complex", 46, &InterruptedLessonsTest::restartTheServer);
}

INSTANTIATE_TEST_SUITE_P(Renewal, InterruptedLessonsTest, testing::Bool(), [](const auto& pressed) {
  return pressed.param ? "AfterThePress" : "BeforeThePress";
});

}  // namespace
}  // namespace lobby
