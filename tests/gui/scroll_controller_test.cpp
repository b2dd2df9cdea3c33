#include "gui/scroll_controller.h"

#include "gui_fixture.h"

namespace gui {
namespace {

using runtime::Point;
using testing::ElementsAre;

// A list of twenty rows, each 50 high, in a viewport of 200 by 200 at (100, 50) on the stage. So the list can
// be scrolled from 0 to 800. Frames normally take 33 ms.
class Scroll : public GuiFixture {
 protected:
  explicit Scroll(const std::string& system = "Linux") : GuiFixture(system) {
    application.stage.addChild(container);
    container->setPosition({100, 50});
    container->make<runtime::Shape>().rectangle({0, 0, 200, 200});
    container->addChild(list);
    addRows(20);
    controller.displayVerticalScrollbar = true;
    controller.addScrollControl(*list, *container);
    runFrameAfter(33ms);
  }

  void addRows(int count) {
    for (int i = 0; i < count; ++i) {
      const int rowsAbove = list->numChildren();
      auto& row = list->make<runtime::Shape>().rectangle({0, 0, 200, 50});
      row.y = 50 * rowsAbove;
      rowListeners.push_back(row.pointer().add([this](runtime::PointerEvent& event) {
        if (event.kind == runtime::PointerEvent::press) ++clickedRows;
      }));
    }
  }
  void runFrameAfter(Milliseconds time) {
    advanceDeviceClock(time);
    application.turn();
  }
  // Returns how far the list is scrolled: 0 if its first row is at the viewport's upper edge.
  double scrolled() const { return controller.scrollPosition().y; }
  void pressFinger(double y = 240) {
    finger = {200, y};
    application.stage.press(finger);
    runFrameAfter(33ms);
  }
  void moveFingerUp(double distance) {
    finger.y -= distance;
    application.stage.move(finger);
    runFrameAfter(33ms);
  }
  void moveFingerDown(double distance) { moveFingerUp(-distance); }
  void liftFinger() { application.stage.release(finger); }
  // Moves a finger up on the list by these distances, one in each frame, and lifts it while it is moving.
  void swipeUp(const std::vector<double>& distances) {
    pressFinger();
    for (const double distance : distances) moveFingerUp(distance);
    liftFinger();
  }
  void touch() {
    pressFinger();
    liftFinger();
  }
  // Runs frames until the list is at rest, and returns its positions on the way.
  std::vector<double> coastToRest() {
    std::vector<double> positions;
    do {
      runFrameAfter(33ms);
      if (positions.empty() || positions.back() != scrolled()) positions.push_back(scrolled());
    } while (!isResting() && positions.size() < 500);
    return positions;
  }
  bool isResting() const {
    return controller.inFreeScrollingState() && controller.scrollingWithinContentArea() &&
           controller.speed() == Point{};
  }
  const runtime::DisplayObject& verticalScrollBar() const {
    return container->childAt(container->numChildren() - 2);  // below the horizontal one
  }

