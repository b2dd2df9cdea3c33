#include "models/controllers.h"

#include "models/model3d.h"
#include "near.h"
#include "runtime/log.h"

namespace models {
namespace {

using testing::ElementsAre;
using enum ExternalTransform;

// An animation that moves along the x axis by 1 per second, beginning at `startX`. It doubles the width.
struct Walk : IControllerChannelEvaluator {
  explicit Walk(double startX, std::vector<double>* sampledTimes = nullptr)
      : startX(startX), sampledTimes(sampledTimes) {}
  bool getValue(double t, unsigned, EvaluatedControllerData& value) const override {
    if (sampledTimes) sampledTimes->push_back(t);
    if (value.in_pos) *value.in_pos = {startX + t, 0, 0};
    if (value.in_rot) *value.in_rot = Quaternion3D().setFromAxisAngle(0, 0, 1, startX / 100);
    if (value.in_scale) value.in_scale->setIdentity().appendScale(2, 1, 1);
    return true;
  }
  double startX;
  std::vector<double>* sampledTimes;
};

struct ControllersTest : testing::Test {
  ControllersTest() { clock.setGametime(0); }

  static constexpr int firstChannel = 0, secondChannel = 1, offsetChannel = 2;

  // Sets the channel's animation, which doesn't start yet.
  static void setWalk(IMultichannelPlaybackController& controller, int channel, double startX) {
    controller.resetEvaluator(channel);
    controller.setEvaluator(channel, std::make_unique<Walk>(startX));
  }
  static void playWalk(IMultichannelPlaybackController& controller, int channel, double startX,
                       double startTime = 0) {
    setWalk(controller, channel, startX);
    controller.startChannelPlayback(channel, startTime, core::Playback::NORMAL);
  }

  // Plays a walk from x = 0, which starts at 1 s and is paused from 4 to 6 s. So it has been played for 5 s
  // at 8 s.
  void playWalkWithAPause(IMultichannelPlaybackController& controller) {
    clock.setGametime(0);
    playWalk(controller, firstChannel, /*startX=*/0, /*startTime=*/1);
    clock.setGametime(4);
    controller.pauseChannelPlayback(firstChannel, true);
    clock.setGametime(6);
    controller.pauseChannelPlayback(firstChannel, false);
  }

  static constexpr double notAnimated = -1;  // returned by `xAt` if the controller moves nothing
  // Returns the x coordinate to which the controller has moved its node.
  static double xAt(INode3DController& controller, double time) {
    Vector3 pos{notAnimated, 0, 0};
    EvaluatedControllerData data{&pos};
    controller.sample(time, data);
    return pos.x;
  }

