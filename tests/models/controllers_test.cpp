#include "models/controllers.h"

#include "models/model3d.h"
#include "near.h"
#include "runtime/log.h"

namespace models {
namespace {

using testing::ElementsAre;
using enum ExternalTransform;

// Moves along the x axis with the time, beginning at `start`.
struct Walk : IControllerChannelEvaluator {
  explicit Walk(double start, std::vector<double>* asked = nullptr) : start(start), asked(asked) {}
  bool getValue(double t, unsigned, EvaluatedControllerData& value) const override {
    if (asked) asked->push_back(t);
    if (value.in_pos) *value.in_pos = {start + t, 0, 0};
    if (value.in_rot) *value.in_rot = Quaternion3D().setFromAxisAngle(0, 0, 1, start / 100);
    if (value.in_scale) value.in_scale->setIdentity().appendScale(2, 1, 1);
    return true;
  }
  double start;
  std::vector<double>* asked;
};

struct ControllersTest : testing::Test {
  ControllersTest() { clock.setGametime(0); }

  static void play(IMultichannelPlaybackController& controller, int channel, double place, double start = 0) {
    controller.resetEvaluator(channel);
    controller.setEvaluator(channel, std::make_unique<Walk>(place));
    controller.startChannelPlayback(channel, start, core::Playback::NORMAL);
  }
  static double at(INode3DController& controller, double t) {
    Vector3 pos{-1, 0, 0};
    EvaluatedControllerData data{&pos};
    controller.sample(t, data);
    return pos.x;
  }

