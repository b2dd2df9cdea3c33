// A new player's first minute: what he is shown, what he can do, and what he gets for it.
#include "lobby/lessons/tutorial.h"
#include "lobby/battles/battle_host.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

struct TutorialTest : LobbyFixture {
  Device& device = start("anna");
  Client& client = *device.client;
  runtime::Stage& stage = device.application->stage;

  TutorialTest() {
    EXPECT_TRUE(until([&] { return device.isIn(); }));
    pass(1);
  }
  void pass(double seconds) {
    for (int i = 0; i < seconds * 100; ++i) turn();
  }
  void press(runtime::Point point, double seconds = 0.05) {
    stage.move(point);
    turn();
    stage.press(point);
    pass(seconds);
    stage.release(point);
    pass(0.05);
  }
  runtime::Point onStage(runtime::DisplayObject& control) { return control.getBounds(nullptr).center(); }
  // With the prices of server.json. Missions are given up, which counts as well.
  void playLongLesson() {
    unsigned missions = 0;
    for (int i = 0; i < 600 && client.frame.tutorialRuns(); ++i) {
      if (client.battles.running()) {
        retreat(device);
        ++missions;
      } else if (client.tutorial.stepRuns()) {
        const auto spot = client.tutorial.spot();
        press(spot ? spot->center() : runtime::Point{640, 650});
      }
      pass(0.6);
    }
    ASSERT_FALSE(client.frame.tutorialRuns()) << "stopped at step " << client.tutorial.steps_done();
    EXPECT_EQ(missions, 3);
  }
  runtime::Point battles() { return onStage(client.screens.screen_lobby().btn_quick_match); }
};

TEST_F(TutorialTest, LeadsThroughTheFirstDuelAndOnToTheAlchemist) {
  EXPECT_EQ(client.frame.tutorial, "tut_fd");
  EXPECT_THAT(client.screens.screen_lobby().shownNotifications(), testing::Contains("tut_fd"));
  press(onStage(client.screens.panel_lobby_top().btn_settings));
  EXPECT_FALSE(client.frame.modalDialog()) << "only one thing can be pressed";

  const std::uint32_t coins = client.session->user.softCurrency();
  press(battles());
  ASSERT_TRUE(until([&] { return client.tutorial.steps_done() == 2; }));
  const runtime::Point tip{640, 650};
  for (int i = 0; i < 400 && client.battles.running(); ++i) {
    pass(0.6);
    const auto spot = client.tutorial.spot();
    const unsigned step = client.tutorial.steps_done();
    press(spot ? spot->center() : tip, step == 4 ? 1.5 : 0.05);  // it asks to hold
  }
  ASSERT_FALSE(client.battles.running()) << "stopped at step " << client.tutorial.steps_done();
  EXPECT_EQ(client.frame.tutorial, "tut_complex");
  EXPECT_TRUE(client.session->user.tutorialStagePassed("tut_fd"));
  const std::uint32_t steps = 16;
  EXPECT_TRUE(until([&] {
    return client.session->user.softCurrency() ==
           coins + steps * client.session->server_vars.TUTORIAL_STEP_REWARD;
  }));

  playLongLesson();
  pass(1);
  const User& user = client.session->user;
  EXPECT_TRUE(user.hasAnyUpgradedUnits() && user.hasAnyFusedUnits());
  EXPECT_THAT(client.screens.screen_lobby().shownNotifications(), testing::Contains("tut_goldmine"))
      << "enough is left for the gold mine";
  using platform::MainFunnelStages;
  EXPECT_EQ(MainFunnelStages::name(client.options.main_funnel_stage), "TUTCX_58");
}

TEST_F(TutorialTest, IsOfferedAgainUntilItIsSkipped) {
  const auto again = [&] {
    device.client.reset();
    return start("anna").client.get();
  };
  Client* next = again();
  ASSERT_TRUE(until([&] { return next->session != nullptr; }));
  EXPECT_EQ(next->frame.tutorial, "tut_fd");
  next->tutorial.skip();
  EXPECT_FALSE(next->frame.tutorialRuns());
  pass(1);
  devices.back()->client.reset();
  next = start("anna").client.get();
  ASSERT_TRUE(until([&] { return next->session != nullptr; }));
  EXPECT_FALSE(next->frame.tutorialRuns());
}

}  // namespace
}  // namespace lobby
