// Dialogs above dialogs.
#include "gui/blocker_widget.h"
#include "gui/button.h"
#include "gui/display_object_stack_controller.h"
#include "gui_fixture.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::DoubleNear;
using testing::ElementsAre;

constexpr int layer = LAYER::GUI_MODAL_DIALOG, tintLayer = LAYER::GUI_MODAL_DIALOG_TINT;

struct Stack : GuiFixture {
  std::shared_ptr<runtime::Container> element(double width = 400, double height = 200) {
    auto element = std::make_shared<runtime::Container>();
    element->make<runtime::Shape>().rectangle({0, 0, width, height});
    return element;
  }
  std::function<void()> note(const std::string& word) {
    return [this, word] { notes += word + " "; };
  }
  void updateAfter(Seconds time, DisplayObjectStackController& stack) {
    advanceGameClock(time);
    stack.update();
  }

  const std::shared_ptr<runtime::Container> one = element(), two = element();
  std::string notes;
};

TEST_F(Stack, TransitionsWithoutADurationEndImmediately) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, 0, layer);
  stack.show(*one, {.on_open = note("shown"), .on_tick = note("tick1")});
  stack.show(*two, {.on_open = note("shown2"), .on_tick = note("tick2")});
  EXPECT_EQ(notes, "tick1 shown tick2 shown2 ");
  EXPECT_THAT(stack.objectsStack(), ElementsAre(one.get(), two.get()));
  EXPECT_FALSE(gui.displayList.has(*one));
  EXPECT_EQ(gui.displayList.getZOrder(*two), layer);
  notes.clear();
  // Each callback may begin the next change.
  stack.hide([&] { stack.hide(note("empty")); });
  EXPECT_EQ(notes, "tick1 empty ");
  EXPECT_FALSE(stack.on());
  EXPECT_THROW(stack.hide(), runtime::AssertionError);
}

// If they weren't ignored, the second tap of a double tap would hit what is behind a dialog that the first
// tap has closed.
TEST_F(Stack, TapsAreIgnoredRightAfterASuddenChange) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwapWithCentering, 0, layer, tintLayer);
  const auto screen = element();
  gui.displayList.insert(*screen, LAYER::GUI);
  std::vector<runtime::Listener> listeners;
  for (const auto& [view, word] : {std::pair(one, "dialog"), std::pair(screen, "screen")}) {
    listeners.push_back(view->pointer().add([this, word = word](const runtime::PointerEvent& event) {
      if (event.kind == runtime::PointerEvent::press) note(word)();
    }));
  }
  const auto tapTwice = [&] {
    for (int i = 0; i < 2; ++i) {
      tap(one->globalBounds().center() + runtime::Point{0, -90});
      advanceDeviceClock(400ms);
    }
  };
  stack.show(*one, {.on_open = note("open")});
  tapTwice();
  stack.hide(note("closed"));
  one->setPosition({});
  tapTwice();
  EXPECT_EQ(notes, "open dialog closed screen ");
}

// Players who know the way tap the next control at once, so only a tap in the same place is ignored. Further
// taps there are ignored, too, however many there are.
TEST_F(Stack, RepeatedTapsInOnePlaceAreIgnored) {
  gui.displayList.insert(*one, LAYER::GUI);
  bool changesScreens = true;
  const runtime::Listener listener = one->pointer().add([&](const runtime::PointerEvent& event) {
    if (event.kind != runtime::PointerEvent::press) return;
    note(std::to_string(static_cast<int>(event.position.x)))();
    if (changesScreens) gui.pauseRepeatedTaps();
  });
  const auto tapAndWait = [&](double x, Milliseconds pause) {
    tap({x, 100});
    advanceDeviceClock(pause);
  };
  for (int i = 0; i < 5; ++i) tapAndWait(10 + i, 300ms);
  for (const double x : {100, 200, 100, 200}) tapAndWait(x, 100ms);
  EXPECT_EQ(notes, "10 100 200 100 200 ");
  notes.clear();
  advanceDeviceClock(400ms);
  changesScreens = false;
  tapAndWait(10, 0ms);
  gui.pauseTaps();  // ignores all taps, not only repeated ones
  tapAndWait(200, 300ms);
  tapAndWait(10, 250ms);
  tapAndWait(200, 0ms);
  tapAndWait(10, 400ms);
  tapAndWait(10, 0ms);
  EXPECT_EQ(notes, "10 200 10 ") << "only repeated taps are still ignored";
}

