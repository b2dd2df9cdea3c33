// A new player's first lessons: what is shown, what can be tapped, and the rewards.
#include "lobby/lessons/tutorial.h"

#include <set>

#include "core/formats.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby_fixture.h"
#include "runtime/lists.h"
#include "runtime/text.h"
#include "tests/host/random_taps.h"

namespace lobby {
namespace {

struct TutorialTest : LobbyFixture {
  // The ids of lessons
  const std::string firstDuelLesson = "tut_fd", longLesson = "tut_complex";

  const bool hasFingers;  // fingers slip off a control before they tap it, and don't hold still
  Device& device = startGame("anna", hasFingers ? "Android" : "Linux");
  Client& client = *device.client;
  runtime::Stage& stage = device.application->stage;

  explicit TutorialTest(bool hasFingers = false) : hasFingers(hasFingers) {
    EXPECT_TRUE(waitForLogin(device));
    wait(1s);
  }
  using LobbyFixture::tap;
  void tap(runtime::Point point, Milliseconds holdingTime = 50ms) {
    if (!hasFingers) stage.move(point);
    runFrame();
    const int finger = hasFingers ? 1 : 0;
    if (hasFingers && !client.battles.running()) slipOff(point, finger);
    stage.press(point, finger);
    wait(holdingTime);
    stage.release(point + runtime::Point{hasFingers ? 5. : 0, 0}, finger);
    wait(50ms);
  }
  void tap(const runtime::DisplayObject& control) { tap(control.globalBounds().center()); }
  void slipOff(runtime::Point point, int finger) {
    stage.press(point, finger);
    wait(50ms);
    const runtime::Point away = point + runtime::Point{0, point.y > 360 ? -350. : 350.};
    stage.move(away, finger);
    stage.release(away, finger);
    wait(600ms);
  }
  // Returns where the arrow points. Without an arrow, returns the place of the tip, above or below the cards
  // that it explains.
  runtime::Point whereToTap() {
    const auto spot = client.tutorial.spot();
    return spot ? spot->center() : runtime::Point{640, client.tutorial.speaksAbove() ? 100.0 : 650.0};
  }
  // Waits for the dialog with a lesson's reward, expects that it shows this amount, and closes it.
  void expectAndCloseReward(std::uint32_t coins) {
    auto& dialog = client.dialogs.get<Dialog_CollectedResources>();
    ASSERT_TRUE(waitUntil([&] { return client.frame.modalDialog() == &dialog; }));
    EXPECT_EQ(dialog.textField("lbl_amount").text(), core::FormatPrice(coins));
    wait(1s);
    tap(dialog.btn_close);
  }
  // Begins the first duel and follows its tips up to the victory.
  void playFirstDuel() {
    tap(client.screens.get<Screen_Lobby>().btn_quick_match);
    ASSERT_TRUE(waitUntil([&] { return client.tutorial.steps_done() == 2; }));
    std::set<unsigned> stepsWithTap;
    for (int i = 0; i < 400 && client.battles.running(); ++i) {
      const unsigned step = client.tutorial.steps_done();
      wait(hasFingers ? 600ms : 3s);  // with fingers the player taps hastily, with a mouse reads each tip
      const bool hasStepEnded = client.tutorial.steps_done() != step;
      if (!hasFingers && hasStepEnded) continue;
      stepsWithTap.insert(step);
      const bool needsLongPress = client.tutorial.steps_done() == 4;
      tap(whereToTap(), needsLongPress ? 1500ms : 50ms);
    }
    if (!hasFingers) {
      EXPECT_THAT(stepsWithTap, testing::ElementsAre(2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15))
          << "each step should wait for the player, except for step 10, which only shows an attack";
    }
    ASSERT_FALSE(client.battles.running()) << "stopped at step " << client.tutorial.steps_done();
  }
  // Plays the long lesson with the prices of server.json. It leaves the lesson's missions by retreating,
  // which also completes them.
  void playLongLesson() {
    unsigned missions = 0;
    for (int i = 0; i < 600 && client.frame.tutorialRuns(); ++i) {
      if (client.battles.running()) {
        retreat(device);
        ++missions;
      } else if (client.tutorial.stepRuns()) {
        tap(whereToTap());
      }
      wait(600ms);
    }
    ASSERT_FALSE(client.frame.tutorialRuns()) << "stopped at step " << client.tutorial.steps_done();
    EXPECT_EQ(missions, 3) << "the long lesson should contain three missions";
  }
};

// The parameter tells whether the player uses fingers on a phone, or a mouse.
struct WholeTutorialTest : TutorialTest, testing::WithParamInterface<bool> {
  WholeTutorialTest() : TutorialTest(/*hasFingers=*/GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(Input, WholeTutorialTest, testing::Bool(),
                         [](const auto& hasFingers) { return hasFingers.param ? "Fingers" : "Mouse"; });

// A new player plays the first duel, and then the long lesson, which ends at the Alchemist. The player
// follows the arrows and tips.
TEST_P(WholeTutorialTest, TutorialLeadsFromTheFirstDuelToTheAlchemist) {
  const Screen_Lobby& home = client.screens.get<Screen_Lobby>();
  EXPECT_EQ(client.frame.tutorial, firstDuelLesson);
  EXPECT_THAT(home.shownNotifications(), testing::Contains(firstDuelLesson));
  tap(client.screens.get<Panel_LobbyTop>().btn_settings);
  EXPECT_FALSE(client.frame.modalDialog()) << "a lesson should block buttons that it doesn't point at";

  // Each step is rewarded, and the end of a lesson like another step.
  const std::uint32_t rewardPerStep = client.session->server_vars.TUTORIAL_STEP_REWARD;
  const std::uint32_t coins = client.session->user.softCurrency();
  playFirstDuel();
  EXPECT_TRUE(client.session->user.tutorialStagePassed(firstDuelLesson));
  const std::uint32_t firstReward = (15 + 1) * rewardPerStep;
  expectAndCloseReward(firstReward);
  EXPECT_EQ(client.session->user.softCurrency(), coins + firstReward);
  EXPECT_TRUE(waitUntil([&] { return client.frame.tutorial == longLesson; }));

  playLongLesson();
  expectAndCloseReward((46 + 1) * rewardPerStep);
  wait(1s);
  const User& user = client.session->user;
  EXPECT_TRUE(user.hasAnyUpgradedUnits() && user.hasAnyFusedUnits());
  EXPECT_THAT(home.shownNotifications(), testing::Contains("tut_goldmine"))
      << "the next lesson should be offered, since enough coins are left for its gold mine";
  const std::string lastStageOfLongLesson = "TUTCX_58";
  EXPECT_EQ(platform::MainFunnelStages::name(client.options.main_funnel_stage), lastStageOfLongLesson)
      << "analytics should have counted each stage of the tutorial";
}

// A server that implements the protocol and nothing more: its answers contain no other fields, and a request
// that it doesn't know ends the session.
struct PlainServerTest : TutorialTest {
  PlainServerTest() {
    checksNextLogin = false;  // server and lobby measure the victory's time slightly differently
    server->sessions.sendAnswer = [](const auto& exchange, const std::string& answer) {
      static const std::vector<std::string> results = runtime::split(
          "__cbid __g_time __m __ph __ct __a rating_gain new_rating ranked new_rating_elo rating_elo_gain "
          "vip_used softcurrency_gain softcurrency result my_index duration total_turns opponent_name "
          "opponent_rating arena bonus_softcurrency bonus_hardcurrency bonus_catalysts bonus_scrolls "
          "special_cards_used adjusted_deck hardcurrency new_league quest_update trophy_chest trophy_sku_id "
          "worldmap_chest",
          " ");
      Record messages = runtime::parse(answer);
      for (Record& message : messages) {
        if (!message.contains("data")) continue;
        Record& data = message["data"];
        if (data.value("__error", "") == "unknown_request") data.erase("__noncritical");
        if (!data.contains("rating_gain")) data.erase("softcurrency_gain");  // removes the reward of a lesson
        for (const Record all = data; const auto& [name, value] : all.items()) {
          if (all.contains("rating_gain") && !runtime::holds(results, name)) data.erase(name);
        }
      }
      exchange->answer(messages.dump());
    };
  }
};

// All answers of the server are reduced to the fields of the basic protocol.
TEST_F(PlainServerTest, BasicServerProtocolIsEnoughForALessonAndAVictory) {
  playFirstDuel();
  const std::uint32_t rewardPerStep = client.session->server_vars.TUTORIAL_STEP_REWARD;
  expectAndCloseReward((15 + 1) * rewardPerStep);  // for 15 steps and the lesson's end
  ASSERT_TRUE(waitUntil([&] { return client.frame.tutorialRuns(); }));
  client.tutorial.skip();

  // The player plays some random cards of a duel, and then wins it.
  User& user = client.session->user;
  EXPECT_TRUE(user.firstDuelVictoryRewardAvailable());
  client.matchmaking.search();
  ASSERT_TRUE(waitForBattle(device));
  runtime::Random random;
  random.seed(7);
  for (int i = 0; i < 1000; ++i) {
    if (i % 5 == 0) tap(device, host::randomTap(random, /*onlyCards=*/true));
    runFrame(20ms);
  }
  client.battles.end({.victory = true, .extra = runtime::share({{"result", "victory"}})});
  EXPECT_TRUE(waitUntil([&] { return user.stats.duel_victories == 1; }));
  EXPECT_FALSE(user.firstDuelVictoryRewardAvailable())
      << "the reward for the first victory should be used up";
  EXPECT_FALSE(dialogIsOpen<Dialog_FatalMsgBox>(device)) << "the session shouldn't end with an error";
}

// The display's edges are covered by 150 pixels on the left, 20 at the top, 200 on the right and 40 at the
// bottom.
TEST_F(LobbyFixture, lessonsAvoidTheNotch) {
  Device& phone = startGame("boris", "Android", {{"iOS_GetSafeAreaInsets", "[150,20,200,40]"}});
  const runtime::Stage& stage = phone.application->stage;
  ASSERT_TRUE(waitUntil([&] { return phone.isLoggedIn() && phone.client->tutorial.stepRuns(); }));
  for (const char* text :
       {"Welcome to your kingdom! Press here: your first battle is waiting.", "Skip\nthe lesson"}) {
    const runtime::TextField* field = findText(stage, text);
    ASSERT_TRUE(field) << text;
    const runtime::Rectangle box = field->parent()->globalBounds();  // the tip or button with this text
    EXPECT_GE(box.x, 150) << text;
    EXPECT_GE(box.y, 20) << text;
    EXPECT_LE(box.x + box.width, stage.stageWidth() - 200) << text;
    EXPECT_LE(box.y + box.height, stage.stageHeight() - 40) << text;
  }
}

TEST_F(TutorialTest, TutorialIsOfferedAgainUntilItIsSkipped) {
  const auto restartGame = [&]() -> Client& {
    devices.back()->client.reset();
    return *startAndLogIn("anna").client;
  };
  Client& secondStart = restartGame();
  EXPECT_EQ(secondStart.frame.tutorial, firstDuelLesson);
  secondStart.tutorial.skip();
  EXPECT_FALSE(secondStart.frame.tutorialRuns());
  wait(1s);
  Client& thirdStart = restartGame();
  EXPECT_FALSE(thirdStart.frame.tutorialRuns()) << "a skipped lesson shouldn't begin again";
}

}  // namespace
}  // namespace lobby
