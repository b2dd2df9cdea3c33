/*
 * Checks how a stage turns raw input into events for its display objects. Calls such as `press`
 * and `move` queue the input, and `deliverInput` sends it out, which the tests call a turn. A
 * pointer event passes the stage's filter, then goes to its target and on through the parents up
 * to the stage, unless a listener stops it. The base fixture records events as short texts, which
 * tests compare turn by turn. A derived fixture drags a finger and collects the names of tapped
 * objects.
 */
#include "runtime/stage.h"

#include <gmock/gmock.h>

#include "runtime/keys.h"
#include "runtime/shape.h"

namespace runtime {

using testing::ElementsAre;

struct StageTest : testing::Test {
  StageTest() {
    recordPointerEventsOf(stage, "stage");
    listeners.push_back(
        stage.keyDown.add([this](KeyEvent& event) { events.push_back("key " + keyName(event.code)); }));
  }

  // Events are recorded such as "button: press at 5". The number is x.
  void recordPointerEventsOf(DisplayObject& object, const std::string& name) {
    // `name` is copied, because the listener is called long after this function has returned.
    const auto record = [this, name](PointerEvent& event) {
      // Without the cast, `std::to_string` would write 5 as "5.000000".
      const std::string x = std::to_string(static_cast<int>(event.position.x));
      events.push_back(name + ": " + kindOf(event) + " at " + x);
    };
    listeners.push_back(object.pointer().add(record));
  }
  static std::string kindOf(const PointerEvent& event) {
    // Has to come before the switch, which would otherwise name the event by its kind and hide
    // that another finger caused it.
    if (event.isTakenOver) return "taken over";  // by another finger
    switch (event.kind) {
      case PointerEvent::press:
        return "press";
      case PointerEvent::move:
        return "move";
      case PointerEvent::release:
        return "release";
      case PointerEvent::over:
        return "over";
      case PointerEvent::out:
        return "out";
      case PointerEvent::wheel:
        return "wheel";
      case PointerEvent::tap:
        return "tap";
    }
    return "unknown";
  }
  // Adds an object whose events are recorded. It is 10 units high.
  Shape& addObject(Container& parent, const std::string& name, double left, double right) {
    // The rectangle takes a width instead of a right edge: edges at 10 and 20 give a width of 10.
    // The returned reference is valid as long as the object exists, which usually means until it
    // is removed from its parent.
    auto& object = parent.make<Shape>().rectangle({left, 0, right - left, 10});
    object.name = name;
    recordPointerEventsOf(object, name);
    return object;
  }

  void runTurn() { stage.deliverInput(); }
  std::vector<std::string> eventsOfNextTurn() {
    // Drops what earlier turns have recorded, so tests can prepare their situation with `runTurn`
    // and needn't clean up after it.
    events.clear();
    runTurn();
    return events;
  }

  Log log;
  Errors errors{log};
  // The height also sets how far a pointer may move before its release no longer counts as a tap.
  Stage stage{errors, 1280, 720};
  std::vector<std::string> events;
  // Declared after `stage` and `events`, so the listeners are destroyed before the stage that
  // calls them and the list that they write to.
  std::vector<Listener> listeners;
};

TEST_F(StageTest, PressAndReleaseAreDeliveredInDifferentTurns) {
  // Five inputs remain after the first move is dropped, and they take three turns. The release has
  // to wait for the turn after its press, the key follows it in the same turn, and the second
  // press has to wait for a third turn.
  stage.move({0, 0});
  stage.move({1, 0});
  stage.press({2, 0});
  stage.release({3, 0});
  stage.pressKey('1');
  stage.press({4, 0});

  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: move at 1", "stage: press at 2"))
      << "only the last of several moves should be delivered";
  // No tap is expected, although the release is just one unit from the press: the pointer is on
  // the stage itself, not on an object in it.
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: release at 3", "key 1"));
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: press at 4"));
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre());
}

