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
  const bool hasFingers;  // fingers slip off a control before they tap it, and don't hold still
  Device& device = startGame("anna", hasFingers ? "Android" : "Linux");
  Client& client = *device.client;
  runtime::Stage& stage = device.application->stage;

  explicit TutorialTest(bool hasFingers = false) : hasFingers(hasFingers) {
    EXPECT_TRUE(waitUntil([&] { return device.isLoggedIn(); }));
    pass(1);
  }
  void pass(double seconds) {
    for (int i = 0; i < seconds * 100; ++i) runFrame();
  }
  void tap(runtime::Point point, double seconds = 0.05) {
    if (!hasFingers) stage.move(point);
    runFrame();
    const int finger = hasFingers ? 1 : 0;
    if (hasFingers && !client.battles.running()) {
      stage.press(point, finger);
      pass(0.05);
      const runtime::Point away = point + runtime::Point{0, point.y > 360 ? -350. : 350.};
      stage.move(away, finger);
      stage.release(away, finger);
      pass(0.6);
    }
    stage.press(point, finger);
    pass(seconds);
    stage.release(point + runtime::Point{hasFingers ? 5. : 0, 0}, finger);
    pass(0.05);
  }
  runtime::Point onStage(runtime::DisplayObject& control) { return control.globalBounds().center(); }
  // Returns where the arrow points. Without an arrow, returns the place of the tip, above or below the cards
  // that it explains.
  runtime::Point whatComesNext() {
    const auto spot = client.tutorial.spot();
    return spot ? spot->center() : runtime::Point{640, client.tutorial.speaksAbove() ? 100.0 : 650.0};
  }
  void closeReward(std::uint32_t coins) {
    auto& dialog = client.dialogs.get<Dialog_CollectedResources>();
    ASSERT_TRUE(waitUntil([&] { return client.frame.modalDialog() == &dialog; }));
    EXPECT_EQ(dialog.textField("lbl_amount").text(), core::FormatPrice(coins));
    pass(1);
    tap(onStage(dialog.btn_close));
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
        tap(whatComesNext());
      }
      pass(0.6);
    }
    ASSERT_FALSE(client.frame.tutorialRuns()) << "stopped at step " << client.tutorial.steps_done();
    EXPECT_EQ(missions, 3);
  }
  void playFirstDuel();
  void learn();
  runtime::Point battleButton() { return onStage(client.screens.get<Screen_Lobby>().btn_quick_match); }
};

struct TutorialOnAPhone : TutorialTest {
  TutorialOnAPhone() : TutorialTest(true) {}
};

TEST_F(TutorialTest, TutorialLeadsFromTheFirstDuelToTheAlchemist) { learn(); }
TEST_F(TutorialOnAPhone, TutorialLeadsFromTheFirstDuelToTheAlchemist) { learn(); }

void TutorialTest::playFirstDuel() {
  tap(battleButton());
  ASSERT_TRUE(waitUntil([&] { return client.tutorial.steps_done() == 2; }));
  std::set<unsigned> read;
  for (int i = 0; i < 400 && client.battles.running(); ++i) {
    const unsigned step = client.tutorial.steps_done();
    pass(hasFingers ? 0.6 : 3);  // with fingers the player taps hastily, with a mouse reads each tip
    if (!hasFingers && client.tutorial.steps_done() != step) continue;
    read.insert(step);
    // Step 4 asks for a long press.
    tap(whatComesNext(), client.tutorial.steps_done() == 4 ? 1.5 : 0.05);
  }
  if (!hasFingers) {
    EXPECT_THAT(read, testing::ElementsAre(2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15)) << "10 is a pause";
  }
  ASSERT_FALSE(client.battles.running()) << "stopped at step " << client.tutorial.steps_done();
}

