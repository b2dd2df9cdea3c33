#include "gui/scroll_controller.h"

#include "gui_fixture.h"

namespace gui {
namespace {

using runtime::Point;
using testing::ElementsAre;

// A list of twenty rows, each 50 high, in a viewport of 200 by 200 at (100, 50) on the stage.
class Scroll : public GuiFixture {
 protected:
  explicit Scroll(const std::string& system = "Linux") : GuiFixture(system) {
    auto& pad = *container;
    application.stage.addChild(container);
    pad.setPosition({100, 50});
    pad.make<runtime::Shape>().rectangle({0, 0, 200, 200});
    pad.addChild(list);
    for (int i = 0; i < 20; ++i) {
      auto& row = list->make<runtime::Shape>().rectangle({0, 0, 200, 50});
      row.y = 50 * i;
      clicks.push_back(row.pointer().add([this](runtime::PointerEvent& event) {
        if (event.kind == runtime::PointerEvent::press) ++clicked;
      }));
    }
    controller.displayVerticalScrollbar = true;
    controller.addScrollControl(*list, pad);
    frame();
  }

  void frame(double milliseconds = 33) {
    deviceClock->advance(milliseconds);
    application.turn();
  }
  double scrolled() const { return controller.scrollPosition().y; }
  // Presses, moves the finger by these distances, one in each frame, and releases it.
  void drag(const std::vector<double>& ways, bool letsGo = true, double from = 240) {
    Point finger{200, from};
    application.stage.press(finger);
    frame();
    for (const double way : ways) {
      finger.y += way;
      application.stage.move(finger);
      frame();
    }
    if (letsGo) application.stage.release(finger);
  }
  // Returns the position in each frame until the list is at rest.
  std::vector<double> coast() {
    std::vector<double> places;
    do {
      frame();
      if (places.empty() || places.back() != scrolled()) places.push_back(scrolled());
    } while (!isResting() && places.size() < 500);
    return places;
  }
  bool isResting() const {
    return controller.inFreeScrollingState() && controller.scrollingWithinContentArea() &&
           controller.speed() == Point{};
  }
  const runtime::DisplayObject& bar() const { return pad().childAt(pad().numChildren() - 2); }
  const runtime::Container& pad() const { return *container; }