// For example, a thumb that rests on the edge of the screen doesn't block other fingers.
TEST_F(StageTest, PointerIsTheLatestFingerOrOtherwiseTheMouse) {
  // Calls without a number, as in most other tests, come from the mouse.
  constexpr int mouse = 0, thumb = 1, finger = 2;
  stage.move({1, 0}, mouse);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: move at 1"));
  stage.press({10, 0}, thumb);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: press at 10"));

  stage.press({20, 0}, finger);
  // Queued in the same turn as the finger's press, but has no effect: the mouse isn't the pointer
  // while a finger is down. The thumb's press ends at 10, where the thumb is, not at the new
  // finger's 20.
  stage.move({2, 0}, mouse);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: taken over at 10", "stage: press at 20"))
      << "the finger should end the thumb's press, and replace it as the pointer";
  stage.move({21, 0}, finger);
  stage.move({11, 0}, thumb);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: move at 21")) << "the thumb should be ignored";

  // The thumb's press has already ended when it was taken over, so its release has nothing left to
  // end.
  stage.release({12, 0}, thumb);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre());
  stage.release({22, 0}, finger);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: release at 22"));
  stage.release({3, 0}, mouse);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre()) << "the mouse wasn't pressed";
  stage.press({4, 0}, mouse);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: press at 4")) << "the mouse may be the pointer again";
}

// For example, the mouse was pressed outside the window.
TEST_F(StageTest, ReleaseWithoutAPressIsIgnored) {
  stage.release({3, 0});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre());
}

TEST_F(StageTest, PointerEventsPassFromTheTargetToItsParents) {
  auto& group = stage.make<Container>();
  recordPointerEventsOf(group, "group");
  addObject(group, "button", /*left=*/0, /*right=*/10);
  // The pointer enters the objects in a turn of its own. Otherwise their "over" events would be
  // mixed with the press.
  stage.move({5, 5});
  runTurn();

  stage.press({5, 5});
  EXPECT_THAT(eventsOfNextTurn(),
              ElementsAre("button: press at 5", "group: press at 5", "stage: press at 5"));
}

