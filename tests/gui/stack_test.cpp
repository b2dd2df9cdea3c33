// Dialogs above dialogs.
#include "gui/blocker_widget.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "gui_fixture.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::Contains;
using testing::DoubleNear;
using testing::Each;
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
  // Advances the game clock, which controls transitions.
  void updateAfter(Seconds time, DisplayObjectStackController& stack) {
    advanceGameClock(time);
    stack.update();
  }
  // A tap takes 40 ms, in addition to the pause after it.
  void tapAndWait(runtime::Point place, Milliseconds pause) {
    tap(place);
    advanceDeviceClock(pause);
  }

  const std::shared_ptr<runtime::Container> first = makeDialog(), second = makeDialog();
  const runtime::Point middleOfStage{400, 300};
  std::string calls;
};

// Each transition calls `on_tick` of the dialog that appears or returns, here once because it takes no time.
TEST_F(Stack, TransitionsWithoutADurationEndImmediately) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  stack.show(*first, {.on_open = record("shown"), .on_tick = record("tick1")});
  stack.show(*second, {.on_open = record("shown2"), .on_tick = record("tick2")});
  EXPECT_EQ(calls, "tick1 shown tick2 shown2 ");
  EXPECT_THAT(stack.objectsStack(), ElementsAre(first.get(), second.get()));
  EXPECT_FALSE(gui.displayList.has(*first)) << "a covered dialog isn't displayed";
  EXPECT_EQ(gui.displayList.getZOrder(*second), dialogLayer);

  calls.clear();
  // Hides the second dialog, and then the first one, which has returned.
  stack.hide([&] { stack.hide(record("empty")); });
  EXPECT_EQ(calls, "tick1 empty ") << "the first dialog should have returned before it was hidden";
  EXPECT_FALSE(stack.on());
  EXPECT_THROW(stack.hide(), runtime::AssertionError);
}

// If they weren't ignored, the second tap of a double tap would hit what is behind a dialog that the first
// tap has closed.
TEST_F(Stack, TapsAreIgnoredRightAfterASuddenChange) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwapWithCentering, /*duration=*/0,
                                     dialogLayer, tintLayer);
  const auto screen = makeDialog();
  gui.displayList.insert(*screen, LAYER::GUI);
  std::vector<runtime::Listener> listeners;
  for (const auto& [view, word] : {std::pair(first, "dialog"), std::pair(screen, "screen")}) {
    listeners.push_back(view->pointer().add([this, word = word](const runtime::PointerEvent& event) {
      if (event.kind == runtime::PointerEvent::press) record(word)();
    }));
  }
  const auto tapTwice = [&](runtime::Point place) {
    for (int i = 0; i < 2; ++i) tapAndWait(place, 400ms);
  };
  stack.show(*first, {.on_open = record("open")});
  tapTwice({400, 210});  // on the dialog, which is in the middle of the stage
  stack.hide(record("closed"));
  tapTwice({200, 10});  // on the screen, which is in the top left corner
  EXPECT_EQ(calls, "open dialog closed screen ") << "only the second tap after each change should count";
}

// Players who know the way tap the next control at once, so only a tap in the same place is ignored. Further
// taps there are ignored, too, however many there are.
TEST_F(Stack, RepeatedTapsInOnePlaceAreIgnored) {
  gui.displayList.insert(*first, LAYER::GUI);
  const runtime::Listener listener = first->pointer().add([&](const runtime::PointerEvent& event) {
    if (event.kind != runtime::PointerEvent::press) return;
    record(std::to_string(static_cast<int>(event.position.x)))();
    gui.pauseRepeatedTaps();  // as if each tap changed the screen
  });
  for (int i = 0; i < 5; ++i) tapAndWait({10. + i, 100}, 300ms);  // almost in the same place
  for (const double x : {100, 200, 100, 200}) tapAndWait({x, 100}, 100ms);
  EXPECT_EQ(calls, "10 100 200 100 200 ") << "the x of each tap that wasn't ignored";
}

