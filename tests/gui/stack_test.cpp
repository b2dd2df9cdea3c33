// Dialogs above dialogs.
#include <set>

#include "gui/blocker_widget.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "gui_fixture.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::DoubleNear;
using testing::ElementsAre;

constexpr int dialogLayer = LAYER::GUI_MODAL_DIALOG, tintLayer = LAYER::GUI_MODAL_DIALOG_TINT;

// Shows plain boxes as dialogs. The stage has 800 by 600.
struct Stack : GuiFixture {
  std::shared_ptr<runtime::Container> makeDialog(double width = 400, double height = 200) {
    auto dialog = std::make_shared<runtime::Container>();
    dialog->make<runtime::Shape>().rectangle({0, 0, width, height});
    return dialog;
  }
  // Returns a callback that adds this word to `calls`.
  std::function<void()> record(const std::string& word) {
    return [this, word] { calls += word + " "; };
  }
  // Calls back with the place of each press on the object. Ignored taps don't reach the object.
  [[nodiscard]] runtime::Listener onPress(runtime::DisplayObject& object,
                                          std::function<void(runtime::Point place)> callback) {
    return object.pointer().add([callback](const runtime::PointerEvent& event) {
      if (event.kind == runtime::PointerEvent::press) callback(event.position);
    });
  }
  void showWithoutTransition(DisplayObjectStackController& stack, runtime::Container& dialog) {
    stack.show(dialog, {}, /*timescale=*/0);
  }
  // Advances the game clock, which controls transitions, and draws the transition at that time.
  void continueTransition(DisplayObjectStackController& stack, Seconds time) {
    advanceGameClock(time);
    stack.update();
  }
  // A tap takes 40 ms, in addition to the pause after it.
  void tapAndWait(runtime::Point place, Milliseconds pause) {
    tap(place);
    advanceDeviceClock(pause);
  }

  const std::shared_ptr<runtime::Container> firstDialog = makeDialog(), secondDialog = makeDialog();
  const runtime::Point middleOfStage{400, 300};
  std::string calls;  // the recorded words, in the order of their calls
};

// Each transition calls `on_tick` of the dialog that appears or returns, here once because it takes no time.
TEST_F(Stack, TransitionsWithoutADurationEndImmediately) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*firstDialog, {.onOpen = record("first-open"), .onTick = record("first-tick")});
  stack.show(*secondDialog, {.onOpen = record("second-open"), .onTick = record("second-tick")});
  EXPECT_EQ(calls, "first-tick first-open second-tick second-open ");
  EXPECT_THAT(stack.objectsStack(), ElementsAre(firstDialog.get(), secondDialog.get()));
  EXPECT_FALSE(gui.displayList.has(*firstDialog)) << "a covered dialog isn't displayed";
  EXPECT_EQ(gui.displayList.getZOrder(*secondDialog), dialogLayer);
}

TEST_F(Stack, ReturningDialogCanBeHiddenAtOnce) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*firstDialog, {.onTick = record("first-visible")});
  stack.show(*secondDialog, {});

  calls.clear();
  const auto hideFirstDialog = [&] { stack.hide(record("all-hidden")); };
  stack.hide(/*onFinish=*/hideFirstDialog);  // hides the second dialog, so that the first one returns
  EXPECT_EQ(calls, "first-visible all-hidden ");
  EXPECT_FALSE(stack.on());
  EXPECT_THROW(stack.hide(), runtime::AssertionError) << "no dialog is left";
}

// If they weren't ignored, the second tap of a double tap would hit what is behind a dialog that the first
// tap has closed.
TEST_F(Stack, TapsAreIgnoredRightAfterASuddenChange) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwapWithCentering, /*duration=*/0,
                                     dialogLayer, tintLayer);
  const auto screen = makeDialog();
  gui.displayList.insert(*screen, LAYER::GUI);
  const runtime::Listener dialogPresses = onPress(*firstDialog, [&](runtime::Point) { calls += "dialog "; });
  const runtime::Listener screenPresses = onPress(*screen, [&](runtime::Point) { calls += "screen "; });
  // The dialog is in the middle of the stage, and the screen in its top left corner.
  const runtime::Point onDialog{400, 210}, onScreen{200, 10};

  stack.show(*firstDialog, {.onOpen = record("open")});
  tapAndWait(onDialog, 400ms);  // ignored
  tapAndWait(onDialog, 400ms);
  EXPECT_EQ(calls, "open dialog ") << "only the second tap should count";

  calls.clear();
  stack.hide(record("closed"));
  tapAndWait(onScreen, 400ms);  // ignored
  tapAndWait(onScreen, 400ms);
  EXPECT_EQ(calls, "closed screen ") << "only the second tap should count";
}

