#include "gui/display_priority_list.h"

#include <gmock/gmock.h>

#include "gui/blocker_widget.h"
#include "runtime/application.h"
#include "runtime/shape.h"

namespace {

using namespace gui;
using testing::ElementsAre;

struct List : testing::Test {
  runtime::Shape& add(int zorder) {
    shapes.push_back(std::make_shared<runtime::Shape>());
    shapes.back()->rectangle({0, 0, 200, 100});
    list.insert(*shapes.back(), zorder);
    return *shapes.back();
  }
  std::vector<int> orders() const {
    std::vector<int> orders;
    for (const auto& child : list.container().children()) orders.push_back(list.getZOrder(*child));
    return orders;
  }

  std::vector<std::shared_ptr<runtime::Shape>> shapes;
  DisplayPriorityList list{std::make_shared<runtime::Container>()};
};

TEST_F(List, DisplayObjectsAreOrderedByZOrder) {
  for (int zorder : {5, 1, 3}) add(zorder);
  EXPECT_THAT(orders(), ElementsAre(1, 3, 5));
  add(2);
  add(0);
  add(9);
  EXPECT_THAT(orders(), ElementsAre(0, 1, 2, 3, 5, 9));
  list.changeOrder(*shapes[0], 0);
  list.changeOrder(*shapes[1], 20);
  EXPECT_THAT(orders(), ElementsAre(0, 0, 2, 3, 9, 20));
  list.removeAtZOrder(0);
  EXPECT_THAT(orders(), ElementsAre(2, 3, 9, 20));
  list.checkIntegrity();
}

TEST_F(List, NewObjectIsPlacedAmongObjectsOfTheSameZOrder) {
  for (int i = 0; i < 3; ++i) add(5);
  const auto& fourth = add(5);
  EXPECT_EQ(list.container().childIndex(fourth), 1);
}

TEST_F(List, InvalidChangesOfTheDisplayListThrow) {
  runtime::Shape& listed = add(1);
  const auto other = std::make_shared<runtime::Shape>();
  EXPECT_THROW(list.insert(listed, 2), runtime::AssertionError);
  EXPECT_THROW(list.changeOrder(*other, 2), runtime::AssertionError);
  EXPECT_THROW(list.remove(*other), std::invalid_argument);
  list.container().addChildAt(other, 0);
  EXPECT_THAT(list.getForeigns(), ElementsAre(other.get()));
  EXPECT_THROW(list.remove(listed), runtime::AssertionError);
  EXPECT_THROW(list.checkIntegrity(), std::logic_error);
}

TEST_F(List, ObjectsAreCenteredOnTheStageAndFoundByHitTest) {
  runtime::Application application({.width = 800, .height = 600});
  application.stage.addChild(list.container());
  runtime::Shape& below = add(1);
  const auto centered = std::make_shared<runtime::Shape>();
  centered->rectangle({0, 0, 200, 100});
  list.insertCentered(*centered, 2);
  EXPECT_EQ(centered->position(), (runtime::Point{300, 250}));
  EXPECT_EQ(list.hitTest({310, 260}), centered.get());
  EXPECT_EQ(list.hitTest({10, 10}), &below);
  centered->touchable = false;
  EXPECT_EQ(list.hitTest({310, 260}), centered.get()) << "objects that ignore the pointer are found, too";
  centered->visible = false;
  EXPECT_EQ(list.hitTest({310, 260}), nullptr);
}

TEST_F(List, BlockerKeepsPointerEventsFromObjectsBelow) {
  runtime::Application application({.width = 800, .height = 600});
  application.stage.addChild(list.container());
  std::string heard;
  const auto listen = [&](runtime::DisplayObject& object, const char* name) {
    return object.pointer().add([&heard, name](const runtime::PointerEvent& event) {
      if (event.kind == runtime::PointerEvent::press) heard += name;
    });
  };
  const auto press = [&](runtime::Point place) {
    application.stage.press(place);
    application.turn();
    application.stage.release(place);
    application.turn();
  };
  runtime::Shape& below = add(1);
  const auto blocker = std::make_shared<BlockerWidget>();
  list.insert(*blocker, 2);
  runtime::Shape& above = add(3);
  above.x = 400;
  const runtime::Listener all[] = {listen(below, "below "), listen(above, "above "),
                                   listen(list.container(), "list ")};
  press({10, 10});
  press({410, 10});
  EXPECT_EQ(heard, "above ");
  EXPECT_EQ(list.hitTest({10, 10}), blocker.get()) << "the blocker covers everything";
  list.remove(*blocker);
  press({10, 10});
  EXPECT_EQ(heard, "above below list ");
}

}  // namespace
