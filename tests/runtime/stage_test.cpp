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

  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
  std::vector<std::string> notes;
  std::vector<Listener> listeners;
  bool backKeyWasIgnored = false;
};

TEST_F(StageTest, PressAndReleaseAreDeliveredInDifferentTurns) {
  stage.move({0, 0});
  stage.move({1, 0});
  stage.press({2, 0});
  stage.release({3, 0});
  stage.pressKey('1');
  stage.press({4, 0});
  EXPECT_THAT(deliverInput(), ElementsAre("stage move 1", "stage press 2"));
  EXPECT_THAT(deliverInput(), ElementsAre("stage release 3", "49"));
  EXPECT_THAT(deliverInput(), ElementsAre("stage press 4"));
  EXPECT_THAT(deliverInput(), ElementsAre());
}

// For example, a thumb that rests on the edge of the screen doesn't block other fingers.
TEST_F(StageTest, PointerIsTheLatestFingerOrOtherwiseTheMouse) {
  const auto after = [this](auto&& input) {
    input();
    return deliverInput();
  };
  EXPECT_THAT(after([&] { stage.move({1, 0}); }), ElementsAre("stage move 1"));
  EXPECT_THAT(after([&] { stage.press({10, 0}, 1); }), ElementsAre("stage press 10"));
  EXPECT_THAT(after([&] {
                stage.press({20, 0}, 2), stage.move({2, 0});
              }),
              ElementsAre("stage cut off 10", "stage press 20"));
  EXPECT_THAT(after([&] { stage.move({21, 0}, 2), stage.move({11, 0}, 1); }), ElementsAre("stage move 21"));
  EXPECT_THAT(after([&] { stage.release({12, 0}, 1); }), ElementsAre());
  EXPECT_THAT(after([&] { stage.release({22, 0}, 2); }), ElementsAre("stage release 22"));
  EXPECT_THAT(after([&] { stage.release({3, 0}); }), ElementsAre()) << "pressed outside the window";
  EXPECT_THAT(after([&] { stage.press({4, 0}); }), ElementsAre("stage press 4"));
}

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

  const Listener stopping = left.pointer().add([](PointerEvent& event) { event.stop(); }, -1);
  stage.release({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("right out 5", "left over 5", "left release 5", "left tap 5"));
  const Listener filter = stage.pointerFilter.add([&](PointerEvent& event) {
    if (event.target == &left) event.stop();
  });
  stage.wheel(1);
  EXPECT_THAT(deliverInput(), ElementsAre());
}

TEST_F(StageTest, ReleaseIsATapOnlyIfThePointerHasntMoved) {
  auto& group = stage.make<Container>();
  auto& left = area(group, "left", 0, 40);
  area(group, "right", 40, 400);
  std::vector<std::string> taps;
  const Listener listener = stage.pointerFilter.add([&](PointerEvent& event) {
    if (event.kind == PointerEvent::tap) {
      taps.emplace_back(event.target == &group ? "group" : event.target == &left ? "left" : "right");
    }
  });
  const auto drag = [&](std::vector<double> way) {
    taps.clear();
    stage.press({way[0], 5}, 1);
    deliverInput();
    for (const double x : way) stage.move({x, 5}, 1), deliverInput();
    stage.release({way.back(), 5}, 1);
    deliverInput();
    return taps;
  };
  EXPECT_THAT(drag({10, 24}), ElementsAre("left")) << "the tolerance is a fiftieth of the stage's height";
  EXPECT_THAT(drag({10, 25}), ElementsAre());
  EXPECT_THAT(drag({100, 300, 100}), ElementsAre());
  EXPECT_THAT(drag({35, 45}), ElementsAre("group")) << "the common parent is tapped";
  const Listener taking = left.pointer().add([](PointerEvent& event) { event.stop(); });
  EXPECT_THAT(drag({35, 45}), ElementsAre()) << "a listener has stopped the press";
  EXPECT_THAT(drag({30, 35}), ElementsAre("left"));

  stage.press({100, 5}, 1);
  deliverInput();
  stage.press({200, 5}, 2);
  deliverInput();
  taps.clear();
  stage.release({100, 5}, 1);
  deliverInput();
  EXPECT_THAT(taps, ElementsAre()) << "another finger has become the pointer";
  stage.release({200, 5}, 2);
  deliverInput();
  EXPECT_THAT(taps, ElementsAre("right"));
}

TEST_F(StageTest, RemovedObjectGetsAnOutEventAndNoLaterPointerEvents) {
  auto& group = stage.make<Container>();
  area(group, "button", 0, 10);
  group.handCursor = true;
  stage.press({5, 5});
  deliverInput();
  EXPECT_TRUE(stage.showsHand());
  notes.clear();
  const auto kept = group.shared_from_this();
  group.removeFromParent();
  EXPECT_THAT(notes, ElementsAre("button out 5"));
  EXPECT_FALSE(stage.showsHand());
  stage.release({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("stage release 5"));

  stage.addChild(kept);
  stage.press({6, 5}, 1);
  stage.release({6, 5}, 1);
  deliverInput();
  EXPECT_THAT(deliverInput(), ElementsAre("button release 6", "stage release 6", "button tap 6",
                                          "stage tap 6", "button out 6"));
  stage.move({7, 5});
  stage.leave();
  EXPECT_THAT(deliverInput(), ElementsAre("button over 7", "button move 7", "stage move 7", "button out 7"));
}

// For example a tap that closes its own window
TEST_F(StageTest, ListenerMayDestroyTheObjectUnderThePointer) {
  auto& outer = area(stage, "outer", 0, 10);
  std::weak_ptr<DisplayObject> ended = outer.weak_from_this();
  const Listener ending = outer.pointer().add(
      [&](PointerEvent& event) {
        if (event.kind == PointerEvent::over) outer.removeFromParent();
      },
      1);
  stage.press({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre("outer out 5", "outer over 5", "stage press 5"));
  EXPECT_TRUE(ended.expired());
}

TEST_F(StageTest, BlockedInputStopsPointerEventsButNotKeys) {
  area(stage, "button", 0, 10);
  stage.press({5, 5});
  deliverInput();
  auto one = stage.blockInput(), other = stage.blockInput();
  stage.release({5, 5});
  stage.pressKey('1');
  EXPECT_THAT(deliverInput(), ElementsAre("button out 5", "49"));
  one.reset();
  EXPECT_TRUE(stage.isInputBlocked());
  stage.press({5, 5});
  EXPECT_THAT(deliverInput(), ElementsAre());
  other.reset();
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
  const Listener answering = stage.keyDown.add([](KeyEvent& event) { event.cancel(); });
  stage.pressKey(keyBack);
  deliverInput();
  EXPECT_FALSE(backKeyWasIgnored);
}

TEST_F(StageTest, StoppedKeyEventIsntSentToFurtherListeners) {
  listeners.push_back(stage.keyDown.add(
      [](KeyEvent& event) {
        if (event.code == keyBack) event.stop();
      },
      1));
  stage.pressKey(keyBack);
  stage.pressKey('A');
  EXPECT_THAT(deliverInput(), ElementsAre("65"));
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
  stage.resize(0, 0);
  stage.resize(1920, 1080);
  EXPECT_EQ(stage.stageWidth(), 1920);
  EXPECT_EQ(resizes, 1);
}

}  // namespace runtime