// When a tap has changed the screen, players who know the way tap the next control at once. So only taps in
// the same place are ignored, however many there are.
TEST_F(Stack, RepeatedTapsInOnePlaceAreIgnored) {
  gui.displayList.insert(*firstDialog, LAYER::GUI);
  std::vector<double> acceptedTaps;  // the x coordinate of each tap that wasn't ignored
  const runtime::Listener listener = onPress(*firstDialog, [&](runtime::Point place) {
    acceptedTaps.push_back(place.x);
    gui.taps.pauseRepeated();  // as if each tap changed the screen
  });

  for (const double x : {10, 11, 12, 13, 14}) tapAndWait({x, 100}, 300ms);
  EXPECT_THAT(acceptedTaps, ElementsAre(10)) << "the other taps were almost in the same place";

  acceptedTaps.clear();
  for (const double x : {100, 200, 100, 200}) tapAndWait({x, 100}, 100ms);
  EXPECT_THAT(acceptedTaps, ElementsAre(100, 200, 100, 200)) << "each tap was far from the one before it";
}

// `pause` ignores all taps for almost 400 ms. If the player taps the same place as before the pause
// again, this prolongs the pause, but only for that place.
TEST_F(Stack, RepeatedTapsDontProlongThePauseForOtherPlaces) {
  gui.displayList.insert(*firstDialog, LAYER::GUI);
  int acceptedTaps = 0;
  const runtime::Listener listener = onPress(*firstDialog, [&](runtime::Point) { ++acceptedTaps; });
  const auto tryToTap = [&](runtime::Point place) {  // returns false if the tap is ignored
    acceptedTaps = 0;
    tap(place);
    return acceptedTaps == 1;
  };
  const runtime::Point samePlace{10, 100}, elsewhere{200, 100};
  EXPECT_TRUE(tryToTap(samePlace));

  gui.taps.pause();
  EXPECT_FALSE(tryToTap(elsewhere));
  advanceDeviceClock(200ms);
  EXPECT_FALSE(tryToTap(samePlace)) << "this should prolong the pause";

  advanceDeviceClock(200ms);
  EXPECT_TRUE(tryToTap(elsewhere)) << "the first 400 ms are over";
  EXPECT_FALSE(tryToTap(samePlace)) << "the pause should last longer here";
  advanceDeviceClock(400ms);
  EXPECT_TRUE(tryToTap(samePlace));
}

// On a slow phone, the player may tap again before the effect of the first tap is visible. So repeated taps
// are ignored until 350 ms after the change was drawn, not after the first tap.
TEST_F(Stack, RepeatedTapsAreIgnoredUntilShortlyAfterTheChangeWasDrawn) {
  gui.displayList.insert(*firstDialog, LAYER::GUI);
  int purchases = 0;
  const runtime::Listener listener = onPress(*firstDialog, [&](runtime::Point) {
    ++purchases;
    gui.taps.pauseRepeated();
  });
  const auto runSlowFrame = [&] {
    advanceDeviceClock(200ms);
    application.turn();
  };
  const auto tapSlowly = [&] {
    application.stage.press({50, 50});
    runSlowFrame();
    application.stage.release({50, 50});
    runSlowFrame();
  };

  tapSlowly();  // buys something in a frame that is visible 200 ms later
  tapSlowly();  // reaches the game 400 ms after the purchase
  EXPECT_EQ(purchases, 1) << "the purchase has only been visible for 200 ms";

  advanceDeviceClock(600ms);
  tapSlowly();
  EXPECT_EQ(purchases, 2);
}

// Each change pauses taps for almost 400 ms. Taps on a button during this time prolong the pause, except on
// close buttons, so that a player who taps three times a second can close one dialog after another.
TEST_F(Stack, RepeatedTapsOnACloseButtonCloseSeveralDialogs) {
  const auto dialog = std::make_shared<gui::Symbol>(gui, "asset_dlg_msgbox_default");
  gui.displayList.insert(*dialog, LAYER::GUI);
  gui::Button& closeButton = dialog->child("btn_close");  // close buttons are recognised by this name
  int closedDialogs = 0;
  closeButton.onClick([&] {
    ++closedDialogs;
    gui.taps.pause();  // as if the next dialog had appeared, whose button is in the same place
  });

  const Milliseconds durationOfTap = 40ms, thirdOfASecond = 333ms;
  for (int tapNumber = 1; tapNumber <= 6; ++tapNumber) {
    tap(closeButton);
    advanceDeviceClock(thirdOfASecond - durationOfTap);
  }
  EXPECT_EQ(closedDialogs, 6 / 2) << "only every second tap should be ignored";
}

