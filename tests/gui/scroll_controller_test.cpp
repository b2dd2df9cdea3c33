#include "gui/scroll_controller.h"

#include "gui_fixture.h"
#include "runtime/shape.h"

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
  void moveFingerUp(double distance, Milliseconds frameTime = 33ms) {
    finger.y -= distance;
    application.stage.move(finger);
    runFrameAfter(frameTime);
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
  // Turns the mouse wheel over the list by this number of steps. Touchpads report parts of a step.
  void turnWheelDown(double steps = 1) {
    application.stage.move({200, 150});
    application.stage.wheel(-steps);
    runFrameAfter(33ms);
  }
  void turnWheelUp(double steps) { turnWheelDown(-steps); }
  // Runs frames until the list is at rest, and returns its positions on the way.
  std::vector<double> coastToRest() {
    std::vector<double> positions;
    do {
      runFrameAfter(33ms);
      if (positions.empty() || positions.back() != scrolled()) positions.push_back(scrolled());
    } while (!isResting() && positions.size() < 500);
    EXPECT_TRUE(isResting());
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

TEST_F(Scroll, listFollowsTheFinger) {
  swipeUp(/*distances=*/{30, 0.5, 0.5});
  EXPECT_EQ(scrolled(), 31) << "steps of less than a unit should add up";
  const runtime::Rectangle visiblePartOfList{0, /*y=*/31, 200, 200};
  EXPECT_EQ(list->scrollRectangle, visiblePartOfList);
}

// Friction takes 13% of the speed in each frame. The list is always drawn at whole units.
TEST_F(Scroll, releasedListCoastsAndSlowsDown) {
  swipeUp(/*distances=*/{40, 40});
  const std::vector<double> positions = coastToRest();
  ASSERT_GT(positions.size(), 5u) << "the list should coast for some frames";
  const double released = 40 + 40;  // the position at which the finger was lifted
  const double firstStep = positions[0] - released, secondStep = positions[1] - positions[0];
  const double roundingError = 1;
  EXPECT_NEAR(firstStep, 40 * 0.87, roundingError);
  EXPECT_NEAR(secondStep, 40 * 0.87 * 0.87, roundingError);
  const runtime::Rectangle visiblePartOfList{0, /*y=*/positions.back(), 200, 200};
  EXPECT_EQ(list->scrollRectangle, visiblePartOfList);
}

TEST_F(Scroll, releasedListKeepsItsSpeedWhateverTheFramesTake) {
  const auto distanceAfterRelease = [&](Milliseconds lastFrameOfFinger) {
    controller.scrollToOrigin();
    pressFinger();
    moveFingerUp(20, lastFrameOfFinger);
    liftFinger();
    runFrameAfter(32ms);
    return scrolled() - 20;
  };
  const double friction = 0.874;  // the share of the speed that is left after 32 ms
  EXPECT_EQ(distanceAfterRelease(32ms), std::floor(20 * friction));
  EXPECT_EQ(distanceAfterRelease(16ms), std::floor(2 * 20 * friction)) << "the finger was twice as fast";
  EXPECT_EQ(distanceAfterRelease(1ms), std::floor(2 * 20 * friction))
      << "a frame that follows a delayed one shouldn't send the list flying";
}

// While pictures load, frames are delayed, and the next ones follow at once.
TEST_F(Scroll, coastingListNeitherStopsNorTurnsBackIfFramesAreIrregular) {
  pressFinger();
  moveFingerUp(20);
  liftFinger();
  double last = scrolled();
  for (int i = 0; i < 50; ++i) {
    const bool isDelayed = i % 2 == 0;
    runFrameAfter(isDelayed ? 33ms : 2ms);
    EXPECT_GE(scrolled(), last);
    last = scrolled();
  }
  EXPECT_GT(scrolled(), 100);
}

TEST_F(Scroll, listCoastsAfterAFlickWithinOneFrame) {
  runFrameAfter(10s);  // the list is at rest
  application.stage.press({200, 240});
  application.stage.move({200, 200});
  application.stage.release({200, 200});
  runFrameAfter(33ms);
  EXPECT_EQ(scrolled(), 240 - 200);
  coastToRest();
  EXPECT_GT(scrolled(), 100);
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
  moveFingerDown(5);
  EXPECT_EQ(scrolled(), 20 - 5) << "the list should now follow even small movements";
}

TEST_F(Scroll, rowsCannotBeClickedWhileTheListMoves) {
  swipeUp(/*distances=*/{30, 40});
  EXPECT_EQ(clickedRows, 1)
      << "the swipe itself should click a row, since the list was at rest when it began";

  runFrameAfter(33ms);
  touch();
  EXPECT_EQ(clickedRows, 1) << "the list was still coasting";

  coastToRest();
  touch();
  EXPECT_EQ(clickedRows, 2);
}

// A spring pulls the list towards a point 10 below its start. In each frame, the list covers about a quarter
// of the way to that point.
TEST_F(Scroll, listSpringsBackFromBeyondItsEnds) {
  controller.scrollTo({0, -40});  // 40 above the first row
  touch();                        // the list only begins to move after a touch
  EXPECT_THAT(coastToRest(), ElementsAre(-28, -19, -12, -6, -3, 0)) << "it should stop exactly at its start";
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

  controller.scrollTo({0, 95}, /*animated=*/true);
  runFrameAfter(150ms);
  EXPECT_EQ(scrolled(), 95) << "the next animation should continue from there";
}

TEST_F(Scroll, animatedScrollingAddsUpStepsOfLessThanAUnit) {
  controller.scrollTo({0, 15}, /*animated=*/true);  // takes 150 ms, so it moves by 0.1 per millisecond
  for (int i = 0; i < 50; ++i) runFrameAfter(4ms);
  EXPECT_EQ(scrolled(), 15);
  EXPECT_TRUE(controller.inFreeScrollingState()) << "the animation should have ended";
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

TEST_F(Scroll, listCanReturnToItsStart) {
  controller.scrollTo({0, 100});
  controller.scrollToOrigin();
  EXPECT_EQ(scrolled(), 0);
}

TEST_F(Scroll, mouseWheelScrollsByTenAndLetsTheListCoast) {
  std::vector<double> reportedPositions;
  const auto listener = controller.scrollPositionChange.add([&] { reportedPositions.push_back(scrolled()); });
  turnWheelDown();
  EXPECT_EQ(reportedPositions.at(0), 10) << "the wheel itself should scroll by 10";
  coastToRest();
  const double distance = scrolled();
  EXPECT_GT(distance, 50) << "the list should coast after that";

  runFrameAfter(10s);
  turnWheelDown();
  coastToRest();
  EXPECT_EQ(scrolled(), 2 * distance) << "the list should coast as far after a pause";
}

TEST_F(Scroll, smallPartsOfAWheelStepAddUpInBothDirections) {
  for (int i = 0; i < 50; ++i) turnWheelDown(/*steps=*/0.04);  // by 0.4 units
  EXPECT_NEAR(scrolled(), 20, 1);
  for (int i = 0; i < 25; ++i) turnWheelUp(/*steps=*/0.04);
  EXPECT_NEAR(scrolled(), 10, 1);
}

TEST_F(Scroll, mouseWheelDoesNothingIfAllRowsAreVisible) {
  const int viewportHeight = 200, rowHeight = 50;
  const int visibleRows = viewportHeight / rowHeight;
  while (list->numChildren() > visibleRows) list->removeChild(list->childAt(visibleRows));
  controller.contentHasChanged();
  turnWheelDown();
  EXPECT_EQ(scrolled(), 0);
}

// The list is 1000 high, and the viewport has a size of 200 by 200.
TEST_F(Scroll, scrollBarShowsTheVisiblePart) {
  const runtime::DisplayObject& bar = verticalScrollBar();
  const double lengthOfBar = 100, widthOfBar = 4, margin = 2;
  controller.scrollTo({0, (1000 - 200) / 2});  // to the middle
  EXPECT_EQ(bar.height(), lengthOfBar) << "the minimum, since a fifth of the viewport would be less";
  EXPECT_EQ(bar.y, (200 - lengthOfBar) / 2) << "the bar should be in the middle, too";
  EXPECT_EQ(bar.x, 200 - widthOfBar - margin) << "the bar should be at the right edge";
}

TEST_F(Scroll, scrollBarIsVisibleWhileTheListIsDragged) {
  const runtime::DisplayObject& bar = verticalScrollBar();
  EXPECT_EQ(bar.alpha, 0);
  pressFinger();
  moveFingerUp(30);
  EXPECT_EQ(bar.alpha, 1);
  EXPECT_DOUBLE_EQ(bar.y, 100 * 30 / 800.0)
      << "the bar's whole way is 100, and the list is scrolled by 30 of 800";

  liftFinger();
  coastToRest();
  EXPECT_EQ(bar.alpha, 1) << "the bar should stay for a moment";

  runFrameAfter(250ms);  // the bar now fades out in five frames, of which this is the first
  for (const double alpha : {0.8, 0.6, 0.4, 0.2, 0.0, 0.0}) {
    EXPECT_NEAR(bar.alpha, alpha, 1e-9);
    runFrameAfter(33ms);
  }
}

// A page has the viewport's height, which is 200.
TEST_F(Scroll, shortSwipeScrollsToTheNextPage) {
  controller.pagingEnabled = true;
  swipeUp(/*distances=*/{30, 40});  // even less than half a page
  coastToRest();
  EXPECT_EQ(scrolled(), 200);
  EXPECT_EQ(controller.currentPage(), (Point{0, 1})) << "the page below the first one";
}

TEST_F(Scroll, listCanBeRemovedWhenItsPageChanges) {
  const auto listener = controller.pageChange.add([&] { controller.removeScrollControll(); });
  controller.setCurrentPage({0, 1});
  EXPECT_FALSE(list->scrollRectangle) << "the whole list should be visible, without scrolling to the page";
}

TEST_F(Scroll, controllerScrollsOnlyOneContentAtATime) {
  const auto other = std::make_shared<runtime::Container>();
  controller.addScrollControl(*other, *container);
  EXPECT_FALSE(other->scrollRectangle) << "the controller still scrolls the list";
}

// `removeScrollControll` leaves the list in its container, but without a viewport and scroll bars.
TEST_F(Scroll, listIsShownInFullWhenItsScrollControlIsRemoved) {
  swipeUp(/*distances=*/{30, 40});
  controller.removeScrollControll();
  EXPECT_FALSE(list->scrollRectangle) << "the whole list should be visible";
  EXPECT_TRUE(container->touchableChildren) << "the rows should be clickable, though the list was moving";
  EXPECT_EQ(container->numChildren(), 2) << "only the background and the list, without scroll bars";

  controller.scrollToBottom(/*animated=*/true);
  runFrameAfter(33ms);
  EXPECT_EQ(controller.scrollPosition(), Point{}) << "there is nothing to scroll any more";
}

TEST_F(Scroll, newListIsShownFromTheStartOfItsContentRectangle) {
  swipeUp(/*distances=*/{30, 40});  // the position in the old list shouldn't matter
  controller.removeScrollControll();

  const auto newList = std::make_shared<runtime::Container>();
  const runtime::Rectangle viewport{0, 0, /*width=*/100, /*height=*/50};
  const runtime::Rectangle contentRectangle{/*x=*/10, /*y=*/20, /*width=*/100, /*height=*/70};
  controller.addScrollControl(*newList, *container, viewport, contentRectangle);
  EXPECT_EQ(newList->scrollRectangle, (runtime::Rectangle{10, 20, 100, 50}))
      << "the visible part should begin like the content rectangle, and have the viewport's size";
}

// Short content gets the size of the viewport, which is 200 by 200 here, so that it can't be scrolled. The
// scale ratio is the size of one unit of the content.
TEST_F(Scroll, scaleRatioOnlyAppliesToNewContentRectangles) {
  const runtime::Rectangle viewport{0, 0, 200, 200}, shortContent{0, 0, 10, 10};
  const auto heightOfContent = [&] { return controller.contentRect()->height; };
  controller.removeScrollControll();
  controller.addScrollControl(*list, *container, viewport, shortContent, /*scaleRatio=*/2);
  EXPECT_EQ(heightOfContent(), 200) << "the ratio doesn't apply to a new viewport";
  controller.setContentRect(shortContent);
  EXPECT_EQ(heightOfContent(), 200 / 2);

  // The controller is in use, so this only changes the ratio.
  controller.addScrollControl(*list, *container, viewport, shortContent, /*scaleRatio=*/4);
  controller.setContentRect(shortContent);
  EXPECT_EQ(heightOfContent(), 200 / 4);
}

}  // namespace
}  // namespace gui
