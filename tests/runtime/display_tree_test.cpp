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
  // Adds a child for each letter, which becomes its name.
  static void addChildren(Container& container, const std::string& letters) {
    for (const char letter : letters) container.make<Container>().name = letter;
  }
  static std::string childNames(const Container& container) {
    std::string names;
    for (const auto& child : container.children()) names += child->name;
    return names;
  }

  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
};

// A card is 400 x 200 units large, but turned by 90 degrees, so it covers 200 x 400 units of the board. The
// board is drawn at half its size.
TEST_F(DisplayTreeTest, BoundsAreConvertedToTheSpaceOfAnyObject) {
  auto& board = stage.make<Container>();
  board.x = 1000;
  board.setScale(0.5);
  auto& card = board.make<Image>(texture(400, 200));
  card.center();  // its position is that of its middle
  card.setPosition({300, 200});
  card.rotation = std::numbers::pi / 2;

  expectNear(card.getBounds(&card), {0, 0, 400, 200});
  const Rectangle onBoard{300 - 200 / 2, 200 - 400 / 2, 200, 400};  // around the card's middle
  expectNear(card.getBounds(&board), onBoard);
  const Rectangle onStage{1000 + 200 / 2, 0, 200 / 2, 400 / 2};
  expectNear(card.getBounds(&stage), onStage);
  expectNear(card.globalBounds(), onStage);

  auto& neighbour = stage.make<Container>();  // doesn't contain the card
  neighbour.x = 1000;
  neighbour.scaleY = -1;  // is upside down, so the card is above its origin
  expectNear(card.getBounds(&neighbour), {onStage.x - 1000, -onStage.height, onStage.width, onStage.height});
}

// A card is turned by 90 degrees, so that its upper edge runs downwards. The board is drawn at half its size.
TEST_F(DisplayTreeTest, PointsAreConvertedToTheStageAndBack) {
  auto& board = stage.make<Container>();
  board.x = 1000;
  board.setScale(0.5);
  auto& card = board.make<Container>();
  card.x = 300;
  card.pivotX = 50;  // this point of its upper edge is at x = 300
  card.rotation = std::numbers::pi / 2;

  constexpr Point onUpperEdge{80, 0};
  const Point onStage = card.localToGlobal(onUpperEdge);
  EXPECT_NEAR(onStage.x, 1000 + 300 / 2, 1e-9);
  EXPECT_NEAR(onStage.y, (80 - 50) / 2, 1e-9);

  const Point convertedBack = card.globalToLocal(onStage);
  EXPECT_NEAR(convertedBack.x, 80, 1e-9);
  EXPECT_NEAR(convertedBack.y, 0, 1e-9);
}

// The game's rules compare these numbers, so rounding errors would matter. They would appear if the bounds
// were converted to the stage and back, since the board's position and scale have no exact binary form.
TEST_F(DisplayTreeTest, BoundsInTheParentHaveNoRoundingErrors) {
  auto& board = stage.make<Container>();
  board.x = 0.1;
  board.setScale(1 / 3.0);
  auto& card = board.make<Image>(texture(360, 360));
  card.setPosition({360, 720});

  const Rectangle exactBounds{360, 720, 360, 360};
  EXPECT_EQ(card.getBounds(&board), exactBounds);
}

TEST_F(DisplayTreeTest, BoundsIncludeOnlyVisibleChildren) {
  Container group;
  EXPECT_EQ(group.width(), 0) << "it is still empty";

  auto& transparent = group.make<Image>(texture(10, 10));
  transparent.alpha = 0;  // still counts as visible
  auto& hidden = group.make<Image>(texture(100, 100));
  hidden.visible = false;
  auto& withoutTexture = group.make<Image>();
  withoutTexture.x = 1000;
  EXPECT_EQ(group.width(), 10) << "only the transparent image should count";
  EXPECT_EQ(hidden.width(), 100) << "an object's own `visible` doesn't matter";
}

TEST_F(DisplayTreeTest, SettingTheSizeChangesTheScale) {
  Image image(texture(200, 100));
  image.scaleX = 0;  // has no width that could be scaled
  image.setWidth(50);
  image.scaleY = -1;  // mirrored
  image.setHeight(300);
  EXPECT_EQ(image.scaleX, 50 / 200.);
  EXPECT_EQ(image.scaleY, -300 / 100.) << "the image should stay mirrored";
  EXPECT_EQ(image.height(), 300);

  Container empty;
  empty.setWidth(10);
  EXPECT_EQ(empty.scaleX, 1) << "no scale gives an empty object a width";
}