// Taps are ignored for a moment after a transition that took less than 400 ms of real time. This happens
// after standby: transitions run on the game clock, which then runs fast.
TEST_F(Stack, TapsAreIgnoredAfterATransitionThatWasShortInRealTime) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/0.7, dialogLayer, tintLayer);
  const auto endTransitionAfter = [&](Milliseconds realTime) {
    advanceDeviceClock(realTime);
    continueTransition(stack, 0.7s);
  };

  stack.show(*firstDialog, {});
  endTransitionAfter(20ms);
  EXPECT_TRUE(gui.taps.ignores(middleOfStage));
  runFrames(30);  // in this time, the pause ends

  stack.hide();
  endTransitionAfter(700ms);
  EXPECT_FALSE(gui.taps.ignores(middleOfStage));
}

// When a transition removes a dialog from under the pointer, listeners are notified that the pointer has left
// it. They may ask which dialog is on top.
TEST_F(Stack, TopElementIsKnownEvenDuringTransitions) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  std::set<DisplayObjectStackController::Element*> reported;  // the top element during each pointer event
  const runtime::Listener listener = application.stage.pointerFilter.add(
      [&](const runtime::PointerEvent&) { reported.insert(stack.objectOnTop()); });
  showWithoutTransition(stack, *firstDialog);
  movePointer(middleOfStage);  // onto the first dialog

  reported.clear();
  stack.show(*secondDialog, {});
  continueTransition(stack, 1s);  // removes the first dialog
  EXPECT_THAT(reported, ElementsAre(secondDialog.get()));

  movePointer(middleOfStage);  // the pointer only notices the second dialog when it moves
  reported.clear();
  stack.hide();
  continueTransition(stack, 1s);  // removes the second dialog
  EXPECT_THAT(reported, ElementsAre(firstDialog.get()));
}

TEST_F(Stack, AppearingDialogsFadeInAndShrinkToTheirSize) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  stack.show(*firstDialog, {});
  EXPECT_EQ(firstDialog->alpha, 0);
  EXPECT_DOUBLE_EQ(firstDialog->scaleX, 1.35) << "it should begin 35% larger than it is";

  continueTransition(stack, 0.4s);
  EXPECT_EQ(firstDialog->scaleX, 1) << "the zoom takes less than 0.4 s";
  EXPECT_EQ(firstDialog->globalBounds().center(), middleOfStage);
  EXPECT_THAT(firstDialog->alpha, DoubleNear(0.8, 1e-6))
      << "it should fade in for a second, quickly at first, on a circular curve";
}

TEST_F(Stack, DialogCanBeUsedWhenItHasFullyAppeared) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  stack.show(*firstDialog, {.onOpen = record("shown")});
  stack.waitInterstateFinish(record("transition-ended"));
  EXPECT_FALSE(firstDialog->touchableChildren) << "its controls shouldn't react yet";
  EXPECT_EQ(stack.objectOnTop(), firstDialog.get()) << "it will be on top";
  EXPECT_THAT(stack.objectsStack(), ElementsAre()) << "it hasn't fully appeared yet";

  continueTransition(stack, 1.1s);
  EXPECT_EQ(calls, "shown transition-ended ");
  EXPECT_TRUE(firstDialog->touchableChildren);
}

// The game clock is set back if the server's clock was ahead.
TEST_F(Stack, DialogAppearsInTimeEvenIfTheClockIsSetBack) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  stack.show(*firstDialog, {});
  continueTransition(stack, -1h);
  continueTransition(stack, 1.1s);
  EXPECT_TRUE(firstDialog->touchableChildren);
}

// Despite its name, the effect `fade` also moves and scales dialogs. A covered dialog slides quickly at
// first, and is invisible at the end of the transition.
TEST_F(Stack, CoveredDialogSlidesIntoTheTopLeftCornerAndComesBack) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  showWithoutTransition(stack, *firstDialog);

  stack.show(*secondDialog, {});
  continueTransition(stack, 0.5s);  // half of the transition
  EXPECT_LT(firstDialog->scaleX, 0.3) << "it should shrink";
  EXPECT_LT(firstDialog->x, 20) << "it should be close to the stage's left edge";
  EXPECT_LT(firstDialog->y, 20) << "it should be close to the stage's upper edge";
  EXPECT_GT(gui.displayList.getZOrder(*secondDialog), gui.displayList.getZOrder(*firstDialog))
      << "the new dialog should be above the one that it covers";
  continueTransition(stack, 0.5s);  // the transition ends

  stack.hide();
  EXPECT_FALSE(stack.hasObject(*secondDialog));
  EXPECT_GT(gui.displayList.getZOrder(*firstDialog), gui.displayList.getZOrder(*secondDialog))
      << "the returning dialog should be above the one that disappears";
  continueTransition(stack, 1s);
  EXPECT_EQ(firstDialog->alpha, 1);
  EXPECT_EQ(firstDialog->globalBounds().center(), middleOfStage);
}