// `pauseTaps` ignores all taps for 350 ms after the change was drawn. A repeated tap in that time begins
// another pause, but only for taps in the same place.
TEST_F(Stack, RepeatedTapsDontProlongThePauseForOtherPlaces) {
  gui.displayList.insert(*first, LAYER::GUI);
  const runtime::Listener listener = first->pointer().add([&](const runtime::PointerEvent& event) {
    if (event.kind == runtime::PointerEvent::press) {
      record(std::to_string(static_cast<int>(event.position.x)))();
    }
  });
  const runtime::Point repeated{10, 100}, elsewhere{200, 100};
  tapAndWait(repeated, 0ms);
  gui.pauseTaps();
  tapAndWait(elsewhere, 300ms);  // ignored, like all taps
  tapAndWait(repeated, 250ms);   // ignored, and begins a pause for this place
  tapAndWait(elsewhere, 0ms);    // counts, since the pause for all taps is over
  tapAndWait(repeated, 400ms);   // ignored
  tapAndWait(repeated, 0ms);     // counts, since the player has waited
  EXPECT_EQ(calls, "10 200 10 ") << "the x of each tap that wasn't ignored";
}

// On a slow phone the player may tap again before the effect of the first tap is visible.
TEST_F(Stack, TapsAreIgnoredUntilTheChangeWasDrawn) {
  gui.displayList.insert(*first, LAYER::GUI);
  const runtime::Listener listener = first->pointer().add([&](const runtime::PointerEvent& event) {
    if (event.kind != runtime::PointerEvent::press) return;
    record("buys")();         // adds the word to `calls`
    gui.pauseRepeatedTaps();  // ignores taps in this place until 350 ms after the change was drawn
  });
  const auto runSlowFrame = [&] {  // takes 200 ms
    advanceDeviceClock(180ms);
    runFrame();
  };
  const auto tapSlowly = [&] {
    application.stage.press({50, 50});
    runSlowFrame();
    application.stage.release({50, 50});
    runSlowFrame();
  };
  tapSlowly();
  tapSlowly();
  EXPECT_EQ(calls, "buys ") << "the second tap came only 200 ms after the change was visible";
  advanceDeviceClock(600ms);
  tapSlowly();
  EXPECT_EQ(calls, "buys buys ");
}

// A player who taps OK three times a second closes one dialog after another. Each change pauses taps for
// almost 400 ms, so every second tap is ignored. On other buttons, ignored taps would prolong the pause.
TEST_F(Stack, RepeatedTapsOnACloseButtonCloseSeveralDialogs) {
  const auto box = std::make_shared<gui::Symbol>(gui, "asset_dlg_msgbox_default");
  gui.displayList.insert(*box, LAYER::GUI);
  gui::Button& close = box->child("btn_close");
  close.onClick([this] {
    record("closed")();
    gui.pauseTaps();  // the next dialog looks the same
  });
  for (int i = 0; i < 6; ++i) {
    tap(close);
    advanceDeviceClock(293ms);
  }
  EXPECT_EQ(calls, "closed closed closed ");
}

// After standby the game clock runs fast, so transitions may take only a moment of real time.
TEST_F(Stack, TapsAreIgnoredAfterATransitionThatWasShortInRealTime) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/0.7, dialogLayer, tintLayer);
  stack.show(*first, {});
  advanceDeviceClock(20ms);  // real time
  updateAfter(5s, stack);    // game time, in which the transition ends
  EXPECT_TRUE(gui.ignoresTap(middleOfStage)) << "the dialog has appeared within 20 ms";
  runFrames(30);  // take 600 ms, after which taps count again
  stack.hide();
  advanceDeviceClock(700ms);
  updateAfter(0.7s, stack);
  EXPECT_FALSE(gui.ignoresTap(middleOfStage))
      << "the transition was slow enough for the player to see it coming";
}

// When a dialog is covered, its listeners are notified that the pointer has left it. They may ask which
// element is on top.
TEST_F(Stack, TopElementIsKnownEvenDuringTransitions) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  std::vector<DisplayObjectStackController::Element*> reported;  // the top element during each pointer event
  const runtime::Listener listener = application.stage.pointerFilter.add(
      [&](const runtime::PointerEvent&) { reported.push_back(stack.objectOnTop()); });
  stack.show(*first, {}, /*timescale=*/0);  // appears at once
  movePointer(middleOfStage);               // onto the dialog

  stack.show(*second, {});
  reported.clear();
  updateAfter(1s, stack);  // removes the covered dialog from under the pointer, which causes an event
  EXPECT_THAT(reported, Contains(second.get()));
  EXPECT_THAT(reported, Each(second.get()));
  movePointer(middleOfStage);

  stack.hide();
  reported.clear();
  updateAfter(1s, stack);
  EXPECT_THAT(reported, Contains(first.get()));
  EXPECT_THAT(reported, Each(first.get()));
}