  core::GameClock clock;
  BiChannelPRSController blending{clock};
  BiChannelPRSAutocrossfadeController crossfading{clock};
  SingleChannelPRController single{clock};
  const std::vector<IMultichannelPlaybackController*> bothKinds{&blending, &single};
};

// Each walk moves along x by 1 per second. The third channel contains offsets to the other two.
TEST_F(ControllersTest, thirdAnimationChannelIsAddedToTheOthers) {
  EXPECT_EQ(xAt(blending, 0), notAnimated);

  playWalk(blending, offsetChannel, /*startX=*/1000);
  EXPECT_EQ(xAt(blending, 0), notAnimated) << "there is no animation yet to which the offset could be added";

  playWalk(blending, firstChannel, /*startX=*/10);
  EXPECT_EQ(xAt(blending, 1), (10 + 1) + (1000 + 1));

  blending.stopChannelPlayback(offsetChannel);
  EXPECT_EQ(xAt(blending, 1), 10 + 1);
}

// Each walk moves along x by 1 per second, so the second one is always 10 ahead of the first.
TEST_F(ControllersTest, secondAnimationReplacesTheFirstDuringTheBlendInterval) {
  playWalk(blending, firstChannel, /*startX=*/10);
  playWalk(blending, secondChannel, /*startX=*/20);
  EXPECT_EQ(xAt(blending, 0), 20) << "without a blend interval, only the second animation should be used";

  blending.blend_start_time = 1;
  blending.blend_end_time = 3;
  EXPECT_EQ(xAt(blending, 1), 10 + 1) << "the interval begins with the first animation";
  EXPECT_EQ(xAt(blending, 2), 10 + 2 + 10 * 0.5) << "both have the same weight in the middle";

  const double weightAfterAQuarter = 0.15625;  // 3 x² - 2 x³ for x = 0.25, since the blend starts smoothly
  EXPECT_NEAR(xAt(blending, 1.5), 10 + 1.5 + 10 * weightAfterAQuarter, /*tolerance=*/1e-9);

  blending.blend_reverse = true;
  EXPECT_EQ(xAt(blending, 3), 10 + 3) << "a reversed blend ends with the first animation";
}

// Each walk moves along x by 1 per second. A crossfade takes 0.3 s.
TEST_F(ControllersTest, newAnimationIsCrossfadedWithThePreviousOne) {
  playWalk(crossfading, firstChannel, /*startX=*/10);
  setWalk(crossfading, firstChannel, /*startX=*/20);
  EXPECT_EQ(xAt(crossfading, 5), 10 + 5) << "the old animation continues until the new one is started";

  crossfading.startChannelPlayback(firstChannel, /*start_time=*/6, core::Playback::NORMAL);
  EXPECT_EQ(xAt(crossfading, 6), 10 + 6) << "the crossfade begins with the old animation";
  const double oldX = 10 + 6.15;  // started at 0 s
  const double newX = 20 + 0.15;  // started at 6 s
  EXPECT_NEAR(xAt(crossfading, 6.15), (oldX + newX) / 2, 1e-9) << "half of each";
  EXPECT_NEAR(xAt(crossfading, 6.3), 20 + 0.3, 1e-9) << "only the new animation is left";
  EXPECT_NEAR(xAt(crossfading, 7), 20 + 1, 1e-9);
}

// Each walk moves along x by 1 per second. A crossfade takes 0.3 s, so the first walk is still fading out
// when the second one is stopped and the third one starts.
TEST_F(ControllersTest, stoppedAnimationIsNotCrossfadedWithTheNextOne) {
  playWalk(crossfading, firstChannel, /*startX=*/10, /*startTime=*/0);
  playWalk(crossfading, firstChannel, /*startX=*/20, /*startTime=*/6);
  crossfading.stopChannelPlayback(firstChannel);

  playWalk(crossfading, firstChannel, /*startX=*/30, /*startTime=*/6.1);

  EXPECT_NEAR(xAt(crossfading, 6.2), 30 + 0.1, 1e-9)
      << "neither of the earlier walks should have a part in it";
}

// Each walk starts at x = 0 after 1 s, and moves by 1 per second.
TEST_F(ControllersTest, animationChannelsContinueAfterAPause) {
  for (IMultichannelPlaybackController* controller : bothKinds) {
    clock.setGametime(0);
    playWalk(*controller, firstChannel, /*startX=*/0, /*startTime=*/1);
    EXPECT_EQ(xAt(*controller, 0.5), 0) << "before its start";

    clock.setGametime(4);
    controller->pauseChannelPlayback(firstChannel, true);
    controller->pauseChannelPlayback(firstChannel, true);  // has no effect
    EXPECT_EQ(xAt(*controller, 5), 4 - 1) << "the pause should stop the animation";

    clock.setGametime(6);
    controller->pauseChannelPlayback(firstChannel, false);
    EXPECT_EQ(xAt(*controller, 6), 4 - 1) << "the animation should continue where it was paused";
    EXPECT_EQ(xAt(*controller, 8), 8 - 1 - 2) << "the pause of 2 s doesn't count";
  }
}

// Each walk moves by 1 per second. Until the speed is doubled at 8 s, it has been played for 5 s.
TEST_F(ControllersTest, speedChangeMakesOnlyTheBlendingControllerJump) {
  for (IMultichannelPlaybackController* controller : bothKinds) playWalkWithAPause(*controller);

  clock.setGametime(8);
  for (IMultichannelPlaybackController* controller : bothKinds) {
    controller->adjustChannelPlaybackSpeed(firstChannel, 2);
    EXPECT_THROW(controller->adjustChannelPlaybackSpeed(firstChannel, 0), runtime::AssertionError)
        << "a speed has to be positive";
  }

  EXPECT_EQ(xAt(blending, 8), 2 * 5) << "the new speed also applies to the 5 s that were already played";
  EXPECT_EQ(xAt(blending, 9), 2 * 5 + 2 * 1);
  EXPECT_EQ(xAt(single, 8), 5) << "the animation should continue where it is";
  EXPECT_EQ(xAt(single, 9), 5 + 2 * 1);
}

TEST_F(ControllersTest, stoppedAnimationStaysAtItsStartOnlyInTheSingleChannelController) {
  for (IMultichannelPlaybackController* controller : bothKinds) {
    playWalkWithAPause(*controller);
    controller->stopChannelPlayback(firstChannel);
  }

  EXPECT_EQ(xAt(blending, 9), notAnimated);
  EXPECT_EQ(xAt(single, 9), 0) << "the walk started at x = 0";
}

TEST_F(ControllersTest, singleChannelControllerHasNoSecondChannel) {
  EXPECT_THROW(single.startChannelPlayback(secondChannel, /*start_time=*/0, core::Playback::NORMAL),
               runtime::AssertionError);
}

// The program binds its own positions, rotations and scales to controllers.
struct BoundTransformsTest : ControllersTest {
  // What a controller returns for its node
  struct Pose {
    bool isMoved = false;                  // false if nothing moves the node
    const Matrix4* wholeMatrix = nullptr;  // replaces all following parts, unless it is null
    Vector3 position;
    Quaternion3D rotation;
    Matrix4 scale = Matrix4().setIdentity();
    double scaleSign = 1;  // -1 if the scale mirrors the node

