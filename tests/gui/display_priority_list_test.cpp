#include "gui/display_priority_list.h"

#include <gmock/gmock.h>

#include "gui/blocker_widget.h"
#include "runtime/application.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::ElementsAre;

struct List : testing::Test {
  // Adds a shape of 200 by 100 in the top left corner.
  runtime::Shape& addShape(int zorder) {
    shapes.push_back(std::make_shared<runtime::Shape>());
    shapes.back()->rectangle({0, 0, 200, 100});
    list.insert(*shapes.back(), zorder);
    return *shapes.back();
  }
  // Returns the z-order of each displayed object, from bottom to top.
  std::vector<int> displayedZOrders() const {
    std::vector<int> zOrders;
    for (const auto& child : list.container().children()) zOrders.push_back(list.getZOrder(*child));
    return zOrders;
  }

  std::vector<std::shared_ptr<runtime::Shape>> shapes;
  DisplayPriorityList list{std::make_shared<runtime::Container>()};
};

TEST_F(List, DisplayObjectsAreOrderedByZOrder) {
  runtime::Shape& shapeAt5 = addShape(/*zorder=*/5);
  runtime::Shape& shapeAt1 = addShape(/*zorder=*/1);
  addShape(/*zorder=*/3);
  EXPECT_THAT(displayedZOrders(), ElementsAre(1, 3, 5));
  for (const int zorder : {2, 0, 9}) addShape(zorder);
  EXPECT_THAT(displayedZOrders(), ElementsAre(0, 1, 2, 3, 5, 9));

  list.changeOrder(shapeAt5, 0);
  list.changeOrder(shapeAt1, 20);
  EXPECT_THAT(displayedZOrders(), ElementsAre(0, 0, 2, 3, 9, 20));

  list.removeAtZOrder(0);
  EXPECT_THAT(displayedZOrders(), ElementsAre(2, 3, 9, 20)) << "both shapes at 0 should be removed";
  list.checkIntegrity();
}

// This order is a result of the binary search. No caller asks for it, but it decides which object covers the
// other, so it shouldn't change by accident.
TEST_F(List, NewObjectIsPlacedAmongObjectsOfTheSameZOrder) {
  for (int i = 0; i < 3; ++i) addShape(/*zorder=*/5);
  const runtime::Shape& fourth = addShape(/*zorder=*/5);
  EXPECT_EQ(list.container().childIndex(fourth), 1)
      << "the binary search should find the middle one of the three, and place the new object below it";
}

TEST_F(List, InvalidChangesOfTheDisplayListThrow) {
  runtime::Shape& listed = addShape(/*zorder=*/1);
  const auto unlisted = std::make_shared<runtime::Shape>();
  EXPECT_THROW(list.insert(listed, /*zorder=*/2), runtime::AssertionError);
  EXPECT_THROW(list.changeOrder(*unlisted, /*zorder=*/2), runtime::AssertionError);
  EXPECT_THROW(list.remove(*unlisted), std::invalid_argument);  // which names the object

  // Adds a child to the container without the list, which isn't allowed.
  list.container().addChildAt(unlisted, 0);
  EXPECT_THAT(list.getForeigns(), ElementsAre(unlisted.get()));
  EXPECT_THROW(list.checkIntegrity(), std::logic_error);
  EXPECT_THROW(list.remove(listed), runtime::AssertionError)
      << "nothing can be removed until this is corrected";
}

struct ListOnStage : List {
  ListOnStage() { application.stage.addChild(list.container()); }
  runtime::Application application{{.width = 800, .height = 600}};
};

TEST_F(ListOnStage, ObjectsAreCenteredOnTheStageAndFoundByHitTest) {
  runtime::Shape& shapeInCorner = addShape(/*zorder=*/1);
  const auto centered = std::make_shared<runtime::Shape>();
  centered->rectangle({0, 0, 200, 100});
  list.insertCentered(*centered, /*zorder=*/2);
  EXPECT_EQ(centered->position(), (runtime::Point{(800 - 200) / 2, (600 - 100) / 2}));

  const runtime::Point onCentered{310, 260}, inCorner{10, 10};
  EXPECT_EQ(list.hitTest(onCentered), centered.get());
  EXPECT_EQ(list.hitTest(inCorner), &shapeInCorner);
  centered->touchable = false;
  EXPECT_EQ(list.hitTest(onCentered), centered.get()) << "objects that ignore the pointer are found, too";
  centered->visible = false;
  EXPECT_EQ(list.hitTest(onCentered), nullptr) << "invisible objects aren't found";
}

TEST_F(ListOnStage, BlockerKeepsPointerEventsFromObjectsBelow) {
  std::string pressed;  // the names of all objects that received a press
  const auto recordPresses = [&](runtime::DisplayObject& object, const char* name) {
    return object.pointer().add([&pressed, name](const runtime::PointerEvent& event) {
      if (event.kind == runtime::PointerEvent::press) pressed += name;
    });
  };
  const auto tap = [&](runtime::Point place) {
    application.stage.press(place);
    application.turn();
    application.stage.release(place);
    application.turn();
  };
  runtime::Shape& below = addShape(/*zorder=*/1);
  const auto blocker = std::make_shared<BlockerWidget>();
  list.insert(*blocker, /*zorder=*/2);
  runtime::Shape& above = addShape(/*zorder=*/3);
  above.x = 400;  // so that it doesn't cover the lower shape
  const runtime::Point onBelow{10, 10}, onAbove{410, 10};
  const runtime::Listener listeners[] = {recordPresses(below, "below "), recordPresses(above, "above "),
                                         recordPresses(list.container(), "list ")};

  tap(onBelow);
  tap(onAbove);
  EXPECT_EQ(pressed, "above ") << "the list itself shouldn't get events while the blocker is in it";
  EXPECT_EQ(list.hitTest(onBelow), blocker.get()) << "the blocker covers everything below it";

  list.remove(*blocker);
  pressed.clear();
  tap(onBelow);
  EXPECT_EQ(pressed, "below list ") << "without the blocker, the object and its parent get the press";
}

}  // namespace