// On a slow phone the player may tap again before the effect of the first tap is visible.
TEST_F(Stack, TapsAreIgnoredUntilTheChangeWasDrawn) {
  gui.displayList.insert(*one, LAYER::GUI);
  const runtime::Listener listener = one->pointer().add([&](const runtime::PointerEvent& event) {
    if (event.kind != runtime::PointerEvent::press) return;
    note("buys")();
    gui.pauseRepeatedTaps();
  });
  const auto tapSlowly = [&] {  // each frame takes 200 ms
    for (const bool down : {true, false}) {
      down ? application.stage.press({50, 50}) : application.stage.release({50, 50});
      advanceDeviceClock(180ms);
      runFrame();
    }
  };
  tapSlowly();
  tapSlowly();
  EXPECT_EQ(notes, "buys ");
  advanceDeviceClock(600ms);
  tapSlowly();
  EXPECT_EQ(notes, "buys buys ");
}

// A player who taps OK three times a second closes one dialog after another.
TEST_F(Stack, RepeatedTapsOnACloseButtonCloseSeveralDialogs) {
  const auto box = std::make_shared<gui::Symbol>(gui, "asset_dlg_msgbox_default");
  gui.displayList.insert(*box, LAYER::GUI);
  gui::Button& close = box->child("btn_close");
  close.onClick([this] {
    note("closed")();
    gui.pauseTaps();  // the next dialog looks the same
  });
  for (int i = 0; i < 6; ++i) {
    tap(close);
    advanceDeviceClock(293ms);
  }
  EXPECT_EQ(notes, "closed closed closed ");
}

// After standby the game clock runs fast, so transitions may take only a moment of real time.
TEST_F(Stack, TapsAreIgnoredAfterATransitionThatWasShortInRealTime) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, 0.7, layer, tintLayer);
  stack.show(*one, {});
  advanceDeviceClock(20ms);
  updateAfter(5s, stack);
  EXPECT_TRUE(gui.ignoresTap({400, 300}));
  runFrames(30);
  stack.hide();
  advanceDeviceClock(700ms);
  updateAfter(0.7s, stack);
  EXPECT_FALSE(gui.ignoresTap({400, 300}))
      << "the transition was slow enough for the player to see it coming";
}

// When a dialog is covered, its listeners are notified that the pointer has left it. They may ask which
// element is on top.
TEST_F(Stack, TopElementIsKnownEvenDuringTransitions) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, 1, layer, tintLayer);
  std::vector<DisplayObjectStackController::Element*> seen;
  const runtime::Listener listener = application.stage.pointerFilter.add(
      [&](const runtime::PointerEvent&) { seen.push_back(stack.objectOnTop()); });
  stack.show(*one, {}, 0);
  movePointer({400, 300});
  for (const auto& [change, onTop] : {std::pair(std::function<void()>([&] { stack.show(*two, {}); }), two),
                                      std::pair(std::function<void()>([&] { stack.hide(); }), one)}) {
    change();
    seen.clear();
    updateAfter(1s, stack);
    EXPECT_THAT(seen, testing::Contains(onTop.get()));
    EXPECT_THAT(seen, testing::Each(onTop.get()));
    movePointer({400, 300});
  }
}

TEST_F(Stack, DialogsZoomInAboveADarkenedBackground) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, 1, layer, tintLayer);
  runtime::DisplayObject& tint = *gui.displayList.getAtZOrder(tintLayer);
  EXPECT_FALSE(tint.visible);
  stack.show(*one, {.on_open = note("shown")});
  EXPECT_TRUE(tint.visible);
  EXPECT_EQ(one->alpha, 0);
  EXPECT_DOUBLE_EQ(one->scaleX, 1.35);
  EXPECT_FALSE(one->touchableChildren);
  EXPECT_EQ(stack.objectOnTop(), one.get());
  EXPECT_THAT(stack.objectsStack(), ElementsAre());
  updateAfter(0.4s, stack);  // the zoom has ended, but the dialog isn't opaque yet
  EXPECT_EQ(one->globalBounds().center(), (runtime::Point{400, 300}));
  EXPECT_EQ(one->scaleX, 1);
  EXPECT_THAT(one->alpha, DoubleNear(0.8, 1e-6));
  EXPECT_EQ(static_cast<BlockerWidget&>(tint).childAt(0).alpha, 12. / 32);
  stack.waitInterstateFinish(note("ready"));
  updateAfter(0.7s, stack);
  EXPECT_EQ(notes, "shown ready ");
  EXPECT_TRUE(one->touchableChildren);

  stack.show(*two, {});
  updateAfter(0.5s, stack);
  EXPECT_LT(one->scaleX, 0.3);
  EXPECT_LT(one->x, 20);
  EXPECT_GT(gui.displayList.getZOrder(*two), gui.displayList.getZOrder(*one));
  updateAfter(0.5s, stack);
  stack.hide();
  EXPECT_FALSE(stack.hasObject(*two));
  EXPECT_GT(gui.displayList.getZOrder(*one), gui.displayList.getZOrder(*two));
  updateAfter(1s, stack);
  EXPECT_EQ(one->alpha, 1);
  EXPECT_EQ(one->globalBounds().center(), (runtime::Point{400, 300}));
  stack.hide();
  EXPECT_EQ(stack.objectOnTop(), nullptr);
  EXPECT_TRUE(stack.on());
  updateAfter(1.1s, stack);
  EXPECT_FALSE(stack.on());
  EXPECT_FALSE(tint.visible);
}