    double width() const { return scale.element(0, 0); }
  };
  // Returns the pose after 10 s. A walk that began at x = 0 has moved the node to x = 10 and doubled its
  // width.
  static Pose poseAfter10s(INode3DController& controller) {
    Pose pose;
    EvaluatedControllerData request{&pose.position, &pose.rotation, &pose.scale, &pose.scaleSign};
    pose.isMoved = controller.sample(10, request);
    pose.wholeMatrix = request.out_override_tm;
    return pose;
  }

  const Vector3 twoAlongX{2, 0, 0};
  const Quaternion3D quarterTurn = Quaternion3D().setFromAxisAngle(0, 0, 1, std::acos(0));  // from x to y
  const Matrix4 tripleWidth = Matrix4().setIdentity().appendScale(3, 1, 1);
  const double mirrored = -1;
};

TEST_F(BoundTransformsTest, boundPositionMovesANodeWithoutAnAnimation) {
  EXPECT_FALSE(poseAfter10s(blending).isMoved) << "nothing moves the node yet";

  Vector3 boundPosition{1, 0, 0};
  blending.bindExternalTransform(POSITION, &boundPosition);
  EXPECT_FALSE(blending.canBeLinearInterpolated()) << "a bound value may change at any time";

  boundPosition.x = 2;
  const Pose pose = poseAfter10s(blending);
  EXPECT_TRUE(pose.isMoved);
  EXPECT_EQ(pose.wholeMatrix, nullptr);
  EXPECT_EQ(pose.position.x, 2) << "the current value of a bound transform is used";
}

// After 10 s, the animation has moved the node to x = 10, and doubled its width.
TEST_F(BoundTransformsTest, boundOffsetsAdjustTheAnimation) {
  playWalk(blending, firstChannel, /*startX=*/0);

  blending.bindExternalTransform(POSITION_OFFSET, &twoAlongX);
  blending.bindExternalTransform(ROTATION_OFFSET, &quarterTurn);
  blending.bindExternalTransform(SCALE_OFFSET, &tripleWidth);
  blending.bindExternalTransform(SCALE_DSIGN, &mirrored);  // replaces the sign of the animation's scale

  const Pose pose = poseAfter10s(blending);
  EXPECT_TRUE(pose.isMoved);
  EXPECT_EQ(pose.wholeMatrix, nullptr);
  EXPECT_THAT(pose.position, Near(2, 10, 0)) << "x = 10 is turned to y = 10, and then moved by 2 along x";
  EXPECT_THAT(pose.rotation, SameRotation(quarterTurn));
  EXPECT_EQ(pose.width(), 2 * 3) << "the animation's double width is tripled";
  EXPECT_EQ(pose.scaleSign, mirrored);
}

// After 10 s, the animation has moved the node to x = 10, and doubled its width.
TEST_F(BoundTransformsTest, boundValueAndBoundOffsetRemoveEachOther) {
  const Vector3 farAway{1000, 0, 0};
  const Matrix4 fivefoldWidth = Matrix4().setIdentity().appendScale(5, 1, 1);
  playWalk(blending, firstChannel, /*startX=*/0);

  blending.bindExternalTransform(POSITION, &farAway);
  EXPECT_EQ(poseAfter10s(blending).position.x, 1000) << "a bound position replaces that of the animation";

  blending.bindExternalTransform(POSITION_OFFSET, &twoAlongX);
  EXPECT_EQ(poseAfter10s(blending).position.x, 10 + 2) << "an offset is added to that of the animation";

  blending.bindExternalTransform(SCALE_OFFSET, &tripleWidth);
  blending.bindExternalTransform(SCALE, &fivefoldWidth);
  EXPECT_EQ(poseAfter10s(blending).width(), 5)
      << "neither doubled by the animation nor tripled by the offset";
}

// Only one of them can be bound at a time: a matrix for the whole pose, or values for its parts.
TEST_F(BoundTransformsTest, boundMatrixAndBoundPartsRemoveEachOther) {
  const Matrix4 wholePose = Matrix4().setIdentity();
  playWalk(blending, firstChannel, /*startX=*/0);
  blending.bindExternalTransform(ROTATION_OFFSET, &quarterTurn);
  blending.bindExternalTransform(SCALE, &tripleWidth);
  blending.bindExternalTransform(SCALE_DSIGN, &mirrored);

  blending.bindExternalTransform(WHOLE_TRANSFORM, &wholePose);
  EXPECT_EQ(poseAfter10s(blending).wholeMatrix, &wholePose);

  blending.bindExternalTransform(POSITION, &twoAlongX);
  EXPECT_EQ(poseAfter10s(blending).wholeMatrix, nullptr) << "the position should remove the matrix";
  EXPECT_TRUE(poseAfter10s(blending).isMoved);
  EXPECT_EQ(poseAfter10s(blending).position, twoAlongX);

  blending.bindExternalTransform(POSITION, nullptr);
  const bool isAnythingBound = !blending.canBeLinearInterpolated();  // bound values may change at any time
  EXPECT_FALSE(isAnythingBound) << "the matrix should have removed the rotation and the scale";
}

TEST_F(BoundTransformsTest, controllerWithASingleChannelOnlyAcceptsPositionsAndRotations) {
  playWalk(single, firstChannel, /*startX=*/0);

  single.bindExternalTransform(POSITION_OFFSET, &twoAlongX);
  single.bindExternalTransform(ROTATION_OFFSET, &quarterTurn);

  EXPECT_FALSE(single.canBeLinearInterpolated()) << "a bound value may change at any time";
  EXPECT_THAT(poseAfter10s(single).rotation, SameRotation(quarterTurn));
  EXPECT_THAT(poseAfter10s(single).position, Near(10 + 2, 0, 0))
      << "unlike the blending controller, this one doesn't rotate positions";
  EXPECT_THROW(single.bindExternalTransform(SCALE, &tripleWidth), runtime::AssertionError);
}

// Nodes

// The node samples its animation only every 0.125 s, one interval ahead, and interpolates between the last
// two samples.
TEST_F(ControllersTest, nodePosesAreInterpolatedBetweenSamples) {
  std::vector<double> sampledTimes;
  Dummy3D node;
  auto controller = std::make_unique<BiChannelPRSController>(clock);
  controller->setEvaluator(firstChannel, std::make_unique<Walk>(/*startX=*/0, &sampledTimes));
  controller->startChannelPlayback(firstChannel, 0, core::Playback::NORMAL);
  node.ctrl = std::move(controller);
  node.local_tm_interpolator_interval = 0.125;

  // Returns the times at which the update has sampled the animation.
  const auto timesSampledByUpdate = [&](double time) {
    sampledTimes.clear();
    node.update(time);
    EXPECT_NEAR(node.tm.extractTranslation().x, time, 1e-9) << "the animation moves by 1 per second";
    return sampledTimes;
  };

  EXPECT_THAT(timesSampledByUpdate(10), ElementsAre(10, 10 + 0.125));
  EXPECT_THAT(timesSampledByUpdate(10.05), ElementsAre()) << "between the two samples";
  EXPECT_THAT(timesSampledByUpdate(10.125), ElementsAre()) << "exactly at the second sample";
  EXPECT_THAT(timesSampledByUpdate(10.2), ElementsAre(10 + 2 * 0.125)) << "the next sample";
  EXPECT_THAT(timesSampledByUpdate(11), ElementsAre(11, 11 + 0.125)) << "long after the last sample";

  node.local_tm_interpolator_interval = 0;
  EXPECT_THAT(timesSampledByUpdate(11.01), ElementsAre(11.01))
      << "without an interval, nothing is interpolated";
}

// By default, the parent is at y = 1, and the node 1 above it, at y = 2.
struct NodeWithParentTest : ControllersTest {
  NodeWithParentTest() {
    XForm3D oneUp;
    oneUp.pos = {0, 1, 0};
    parent.setDefault(oneUp);
    node.setDefault(oneUp);
    node.parent = &parent;
  }