  std::shared_ptr<runtime::Container> container = std::make_shared<runtime::Container>(),
                                      list = std::make_shared<runtime::Container>();
  std::vector<runtime::Listener> clicks;
  int clicked = 0;
  ScrollController controller{gui};
};

TEST_F(Scroll, listFollowsTheFingerAndCoasts) {
  drag({-30, -0.5, -0.5, -40, -40});
  EXPECT_EQ(scrolled(), 111) << "steps of less than a unit add up";
  const std::vector<double> coasting = coast();
  ASSERT_GT(coasting.size(), 5u);
  EXPECT_NEAR(coasting[0] - 111, 40 * 0.87, 1);
  EXPECT_NEAR(coasting[1] - coasting[0], 40 * 0.87 * 0.87, 1.5);
  EXPECT_TRUE(controller.inFreeScrollingState());
  EXPECT_EQ(list->scrollRectangle, (runtime::Rectangle{0, scrolled(), 200, 200}));
}

struct ScrollOnAPhone : Scroll {
  ScrollOnAPhone() : Scroll("Android") {}
};

TEST_F(ScrollOnAPhone, listStaysInPlaceUntilTheFingerHasClearlyMoved) {
  drag({-6, -6}, false);
  EXPECT_EQ(scrolled(), 0);
  application.stage.move({200, 208});
  frame();
  EXPECT_EQ(scrolled(), 20) << "the list doesn't jump";
  application.stage.move({200, 238});
  frame();
  EXPECT_EQ(scrolled(), -10) << "the tolerance applies once per touch";
}

TEST_F(Scroll, rowsCannotBeClickedWhileTheListMoves) {
  drag({-30, -40}, false);
  EXPECT_EQ(clicked, 1) << "only the press that began the drag is a click";
  application.stage.release({200, 170});
  frame();
  drag({});
  EXPECT_EQ(clicked, 1);
  coast();
  drag({});
  EXPECT_EQ(clicked, 2);
}

TEST_F(Scroll, listSpringsBackFromBeyondItsEnds) {
  controller.scrollTo({0, -40});
  drag({});
  EXPECT_THAT(coast(), ElementsAre(-28, -19, -12, -6, -3, 0));
  drag({80, 20}, false, 60);
  EXPECT_EQ(scrolled(), -90) << "beyond the end it moves only half as far";
  application.stage.release({200, 160});
  coast();
  EXPECT_EQ(scrolled(), 0);
}

TEST_F(Scroll, animatedScrollingStopsAtTheEnd) {
  controller.scrollTo({0, 75}, true);
  frame(50);
  EXPECT_EQ(scrolled(), 25);
  frame(100);
  EXPECT_EQ(scrolled(), 75);
  controller.scrollTo({0, 95}, true);  // moves less than a unit in each frame
  for (int i = 0; i < 50; ++i) frame(4);
  EXPECT_EQ(scrolled(), 95);
  EXPECT_TRUE(controller.inFreeScrollingState());
  controller.scrollTo({0, 5000}, true);
  coast();
  EXPECT_EQ(scrolled(), 800);
  for (int i = 0; i < 10; ++i) {
    auto& row = list->make<runtime::Shape>().rectangle({0, 0, 200, 50});
    row.y = 1000 + 50 * i;
  }
  controller.scrollToBottom();
  EXPECT_EQ(scrolled(), 1300);
}

TEST_F(Scroll, mouseWheelScrollsUnlessEverythingIsVisible) {
  const auto turnWheel = [&](double delta) {
    application.stage.move({200, 150});
    frame();
    application.stage.wheel(delta);
    frame(0);
  };
  std::vector<double> places;
  const auto listener = controller.scrollPositionChange.add([&] { places.push_back(scrolled()); });
  turnWheel(-1);
  EXPECT_EQ(places.at(0), 10);
  EXPECT_GT(coast().back(), 10);
  while (list->numChildren() > 4) list->removeChild(list->childAt(4));
  controller.contentHasChanged();
  controller.scrollToOrigin();
  turnWheel(-1);
  EXPECT_EQ(scrolled(), 0);
}

TEST_F(Scroll, scrollBarIsVisibleWhileTheListIsDragged) {
  EXPECT_EQ(bar().alpha, 0);
  drag({-30}, false);
  EXPECT_EQ(bar().alpha, 1);
  EXPECT_EQ(bar().height(), 100) << "the minimum, instead of 40 for the list's length";
  EXPECT_NEAR(bar().y, 100 * 30 / 800.0, 1e-9);
  EXPECT_EQ(bar().x, 194);
  application.stage.release({200, 210});
  coast();
  EXPECT_EQ(bar().alpha, 1);
  frame(250);
  for (const double alpha : {0.8, 0.6, 0.4, 0.2, 0.0, 0.0}) {
    EXPECT_NEAR(bar().alpha, alpha, 1e-9);
    frame();
  }
}

TEST_F(Scroll, releasedListSnapsToPages) {
  controller.pagingEnabled = true;
  drag({-30, -40});
  coast();
  EXPECT_EQ(scrolled(), 200);
  EXPECT_EQ(controller.currentPage(), (Point{0, 1}));
}

TEST_F(Scroll, controllerScrollsOnlyOneContentAtATime) {
  const auto other = std::make_shared<runtime::Container>();
  controller.addScrollControl(*other, *container);
  EXPECT_FALSE(other->scrollRectangle);
  drag({-30, -40});
  controller.removeScrollControll();
  EXPECT_FALSE(list->scrollRectangle);
  EXPECT_TRUE(pad().touchableChildren);
  EXPECT_EQ(pad().numChildren(), 2);
  frame();
  controller.scrollToBottom(true);
  EXPECT_EQ(controller.scrollPosition(), Point{});
  controller.addScrollControl(*other, *container, runtime::Rectangle{0, 0, 100, 50},
                              runtime::Rectangle{10, 20, 100, 70});
  EXPECT_EQ(other->scrollRectangle, (runtime::Rectangle{10, 20, 100, 50}));
}

}  // namespace
}  // namespace gui