TEST_F(Stack, PictureReplacesTheContentOfALargeStageWhileADialogAppears) {
  application.stage.resize(1920, 1080);
  const auto content = element();
  gui.displayList.insert(*content, 5);
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, 1, layer, tintLayer, 5);
  const auto& tint = static_cast<BlockerWidget&>(*gui.displayList.getAtZOrder(tintLayer));
  const auto looks = [&] {
    return std::tuple(tint.childAt(0).alpha, tint.childAt(1).alpha, content->visible);
  };
  stack.show(*one, {});
  EXPECT_EQ(looks(), std::tuple(0, 0, true));
  EXPECT_EQ(tint.childAt(0).width(), 1920);
  updateAfter(0.5s, stack);
  EXPECT_EQ(looks(), std::tuple(1, 0.5, false));
  updateAfter(0.5s, stack);
  EXPECT_EQ(looks(), std::tuple(0, 1, true));
}

TEST_F(Stack, DialogsAreScaledToFitTheStage) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwapWithCentering, 0, layer, tintLayer);
  const auto wide = element(1000, 100);
  stack.setGlobalScale(2);
  stack.show(*one, {});
  EXPECT_DOUBLE_EQ(one->scaleX, 0.85 * 800 / 400);
  stack.setGlobalScale(0.5);
  EXPECT_EQ(one->scaleX, 0.5);
  stack.show(*wide, {});
  EXPECT_EQ(wide->scaleX, 0.5);
  EXPECT_EQ(wide->globalBounds().center(), (runtime::Point{400, 300}));
  stack.onResize(1600, 1200);
  EXPECT_EQ(gui.displayList.getAtZOrder(tintLayer)->width(), 1600);
}

TEST_F(Stack, ClosingDialogsIgnoreClicks) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, 1, layer);
  const auto button = std::make_shared<runtime::Shape>();
  button->rectangle({0, 0, 400, 200});
  one->addChild(button);
  stack.show(*one, {.clicks = {{button.get(), note("clicked")}}}, 0);
  tap({400, 300});
  (*stack.findClickHandler(*button))();
  EXPECT_EQ(notes, "clicked clicked ");
  stack.hide();
  tap({400, 300});
  EXPECT_EQ(notes, "clicked clicked ");
}

TEST_F(Stack, DialogShownTwiceHasSeparateCallbacks) {
  DisplayObjectStackController stack(gui, InterstitialEffect::instantSwap, 0, layer);
  const auto button = std::make_shared<runtime::Shape>();
  button->rectangle({0, 0, 400, 200});
  one->addChild(button);
  const auto guard = std::make_shared<runtime::Done::Guard>(application.errors);
  const auto showing = [&](const std::string& name) {
    return DisplayObjectStackController::ViewCallbacks{.fill = note("fill-" + name),
                                                       .on_end = note("end-" + name),
                                                       .on_closed = {{guard, note("told-" + name)}},
                                                       .clicks = {{button.get(), note("click-" + name)}}};
  };
  const auto expect = [&](const std::string& expected) {
    tap({100, 100});
    EXPECT_EQ(notes, expected);
    notes.clear();
  };
  stack.show(*one, showing("first"));
  stack.show(*two, {});
  stack.show(*one, showing("second"));
  expect("fill-first fill-second click-second ");
  stack.replace(showing("third"));  // `on_closed` callbacks of the second one are kept
  expect("end-second fill-third click-third ");
  stack.endCovered(*two);
  stack.hide(note("hidden"));
  expect("end-third fill-first hidden told-third told-second click-first ");
  EXPECT_TRUE(gui.displayList.has(*one));
  stack.hide();
  expect("end-first told-first ");
}

TEST_F(Stack, ShowingADialogDuringATransitionThrows) {
  DisplayObjectStackController stack(gui, InterstitialEffect::fade, 1, layer);
  stack.show(*one, {.on_open = note("shown")});
  EXPECT_THROW(stack.show(*two, {.on_open = note("second")}), runtime::AssertionError);
  stack.waitInterstateFinish(note("forgotten"));
  stack.waitInterstateFinish({});
  updateAfter(5s, stack);
  EXPECT_EQ(notes, "shown ");
}

}  // namespace