TEST_F(Stack, DialogsZoomInAboveADarkenedBackground) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  runtime::DisplayObject& darkBackground = *gui.displayList.getAtZOrder(tintLayer);
  EXPECT_FALSE(darkBackground.visible);
  stack.show(*first, {.on_open = record("shown")});
  EXPECT_TRUE(darkBackground.visible);
  EXPECT_EQ(first->alpha, 0);
  EXPECT_DOUBLE_EQ(first->scaleX, 1.35) << "it should begin larger than it is";
  EXPECT_FALSE(first->touchableChildren);
  EXPECT_EQ(stack.objectOnTop(), first.get());
  EXPECT_THAT(stack.objectsStack(), ElementsAre()) << "it is still appearing";

  updateAfter(0.4s, stack);  // the zoom has ended, but the dialog isn't opaque yet
  EXPECT_EQ(first->globalBounds().center(), middleOfStage);
  EXPECT_EQ(first->scaleX, 1);
  EXPECT_THAT(first->alpha, DoubleNear(0.8, 1e-6)) << "it should fade in on a circular curve";
  EXPECT_EQ(static_cast<BlockerWidget&>(darkBackground).childAt(0).alpha, 12. / 32)
      << "the background should be 40% dark, rounded down to a step of 1/32";

  stack.waitInterstateFinish(record("ready"));
  updateAfter(0.7s, stack);
  EXPECT_EQ(calls, "shown ready ");
  EXPECT_TRUE(first->touchableChildren);
}

TEST_F(Stack, CoveredDialogSlidesIntoTheCornerAndComesBack) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  stack.show(*first, {}, /*timescale=*/0);
  stack.show(*second, {});
  updateAfter(0.5s, stack);
  EXPECT_LT(first->scaleX, 0.3) << "it should shrink";
  EXPECT_LT(first->x, 20) << "it should be close to the stage's left edge";
  EXPECT_GT(gui.displayList.getZOrder(*second), gui.displayList.getZOrder(*first));
  updateAfter(0.5s, stack);

  stack.hide();
  EXPECT_FALSE(stack.hasObject(*second));
  EXPECT_GT(gui.displayList.getZOrder(*first), gui.displayList.getZOrder(*second))
      << "the returning dialog should be above the one that disappears";
  updateAfter(1s, stack);
  EXPECT_EQ(first->alpha, 1);
  EXPECT_EQ(first->globalBounds().center(), middleOfStage);
}

TEST_F(Stack, DarkBackgroundDisappearsWithTheLastDialog) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer);
  stack.show(*first, {}, /*timescale=*/0);
  stack.hide();
  EXPECT_EQ(stack.objectOnTop(), nullptr);
  EXPECT_TRUE(stack.on()) << "the dialog is still disappearing";
  updateAfter(1.1s, stack);
  EXPECT_FALSE(stack.on());
  EXPECT_FALSE(gui.displayList.getAtZOrder(tintLayer)->visible);
}

// Drawing a large stage in each frame would be slow. So while the background gets dark, a picture of the
// stage fades in, replaces the content, and fades out again.
TEST_F(Stack, PictureReplacesTheContentOfALargeStageWhileADialogAppears) {
  application.stage.resize(1920, 1080);
  const auto content = makeDialog();
  const int contentLayer = 5;
  gui.displayList.insert(*content, contentLayer);
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer, tintLayer,
                                     contentLayer);
  const auto& background = static_cast<BlockerWidget&>(*gui.displayList.getAtZOrder(tintLayer));
  const auto pictureDarknessAndContent = [&] {
    const runtime::DisplayObject &picture = background.childAt(0), &darkness = background.childAt(1);
    return std::tuple(picture.alpha, darkness.alpha, content->visible);
  };
  stack.show(*first, {});
  EXPECT_EQ(pictureDarknessAndContent(), std::tuple(0, 0, true));
  EXPECT_EQ(background.childAt(0).width(), 1920);
  updateAfter(0.5s, stack);
  EXPECT_EQ(pictureDarknessAndContent(), std::tuple(1, 0.5, false));
  updateAfter(0.5s, stack);
  EXPECT_EQ(pictureDarknessAndContent(), std::tuple(0, 1, true));
}