TEST_F(Stack, BackgroundIsDarkWhileADialogIsShown) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  const auto& background = static_cast<BlockerWidget&>(*gui.displayList.getAtZOrder(tintLayer));
  EXPECT_FALSE(background.visible);

  stack.show(*firstDialog, {});
  EXPECT_TRUE(background.visible);
  continueTransition(stack, 0.4s);
  const runtime::DisplayObject& darkArea = background.childAt(0);
  EXPECT_EQ(darkArea.alpha, 12. / 32) << "it should be 40% dark, rounded down to a step of 1/32";
  continueTransition(stack, 0.6s);  // the transition ends
  stack.onResize(1600, 1200);
  EXPECT_EQ(background.width(), 1600) << "it should cover the resized stage";

  stack.hide();
  EXPECT_EQ(stack.objectOnTop(), nullptr);
  EXPECT_TRUE(stack.on()) << "the dialog is still disappearing";
  continueTransition(stack, 1.1s);
  EXPECT_FALSE(stack.on());
  EXPECT_FALSE(background.visible);
}

// On a stage of 1920 by 1080 or more, it would be slow to draw the content in each frame of a transition. So
// a picture of the stage fades in above the content, replaces it while the background gets dark, and fades
// out at the end of the transition.
TEST_F(Stack, PictureReplacesTheContentOfALargeStageWhileADialogAppears) {
  application.stage.resize(1920, 1080);
  const auto content = makeDialog();
  const int contentLayer = 5;
  gui.displayList.insert(*content, contentLayer);
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer,
                                     contentLayer);
  const auto& background = static_cast<BlockerWidget&>(*gui.displayList.getAtZOrder(tintLayer));

  stack.show(*firstDialog, {});
  const runtime::DisplayObject &picture = background.childAt(0), &darkness = background.childAt(1);
  EXPECT_EQ(picture.width(), 1920);
  EXPECT_EQ(picture.alpha, 0);
  EXPECT_EQ(darkness.alpha, 0);
  EXPECT_TRUE(content->visible);

  continueTransition(stack, 0.5s);  // half of the transition
  EXPECT_EQ(picture.alpha, 1);
  EXPECT_EQ(darkness.alpha, 0.5);
  EXPECT_FALSE(content->visible);

  continueTransition(stack, 0.5s);  // the end of the transition
  EXPECT_EQ(picture.alpha, 0);
  EXPECT_EQ(darkness.alpha, 1);
  EXPECT_TRUE(content->visible);
}

TEST_F(Stack, DialogsAreScaledToFitTheStage) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwapWithCentering, /*duration=*/0,
                                     dialogLayer);
  const double stageWidth = 800, dialogWidth = 400;
  stack.setGlobalScale(2);
  stack.show(*firstDialog, {});
  EXPECT_DOUBLE_EQ(firstDialog->scaleX, 0.85 * stageWidth / dialogWidth)
      << "a dialog may take up 85% of the stage's width";
  stack.setGlobalScale(0.5);
  EXPECT_EQ(firstDialog->scaleX, 0.5) << "a smaller dialog should be as large as requested";

  const auto wideDialog = makeDialog(/*width=*/1000, /*height=*/100);
  stack.show(*wideDialog, {});
  EXPECT_EQ(wideDialog->scaleX, 0.5) << "the scale should also apply to later dialogs, and this one fits";
  EXPECT_EQ(wideDialog->globalBounds().center(), middleOfStage);
}

// The first dialog has a button that fills it. All callbacks of each showing of this dialog are recorded.
struct DialogWithAButton : Stack {
  DialogWithAButton() {
    button->rectangle({0, 0, 400, 200});
    firstDialog->addChild(button);
  }
  // Returns callbacks that add words such as "filled-upper" to `calls`, if the showing is called "upper".
  DisplayObjectStackController::ViewCallbacks callbacksOf(const std::string& showing) {
    return {.fill = record("filled-" + showing),
            .onEnd = record("ended-" + showing),
            .onClosed = {{guard, record("closed-" + showing)}},
            .clicks = {{button.get(), record("clicked-" + showing)}}};
  }
  void tapButton() { tap(*button); }