// "over" and "out" are only sent to the objects that the pointer enters or leaves, and never to the stage.
// The move itself follows.
TEST_F(StageTest, PointerEntersParentsBeforeTheirChildren) {
  auto& group = stage.make<Container>();
  recordPointerEventsOf(group, "group");
  addObject(group, "left", /*left=*/0, /*right=*/10);
  addObject(group, "right", /*left=*/10, /*right=*/20);

  stage.move({5, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("group: over at 5", "left: over at 5",  //
                                              "left: move at 5", "group: move at 5", "stage: move at 5"));

  // The group contains both objects, so the pointer stays inside it and just the children change.
  // The "out" event already has the new position, 15, although "left" ends at 10.
  stage.move({15, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("left: out at 15", "right: over at 15",  //
                                              "right: move at 15", "group: move at 15", "stage: move at 15"))
      << "the pointer leaves the left object, but not the group";
}

TEST_F(StageTest, PointerReachesThePlaceOfTheReleaseFirst) {
  addObject(stage, "left", /*left=*/0, /*right=*/10);
  addObject(stage, "right", /*left=*/10, /*right=*/20);
  stage.press({5, 5});
  runTurn();
  stage.move({15, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("left: out at 15", "right: over at 15",  //
                                              "right: move at 15", "stage: move at 15"))
      << "the pressed object shouldn't keep the pointer";

  // There is no move back to 5 before this release, so the release itself has to take the pointer
  // from "right" to "left". Then it reaches "left", which also got the press, and can become a
  // tap. The farthest distance from the press was 15 - 5 = 10, below the tolerance of 14.4.
  stage.release({5, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("right: out at 5", "left: over at 5",         //
                                              "left: release at 5", "stage: release at 5",  //
                                              "left: tap at 5", "stage: tap at 5"))
      << "a move by 10 units is too short to prevent a tap";
}

TEST_F(StageTest, StoppedPointerEventIsntPassedOn) {
  auto& group = stage.make<Container>();
  recordPointerEventsOf(group, "group");
  auto& button = addObject(group, "button", /*left=*/0, /*right=*/10);
  stage.press({5, 5});
  runTurn();

  constexpr int lowPriority = -1;  // so that the event is recorded before it is stopped
  const auto stopEvent = [](PointerEvent& event) { event.stop(); };
  // Added after the turn with the press, which has therefore reached the group and the stage as
  // well. Stopping the release doesn't prevent the tap. That is an event of its own, which reaches
  // the button and is stopped there again.
  const Listener stopping = button.pointer().add(stopEvent, lowPriority);
  stage.release({5, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("button: release at 5", "button: tap at 5"))
      << "the group and the stage shouldn't get the release and the tap";
}

TEST_F(StageTest, PointerFilterMayStopAnEventBeforeItsTargetGetsIt) {
  auto& button = addObject(stage, "button", /*left=*/0, /*right=*/10);
  stage.move({5, 5});
  runTurn();

  // Added after the move, so that it can't affect how the pointer gets onto the button.
  const Listener filter = stage.pointerFilter.add([&](PointerEvent& event) {
    if (event.target == &button) event.stop();
  });
  // The wheel has no position of its own. It is sent to the object under the pointer, so the move
  // above is needed to make the button its target.
  stage.wheel(1);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre());
}

struct TapTest : StageTest {
  // `addObject` names the other two objects, but the group is made directly and would have no name
  // in the list of tapped objects.
  TapTest() { group.name = "group"; }

  struct Way {  // positions on the x axis
    double from;
    // The default value lets a test leave out `via`. Designated initialisers must keep the order
    // of the members, so `via` stands between `from` and `to`.
    std::optional<double> via = {};
    double to;
  };
  // Presses a finger, moves it this way, and releases it. Returns the names of the tapped objects.
  std::vector<std::string> objectsTappedByDragging(const Way& way) {
    tappedObjects.clear();
    constexpr int finger = 1;
    stage.press({way.from, 5}, finger);
    runTurn();
    // Without `via`, the finger simply stays at `from` for one more turn: 10 to 24 becomes 10, 10,
    // 24. Each move needs its own turn, because just the last of several moves in a turn is
    // delivered. In a single turn, the way 100, 300, 100 would look as if the finger had never
    // left 100.
    for (const double x : {way.from, way.via.value_or(way.from), way.to}) {
      stage.move({x, 5}, finger);
      runTurn();
    }
    stage.release({way.to, 5}, finger);
    runTurn();
    return tappedObjects;
  }

  // The order of these members matters: the group must exist before its children are added, and
  // the list before the listener that fills it. The listener is the last, so it is destroyed
  // first.
  Container& group = stage.make<Container>();
  Shape& left = addObject(group, "left", /*left=*/0, /*right=*/40);
  Shape& right = addObject(group, "right", /*left=*/40, /*right=*/440);
  std::vector<std::string> tappedObjects;
  // The filter sees a tap once, with its target. Listeners on the objects would also get the taps
  // that are passed on from their children.
  const Listener tapListener = stage.pointerFilter.add([this](PointerEvent& event) {
    if (event.kind == PointerEvent::tap) tappedObjects.push_back(event.target->name);
  });
};

// The object "left" is at x from 0 to 40, and "right" from 40 to 440.
TEST_F(TapTest, ReleaseIsATapOnlyIfThePointerHasntMoved) {
  EXPECT_THAT(objectsTappedByDragging({.from = 10, .to = 24}), ElementsAre("left"))
      << "the tolerance is a fiftieth of the stage's height: 720 / 50 = 14.4";
  // The distance is 15, just above 14.4, while 10 to 24 is 14. All three positions are on "left",
  // so the distance alone decides.
  EXPECT_THAT(objectsTappedByDragging({.from = 10, .to = 25}), ElementsAre());
  EXPECT_THAT(objectsTappedByDragging({.from = 100, .via = 300, .to = 100}), ElementsAre())
      << "it has moved, even if it has returned";
}

// The object "left" is at x from 0 to 40, and "right" from 40 to 440. Both are in a group.
TEST_F(TapTest, PressAndReleaseOnNeighboursTapTheirGroup) {
  // The distance of 10 is within the tolerance, but the press is on "left" and the release on
  // "right". The group is the nearest object that got both.
  EXPECT_THAT(objectsTappedByDragging({.from = 35, .to = 45}), ElementsAre("group"));

  const Listener stopping = left.pointer().add([](PointerEvent& event) { event.stop(); });
  EXPECT_THAT(objectsTappedByDragging({.from = 35, .to = 45}), ElementsAre())
      << "the group can't be tapped, because \"left\" has stopped the press before it";
  // The listener that stops events is still there. Press and release are both on "left" now, so
  // the group isn't needed for the tap.
  EXPECT_THAT(objectsTappedByDragging({.from = 30, .to = 35}), ElementsAre("left"))
      << "\"left\" itself did get the press";
}

TEST_F(TapTest, OnlyTheLatestOfTwoFingersTaps) {
  constexpr int first = 1, second = 2;
  constexpr Point onRight{100, 5}, alsoOnRight{200, 5};  // both are on the object "right"
  stage.press(onRight, first);
  runTurn();
  stage.press(alsoOnRight, second);
  runTurn();

  stage.release(onRight, first);
  runTurn();
  EXPECT_THAT(tappedObjects, ElementsAre()) << "the second finger has become the pointer";

  // The fingers are 100 units apart, far more than the tolerance. It is still a tap, since the
  // second finger is compared with its own press.
  stage.release(alsoOnRight, second);
  runTurn();
  EXPECT_THAT(tappedObjects, ElementsAre("right"));
}

TEST_F(StageTest, RemovedObjectGetsAnOutEventAndNoLaterPointerEvents) {
  auto& group = stage.make<Container>();
  addObject(group, "button", /*left=*/0, /*right=*/10);
  // Set on the group, while the pointer is on the button inside it: the cursor also depends on the
  // parents of the object under the pointer.
  group.handCursor = true;
  stage.press({5, 5});
  runTurn();
  EXPECT_TRUE(stage.pointerTracker().showsHand());

  events.clear();
  const auto kept = group.shared_from_this();  // otherwise it would be destroyed
  group.removeFromParent();
  // Checked without another turn, because the removal itself sends the event. The group's own
  // events aren't recorded in this test.
  EXPECT_THAT(events, ElementsAre("button: out at 5"));
  EXPECT_FALSE(stage.pointerTracker().showsHand());

  // The button is gone, so the stage becomes the target, and no tap follows although the place is
  // the same.
  stage.release({5, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("stage: release at 5"));
}

TEST_F(StageTest, ObjectGetsAnOutEventWhenTheFingerIsLifted) {
  addObject(stage, "button", /*left=*/0, /*right=*/10);
  stage.move({5, 5});  // the mouse stays on the button
  runTurn();
  constexpr int finger = 1;
  stage.press({6, 5}, finger);
  runTurn();

  // The tap still comes before the "out" event. A lifted finger is nowhere, and the mouse's old
  // place at 5 doesn't count until it moves, so the next move has to enter the button again.
  stage.release({6, 5}, finger);
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("button: release at 6", "stage: release at 6",
                                              "button: tap at 6", "stage: tap at 6",  //
                                              "button: out at 6"))
      << "the mouse shouldn't matter before it moves again";
  stage.move({7, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("button: over at 7", "button: move at 7", "stage: move at 7"));
}

TEST_F(StageTest, ObjectGetsAnOutEventWhenTheMouseLeavesTheWindow) {
  addObject(stage, "button", /*left=*/0, /*right=*/10);
  stage.move({7, 5});
  // Delivered in the same turn as the move, but after it, and with the last known position, 7.
  stage.leave();
  EXPECT_THAT(eventsOfNextTurn(),
              ElementsAre("button: over at 7", "button: move at 7", "stage: move at 7",  //
                          "button: out at 7"));
}

// For example a hint that disappears when the pointer reaches it
TEST_F(StageTest, ListenerMayDestroyTheObjectUnderThePointer) {
  // This reference is invalid once the turn has destroyed the hint. After that, the test uses just
  // the weak pointer, which doesn't keep the hint alive.
  auto& hint = addObject(stage, "hint", /*left=*/0, /*right=*/10);
  const std::weak_ptr<DisplayObject> destroyedHint = hint.weak_from_this();
  const auto removeHint = [&](PointerEvent& event) {
    // The removal sends an "out" event to the same listeners, so the kind has to be checked: this
    // one must react to "over" alone.
    if (event.kind == PointerEvent::over) hint.removeFromParent();
  };
  const Listener removing = hint.pointer().add(removeHint);
  int timesNextCalled = 0;
  const Listener next = hint.pointer().add([&](const PointerEvent&) { ++timesNextCalled; });

  stage.press({5, 5});
  // The press was meant for the hint, but entering it has already removed it, so the stage is the
  // target.
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("hint: over at 5", "hint: out at 5", "stage: press at 5"))
      << "the stage should still get the press";
  EXPECT_EQ(timesNextCalled, 2) << "the hint's next listener should still get both events of the hint";
  EXPECT_TRUE(destroyedHint.expired());
}

TEST_F(StageTest, BlockedInputStopsPointerEventsButNotKeys) {
  addObject(stage, "button", /*left=*/0, /*right=*/10);
  stage.press({5, 5});
  runTurn();

  // Each result holds one block until it is reset. Input is blocked as long as at least one of
  // them exists.
  auto oneBlock = stage.blockInput(), otherBlock = stage.blockInput();
  stage.release({5, 5});
  stage.pressKey('1');
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("button: out at 5", "key 1"))
      << "when input is blocked, the pointer leaves the button, which doesn't get the release";

  oneBlock.reset();
  EXPECT_TRUE(stage.isInputBlocked()) << "the other block still exists";
  // This press is dropped, not kept for later: nothing of it appears after the last block has
  // ended.
  stage.press({5, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre());

  otherBlock.reset();
  stage.release({5, 5});
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre()) << "a release is ignored if its press was blocked";
  // The block has made the pointer leave the button, so it has to enter it again before the press.
  stage.press({5, 5});
  EXPECT_THAT(eventsOfNextTurn(),
              ElementsAre("button: over at 5", "button: press at 5", "stage: press at 5"));
}

TEST_F(StageTest, StageReportsWhetherTheBackKeyWasHandled) {
  stage.pressKey(keyBack);
  stage.releaseKey(keyBack);
  // Called directly, because `runTurn` drops the result.
  bool isBackKeyUnhandled = stage.deliverInput();
  EXPECT_TRUE(isBackKeyUnhandled);

  const Listener handling =
      stage.keyDown.add([](KeyEvent& event) { event.cancel(); });  // marks it as handled
  stage.pressKey(keyBack);
  isBackKeyUnhandled = stage.deliverInput();
  EXPECT_FALSE(isBackKeyUnhandled);
}

TEST_F(StageTest, StoppedKeyEventIsntSentToFurtherListeners) {
  const auto stopBackKey = [](KeyEvent& event) {
    if (event.code == keyBack) event.stop();
  };
  // The recording listener was added in the fixture's constructor. With the same priority it would
  // be called first, and would have recorded the back key before it is stopped.
  constexpr int highPriority = 1;  // called before the listener that records events
  const Listener stopping = stage.keyDown.add(stopBackKey, highPriority);

  stage.pressKey(keyBack);
  stage.pressKey('A');
  EXPECT_THAT(eventsOfNextTurn(), ElementsAre("key A"));
}

TEST(Keys, KeysHaveNames) {
  // A letter's code is its character, while special keys have constants.
  const std::pair<int, const char*> names[] = {
      {'A', "A"}, {keyF12, "F12"}, {keyPageDown, "PAGE DOWN"}, {pad7, "KEYPAD 7"}, {keyBack, "BACK"}};
  for (const auto& [code, name] : names) EXPECT_EQ(keyName(code), name);
}

TEST_F(StageTest, StageKeepsItsSizeWhileTheWindowIsMinimised) {
  int resizes = 0;
  const Listener listener = stage.resized.add([&] { ++resizes; });
  stage.resize(1920, 1080);
  stage.resize(0, 0);  // the window is minimised
  // The stage has kept 1920 x 1080, so this call changes nothing. If it had taken the size 0 x 0,
  // there would be three resizes.
  stage.resize(1920, 1080);
  EXPECT_EQ(stage.stageWidth(), 1920);
  EXPECT_EQ(resizes, 1) << "only the first call should change the size";
}

}  // namespace runtime
