#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/board/ui_button.h"
#include "battle/cards/card_cell.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "hud_fixture.h"

namespace battle {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct ButtonTest : HudTest {
  UIButton* add() {
    startBattle();
    auto* button = game().make<UIButton>(640, 360, game().texture("btn_sound"));
    button->callback = [this] { calls.push_back("tap"); };
    return gui().Add(button);
  }
  std::vector<std::string> calls;
};

TEST_F(ButtonTest, buttonReactsToItsReleaseHoweverLongItWasHeld) {
  UIButton* button = add();
  application.stage.press({640, 360});
  runFrame();
  runFrame();
  EXPECT_GT(button->scaleX, 1) << "the button should grow at once";
  application.stage.release({640, 360});
  wait(0.05);
  hold({640, 360}, 3);
  EXPECT_THAT(calls, ElementsAre("tap", "tap"));
  wait(0.3);
  EXPECT_EQ(button->scaleX, 1);
}

TEST_F(ButtonTest, buttonDistinguishesTapsFromLongPresses) {
  add()->delayedCallback = [this] { calls.push_back("long"); };
  hold({640, 360}, 0.1);
  EXPECT_THAT(calls, ElementsAre("tap"));
  hold({640, 360}, 0.5);  // too long for a tap, but too short for a long press
  wait(2);
  EXPECT_THAT(calls, ElementsAre("tap"));
  hold({640, 360}, 1.5);
  EXPECT_THAT(calls, ElementsAre("tap", "long"));
}

// If a finger touches the button at the end of a long frame, the length of that frame must not count as
// pressing.
TEST_F(ButtonTest, longFrameDoesNotTurnATapIntoALongPress) {
  add()->delayedCallback = [this] { calls.push_back("long"); };
  for (const bool down : {true, false}) {
    down ? application.stage.press({640, 360}) : application.stage.release({640, 360});
    clock->advance(300);
    application.turn();
  }
  EXPECT_THAT(calls, ElementsAre("tap"));
}

TEST_F(ButtonTest, triggerButtonSwitchesOnAndOff) {
  UIButton* button = add();
  button->isTrigger = true;
  const auto release = [&](bool byOther = false) {
    button->Released(true, byOther);
    return button->isTriggered;
  };
  EXPECT_TRUE(release());
  EXPECT_FALSE(release());
  EXPECT_TRUE(release());
  EXPECT_EQ(calls.size(), 2u) << "switching off shouldn't call back";
  button->isSwitchable = true;
  EXPECT_TRUE(release());
  EXPECT_FALSE(release(true));
  EXPECT_EQ(calls.size(), 2u);
}

TEST_F(HudTest, tapsOnABlockedButtonDoNotReachTheBoard) {
  startBattle();
  auto& tools = *gui().GetWindow<WindowTools>();
  ASSERT_FALSE(tools.canPass());
  hand().SelectCard(hand().list[0]);

  // Moves the board so that a free cell is behind the dimmed button.
  const runtime::Point pass{640 + 200, 720 - 50};
  CardCell& cell = *game().scene.unitCells[0];
  const auto moveBoard = [&] {
    const runtime::Point behind = pass * (1 / game().scene.zoom);
    cell.setPosition(behind - runtime::Point{double(game().scene.worldX()), double(game().scene.worldY())} *
                                  (1 / game().scene.zoom));
  };
  moveBoard();
  tap(pass);
  EXPECT_EQ(cell.childCard, nullptr);
  EXPECT_TRUE(game().mode->isPlayerTurn);

  gui().CloseWindow<WindowTools>();
  tap(pass);
  EXPECT_NE(cell.childCard, nullptr) << "without the button, the same tap should play the card";
}

// The tool bar

TEST_F(HudTest, toolBarWorksWhileASpecialCardDarkensTheScreen) {
  startBattle();
  const runtime::Point sound = middleOf(gui().GetWindow<WindowTools>()->childAt(3));
  const bool before = game().isSoundsOn();
  gui().DarkenScreen();
  wait(0.5);
  tap(sound);
  EXPECT_NE(game().isSoundsOn(), before);
}

TEST_F(HudTest, passButtonWorksOnceAndOnlyWhenPassingIsAllowed) {
  startBattle();
  auto& tools = *gui().GetWindow<WindowTools>();
  tools.UnblockPass();
  EXPECT_FALSE(tools.canPass());
  game().mode->turnsForPass = 2;
  tools.UnblockPass();
  application.stage.press(middleOf(*hand().list[0]));  // drags a card, which mustn't press the button
  wait(0.1);
  application.stage.move(passButton);
  wait(0.1);
  application.stage.release(passButton);
  wait(0.1);
  EXPECT_TRUE(game().mode->isPlayerTurn);
  tap(passButton);
  EXPECT_FALSE(game().mode->isPlayerTurn);
  EXPECT_FALSE(tools.canPass());
}

TEST_F(HudTest, zoomButtonsAllowOneStepInEachDirectionFromTheFittingZoom) {
  startBattle();
  const double fitting = game().scene.zoom;
  const runtime::Point in{440, 670}, out{540, 670};
  struct Step {
    runtime::Point button;
    double zoom;
  };
  for (const Step& step : {Step{in, 1.5}, {in, 1.5}, {out, 1}, {out, 1 / 1.5}, {out, 1 / 1.5}, {in, 1}}) {
    gui().GetWindow<WindowTools>()->UnblockZoom();  // called by each move of a replay, too
    tap(step.button);
    wait(3);
    EXPECT_NEAR(game().scene.zoom / fitting, step.zoom, 0.01);
  }
}

// Questions

TEST_F(HudTest, resultIsReportedOnceEvenAfterACancelledRetreat) {
  startBattle();
  gui().GetWindow<WindowTools>()->Surrender();
  wait(1.5);
  tap(noButton);
  ASSERT_TRUE(gui().HasWindow<WindowPlask>()) << "the question should still be flying out";
  sentCommands.clear();
  game().mode->Endgame("victory");
  wait(2);
  ASSERT_EQ(gui().GetWindows<WindowPlask>().size(), 1u);
  tap(closeButton);
  wait(10);
  EXPECT_THAT(sentCommands, ElementsAre("localsession.finish"));
}

TEST_F(HudTest, aBattleThatIsWonCantBeGivenUp) {
  startBattle();
  gui().GetWindow<WindowTools>()->Surrender();
  wait(1.5);
  sentCommands.clear();
  game().mode->Endgame("victory");
  tap(yesButton);
  wait(2);
  EXPECT_THAT(sentCommands, testing::Not(testing::Contains("localsession.retreat")));
  EXPECT_EQ(gui().GetWindows<WindowPlask>().size(), 1u) << "only the result should be open";
}

TEST_F(HudTest, playerRetreatsAfterConfirmingTheQuestion) {
  startBattle();
  auto& tools = *gui().GetWindow<WindowTools>();
  tools.Surrender();
  tools.Surrender();  // as if the player had pressed the back key again
  EXPECT_EQ(gui().GetWindows<WindowPlask>().size(), 1u);
  sentCommands.clear();
  wait(1.5);
  tap(yesButton);
  EXPECT_THAT(sentCommands, ElementsAre("localsession.retreat"));
}

TEST_F(HudTest, restartedReplayShowsItsNamesAndEndsWithTheBackKey) {
  session.gameplayImages["my_name"] = std::make_shared<runtime::Picture>(90, 30);
  session.replayContent =
      runtime::share({{"gamestart", {{"nm", {"Ann", "Bob"}}, {"hp", {4, 4}}, {"r", {1, 2}}}},
                      {"p1_init_hand", "c_red_knight,c_blue_titan"},
                      {"p2_init_hand", "c_red_knight,c_blue_titan"},
                      {"p1_init_skills", ""},
                      {"p2_init_skills", ""},
                      {"initial_seed", 5},
                      {"map", "mode_practice"},
                      {"first_turn", 0},
                      {"result", "P1_VICTORY"},
                      {"log", "1,0,skip"}});
  startBattle("replay");
  const runtime::Point play{690, 670}, restart{790, 670};
  tap(play);
  EXPECT_FALSE(game().mode->isPlayerTurn);
  wait(5);
  gui().CloseWindow<WindowPlask>();  // closes the box with the result
  tap(restart);
  wait(1.5);
  tap(yesButton);
  ASSERT_TRUE(waitUntil([this] { return game().mode && game().mode->turnsTotal == 1; }));
  EXPECT_TRUE(game().mode->isPlayerTurn);
  EXPECT_TRUE(dynamic_cast<runtime::Image*>(gui().myName->children().back().get()))
      << "the name should be the lobby's picture";
  sentCommands.clear();
  gui().GetWindow<WindowTools>()->Surrender();
  wait(1.5);
  tap(yesButton);
  EXPECT_THAT(sentCommands, ElementsAre("localsession.finish"));
}

}  // namespace
}  // namespace battle