  const std::shared_ptr<runtime::Shape> button = std::make_shared<runtime::Shape>();
  const std::shared_ptr<runtime::Done::Guard> guard =
      std::make_shared<runtime::Done::Guard>(application.errors);
};

TEST_F(DialogWithAButton, ClosingDialogsIgnoreClicks) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer);
  stack.show(*firstDialog, {.clicks = {{button.get(), record("clicked")}}});
  continueTransition(stack, 1s);
  tapButton();
  EXPECT_EQ(calls, "clicked ");

  stack.hide();  // takes a second
  tapButton();
  EXPECT_EQ(calls, "clicked ") << "the dialog is disappearing";
}

TEST_F(DialogWithAButton, ClickHandlerCanBeCalledWithoutATap) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*firstDialog, {.clicks = {{button.get(), record("clicked")}}});
  const ClickHandler& handler = *stack.findClickHandler(*button);
  handler();
  EXPECT_EQ(calls, "clicked ");
}

// The same dialog is shown, covered by another one, and shown again above that.
TEST_F(DialogWithAButton, DialogShownTwiceHasSeparateCallbacks) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*firstDialog, callbacksOf("lower"));
  stack.show(*secondDialog, {});
  stack.show(*firstDialog, callbacksOf("upper"));
  tapButton();
  EXPECT_EQ(calls, "filled-lower filled-upper clicked-upper ");

  calls.clear();
  stack.hide();
  EXPECT_EQ(calls, "ended-upper closed-upper ");

  calls.clear();
  stack.hide();  // hides the second dialog, so that the first one returns
  tapButton();
  EXPECT_EQ(calls, "filled-lower clicked-lower ");

  calls.clear();
  stack.hide();
  tapButton();
  EXPECT_EQ(calls, "ended-lower closed-lower ") << "a hidden button can't be clicked";
}

// The same dialog is shown, covered by another one, and shown again above that. Then the other dialog is
// removed from between the two.
TEST_F(DialogWithAButton, DialogStaysVisibleIfItReturnsFromBelowItself) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*firstDialog, callbacksOf("lower"));
  stack.show(*secondDialog, {.onClosed = {{guard, record("closed-other")}}});
  stack.show(*firstDialog, callbacksOf("upper"));
  calls.clear();
  stack.endCovered(*secondDialog);
  EXPECT_EQ(calls, "closed-other ");

  calls.clear();
  stack.hide(record("hidden"));
  EXPECT_EQ(calls, "ended-upper filled-lower hidden closed-upper ")
      << "the lower one should return before the upper one is reported as closed";
  EXPECT_TRUE(gui.displayList.has(*firstDialog));
  calls.clear();
  tapButton();
  EXPECT_EQ(calls, "clicked-lower ");

  calls.clear();
  stack.hide();
  tapButton();
  EXPECT_EQ(calls, "ended-lower closed-lower ") << "a hidden button can't be clicked";
}

// `replace` changes the callbacks of a visible dialog, for example to show something else in it. The old ones
// end, but are still notified when the dialog closes. Here, the same dialog is also covered further down,
// with callbacks that stay.
TEST_F(DialogWithAButton, ReplacingTheCallbacksOfADialogDoesNotCloseIt) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*firstDialog, callbacksOf("lower"));
  stack.show(*secondDialog, {});
  stack.show(*firstDialog, callbacksOf("old"));
  calls.clear();
  stack.replace(callbacksOf("new"));
  tapButton();
  EXPECT_EQ(calls, "ended-old filled-new clicked-new ");

  calls.clear();
  stack.hide();
  EXPECT_EQ(calls, "ended-new closed-new closed-old ");

  calls.clear();
  stack.hide();  // hides the second dialog, so that the first one returns
  stack.hide();
  EXPECT_EQ(calls, "filled-lower ended-lower closed-lower ");
}

TEST_F(Stack, ShowingADialogDuringATransitionThrows) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer);
  stack.show(*firstDialog, {.onOpen = record("shown")});  // takes a second
  EXPECT_THROW(stack.show(*secondDialog, {.onOpen = record("second")}), runtime::AssertionError);
  continueTransition(stack, 5s);
  EXPECT_EQ(calls, "shown ") << "only the first dialog should have appeared";
}

TEST_F(Stack, EmptyCallbackCancelsWaitingForATransition) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer);
  stack.show(*firstDialog, {.onOpen = record("shown")});
  stack.waitInterstateFinish(record("cancelled"));
  stack.waitInterstateFinish({});
  continueTransition(stack, 5s);
  EXPECT_EQ(calls, "shown ");
}

}  // namespace