  std::shared_ptr<runtime::Container> container = std::make_shared<runtime::Container>(),
                                      list = std::make_shared<runtime::Container>();
  std::vector<runtime::Listener> rowListeners;
  int clickedRows = 0;
  Point finger;
  ScrollController controller{gui};
};

TEST_F(Scroll, listFollowsTheFingerAndCoasts) {
  swipeUp({30, 0.5, 0.5, 40, 40});
  const double released = 30 + 0.5 + 0.5 + 40 + 40;  // the position at which the finger is lifted
  EXPECT_EQ(scrolled(), released) << "steps of less than a unit add up";

  const std::vector<double> positions = coastToRest();
  ASSERT_GT(positions.size(), 5u) << "the list should coast for some frames";
  const double firstStep = positions[0] - released, secondStep = positions[1] - positions[0];
  const double lastStepOfFinger = 40;
  const double keptSpeed = 0.87;  // friction takes 13% of the speed in each frame
  EXPECT_NEAR(firstStep, lastStepOfFinger * keptSpeed, 1);
  EXPECT_NEAR(secondStep, lastStepOfFinger * keptSpeed * keptSpeed, 1.5);
  EXPECT_TRUE(controller.inFreeScrollingState());
  EXPECT_EQ(list->scrollRectangle, (runtime::Rectangle{0, scrolled(), 200, 200}));
}

struct ScrollOnAPhone : Scroll {
  ScrollOnAPhone() : Scroll("Android") {}
};

// A touch that moves by up to 12 pixels may still be a tap.
TEST_F(ScrollOnAPhone, listStaysInPlaceUntilTheFingerHasClearlyMoved) {
  pressFinger();
  moveFingerUp(6);
  moveFingerUp(6);
  EXPECT_EQ(scrolled(), 0);
  moveFingerUp(20);
  EXPECT_EQ(scrolled(), 20) << "the list doesn't jump by the first 12 pixels";
  moveFingerDown(30);
  EXPECT_EQ(scrolled(), 20 - 30) << "the tolerance applies once per touch";
}

TEST_F(Scroll, rowsCannotBeClickedWhileTheListMoves) {
  swipeUp({30, 40});
  EXPECT_EQ(clickedRows, 1) << "only the press that began the swipe is a click";

  runFrameAfter(33ms);
  touch();
  EXPECT_EQ(clickedRows, 1) << "the list was still coasting";

  coastToRest();
  touch();
  EXPECT_EQ(clickedRows, 2);
}

TEST_F(Scroll, listSpringsBackFromBeyondItsEnds) {
  controller.scrollTo({0, -40});  // 40 above the first row
  touch();                        // the list only begins to move after a touch
  EXPECT_THAT(coastToRest(), ElementsAre(-28, -19, -12, -6, -3, 0))
      << "it should slow down on its way, and stop exactly at its start";
}

TEST_F(Scroll, listFollowsTheFingerOnlyHalfAsFarBeyondItsEnds) {
  pressFinger(/*y=*/60);
  moveFingerDown(80);
  moveFingerDown(20);
  EXPECT_EQ(scrolled(), -(80 + 20 / 2))
      << "only the second step began beyond the end, so only that one should count half";

  liftFinger();
  coastToRest();
  EXPECT_EQ(scrolled(), 0);
}

TEST_F(Scroll, animatedScrollingTakes150Milliseconds) {
  controller.scrollTo({0, 75}, /*animated=*/true);
  runFrameAfter(50ms);
  EXPECT_EQ(scrolled(), 75 * 50 / 150);
  runFrameAfter(100ms);
  EXPECT_EQ(scrolled(), 75);

  controller.scrollTo({0, 95}, /*animated=*/true);  // moves less than a unit in each frame
  for (int i = 0; i < 50; ++i) runFrameAfter(4ms);
  EXPECT_EQ(scrolled(), 95);
  EXPECT_TRUE(controller.inFreeScrollingState());
}

TEST_F(Scroll, animatedScrollingStopsAtTheEnd) {
  controller.scrollTo({0, 5000}, /*animated=*/true);
  coastToRest();
  const double rowHeight = 50, viewportHeight = 200;
  EXPECT_EQ(scrolled(), 20 * rowHeight - viewportHeight)
      << "the last row should be at the viewport's lower edge";

  addRows(10);
  controller.scrollToBottom();
  EXPECT_EQ(scrolled(), (20 + 10) * rowHeight - viewportHeight) << "the new rows should count";
}

TEST_F(Scroll, mouseWheelScrollsUnlessEverythingIsVisible) {
  const auto turnWheelDown = [&] {
    application.stage.move({200, 150});
    runFrameAfter(33ms);
    application.stage.wheel(-1);
    runFrameAfter(0ms);
  };
  std::vector<double> reportedPositions;
  const auto listener = controller.scrollPositionChange.add([&] { reportedPositions.push_back(scrolled()); });

  turnWheelDown();
  EXPECT_EQ(reportedPositions.at(0), 10) << "the wheel should scroll by 10 at once";
  EXPECT_GT(coastToRest().back(), 10) << "the list should coast after that";

  // Removes all rows but those that are visible at the same time.
  const int visibleRows = 200 / 50;
  while (list->numChildren() > visibleRows) list->removeChild(list->childAt(visibleRows));
  controller.contentHasChanged();
  controller.scrollToOrigin();
  turnWheelDown();
  EXPECT_EQ(scrolled(), 0);
}

TEST_F(Scroll, scrollBarIsVisibleWhileTheListIsDragged) {
  const runtime::DisplayObject& bar = verticalScrollBar();
  EXPECT_EQ(bar.alpha, 0);
  pressFinger();
  moveFingerUp(30);
  EXPECT_EQ(bar.alpha, 1);
  EXPECT_EQ(bar.height(), 100) << "the minimum, instead of 40 for the list's length";
  EXPECT_NEAR(bar.y, (200 - 100) * 30 / 800.0, 1e-9) << "the list is scrolled by 30 of 800";
  EXPECT_EQ(bar.x, 200 - 4 - 2) << "the bar is 4 wide, and 2 from the right edge";

  liftFinger();
  coastToRest();
  EXPECT_EQ(bar.alpha, 1) << "the bar should stay for a moment";

  runFrameAfter(250ms);  // the bar now fades out in five frames, of which this is the first
  for (const double alpha : {0.8, 0.6, 0.4, 0.2, 0.0, 0.0}) {
    EXPECT_NEAR(bar.alpha, alpha, 1e-9);
    runFrameAfter(33ms);
  }
}

TEST_F(Scroll, releasedListSnapsToPages) {
  controller.pagingEnabled = true;
  swipeUp({30, 40});
  coastToRest();
  EXPECT_EQ(scrolled(), 200) << "a page has the viewport's height";
  EXPECT_EQ(controller.currentPage(), (Point{0, 1})) << "the page below the first one";
}

TEST_F(Scroll, controllerScrollsOnlyOneContentAtATime) {
  const auto other = std::make_shared<runtime::Container>();
  controller.addScrollControl(*other, *container);
  EXPECT_FALSE(other->scrollRectangle) << "the controller still scrolls the list";
}

TEST_F(Scroll, removedListIsNoLongerScrolled) {
  swipeUp({30, 40});
  controller.removeScrollControll();
  EXPECT_FALSE(list->scrollRectangle);
  EXPECT_TRUE(container->touchableChildren) << "the rows should be clickable, though the list was moving";
  EXPECT_EQ(container->numChildren(), 2) << "only the background and the list, without scroll bars";

  runFrameAfter(33ms);
  controller.scrollToBottom(/*animated=*/true);
  EXPECT_EQ(controller.scrollPosition(), Point{});
}

TEST_F(Scroll, viewportShowsTheStartOfTheContentRectangle) {
  swipeUp({30, 40});  // the position in the old list shouldn't matter
  controller.removeScrollControll();

  const auto other = std::make_shared<runtime::Container>();
  const runtime::Rectangle viewport{0, 0, /*width=*/100, /*height=*/50};
  const runtime::Rectangle contentRectangle{10, 20, /*width=*/100, /*height=*/70};
  controller.addScrollControl(*other, *container, viewport, contentRectangle);
  EXPECT_EQ(other->scrollRectangle, (runtime::Rectangle{10, 20, 100, 50}))
      << "the visible part should begin like the content rectangle, and have the viewport's size";
}

}  // namespace
}  // namespace gui
