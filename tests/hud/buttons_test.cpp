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
    startTurn();
    auto* button = game().make<UIButton>(640, 360, game().texture("btn_sound"));
    button->callback = [this] { calls.push_back("tap"); };
    return gui().Add(button);
  }
  std::vector<std::string> calls;
};

TEST_F(ButtonTest, buttonReactsToItsReleaseHoweverLongItWasHeld) {
  UIButton* button = add();
  application.stage.press({640, 360});
  turn();
  turn();
  EXPECT_GT(button->scaleX, 1) << "the button should grow at once";
  application.stage.release({640, 360});
  run(0.05);
  tap({640, 360}, 3);
  EXPECT_THAT(calls, ElementsAre("tap", "tap"));
  run(0.3);
  EXPECT_EQ(button->scaleX, 1);
}

TEST_F(ButtonTest, buttonDistinguishesTapsFromLongPresses) {
  add()->delayedCallback = [this] { calls.push_back("long"); };
  tap({640, 360}, 0.1);
  EXPECT_THAT(calls, ElementsAre("tap"));
  tap({640, 360}, 0.5);  // too long for a tap, but too short for a long press
  run(2);
  EXPECT_THAT(calls, ElementsAre("tap"));
  tap({640, 360}, 1.5);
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
  startTurn();
  auto& tools = *gui().GetWindow<WindowTools>();
  ASSERT_FALSE(tools.canPass());
  gui().myHub->SelectCard(gui().myHub->list[0]);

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
  startTurn();
  const runtime::Point sound = middleOf(gui().GetWindow<WindowTools>()->childAt(3));
  const bool before = game().isSoundsOn();
  gui().DarkenScreen();
  run(0.5);
  tap(sound);
  EXPECT_NE(game().isSoundsOn(), before);
}

TEST_F(HudTest, passButtonWorksOnceAndOnlyWhenPassingIsAllowed) {
  startTurn();
  auto& tools = *gui().GetWindow<WindowTools>();
  tools.UnblockPass();
  EXPECT_FALSE(tools.canPass());
  game().mode->turnsForPass = 2;
  tools.UnblockPass();
  application.stage.press(middleOf(*gui().myHub->list[0]));  // drags a card, which mustn't press the button
  run(0.1);
  application.stage.move({840, 670});
  run(0.1);
  application.stage.release({840, 670});
  run(0.1);
  EXPECT_TRUE(game().mode->isPlayerTurn);
  tap({840, 670});
  EXPECT_FALSE(game().mode->isPlayerTurn);
  EXPECT_FALSE(tools.canPass());
}

TEST_F(HudTest, zoomButtonsAllowOneStepInEachDirectionFromTheFittingZoom) {
  startTurn();
  const double fitting = game().scene.zoom;
  const runtime::Point in{440, 670}, out{540, 670};
  struct Step {
    runtime::Point button;
    double zoom;
  };
  for (const Step& step : {Step{in, 1.5}, {in, 1.5}, {out, 1}, {out, 1 / 1.5}, {out, 1 / 1.5}, {in, 1}}) {
    gui().GetWindow<WindowTools>()->UnblockZoom();  // called by each move of a replay, too
    tap(step.button);
    run(3);
    EXPECT_NEAR(game().scene.zoom / fitting, step.zoom, 0.01);
  }
}

// Questions

TEST_F(HudTest, resultIsReportedOnceEvenAfterACancelledRetreat) {
  startTurn();
  gui().GetWindow<WindowTools>()->Surrender();
  run(1.5);
  tap({770, 550});  // the No button
  ASSERT_TRUE(gui().HasWindow<WindowPlask>()) << "the question should still be flying out";
  commands.clear();
  game().mode->Endgame("victory");
  run(2);
  ASSERT_EQ(gui().GetWindows<WindowPlask>().size(), 1u);
  tap({640, 550});
  run(10);
  EXPECT_THAT(commands, ElementsAre("localsession.finish"));
}

TEST_F(HudTest, aBattleThatIsWonCantBeGivenUp) {
  startTurn();
  gui().GetWindow<WindowTools>()->Surrender();
  run(1.5);
  commands.clear();
  game().mode->Endgame("victory");
  tap({510, 550});  // the Yes button
  run(2);
  EXPECT_THAT(commands, testing::Not(testing::Contains("localsession.retreat")));
  EXPECT_EQ(gui().GetWindows<WindowPlask>().size(), 1u) << "only the result should be open";
}

TEST_F(HudTest, playerRetreatsAfterConfirmingTheQuestion) {
  startTurn();
  auto& tools = *gui().GetWindow<WindowTools>();
  tools.Surrender();
  tools.Surrender();  // as if the player had pressed the back key again
  EXPECT_EQ(gui().GetWindows<WindowPlask>().size(), 1u);
  commands.clear();
  run(1.5);
  tap({510, 550});
  EXPECT_THAT(commands, ElementsAre("localsession.retreat"));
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
  startTurn("replay");
  const runtime::Point play{690, 670}, restart{790, 670}, yes{510, 550};
  tap(play);
  EXPECT_FALSE(game().mode->isPlayerTurn);
  run(5);
  gui().CloseWindow<WindowPlask>();  // closes the box with the result
  tap(restart);
  run(1.5);
  tap(yes);
  ASSERT_TRUE(until([this] { return game().mode && game().mode->turnsTotal == 1; }));
  EXPECT_TRUE(game().mode->isPlayerTurn);
  EXPECT_TRUE(dynamic_cast<runtime::Image*>(gui().myName->children().back().get()))
      << "the name should be the lobby's picture";
  commands.clear();
  gui().GetWindow<WindowTools>()->Surrender();
  run(1.5);
  tap(yes);
  EXPECT_THAT(commands, ElementsAre("localsession.finish"));
}

}  // namespace
}  // namespace battle
