#include <nlohmann/json.hpp>

#include "battle/board/scene.h"
#include "battle/board/ui_button.h"
#include "battle/cards/card_cell.h"
#include "battle/hud/side_status.h"
#include "battle/hud/ui_cards_hub.h"
#include "hud_fixture.h"
#include "tests/shown.h"

namespace battle {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A button in the middle of the screen
struct ButtonTest : HudTest {
  static constexpr runtime::Point place{640, 360};
  std::vector<std::string> calls;  // of the button's callbacks: "tap" or "long press"

  UIButton* addButton() {
    startBattle();
    auto* button = game().make<UIButton>(place.x, place.y, game().texture("btn_sound"));
    button->callback = [this] { calls.push_back("tap"); };
    return gui().Add(button);
  }
  UIButton* addButtonWithLongPress() {
    UIButton* button = addButton();
    button->delayedCallback = [this] { calls.push_back("long press"); };
    return button;
  }
};

TEST_F(ButtonTest, buttonReactsToItsReleaseHoweverLongItWasHeld) {
  UIButton* button = addButton();
  application.stage.press(place);
  runFrame();
  runFrame();
  EXPECT_GT(button->scaleX, 1) << "the button should grow at once";
  application.stage.release(place);
  wait(0.05);

  hold(place, /*seconds=*/3);
  EXPECT_THAT(calls, ElementsAre("tap", "tap"));
  wait(0.3);
  EXPECT_EQ(button->scaleX, 1) << "the button should have its usual size again";
}

TEST_F(ButtonTest, buttonDistinguishesTapsFromLongPresses) {
  addButtonWithLongPress();
  hold(place, /*seconds=*/0.1);
  EXPECT_THAT(calls, ElementsAre("tap"));

  hold(place, /*seconds=*/0.5);  // too long for a tap, but too short for a long press
  wait(2);
  EXPECT_THAT(calls, ElementsAre("tap"));

  hold(place, /*seconds=*/1.5);
  EXPECT_THAT(calls, ElementsAre("tap", "long press"));
}

// A tap takes 200 ms at most. On a slow phone, a single frame may take longer than that. If the game notices
// the press in one frame and the release in the next, it can't know how short the tap was, so it should
// count.
TEST_F(ButtonTest, longFrameDoesNotTurnATapIntoALongPress) {
  addButtonWithLongPress();
  const double slowFrame = 300;  // milliseconds
  application.stage.press(place);
  runFrame(slowFrame);
  application.stage.release(place);
  runFrame(slowFrame);
  EXPECT_THAT(calls, ElementsAre("tap"));
}

TEST_F(ButtonTest, triggerButtonSwitchesOnAndOff) {
  UIButton* button = addButton();
  button->isTrigger = true;  // makes it an on-off switch
  button->Released();        // has the same effect as a tap
  EXPECT_TRUE(button->isTriggered);
  button->Released();
  EXPECT_FALSE(button->isTriggered);
  button->Released();
  EXPECT_TRUE(button->isTriggered);
  EXPECT_EQ(calls.size(), 2u) << "switching off shouldn't call back";
}

TEST_F(ButtonTest, radioButtonIsOnlySwitchedOffByAnotherButton) {
  UIButton* button = addButton();
  button->isTrigger = true;
  button->isSwitchable = true;  // makes it a radio button instead of an on-off switch
  button->Released();           // has the same effect as a tap
  EXPECT_TRUE(button->isTriggered);
  EXPECT_EQ(calls.size(), 1u);

  button->Released();
  EXPECT_TRUE(button->isTriggered) << "a second tap shouldn't switch it off";
  button->Released(/*callCallback=*/true, /*byOtherButton=*/true);
  EXPECT_FALSE(button->isTriggered);
  EXPECT_EQ(calls.size(), 1u) << "only switching it on should call back";
}

// The player has selected a card, and the dimmed pass button covers a free cell for it.
TEST_F(HudTest, tapsOnABlockedButtonDoNotReachTheBoard) {
  startBattle();
  ASSERT_FALSE(toolBar().canPass()) << "the pass button should be blocked";
  hand().SelectCard(hand().list()[0]);
  CardCell& cell = *game().scene.unitCells[0];
  cell.setPosition(game().scene.toWorld(passButton));

  tap(passButton);
  EXPECT_EQ(cell.childCard, nullptr) << "the card shouldn't be played";
  EXPECT_TRUE(game().mode->isPlayerTurn);

  gui().CloseWindow<WindowTools>();
  tap(passButton);
  EXPECT_NE(cell.childCard, nullptr) << "without the button, the same tap should play the card";
}

// The tool bar

TEST_F(HudTest, toolBarWorksWhileASpecialCardDarkensTheScreen) {
  startBattle();
  const int indexOfSound = 3;  // after the two zoom buttons and the retreat button
  const runtime::Point soundButton = middleOf(toolBar().childAt(indexOfSound));
  const bool wasSoundOn = game().isSoundsOn();

  gui().DarkenScreen();
  wait(0.5);
  tap(soundButton);
  EXPECT_NE(game().isSoundsOn(), wasSoundOn) << "the button should have switched the sound";
  EXPECT_EQ(lobby.sound_on(), game().isSoundsOn()) << "the lobby should save the setting";
  const bool buttonShowsSilence = findImage(game().texture("btn_sound_off"), toolBar());
  EXPECT_EQ(buttonShowsSilence, !game().isSoundsOn());
}

TEST_F(HudTest, passButtonWorksOnceAndOnlyWhenPassingIsAllowed) {
  startBattle();
  toolBar().UnblockPass();
  EXPECT_FALSE(toolBar().canPass()) << "passing should only be allowed after some turns";

  allowPassing();
  const runtime::Image* backgroundOfNotice = findImage(game().texture("timer_field"), toolBar());
  ASSERT_TRUE(backgroundOfNotice) << "a notice should point out that passing is possible now";
  const runtime::Container& notice = *backgroundOfNotice->parent();
  EXPECT_EQ(notice.width(), backgroundOfNotice->width()) << "the words should fit on the background";
  tap(passButton);
  EXPECT_FALSE(game().mode->isPlayerTurn);
  EXPECT_FALSE(toolBar().canPass());

  const auto canPlayerMove = [this] { return game().mode->isPlayerTurn && !hand().isBlocked(); };
  ASSERT_TRUE(waitUntil(canPlayerMove));
  EXPECT_FALSE(toolBar().canPass()) << "the player shouldn't be able to pass every turn";
}

TEST_F(HudTest, draggingACardOntoThePassButtonDoesNotPass) {
  startBattle();
  allowPassing();
  drag(middleOf(*hand().list()[0]), passButton);
  wait(0.1);
  EXPECT_TRUE(game().mode->isPlayerTurn);
}

// At first, the zoom fits the board into the screen. A step is a factor of 1.5.
TEST_F(HudTest, zoomButtonsAllowOneStepInEachDirectionFromTheFittingZoom) {
  startBattle();
  const double fittingZoom = game().scene.zoom;
  const runtime::Point zoomInButton{440, 670}, zoomOutButton{540, 670};
  const double near = 1.5, fitting = 1, far = 1 / 1.5;  // relative to the fitting zoom
  const struct {
    runtime::Point tappedButton;
    double expectedZoom;
    const char* reason;
  } steps[] = {{zoomInButton, near, "one step is allowed"},
               {zoomInButton, near, "a second step isn't allowed"},
               {zoomOutButton, fitting, "this undoes the first step"},
               {zoomOutButton, far, "one step is allowed"},
               {zoomOutButton, far, "a second step isn't allowed"},
               {zoomInButton, fitting, "this undoes the first step"}};
  for (const auto& [tappedButton, expectedZoom, reason] : steps) {
    toolBar().UnblockZoom();  // called by each move of a replay; it should never allow a second step
    tap(tappedButton);
    wait(3);
    EXPECT_NEAR(game().scene.zoom / fittingZoom, expectedZoom, 0.01) << reason;
  }
}

// Questions

// The player has just cancelled a retreat when the battle ends.
TEST_F(HudTest, resultIsReportedOnceEvenAfterACancelledRetreat) {
  startBattle();
  askWhetherToRetreat();
  tap(noButton);
  ASSERT_TRUE(gui().HasWindow<WindowPlask>()) << "the question should still be flying out";

  sentCommands.clear();
  game().mode->Endgame("victory");
  game().mode->Endgame("defeat");  // a second reason to end, which comes too late
  wait(2);
  ASSERT_EQ(numMessageBoxes(), 1) << "only the result should be open";
  tap(closeButton);
  wait(10);
  EXPECT_THAT(sentCommands, ElementsAre("localsession.finish"));
}

// The battle is won while the player is asked whether to retreat.
TEST_F(HudTest, aBattleThatIsWonCantBeGivenUp) {
  startBattle();
  askWhetherToRetreat();
  sentCommands.clear();

  game().mode->Endgame("victory");
  tap(yesButton);
  wait(2);
  EXPECT_THAT(sentCommands, testing::Not(testing::Contains("localsession.retreat")));
  EXPECT_EQ(numMessageBoxes(), 1) << "only the result should be open";
}

TEST_F(HudTest, playerRetreatsAfterConfirmingTheQuestion) {
  startBattle();
  toolBar().Surrender();  // opens the question whether to retreat
  toolBar().Surrender();  // as if the player had pressed the back key again
  EXPECT_EQ(numMessageBoxes(), 1) << "there should be only one question";

  sentCommands.clear();
  wait(1.5);
  tap(yesButton);
  EXPECT_THAT(sentCommands, ElementsAre("localsession.retreat"));
}

// The server only ends the duel for the opponent if this player retreats.
TEST_F(HudTest, playerWhoLeavesWhileTheOpponentIsLoadingRetreats) {
  lobby.isOpponentReady = false;
  openBattle("pvp");
  sentCommands.clear();
  wait(5);  // the button to leave appears after 4 seconds
  tap(closeButton);
  EXPECT_THAT(sentCommands, ElementsAre("multiplayerpvp.retreat", "multiplayerpvp.finish"));
}

// Replays

// A replay with a single move: the player skips the first turn.
struct ReplayTest : HudTest {
  ReplayTest() {
    const runtime::Record start{
        {"nm", {"Ann", "Bob"}}, {"hp", {4, 4}}, {"r", {1, 2}}};  // names, health, ratings
    session.replayContent = runtime::share({{"gamestart", start},
                                            {"p1_init_hand", "c_red_knight,c_blue_titan"},
                                            {"p2_init_hand", "c_red_knight,c_blue_titan"},
                                            {"p1_init_skills", ""},
                                            {"p2_init_skills", ""},
                                            {"initial_seed", 5},
                                            {"map", "mode_practice"},
                                            {"first_turn", 0},
                                            {"result", "P1_VICTORY"},
                                            {"log", "1,0,skip"}});  // turn 1, side 0
  }
  void tapPlayButton() { tap({690, 670}); }
  void waitForResultAndCloseIt() {
    wait(5);
    gui().CloseWindow<WindowPlask>();
  }
  // Restarts the replay, and waits until its first turn has begun again.
  void restart() {
    const runtime::Point restartButton{790, 670};
    tap(restartButton);
    EXPECT_THAT(textsIn(gui()), testing::HasSubstr("DO YOU REALLY WANT TO RESTART?"));
    wait(1.5);
    tap(yesButton);
    ASSERT_TRUE(waitUntil([this] { return game().mode && game().mode->turnsTotal == 1; }));
  }
};

// The replay has a single move: the player's time runs out, so the first turn is skipped.
TEST_F(ReplayTest, replayCanBeRestartedAfterItsEnd) {
  startBattle("replay");
  tapPlayButton();
  EXPECT_FALSE(game().mode->isPlayerTurn) << "the first turn should have been skipped";
  waitForResultAndCloseIt();

  restart();
  EXPECT_TRUE(game().mode->isPlayerTurn);
}

// The lobby draws the names of players as pictures.
TEST_F(ReplayTest, restartedReplayShowsTheNamesOfPlayers) {
  session.gameplayImages["my_name"] = std::make_shared<runtime::Picture>(90, 30);
  startBattle("replay");
  tapPlayButton();
  waitForResultAndCloseIt();
  restart();
  const runtime::DisplayObject& name = *gui().myName()->children().back();  // in front of its background
  EXPECT_TRUE(dynamic_cast<const runtime::Image*>(&name)) << "the name should be the lobby's picture";
}

TEST_F(ReplayTest, backKeyEndsARestartedReplayAfterAQuestion) {
  startBattle("replay");
  tapPlayButton();
  waitForResultAndCloseIt();
  restart();
  sentCommands.clear();
  toolBar().Surrender();  // called for the back key
  wait(1.5);
  EXPECT_THAT(sentCommands, IsEmpty());
  tap(yesButton);
  EXPECT_THAT(sentCommands, ElementsAre("localsession.finish"));
}

}  // namespace
}  // namespace battle