TEST_F(Stack, DialogsAreScaledToFitTheStage) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwapWithCentering, /*duration=*/0,
                                     dialogLayer, tintLayer);
  const auto wide = makeDialog(1000, 100);
  stack.setGlobalScale(2);
  stack.show(*first, {});
  EXPECT_DOUBLE_EQ(first->scaleX, 0.85 * 800 / 400) << "a dialog may take up 85% of the stage's width";
  stack.setGlobalScale(0.5);
  EXPECT_EQ(first->scaleX, 0.5);
  stack.show(*wide, {});
  EXPECT_EQ(wide->scaleX, 0.5);
  EXPECT_EQ(wide->globalBounds().center(), middleOfStage);
  stack.onResize(1600, 1200);
  EXPECT_EQ(gui.displayList.getAtZOrder(tintLayer)->width(), 1600)
      << "the dark background should cover the resized stage";
}

TEST_F(Stack, ClosingDialogsIgnoreClicks) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer);
  const auto button = std::make_shared<runtime::Shape>();
  button->rectangle({0, 0, 400, 200});  // fills the dialog
  first->addChild(button);
  stack.show(*first, {.clicks = {{button.get(), record("clicked")}}}, /*timescale=*/0);
  tap(middleOfStage);
  const ClickHandler& handler = *stack.findClickHandler(*button);
  handler();  // has the same effect as a tap
  EXPECT_EQ(calls, "clicked clicked ");
  stack.hide();
  tap(middleOfStage);
  EXPECT_EQ(calls, "clicked clicked ") << "the dialog is disappearing";
}

// The same dialog is shown, covered, and shown again above that. Each showing has callbacks of its own.
TEST_F(Stack, DialogShownTwiceHasSeparateCallbacks) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, /*duration=*/0, dialogLayer);
  const auto &dialog = first, &otherDialog = second;
  const auto button = std::make_shared<runtime::Shape>();
  button->rectangle({0, 0, 400, 200});  // fills the dialog
  dialog->addChild(button);
  const auto guard = std::make_shared<runtime::Done::Guard>(application.errors);
  const auto callbacksOf = [&](const std::string& showing) {
    return DisplayObjectStackController::ViewCallbacks{
        .fill = record("fill-" + showing),
        .on_end = record("end-" + showing),
        .on_closed = {{guard, record("closed-" + showing)}},
        .clicks = {{button.get(), record("click-" + showing)}}};
  };
  const auto tapButton = [&] { tap({100, 100}); };

  stack.show(*dialog, callbacksOf("first"));
  stack.show(*otherDialog, {});
  stack.show(*dialog, callbacksOf("second"));
  tapButton();
  EXPECT_EQ(calls, "fill-first fill-second click-second ");

  calls.clear();
  stack.replace(callbacksOf("third"));
  tapButton();
  EXPECT_EQ(calls, "end-second fill-third click-third ") << "the dialog itself hasn't closed yet";

  // Once the other dialog between them has ended, the first showing returns when the third one is hidden.
  // This also closes the second showing, which the third one has replaced.
  calls.clear();
  stack.endCovered(*otherDialog);
  stack.hide(record("hidden"));
  tapButton();
  EXPECT_EQ(calls, "end-third fill-first hidden closed-third closed-second click-first ")
      << "the third showing should have kept the `on_closed` callback of the second one, which it replaced";
  EXPECT_TRUE(gui.displayList.has(*dialog)) << "the first showing should be visible again";

  calls.clear();
  stack.hide();
  tapButton();
  EXPECT_EQ(calls, "end-first closed-first ");
}

TEST_F(Stack, ShowingADialogDuringATransitionThrows) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer);
  stack.show(*first, {.on_open = record("shown")});
  EXPECT_THROW(stack.show(*second, {.on_open = record("second")}), runtime::AssertionError);
  updateAfter(5s, stack);
  EXPECT_EQ(calls, "shown ") << "only the first dialog should have appeared";
}

TEST_F(Stack, EmptyCallbackCancelsWaitingForATransition) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, /*duration=*/1, dialogLayer);
  stack.show(*first, {.on_open = record("shown")});
  stack.waitInterstateFinish(record("cancelled"));
  stack.waitInterstateFinish({});
  updateAfter(5s, stack);
  EXPECT_EQ(calls, "shown ");
}

}  // namespace