TEST_F(DisplayTreeTest, MovingAChildKeepsTheOrderOfTheOthers) {
  Container container;
  addChildren(container, "abcd");
  DisplayObject &a = *container.childByName("a"), &b = *container.childByName("b");

  container.addChild(b);  // adding a child again moves it to the end
  EXPECT_EQ(childNames(container), "acdb");
  container.setChildIndex(b, 1);
  EXPECT_EQ(childNames(container), "abcd");
  container.addChildAt(a, 2);
  EXPECT_EQ(childNames(container), "bcad") << "\"a\" should have the index 2 after the move";

  DisplayObject &first = container.childAt(0), &last = container.childAt(3);
  container.swapChildren(first, last);
  EXPECT_EQ(childNames(container), "dcab");
}

TEST_F(DisplayTreeTest, ChildAddedToAnotherContainerLeavesItsOldOne) {
  Container one, other;
  addChildren(one, "dcab");
  DisplayObject &a = *one.childByName("a"), &c = *one.childByName("c");

  other.addChild(c);
  EXPECT_EQ(childNames(one), "dab");
  EXPECT_EQ(one.childIndex(c), -1) << "it is no longer a child of this container";

  one.replaceChild(a, c.shared_from_this());
  EXPECT_EQ(childNames(one), "dcb") << "\"c\" should be in the place of \"a\"";
  EXPECT_EQ(other.numChildren(), 0);
}

TEST_F(DisplayTreeTest, ContainerCantBeAddedToItselfOrItsDescendants) {
  auto group = std::make_shared<Container>();
  auto& inner = group->make<Container>();
  EXPECT_THROW(inner.addChild(group), AssertionError);
  EXPECT_THROW(inner.addChild(inner), AssertionError);
  EXPECT_EQ(inner.parent(), group.get()) << "the failed calls should change nothing";
}

TEST_F(DisplayTreeTest, ObjectsAreNotifiedOnceWhenTheyReachOrLeaveTheStage) {
  std::vector<std::string> notifications;
  std::vector<Listener> listeners;
  const auto recordNotificationsOf = [&](DisplayObject& object, const std::string& name) {
    const auto onReached = [&notifications, name] { notifications.push_back(name + " reached the stage"); };
    const auto onLeft = [&notifications, name] { notifications.push_back(name + " left the stage"); };
    listeners.push_back(object.reachedStage().add(onReached));
    listeners.push_back(object.leftStage().add(onLeft));
  };
  const auto outer = std::make_shared<Container>(), inner = std::make_shared<Container>();
  recordNotificationsOf(*outer, "outer");
  recordNotificationsOf(*inner, "inner");
  outer->addChild(inner);
  EXPECT_EQ(inner->stage(), nullptr);

  stage.addChild(outer);
  stage.addChild(outer);  // is already there, so nothing is notified again
  EXPECT_EQ(inner->stage(), &stage);
  EXPECT_THAT(notifications, ElementsAre("outer reached the stage", "inner reached the stage"));

  notifications.clear();
  stage.removeChildren();
  inner->removeFromParent();  // has already left the stage with its parent
  EXPECT_THAT(notifications, ElementsAre("outer left the stage", "inner left the stage"));
}

// A list shows 40 units of its content, which is 400 units high, from y = 300 on. It is drawn at double size,
// so its visible part covers 80 pixels of the stage, from y = 50 to 130.
TEST_F(DisplayTreeTest, ScrolledContainerLimitsBoundsAndTouchesToItsVisiblePart) {
  auto& list = stage.make<Container>();
  list.setPosition({100, 50});
  list.setScale(2);
  auto& content = list.make<Image>(texture(10, 400));
  list.scrollRectangle = {/*x=*/0, /*y=*/300, /*width=*/20, /*height=*/40};

  expectNear(list.getBounds(&stage), {100, 50, 2 * 20, 2 * 40});
  const Rectangle wholeContent{0, 0, 10, 400};
  EXPECT_EQ(content.getBounds(&list), wholeContent) << "the content itself isn't limited";
  const Point tenBelowTheTop{100, 50 + 2 * 10};
  EXPECT_EQ(content.localToGlobal({0, 310}), tenBelowTheTop);

  EXPECT_EQ(stage.hit({101, 51}), &content);
  EXPECT_EQ(stage.hit({101, 131}), nullptr) << "this is below the visible part";
  EXPECT_EQ(stage.hit({101, 49}), nullptr) << "this is above the visible part";
}

struct PointerTargetTest : DisplayTreeTest {
  PointerTargetTest() {
    group.setScale(10);
    border.alpha = 0;  // mustn't matter, since only `visible` hides an object from the pointer
  }

  // A square border of 8 x 8 pixels, which is transparent in the middle
  static TexturePtr borderTexture() {
    const auto picture = std::make_shared<Picture>(12, 12, /*fill=*/0xFF000000);
    picture->fill(4, 4, 4, 4, /*color=*/0);
    constexpr Rectangle region{2, 2, 8, 8};
    return std::make_shared<Texture>(Texture(picture), region);
  }

