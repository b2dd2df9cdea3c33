#include <gmock/gmock.h>

#include <numbers>

#include "runtime/clip.h"
#include "runtime/shape.h"
#include "runtime/stage.h"

namespace runtime {

using testing::ElementsAre;

struct DisplayTreeTest : testing::Test {
  static TexturePtr texture(int width, int height) {
    return std::make_shared<Texture>(std::make_shared<Picture>(width, height));
  }
  static void expectNear(Rectangle actual, Rectangle expected) {
    EXPECT_NEAR(actual.x, expected.x, 1e-9);
    EXPECT_NEAR(actual.y, expected.y, 1e-9);
    EXPECT_NEAR(actual.width, expected.width, 1e-9);
    EXPECT_NEAR(actual.height, expected.height, 1e-9);
  }

  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
};

TEST_F(DisplayTreeTest, PointsAndBoundsAreConvertedToTheSpaceOfAnyObject) {
  auto& board = stage.make<Container>();
  board.x = 100;
  board.setScale(0.5);
  auto& card = board.make<Image>(texture(360, 180));
  card.center();
  card.x = 200;
  card.rotation = std::numbers::pi / 2;
  expectNear(card.getBounds(&board), {110, -180, 180, 360});
  expectNear(card.getBounds(&stage), {155, -90, 90, 180});
  expectNear(card.getBounds(&card), {0, 0, 360, 180});
  expectNear(card.globalBounds(), {155, -90, 90, 180});

  auto& neighbour = stage.make<Container>();
  neighbour.x = 155;
  neighbour.scaleY = -1;
  expectNear(card.getBounds(&neighbour), {0, -90, 90, 180});

  const Point corner = card.localToGlobal({0, 0});
  EXPECT_NEAR(corner.x, 245, 1e-9);
  EXPECT_NEAR(corner.y, -90, 1e-9);
  EXPECT_NEAR((card.globalToLocal(corner) - Point{0, 0}).length(), 0, 1e-9);
}

// The game's rules compare these numbers, so rounding errors would matter.
TEST_F(DisplayTreeTest, BoundsInTheParentHaveNoRoundingErrors) {
  auto& board = stage.make<Container>();
  board.x = 0.1;
  board.setScale(1 / 3.0);
  auto& card = board.make<Image>(texture(360, 360));
  card.setPosition({360, 720});
  EXPECT_EQ(card.getBounds(&board), (Rectangle{360, 720, 360, 360}));
}

TEST_F(DisplayTreeTest, BoundsIncludeOnlyVisibleChildren) {
  Container group;
  EXPECT_EQ(group.width(), 0);
  auto& seen = group.make<Image>(texture(10, 10));
  seen.alpha = 0;
  auto& hidden = group.make<Image>(texture(100, 100));
  hidden.visible = false;
  group.make<Image>().x = 1000;  // an image without a texture has no bounds
  EXPECT_EQ(group.width(), 10);
  EXPECT_EQ(hidden.width(), 100);  // its own `visible` doesn't matter
}

TEST_F(DisplayTreeTest, SettingTheSizeChangesTheScale) {
  Image image(texture(200, 100));
  image.scaleX = 0;
  image.setWidth(50);
  image.scaleY = -3;
  image.setHeight(300);
  EXPECT_EQ(image.scaleX, 0.25);
  EXPECT_EQ(image.scaleY, -3);
  EXPECT_EQ(image.height(), 300);

  Container empty;
  empty.setWidth(10);
  EXPECT_EQ(empty.scaleX, 1);
}

TEST_F(DisplayTreeTest, MovingAChildKeepsTheOrderOfTheOthers) {
  const auto names = [](const Container& container) {
    std::string all;
    for (const auto& child : container.children()) all += child->name;
    return all;
  };
  Container one, other;
  for (const char* name : {"a", "b", "c", "d"}) one.make<Container>().name = name;
  one.addChild(*one.childByName("b"));
  EXPECT_EQ(names(one), "acdb");
  one.setChildIndex(*one.childByName("b"), 1);
  one.addChildAt(*one.childByName("a"), 2);
  EXPECT_EQ(names(one), "bcad");
  one.swapChildren(one.childAt(0), one.childAt(3));
  EXPECT_EQ(names(one), "dcab");

  other.addChild(*one.childByName("c"));
  EXPECT_EQ(names(one), "dab");
  EXPECT_EQ(one.childIndex(other.childAt(0)), -1);
  one.replaceChild(*one.childByName("a"), other.childAt(0).shared_from_this());
  EXPECT_EQ(names(one), "dcb");
  EXPECT_EQ(other.numChildren(), 0);

  auto group = std::make_shared<Container>();
  auto& inner = group->make<Container>();
  EXPECT_THROW(inner.addChild(group), AssertionError);
  EXPECT_THROW(inner.addChild(inner), AssertionError);
  EXPECT_EQ(inner.parent(), group.get());
}

TEST_F(DisplayTreeTest, ObjectsAreNotifiedOnceWhenTheyReachOrLeaveTheStage) {
  std::vector<std::string> notes;
  std::vector<Listener> listeners;
  const auto witness = [&](const std::string& name) {
    auto container = std::make_shared<Container>();
    listeners.push_back(container->reachedStage().add([&notes, name] { notes.push_back("+" + name); }));
    listeners.push_back(container->leftStage().add([&notes, name] { notes.push_back("-" + name); }));
    return container;
  };
  const auto outer = witness("outer"), inner = witness("inner");
  outer->addChild(inner);
  EXPECT_EQ(inner->stage(), nullptr);
  stage.addChild(outer);
  stage.addChild(outer);
  EXPECT_EQ(inner->stage(), &stage);
  EXPECT_THAT(notes, ElementsAre("+outer", "+inner"));
  notes.clear();
  stage.removeChildren();
  inner->removeFromParent();
  EXPECT_THAT(notes, ElementsAre("-outer", "-inner"));
}

TEST_F(DisplayTreeTest, ScrolledContainerLimitsBoundsAndTouchesToItsVisiblePart) {
  auto& list = stage.make<Container>();
  list.setPosition({100, 50});
  list.setScale(2);
  auto& row = list.make<Image>(texture(10, 400));
  list.scrollRectangle = {0, 300, 20, 40};
  expectNear(list.getBounds(&stage), {100, 50, 40, 80});
  EXPECT_EQ(row.localToGlobal({0, 310}), (Point{100, 70}));
  EXPECT_EQ(row.getBounds(&list), (Rectangle{0, 0, 10, 400}));
  EXPECT_EQ(stage.hit({101, 51}), &row);
  EXPECT_EQ(stage.hit({101, 131}), nullptr);
  EXPECT_EQ(stage.hit({101, 49}), nullptr);
}

TEST_F(DisplayTreeTest, PointerHitsTheTopmostVisibleTouchableObject) {
  auto ring = std::make_shared<Picture>(12, 12, 0xFF000000);
  ring->fill(4, 4, 4, 4, 0);
  auto& group = stage.make<Container>();
  group.setScale(10);
  auto& ground = group.make<Shape>().rectangle({0, 0, 20, 20}, 0, 0, 5);
  auto& shade = group.make<Image>(std::make_shared<Texture>(Texture(ring), Rectangle{2, 2, 8, 8}));
  shade.alpha = 0;
  group.make<Image>(texture(20, 20)).visible = false;
  group.make<Image>(texture(20, 20)).scaleX = 0;
  EXPECT_EQ(stage.hit({40, 40}), &shade) << "an image is hit in its whole box, even if it is transparent";
  shade.hitByPixels = true;
  EXPECT_EQ(stage.hit({10, 10}), &shade);
  EXPECT_EQ(stage.hit({40, 40}), &ground) << "with `hitByPixels`, transparent pixels aren't hit";
  EXPECT_EQ(stage.hit({199, 199}), nullptr) << "the area beside a rounded corner isn't hit";

  shade.touchable = false;
  EXPECT_EQ(stage.hit({10, 30}), &ground);
  group.touchable = false;
  EXPECT_EQ(stage.hit({10, 30}), &ground) << "children of an untouchable container are still hit";
  group.touchable = true;
  group.touchableChildren = false;
  EXPECT_EQ(stage.hit({10, 30}), &group);
  group.touchable = false;
  EXPECT_EQ(stage.hit({10, 30}), nullptr);
}

TEST_F(DisplayTreeTest, ClipWithoutLoopPlaysItsFramesOnce) {
  const std::vector<TexturePtr> frames{texture(1, 1), texture(2, 2), texture(3, 3)};
  Clips clips(errors);
  int completed = 0;
  Clip clip(frames, 30);
  clip.loop = false;
  clip.completion = [&] { ++completed; };
  clip.play(clips);
  std::vector<double> widths;
  for (int turn = 0; turn < 6; ++turn) {
    clips.advance(1 / 60.0);
    widths.push_back(clip.width());
  }
  EXPECT_THAT(widths, ElementsAre(1, 2, 2, 3, 3, 3));
  EXPECT_EQ(completed, 1);
  EXPECT_FALSE(clip.playing());

  clip.reverseFrames();
  clip.setCurrentFrame(0);
  clip.loop = true;
  clip.play(clips);
  clip.frameRate = 60;
  clips.advance(4 / 60.0);
  EXPECT_EQ(clip.currentFrame(), 1);
  EXPECT_EQ(clip.width(), 2);
  EXPECT_EQ(completed, 1);
}

TEST_F(DisplayTreeTest, ClipMayBeDestroyedInItsCompletionCallback) {
  Clips clips(errors);
  auto clip = std::make_unique<Clip>(std::vector<TexturePtr>{});  // a clip without frames must complete, too
  clip->loop = false;
  clip->completion = [&] { clip.reset(); };
  clip->play(clips);
  clips.advance(0.1);
  EXPECT_EQ(clip, nullptr);
}

}  // namespace runtime