  // Adds an animation that moves the node to x = 1 within 1 s, at the height of its parent, and doubles its
  // width.
  void animateNode() {
    node.ctrl = std::make_unique<BiChannelPRSController>(clock);
    playWalk(dynamic_cast<BiChannelPRSController&>(*node.ctrl), firstChannel, /*startX=*/0);
  }
  Vector3 positionAfter1s() {
    parent.update(1);
    node.update(1);
    return node.tm.extractTranslation();
  }
  double width() const { return Matrix4::ExtractRow3(node.tm, 0).length(); }

  Dummy3D parent, node;
  const Vector3 defaultPosition{0, 1 + 1, 0};
  const Vector3 fiveAlongX{5, 0, 0};
};

TEST_F(NodeWithParentTest, nodeWithoutAnAnimationKeepsItsDefaultPosition) {
  EXPECT_EQ(positionAfter1s(), defaultPosition);

  node.ctrl = std::make_unique<BiChannelPRSController>(clock);
  EXPECT_EQ(positionAfter1s(), defaultPosition) << "the controller plays no animation";

  node.ctrl->bindExternalTransform(POSITION_OFFSET, &fiveAlongX);
  EXPECT_EQ(positionAfter1s(), defaultPosition + fiveAlongX);
}

// The animation has moved the node to x = 1, at the height of its parent, and doubled its width.
TEST_F(NodeWithParentTest, animationMovesANodeRelativeToItsParent) {
  const Vector3 parentPosition{0, 1, 0};
  const Vector3 walked{1, 0, 0};

  animateNode();
  EXPECT_EQ(positionAfter1s(), parentPosition + walked);
  EXPECT_NEAR(width(), 2, 1e-9);

  node.ctrl->bindExternalTransform(POSITION_OFFSET, &fiveAlongX);
  EXPECT_EQ(positionAfter1s(), parentPosition + walked + fiveAlongX);
}

TEST_F(NodeWithParentTest, lockedPartsOfANodeKeepTheirDefault) {
  animateNode();
  node.ctrl->bindExternalTransform(POSITION_OFFSET, &fiveAlongX);

  node.lock_pos_anim = true;
  node.lock_scale_anim = true;

  EXPECT_EQ(positionAfter1s(), defaultPosition)
      << "neither the animation nor the offset should move the node";
  EXPECT_NEAR(width(), 1, 1e-9) << "the animation shouldn't double the width";
}

// The pivot is the point of a node that is placed at its position. Without a pivot, this is the node's
// origin.
TEST_F(NodeWithParentTest, animatedNodeIsPlacedByItsPivot) {
  const Vector3 pivot{0, 0, 3};
  animateNode();
  const Vector3 positionWithoutPivot = positionAfter1s();

  node.pivot_pos = pivot;

  EXPECT_THAT(positionAfter1s(), NearTo(positionWithoutPivot - pivot, 1e-6));

  node.lock_pos_anim = true;
  EXPECT_THAT(positionAfter1s(), NearTo(defaultPosition - pivot, 1e-6))
      << "the pivot also applies to the default position";
}

TEST_F(NodeWithParentTest, fixatedNodeStaysWhereItIs) {
  animateNode();
  node.pivot_pos = {0, 0, 3};
  node.lock_pos_anim = true;  // so the animation doesn't move the node yet
  const Vector3 positionBefore = positionAfter1s();

  node.is_fixated = true;
  node.lock_pos_anim = false;

  EXPECT_EQ(positionAfter1s(), positionBefore) << "the animation shouldn't move the node";
}

}  // namespace
}  // namespace models