  Container& group = stage.make<Container>();
  Shape& ground = group.make<Shape>().rectangle({0, 0, 20, 20}, /*color=*/0, /*alpha=*/0, /*cornerRadius=*/5);
  Image& border = group.make<Image>(borderTexture());
};

// An image of a square border is in front of the ground, which is a rectangle with rounded corners. Two
// larger images in front of them can't be seen.
TEST_F(PointerTargetTest, PointerIgnoresInvisibleObjects) {
  auto& hidden = group.make<Image>(texture(20, 20));
  hidden.visible = false;
  auto& withoutWidth = group.make<Image>(texture(20, 20));
  withoutWidth.scaleX = 0;

  constexpr Point onBorder{10, 10}, besideRoundedCorner{199, 199};
  EXPECT_EQ(stage.hit(onBorder), &border);
  EXPECT_EQ(stage.hit(besideRoundedCorner), nullptr) << "only the hidden image reaches into this corner";
}

// An image of a square border is in front of the ground. The hole in its middle consists of transparent
// pixels.
TEST_F(PointerTargetTest, PointerHitsTransparentPixelsUnlessHitByPixelsIsSet) {
  constexpr Point onBorder{10, 10}, inHole{40, 40};
  EXPECT_EQ(stage.hit(inHole), &border);

  border.hitByPixels = true;
  EXPECT_EQ(stage.hit(inHole), &ground);
  EXPECT_EQ(stage.hit(onBorder), &border);
}

// An image of a square border is in front of the ground. Both are in a group.
TEST_F(PointerTargetTest, PointerIgnoresUntouchableObjects) {
  constexpr Point onBoth{10, 30};
  border.touchable = false;
  EXPECT_EQ(stage.hit(onBoth), &ground) << "the pointer should hit what is behind the border";

  group.touchable = false;
  EXPECT_EQ(stage.hit(onBoth), &ground) << "children of an untouchable container are still hit";

  group.touchable = true;
  group.touchableChildren = false;
  EXPECT_EQ(stage.hit(onBoth), &group) << "the container should be hit instead of its children";

  group.touchable = false;
  EXPECT_EQ(stage.hit(onBoth), nullptr);
}

struct ClipTest : DisplayTreeTest {
  ClipTest() {
    clip.loop = false;
    clip.completion = [this] { ++timesCompleted; };
    clip.play(clips);
  }

  Clips clips{errors};
  Clip clip{{texture(1, 1), texture(2, 2), texture(3, 3)}, /*frameRate=*/30};
  int timesCompleted = 0;
};

// A clip has three frames, which are 1, 2 and 3 units wide. It shows 30 frames a second, without a loop.
TEST_F(ClipTest, ClipWithoutLoopPlaysItsFramesOnce) {
  std::vector<double> widths{clip.width()};  // before the first turn, and after each turn
  for (int turn = 0; turn < 6; ++turn) {
    clips.advance(/*seconds=*/1 / 60.0);
    widths.push_back(clip.width());
  }
  EXPECT_THAT(widths, ElementsAre(1, 1, 2, 2, 3, 3, 3))
      << "each frame should last two turns, and the last one should stay";
  EXPECT_EQ(timesCompleted, 1);
  EXPECT_FALSE(clip.playing());
}

// A clip has three frames, which are 1, 2 and 3 units wide. First it is played without a loop.
TEST_F(ClipTest, FinishedClipCanBePlayedAgainBackwardsInALoop) {
  clips.advance(/*seconds=*/1);  // to the end

  clip.reverseFrames();
  clip.setCurrentFrame(0);
  EXPECT_EQ(clip.width(), 3) << "the last frame should now be the first one";
  clip.loop = true;
  clip.play(clips);
  clip.frameRate = 60;  // may also change while the clip plays
  clips.advance(/*seconds=*/4 / 60.0);
  EXPECT_EQ(clip.currentFrame(), 1) << "four frames later, it is in its second round: 0, 1, 2, 0, 1";
  EXPECT_EQ(clip.width(), 2);
  EXPECT_EQ(timesCompleted, 1) << "a looping clip never completes";
}

TEST_F(DisplayTreeTest, ClipMayBeDestroyedInItsCompletionCallback) {
  Clips clips(errors);
  const std::vector<TexturePtr> noFrames;  // so it ends at once
  auto clip = std::make_unique<Clip>(noFrames);
  clip->loop = false;
  clip->completion = [&] { clip.reset(); };
  clip->play(clips);

  clips.advance(/*seconds=*/0.1);
  EXPECT_EQ(clip, nullptr);
}

}  // namespace runtime