  core::GameClock clock;
  BiChannelPRSController two{clock};
  BiChannelPRSAutocrossfadeController fading{clock};
  SingleChannelPRController one{clock};
};

TEST_F(ControllersTest, thirdAnimationChannelIsAddedToTheBlendOfTwo) {
  EXPECT_EQ(at(two, 0), -1) << "no animation is playing";
  play(two, 2, 1000);
  EXPECT_EQ(at(two, 0), -1) << "nothing to add to";
  play(two, 0, 10);
  EXPECT_EQ(at(two, 1), 10 + 1 + 1000 + 1);
  two.stopChannelPlayback(2);
  play(two, 1, 20);
  EXPECT_EQ(at(two, 0), 20) << "without a blend interval, the second one has the whole weight";
  two.blend_start_time = 1, two.blend_end_time = 3;
  EXPECT_EQ(at(two, 1), 11);
  EXPECT_EQ(at(two, 2), 17);
  EXPECT_NEAR(at(two, 1.5), 11.5 + 10 * 0.15625, 1e-9);
  two.blend_reverse = true;
  EXPECT_EQ(at(two, 3), 13);
}

TEST_F(ControllersTest, newAnimationIsCrossfadedWithThePreviousOne) {
  play(fading, 0, 10);
  fading.resetEvaluator(0);
  fading.setEvaluator(0, std::make_unique<Walk>(20));
  EXPECT_EQ(at(fading, 5), 15) << "the new one hasn't begun";
  fading.startChannelPlayback(0, 6, core::Playback::NORMAL);
  EXPECT_EQ(at(fading, 6), 16);
  EXPECT_NEAR(at(fading, 6.15), (16.15 + 20.15) / 2, 1e-9);
  EXPECT_NEAR(at(fading, 6.3), 20.3, 1e-9);
  EXPECT_NEAR(at(fading, 7), 21, 1e-9);
  fading.stopChannelPlayback(0);
  play(fading, 0, 30);
  EXPECT_EQ(at(fading, 0.1), 30.1) << "an animation that was stopped isn't faded out";
}

TEST_F(ControllersTest, animationChannelsContinueAfterPausesAndSpeedChanges) {
  for (IMultichannelPlaybackController* controller :
       std::initializer_list<IMultichannelPlaybackController*>{&two, &one}) {
    clock.setGametime(0);
    play(*controller, 0, 0, 1);
    EXPECT_EQ(at(*controller, 0.5), 0) << "before its start";
    clock.setGametime(4);
    controller->pauseChannelPlayback(0, true);
    controller->pauseChannelPlayback(0, true);
    EXPECT_EQ(at(*controller, 5), 3);
    clock.setGametime(6);
    controller->pauseChannelPlayback(0, false);
    EXPECT_EQ(at(*controller, 6), 3);
    EXPECT_EQ(at(*controller, 8), 5);
    clock.setGametime(8);
    controller->adjustChannelPlaybackSpeed(0, 2);
    EXPECT_EQ(at(*controller, 8), controller == &two ? 10 : 5);
    EXPECT_EQ(at(*controller, 9), controller == &two ? 12 : 7);
    EXPECT_THROW(controller->adjustChannelPlaybackSpeed(0, 0), runtime::AssertionError);
    controller->stopChannelPlayback(0);
    EXPECT_EQ(at(*controller, 9), controller == &two ? -1 : 0);
  }
  EXPECT_THROW(one.startChannelPlayback(1, 0, 0), runtime::AssertionError);
}

TEST_F(ControllersTest, boundTransformsReplaceOrAdjustTheAnimation) {
  Vector3 pos{1, 0, 0};
  const Quaternion3D quarter = Quaternion3D().setFromAxisAngle(0, 0, 1, std::acos(0));
  const Matrix4 matrix = Matrix4().setIdentity().appendScale(3, 1, 1);
  const double mirrored = -1;
  Vector3 outPos;
  Quaternion3D outRot;
  Matrix4 outScale;
  double outSign = 1;
  const auto sample = [&](INode3DController& controller) {
    EvaluatedControllerData data{&outPos, &outRot, &outScale, &outSign};
    outScale.setIdentity();
    const bool answered = controller.sample(10, data);
    EXPECT_EQ(data.out_override_tm == &matrix, data.out_override_tm != nullptr);
    return answered && !data.out_override_tm;
  };
  EXPECT_FALSE(sample(two));
  two.bindExternalTransform(POSITION, &pos);
  EXPECT_FALSE(two.canBeLinearInterpolated());
  pos.x = 2;
  EXPECT_TRUE(sample(two));
  EXPECT_EQ(outPos.x, 2) << "the current value of a bound transform is used";

  play(two, 0, 0);
  two.bindExternalTransform(POSITION_OFFSET, &pos);
  two.bindExternalTransform(ROTATION_OFFSET, &quarter);
  two.bindExternalTransform(SCALE_OFFSET, &matrix);
  two.bindExternalTransform(SCALE_DSIGN, &mirrored);
  EXPECT_TRUE(sample(two));
  EXPECT_THAT(outPos, Near(2, 10, 0)) << "the position is rotated before it is moved";
  EXPECT_THAT(outRot, SameRotation(quarter));
  EXPECT_EQ(outScale.element(0, 0), 6);
  EXPECT_EQ(outSign, -1);
  two.bindExternalTransform(SCALE, &matrix);
  sample(two);
  EXPECT_EQ(outScale.element(0, 0), 3);
  two.bindExternalTransform(WHOLE_TRANSFORM, &matrix);
  EXPECT_FALSE(sample(two));
  two.bindExternalTransform(POSITION, &pos);
  EXPECT_TRUE(sample(two)) << "the position replaces the whole transform";
  two.bindExternalTransform(POSITION, nullptr);
  EXPECT_TRUE(two.canBeLinearInterpolated());

  play(one, 0, 0);
  one.bindExternalTransform(POSITION_OFFSET, &pos);
  one.bindExternalTransform(ROTATION_OFFSET, &quarter);
  EXPECT_FALSE(one.canBeLinearInterpolated());
  sample(one);
  EXPECT_THAT(outPos, Near(12, 0, 0));
  EXPECT_THROW(one.bindExternalTransform(SCALE, &matrix), runtime::AssertionError);
}

// Nodes

TEST_F(ControllersTest, nodePosesAreInterpolatedBetweenSamples) {
  std::vector<double> asked;
  Dummy3D node;
  auto controller = std::make_unique<BiChannelPRSController>(clock);
  controller->setEvaluator(0, std::make_unique<Walk>(0, &asked));
  controller->startChannelPlayback(0, 0, core::Playback::NORMAL);
  node.ctrl = std::move(controller);
  node.lock_scale_anim = true;
  node.local_tm_interpolator_interval = 0.125;
  const auto update = [&](double t) {
    asked.clear();
    node.update(t);
    EXPECT_NEAR(node.tm.extractTranslation().x, t, 1e-9);
    return asked;
  };
  EXPECT_THAT(update(10), ElementsAre(10, 10.125));
  EXPECT_THAT(update(10.05), ElementsAre());
  EXPECT_THAT(update(10.125), ElementsAre());
  EXPECT_THAT(update(10.2), ElementsAre(10.25));
  EXPECT_THAT(update(11), ElementsAre(11, 11.125));
  node.local_tm_interpolator_interval = 0;
  EXPECT_THAT(update(11.01), ElementsAre(11.01));
}

TEST_F(ControllersTest, controllerMovesANodeRelativeToItsParent) {
  Dummy3D parent, node;
  XForm3D home;
  home.pos = {0, 1, 0};
  parent.setDefault(home);
  node.setDefault(home);
  node.parent = &parent;
  const auto place = [&] {
    parent.update(1);
    node.update(1);
    return node.tm.extractTranslation();
  };
  EXPECT_EQ(place(), (Vector3{0, 2, 0}));
  node.ctrl = std::make_unique<BiChannelPRSController>(clock);
  EXPECT_EQ(place(), (Vector3{0, 2, 0})) << "no animation is playing";
  const Vector3 offset{5, 0, 0};
  node.ctrl->bindExternalTransform(POSITION_OFFSET, &offset);
  EXPECT_EQ(place(), (Vector3{5, 2, 0})) << "the offset applies to the default pose";
  play(dynamic_cast<BiChannelPRSController&>(*node.ctrl), 0, 0);
  EXPECT_EQ(place(), (Vector3{6, 1, 0}));
  EXPECT_NEAR(Matrix4::ExtractRow3(node.tm, 0).length(), 2, 1e-9);
  node.lock_pos_anim = node.lock_scale_anim = true;
  EXPECT_EQ(place(), (Vector3{0, 2, 0}));
  EXPECT_NEAR(Matrix4::ExtractRow3(node.tm, 0).length(), 1, 1e-9);
  node.pivot_pos = {0, 0, 3};
  EXPECT_THAT(place(), Near(0, 2, -3));
  node.is_fixated = true;
  node.lock_pos_anim = false;
  EXPECT_THAT(place(), Near(0, 2, -3));
}

}  // namespace
}  // namespace models