void TutorialTest::learn() {
  EXPECT_EQ(client.frame.tutorial, "tut_fd");
  EXPECT_THAT(client.screens.get<Screen_Lobby>().shownNotifications(), testing::Contains("tut_fd"));
  tap(onStage(client.screens.get<Panel_LobbyTop>().btn_settings));
  EXPECT_FALSE(client.frame.modalDialog()) << "lessons block other buttons";

  const std::uint32_t coins = client.session->user.softCurrency();
  playFirstDuel();
  EXPECT_TRUE(client.session->user.tutorialStagePassed("tut_fd"));
  const std::uint32_t steps = 16;
  const std::uint32_t reward = steps * client.session->server_vars.TUTORIAL_STEP_REWARD;
  closeReward(reward);
  EXPECT_EQ(client.session->user.softCurrency(), coins + reward);
  EXPECT_TRUE(waitUntil([&] { return client.frame.tutorial == "tut_complex"; }));

  playLongLesson();
  closeReward(47 * client.session->server_vars.TUTORIAL_STEP_REWARD);
  pass(1);
  const User& user = client.session->user;
  EXPECT_TRUE(user.hasAnyUpgradedUnits() && user.hasAnyFusedUnits());
  EXPECT_THAT(client.screens.get<Screen_Lobby>().shownNotifications(), testing::Contains("tut_goldmine"))
      << "enough coins are left for the gold mine";
  using platform::MainFunnelStages;
  EXPECT_EQ(MainFunnelStages::name(client.options.main_funnel_stage), "TUTCX_58");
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

TEST_F(PlainServerTest, BasicServerProtocolIsEnoughForALessonAndAVictory) {
  playFirstDuel();
  closeReward(16 * client.session->server_vars.TUTORIAL_STEP_REWARD);
  ASSERT_TRUE(waitUntil([&] { return client.frame.tutorialRuns(); }));
  client.tutorial.skip();
  User& user = client.session->user;
  EXPECT_TRUE(user.firstDuelVictoryRewardAvailable());
  client.matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(client); }));
  runtime::Random random;
  random.seed(7);
  for (int i = 0; i < 1000; ++i) {
    if (i % 5 == 0) LobbyFixture::tap(device, host::randomTap(random, true));
    runFrame(20ms);
  }
  client.battles.end({.victory = true, .extra = runtime::share({{"result", "victory"}})});
  EXPECT_TRUE(waitUntil([&] { return user.stats.duel_victories == 1; }));
  EXPECT_FALSE(user.firstDuelVictoryRewardAvailable());
  EXPECT_FALSE(client.frame.isOpen(client.dialogs.get<Dialog_FatalMsgBox>()));
}

TEST_F(LobbyFixture, lessonsAvoidTheNotch) {
  Device& phone = startGame("boris", "Android", {{"iOS_GetSafeAreaInsets", "[150,20,200,40]"}});
  const runtime::Stage& stage = phone.application->stage;
  ASSERT_TRUE(waitUntil([&] { return phone.isLoggedIn() && phone.client->tutorial.stepRuns(); }));
  for (const char* text :
       {"Welcome to your kingdom! Press here: your first battle is waiting.", "Skip\nthe lesson"}) {
    const runtime::TextField* field = findText(stage, text);
    ASSERT_TRUE(field) << text;
    const runtime::Rectangle tip = field->parent()->globalBounds();
    EXPECT_GE(tip.x, 150) << text;
    EXPECT_GE(tip.y, 20) << text;
    EXPECT_LE(tip.x + tip.width, stage.stageWidth() - 200) << text;
    EXPECT_LE(tip.y + tip.height, stage.stageHeight() - 40) << text;
  }
}

TEST_F(TutorialTest, TutorialIsOfferedAgainUntilItIsSkipped) {
  const auto again = [&] {
    device.client.reset();
    return startGame("anna").client.get();
  };
  Client* next = again();
  ASSERT_TRUE(waitUntil([&] { return next->session != nullptr; }));
  EXPECT_EQ(next->frame.tutorial, "tut_fd");
  next->tutorial.skip();
  EXPECT_FALSE(next->frame.tutorialRuns());
  pass(1);
  devices.back()->client.reset();
  next = startGame("anna").client.get();
  ASSERT_TRUE(waitUntil([&] { return next->session != nullptr; }));
  EXPECT_FALSE(next->frame.tutorialRuns());
}

}  // namespace
}  // namespace lobby
