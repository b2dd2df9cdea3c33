#include "runtime/stage.h"

#include <gmock/gmock.h>

#include "runtime/keys.h"
#include "runtime/shape.h"

namespace runtime {

using testing::ElementsAre;

struct StageTest : testing::Test {
  StageTest() {
    listen(stage, "stage");
    listeners.push_back(
        stage.keyDown.add([this](KeyEvent& event) { notes.push_back(std::to_string(event.code)); }));
  }
  void listen(DisplayObject& object, const std::string& name) {
    listeners.push_back(object.pointer().add([this, name](PointerEvent& event) {
      const char* kinds[] = {"press", "move", "release", "over", "out", "wheel", "tap"};
      notes.push_back(name + " " + (event.isTakenOver ? "cut off" : kinds[event.kind]) + " " +
                      std::to_string(int(event.position.x)));
    }));
  }
  Shape& area(Container& parent, const std::string& name, double x, double width) {
    auto& shape = parent.make<Shape>().rectangle({x, 0, width, 10});
    listen(shape, name);
    return shape;
  }
  // Delivers the input of one frame, and returns the events that listeners got.
  std::vector<std::string> deliverInput() {
    notes.clear();
    backKeyWasIgnored = stage.deliverInput();
    return notes;
  }

  const std::string keyOne = std::to_string('1');  // the event of the key 1
  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
  std::vector<std::string> notes;
  std::vector<Listener> listeners;
  bool backKeyWasIgnored = false;
};

// Expected events consist of their receiver, their kind and x.
TEST_F(StageTest, PressAndReleaseAreDeliveredInDifferentTurns) {
  stage.move({0, 0});
  stage.move({1, 0});
  stage.press({2, 0});
  stage.release({3, 0});
  stage.pressKey('1');
  stage.press({4, 0});
  EXPECT_THAT(deliverInput(), ElementsAre("stage move 1", "stage press 2")) << "only the last move counts";
  EXPECT_THAT(deliverInput(), ElementsAre("stage release 3", keyOne));
  EXPECT_THAT(deliverInput(), ElementsAre("stage press 4"));
  EXPECT_THAT(deliverInput(), ElementsAre());
}

// For example, a thumb that rests on the edge of the screen doesn't block other fingers. Expected events
// consist of their receiver, their kind and x.
TEST_F(StageTest, PointerIsTheLatestFingerOrOtherwiseTheMouse) {
  constexpr int thumb = 1, finger = 2;  // input without a number comes from the mouse
  stage.move({1, 0});
  EXPECT_THAT(deliverInput(), ElementsAre("stage move 1"));
  stage.press({10, 0}, thumb);
  EXPECT_THAT(deliverInput(), ElementsAre("stage press 10"));
  stage.press({20, 0}, finger);
  stage.move({2, 0});
  EXPECT_THAT(deliverInput(), ElementsAre("stage cut off 10", "stage press 20")) << "the finger takes over";
  stage.move({21, 0}, finger);
  stage.move({11, 0}, thumb);
  EXPECT_THAT(deliverInput(), ElementsAre("stage move 21"));
  stage.release({12, 0}, thumb);
  EXPECT_THAT(deliverInput(), ElementsAre());
  stage.release({22, 0}, finger);
  EXPECT_THAT(deliverInput(), ElementsAre("stage release 22"));
  stage.release({3, 0});
  EXPECT_THAT(deliverInput(), ElementsAre()) << "the mouse was pressed outside the window";
  stage.press({4, 0});
  EXPECT_THAT(deliverInput(), ElementsAre("stage press 4"));
}

// The objects "left" (x from 0 to 10) and "right" (from 10 to 20) are in a group. Expected events consist of
// their receiver, their kind and x. Only "over" and "out" aren't passed on: each object in the stage gets
// them when the pointer enters or leaves it. Here it never leaves the group.
TEST_F(StageTest, PointerEventsPassFromTheTargetToItsParents) {
  auto& group = stage.make<Container>();
  listen(group, "group");
  auto& left = area(group, "left", 0, 10);
  area(group, "right", 10, 10);
  stage.press({5, 5});
  EXPECT_THAT(deliverInput(),
              ElementsAre("group over 5", "left over 5", "left press 5", "group press 5", "stage press 5"));
  stage.move({15, 5});
  EXPECT_THAT(deliverInput(),
              ElementsAre("left out 15", "right over 15", "right move 15", "group move 15", "stage move 15"));

  const Listener stopping = left.pointer().add([](PointerEvent& event) { event.stop(); }, /*priority=*/-1);
  stage.release({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("right out 5", "left over 5", "left release 5", "left tap 5"))
      << "a stopped event isn't passed to the parents";
  const Listener filter = stage.pointerFilter.add([&](PointerEvent& event) {
    if (event.target == &left) event.stop();
  });
  stage.wheel(1);
  EXPECT_THAT(deliverInput(), ElementsAre()) << "the filter stops events before their target gets them";
}

// A group with the objects "left" (x from 0 to 40) and "right" (from 40 to 440)
struct TapTest : StageTest {
  // Presses a finger at the first x, moves it to each x, and releases it. Returns the names of tapped
  // objects.
  std::vector<std::string> drag(const std::vector<double>& way) {
    tappedObjects.clear();
    constexpr int finger = 1;
    stage.press({way[0], 5}, finger);
    deliverInput();
    for (const double x : way) stage.move({x, 5}, finger), deliverInput();
    stage.release({way.back(), 5}, finger);
    deliverInput();
    return tappedObjects;
  }

  Container& group = stage.make<Container>();
  Shape& left = area(group, "left", 0, 40);
  Shape& right = area(group, "right", 40, 400);
  std::vector<std::string> tappedObjects;
  const Listener tapListener = stage.pointerFilter.add([this](PointerEvent& event) {
    if (event.kind == PointerEvent::tap) {
      tappedObjects.emplace_back(event.target == &group ? "group" : event.target == &left ? "left" : "right");
    }
  });
};

// The object "left" is at x from 0 to 40, and "right" from 40 to 440. `drag` returns the tapped objects.
TEST_F(TapTest, ReleaseIsATapOnlyIfThePointerHasntMoved) {
  EXPECT_THAT(drag({10, 24}), ElementsAre("left"))
      << "the tolerance is a fiftieth of the stage's height: 720 / 50 = 14.4";
  EXPECT_THAT(drag({10, 25}), ElementsAre());
  EXPECT_THAT(drag({100, 300, 100}), ElementsAre()) << "it has moved, even if it has returned";
  EXPECT_THAT(drag({35, 45}), ElementsAre("group")) << "the common parent is tapped";
  const Listener stopping = left.pointer().add([](PointerEvent& event) { event.stop(); });
  EXPECT_THAT(drag({35, 45}), ElementsAre())
      << "a listener of \"left\" has stopped the press before the group";
  EXPECT_THAT(drag({30, 35}), ElementsAre("left")) << "\"left\" itself did get the press";
}

// Both fingers are on the object "right".
TEST_F(TapTest, OnlyTheLatestOfTwoFingersTaps) {
  constexpr int first = 1, second = 2;
  stage.press({100, 5}, first);
  deliverInput();
  stage.press({200, 5}, second);
  deliverInput();
  tappedObjects.clear();
  stage.release({100, 5}, first);
  deliverInput();
  EXPECT_THAT(tappedObjects, ElementsAre()) << "the second finger has become the pointer";
  stage.release({200, 5}, second);
  deliverInput();
  EXPECT_THAT(tappedObjects, ElementsAre("right"));
}

TEST_F(StageTest, RemovedObjectGetsAnOutEventAndNoLaterPointerEvents) {
  auto& group = stage.make<Container>();
  area(group, "button", 0, 10);
  group.handCursor = true;
  stage.press({5, 5});
  deliverInput();
  EXPECT_TRUE(stage.pointerTracker().showsHand());
  notes.clear();
  const auto kept = group.shared_from_this();  // otherwise it would be destroyed
  group.removeFromParent();
  EXPECT_THAT(notes, ElementsAre("button out 5"));
  EXPECT_FALSE(stage.pointerTracker().showsHand());
  stage.release({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("stage release 5"));
}

TEST_F(StageTest, ObjectGetsAnOutEventWhenTheFingerIsLiftedOrTheMouseLeavesTheWindow) {
  stage.move({5, 5});  // the mouse stays where the button will be
  deliverInput();
  area(stage, "button", 0, 10);
  constexpr int finger = 1;
  stage.press({6, 5}, finger);
  stage.release({6, 5}, finger);
  deliverInput();  // only the press, since a turn delivers at most one press or release
  EXPECT_THAT(deliverInput(), ElementsAre("button release 6", "stage release 6", "button tap 6",
                                          "stage tap 6", "button out 6"));
  stage.move({7, 5});
  stage.leave();
  EXPECT_THAT(deliverInput(), ElementsAre("button over 7", "button move 7", "stage move 7", "button out 7"));
}

// For example a tap that closes its own window
TEST_F(StageTest, ListenerMayDestroyTheObjectUnderThePointer) {
  auto& outer = area(stage, "outer", 0, 10);
  std::weak_ptr<DisplayObject> destroyedObject = outer.weak_from_this();
  const Listener destroying = outer.pointer().add(
      [&](PointerEvent& event) {
        if (event.kind == PointerEvent::over) outer.removeFromParent();
      },
      /*priority=*/1);
  stage.press({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("outer out 5", "outer over 5", "stage press 5"))
      << "its removal sends \"out\" before the other listener gets \"over\"; the stage still gets the press";
  EXPECT_TRUE(destroyedObject.expired());
}

TEST_F(StageTest, BlockedInputStopsPointerEventsButNotKeys) {
  area(stage, "button", 0, 10);
  stage.press({5, 5});
  deliverInput();
  auto oneBlock = stage.blockInput(), otherBlock = stage.blockInput();
  stage.release({5, 5});
  stage.pressKey('1');
  EXPECT_THAT(deliverInput(), ElementsAre("button out 5", keyOne))
      << "when input is blocked, the pointer leaves the button, which doesn't get the release";
  oneBlock.reset();
  EXPECT_TRUE(stage.isInputBlocked()) << "the other block still exists";
  stage.press({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre());
  otherBlock.reset();
  stage.release({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre()) << "a release is ignored if its press was blocked";
  stage.press({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("button over 5", "button press 5", "stage press 5"));
}

TEST_F(StageTest, StageReportsWhetherTheBackKeyWasHandled) {
  stage.pressKey(keyBack);
  stage.releaseKey(keyBack);
  deliverInput();
  EXPECT_TRUE(backKeyWasIgnored);
  const Listener handling = stage.keyDown.add([](KeyEvent& event) { event.cancel(); });
  stage.pressKey(keyBack);
  deliverInput();
  EXPECT_FALSE(backKeyWasIgnored);
}

// The first listener stops the back key, so the second one only gets the key A.
TEST_F(StageTest, StoppedKeyEventIsntSentToFurtherListeners) {
  listeners.push_back(stage.keyDown.add(
      [](KeyEvent& event) {
        if (event.code == keyBack) event.stop();
      },
      /*priority=*/1));
  stage.pressKey(keyBack);
  stage.pressKey('A');
  EXPECT_THAT(deliverInput(), ElementsAre(std::to_string('A')));
}

TEST(Keys, KeysHaveNames) {
  const std::pair<int, const char*> names[] = {
      {'A', "A"}, {keyF12, "F12"}, {keyPageDown, "PAGE DOWN"}, {pad7, "KEYPAD 7"}, {keyBack, "BACK"}};
  for (const auto& [code, name] : names) EXPECT_EQ(keyName(code), name);
}

TEST_F(StageTest, StageKeepsItsSizeWhileTheWindowIsMinimised) {
  int resizes = 0;
  listeners.push_back(stage.resized.add([&] { ++resizes; }));
  stage.resize(1920, 1080);
  stage.resize(0, 0);  // the window is minimised
  stage.resize(1920, 1080);
  EXPECT_EQ(stage.stageWidth(), 1920);
  EXPECT_EQ(resizes, 1);
}

}  // namespace runtime
