// A new player's first lessons: what is shown, what can be tapped, and the rewards.
#include "lobby/lessons/tutorial.h"

#include <set>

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
#include "tests/shown.h"

namespace lobby {
namespace {

struct TutorialTest : LobbyFixture {
  // The ids of lessons
  const std::string firstDuelLesson = "tut_fd", longLesson = "tut_complex";
  // Each step is rewarded with 10 coins, and so is the lesson's end.
  static constexpr std::uint32_t rewardOfFirstDuel = 160;   // 15 steps
  static constexpr std::uint32_t rewardOfLongLesson = 470;  // 46 steps

  static constexpr int finger = 1;  // number of the pointer; 0 is the mouse
  const bool hasFingers;            // fingers slip off a control before they tap it, and don't hold still
  Device& device = startGame("anna", hasFingers ? "Android" : "Linux");
  Client& client = *device.client;
  runtime::Stage& stage = device.application->stage;

  explicit TutorialTest(bool hasFingers = false) : hasFingers(hasFingers) {
    EXPECT_TRUE(waitForLogin(device));
    wait(1s);
  }
  using LobbyFixture::tap;
  void tap(runtime::Point point, Milliseconds holdingTime = 50ms) {
    if (hasFingers) {
      tapWithFinger(point, holdingTime);
    } else {
      clickWithMouse(point, holdingTime);
    }
    wait(50ms);
  }
  void tap(const runtime::DisplayObject& control) { tap(control.globalBounds().center()); }
  void clickWithMouse(runtime::Point point, Milliseconds holdingTime) {
    stage.move(point);
    stage.wheel(-1);  // mustn't scroll the control out of view
    wait(600ms);
    stage.press(point);
    wait(holdingTime);
    stage.release(point);
  }
  void tapWithFinger(runtime::Point point, Milliseconds holdingTime) {
    runFrame();
    const bool isInLobby = !client.battles.running();
    if (isInLobby) slipOff(point);
    stage.press(point, finger);
    wait(holdingTime);
    const runtime::Point besidePoint = point + runtime::Point{5, 0};
    stage.release(besidePoint, finger);
  }
  void slipOff(runtime::Point point) {
    stage.press(point, finger);
    wait(50ms);
    const runtime::Point away = point + runtime::Point{0, point.y > 360 ? -350. : 350.};
    stage.move(away, finger);
    stage.release(away, finger);
    wait(600ms);
  }
  // Waits for the dialog with a lesson's reward, expects that it shows this amount, and closes it.
  void expectAndCloseReward(std::uint32_t coins) {
    auto& dialog = client.dialogs.get<Dialog_CollectedResources>();
    ASSERT_TRUE(waitUntil([&] { return client.frame.modalDialog() == &dialog; }));
    EXPECT_EQ(dialog.textField("lbl_amount").text(), std::to_string(coins));
    wait(1s);
    tap(dialog.btn_close);
  }
  // Resizes the window at every third step. This moves the board of the first duel, and the lesson's arrow
  // has to follow: the one that is shown, or the one of the next step.
  void resizeWindowAtSomeSteps(unsigned step) {
    if (step % 3 != 0) return;
    const int width = step % 2 == 0 ? 1280 : 1000, height = 720;
    stage.resize(width, height);
    wait(50ms);
  }
  // Expects that the button can be tapped, and doesn't cover what the lesson points at.
  void expectSkipButtonBesideControl() {
    SCOPED_TRACE("step " + std::to_string(client.tutorial.steps_done()));
    const runtime::TextField* label = findText(stage, "Skip\nthe lesson");
    ASSERT_TRUE(label);
    const runtime::Rectangle button = label->parent()->globalBounds();
    const runtime::DisplayObject* tapped = stage.hit(button.center());
    EXPECT_TRUE(tapped && label->parent()->contains(*tapped)) << "something covers the button";
    const std::optional<runtime::Rectangle> control = client.tutorial.spot();
    EXPECT_FALSE(control && control->intersects(button));
  }
  // Begins the first duel and follows its tips up to the victory.
  void playFirstDuel() {
    tap(client.screens.get<Screen_Lobby>().btn_quick_match);
    const unsigned firstStepInBattle = 2, readCard = 4;  // `readCard` needs a long press
    ASSERT_TRUE(waitUntil([&] { return client.tutorial.steps_done() == firstStepInBattle; }));
    // With fingers, the player taps hastily. With a mouse, the player reads each tip.
    const Milliseconds pause = hasFingers ? 600ms : 3s;
    std::set<unsigned> stepsWithTap;
    for (int i = 0; i < 400 && client.battles.running(); ++i) {
      const unsigned step = client.tutorial.steps_done();
      wait(pause);
      const unsigned stepAfterPause = client.tutorial.steps_done();
      const bool hasEndedByItself = stepAfterPause != step;
      if (hasEndedByItself && !hasFingers) continue;
      stepsWithTap.insert(step);
      if (!hasFingers) resizeWindowAtSomeSteps(step);
      const bool needsLongPress = stepAfterPause == readCard;
      const bool asksForLongPress = textsIn(stage).find("PRESS AND HOLD") != std::string::npos;
      EXPECT_EQ(asksForLongPress, needsLongPress) << "step " << stepAfterPause;
      const Milliseconds holdingTime = needsLongPress ? 1500ms : 50ms;
      tap(whereLessonAsksToTap(device), holdingTime);
    }
    if (!hasFingers) {
      stage.resize(1280, 720);  // as before the duel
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
        expectSkipButtonBesideControl();
        tap(whereLessonAsksToTap(device));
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

// A new player plays the first duel, and then the long lesson. It ends at the Alchemist, who fuses two cards
// into a new unit. The player follows the arrows and tips.
TEST_P(WholeTutorialTest, TutorialLeadsFromTheFirstDuelToTheAlchemist) {
  const Screen_Lobby& home = client.screens.get<Screen_Lobby>();
  EXPECT_EQ(client.frame.tutorial, firstDuelLesson);
  EXPECT_THAT(home.notification_bar.shownNotifications(), testing::Contains(firstDuelLesson))
      << "the notification bar should contain the lesson";
  tap(client.screens.get<Panel_LobbyTop>().btn_settings);
  EXPECT_FALSE(client.frame.modalDialog()) << "a lesson should block buttons that it doesn't point at";

  const std::uint32_t coins = device.coins();
  playFirstDuel();
  EXPECT_TRUE(device.user().tutorialStagePassed(firstDuelLesson));
  expectAndCloseReward(rewardOfFirstDuel);
  EXPECT_EQ(device.coins(), coins + rewardOfFirstDuel);
  EXPECT_TRUE(waitUntil([&] { return client.frame.tutorial == longLesson; }));

  playLongLesson();
  expectAndCloseReward(rewardOfLongLesson);
  wait(1s);
  EXPECT_TRUE(device.user().hasAnyUpgradedUnits());
  EXPECT_TRUE(device.user().hasAnyFusedUnits()) << "the player should have been at the Alchemist";
  EXPECT_THAT(home.notification_bar.shownNotifications(), testing::Contains("tut_goldmine"))
      << "the next lesson should be offered, since enough coins are left for its gold mine";
  const std::string lastStageOfLongLesson = "TUTCX_58";
  EXPECT_EQ(platform::MainFunnelStages::name(client.options.main_funnel_stage), lastStageOfLongLesson)
      << "analytics only counts a stage if it has counted all stages before it";
}

// A server that implements the protocol and nothing more: its answers contain no other fields, and a request
// that it doesn't know ends the session.
struct PlainServerTest : TutorialTest {
  PlainServerTest() {
    checksNextLogin = false;  // server and lobby measure the victory's time slightly differently
    server->sessions().sendAnswer = [](const auto& exchange, const std::string& answer) {
      Record messages = runtime::parse(answer);
      for (Record& message : messages) {
        if (message.contains("data")) reduceToBasicProtocol(message["data"]);
      }
      exchange->answer(messages.dump());
    };
  }
  // Ends the running duel, and reports the victory to the server.
  void winDuel() {
    const runtime::RecordPtr reportToServer = runtime::share({{"result", "victory"}});
    client.battles.end({.victory = true, .extra = reportToServer});
  }
  static void reduceToBasicProtocol(Record& data) {
    const bool isUnknownRequest = data.value("__error", "") == "unknown_request";
    if (isUnknownRequest) data.erase("__noncritical");  // now the error ends the session
    const bool isDuelResult = data.contains("rating_gain");
    if (isDuelResult) {
      removeAdditionalResults(data);
    } else {
      data.erase("softcurrency_gain");  // the reward of a lesson
    }
  }
  static void removeAdditionalResults(Record& duelResult) {
    static const std::vector<std::string> basicFields = runtime::split(
        "__cbid __g_time __m __ph __ct __a rating_gain new_rating ranked new_rating_elo rating_elo_gain "
        "vip_used softcurrency_gain softcurrency result my_index duration total_turns opponent_name "
        "opponent_rating arena bonus_softcurrency bonus_hardcurrency bonus_catalysts bonus_scrolls "
        "special_cards_used adjusted_deck hardcurrency new_league quest_update trophy_chest trophy_sku_id "
        "worldmap_chest",
        " ");
    const Record allFields = duelResult;
    for (const auto& [name, value] : allFields.items()) {
      if (!runtime::holds(basicFields, name)) duelResult.erase(name);
    }
  }
};

// Our server adds some fields to its answers that the protocol doesn't require. The game must also work with
// servers that don't send them, so they are removed here.
TEST_F(PlainServerTest, BasicServerProtocolIsEnoughForALessonAndAVictory) {
  playFirstDuel();
  expectAndCloseReward(rewardOfFirstDuel);
  ASSERT_TRUE(waitUntil([&] { return client.frame.tutorialRuns(); })) << "the next lesson should begin";
  skipLesson(device);

  const User& user = device.user();
  EXPECT_TRUE(user.firstDuelVictoryRewardAvailable())
      << "the lesson's duel shouldn't count as the day's first victory, which is rewarded";
  client.matchmaking.search();  // finds a bot, since no other player is online
  ASSERT_TRUE(waitForBattle(device));
  runtime::Random random(/*seed=*/7);
  playAtRandom(device, random, /*taps=*/200);  // some turns, which the server has to answer, too
  ASSERT_TRUE(client.battles.running());
  winDuel();
  EXPECT_TRUE(waitUntil([&] { return user.stats.duel_victories == 1; }));
  EXPECT_FALSE(user.firstDuelVictoryRewardAvailable())
      << "the reward for the day's first victory should be used up";
  EXPECT_FALSE(dialogIsOpen<Dialog_FatalMsgBox>(device)) << "the session shouldn't end with an error";
}

// Phones report how many pixels of the display are covered at its edges, for instance by a notch: on the
// left, at the top, on the right and at the bottom.
TEST_F(LobbyFixture, lessonsAvoidTheNotch) {
  const int left = 150, top = 20, right = 200, bottom = 40;
  const Record coveredEdges = {left, top, right, bottom};
  Device& phone = startGame("boris", "iOS", {{"iOS_GetSafeAreaInsets", coveredEdges}});
  ASSERT_TRUE(waitUntil([&] { return phone.isLoggedIn() && phone.client->tutorial.stepRuns(); }));
  const runtime::Stage& stage = phone.application->stage;
  const char* tip = "Welcome to your kingdom! Press here: your first battle is waiting.";
  const char* button = "Skip\nthe lesson";
  for (const char* text : {tip, button}) {
    SCOPED_TRACE(text);
    const runtime::TextField* field = findText(stage, text);
    ASSERT_TRUE(field);
    const runtime::Rectangle box = field->parent()->globalBounds();  // the tip or button with this text
    EXPECT_GE(box.x, left);
    EXPECT_GE(box.y, top);
    EXPECT_LE(box.x + box.width, stage.stageWidth() - right);
    EXPECT_LE(box.y + box.height, stage.stageHeight() - bottom);
  }
}

TEST_F(TutorialTest, SkippingTheFirstDuelAlsoEndsItsBattle) {
  tap(client.screens.get<Screen_Lobby>().btn_quick_match);
  ASSERT_TRUE(waitForBattle(device));
  wait(1s);
  tap(*findText(stage, "Skip\nthe lesson"));
  EXPECT_TRUE(waitUntil([&] { return lobbyIsShown(device); }));
}

TEST_F(TutorialTest, TutorialIsOfferedAgainUntilItIsSkipped) {
  closeGame(device);
  Device& secondStart = startAndLogIn("anna");
  EXPECT_EQ(secondStart.client->frame.tutorial, firstDuelLesson);

  skipLesson(secondStart);
  EXPECT_FALSE(secondStart.client->frame.tutorialRuns());
  wait(1s);
  closeGame(secondStart);
  Device& thirdStart = startAndLogIn("anna");
  EXPECT_FALSE(thirdStart.client->frame.tutorialRuns()) << "a skipped lesson shouldn't begin again";
}

}  // namespace
}  // namespace lobby
