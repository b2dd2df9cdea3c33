#include "models/animation.h"

#include "files.h"

namespace models {
namespace {

using namespace core::Playback;
using testing::HasSubstr;

// Storage for all parts of a pose that a controller can return
struct Pose {
  Vector3 pos;
  Quaternion3D rot;
  Matrix4 scale;
  double dsign = 0;
  EvaluatedControllerData request{&pos, &rot, &scale, &dsign};
};

struct AnimationTest : FileTest {
  const std::string model = R"(<MODEL><RIGIDMODEL>
    <MESH NAME="flag"><FACECHUNK><sheet across="2 0 0" down="0 -1 0" cells="4 1"/></FACECHUNK></MESH>
    <DUMMY NAME="hand"><INITTM POS="0 5 0"/></DUMMY><DUMMY NAME="foot"/></RIGIDMODEL></MODEL>)";
  // Four keys, one second apart: the x coordinate of the hand is 0, 3, 6 and 3.
  const std::string swing = R"(<ANIMATION KEYS="4" DURATION="3">
    <POSE AT="0"><NODE NAME="hand"/></POSE><POSE AT="0.25"><NODE NAME="hand" POS="3 0 0"/></POSE>
    <POSE AT="0.5"><NODE NAME="hand" POS="6 0 0"/></POSE><POSE AT="0.75"><NODE NAME="hand" POS="3 0 0" SCALE="2 1 1"/></POSE>
    <LIKE NAME="foot" OTHER="hand" SHIFT="0.5"/></ANIMATION>)";

  AnimationSetPtr loadAnimation(const std::string& text) {
    return cache.AnimlInstance(packAnimation(text, model));
  }
  std::string errorOfLoading(const std::string& file) {
    return errorOf([&] { cache.AnimlInstance(fileWith(file)); });
  }
};

TEST_F(AnimationTest, animationTracksAreInterpolatedBetweenTheirKeys) {
  const AnimationSetPtr swinging = loadAnimation(swing);
  EXPECT_EQ(swinging->duration, 3);
  const AnimTrackPtr hand = swinging->getTrack(packing::nameHash("hand")),
                     foot = swinging->getTrack(packing::nameHash("foot"));
  EXPECT_EQ(hand->node_name, "hand");
  EXPECT_EQ(swinging->getTrack(1), nullptr);
  struct Case {
    // `once` and `looped` are x coordinates of the hand.
    double time, once, looped;
  };
  // `eval` stops at the last key of a track. Played on a channel, the track continues to its first key.
  for (const auto& [time, once, looped] :
       {Case{-1, 0, 0}, {0.5, 1.5, 2}, {1.5, 4.5, 6}, {2.25, 5.25, 3}, {9, 3, 0}}) {
    Pose pose;
    hand->eval(time, pose.request);
    EXPECT_THAT(pose.pos, Near(once, 5, 0, 1e-4)) << "at " << time;
    EXPECT_TRUE(AnimTrackEvaluator(clock, hand).getValue(time, NORMAL, pose.request));
    EXPECT_THAT(pose.pos, Near(looped, 5, 0, 1e-4)) << "at " << time;
  }
  Pose pose;
  AnimTrackEvaluator(clock, hand).getValue(2.25 + 3, CYCLIC, pose.request);
  EXPECT_EQ(pose.scale.element(0, 0), 2);
  EXPECT_EQ(pose.dsign, 1);
  AnimTrackEvaluator(clock, foot).getValue(0, CYCLIC, pose.request);
  EXPECT_THAT(pose.pos, Near(-6, 0, 0)) << "the mirror image, half a cycle later";
  EvaluatedControllerData nothing;
  hand->getKey(3, nothing);
  EXPECT_THROW(hand->getKey(4, nothing), runtime::AssertionError);
}

TEST_F(AnimationTest, animationWithASingleKeyNeverChanges) {
  const AnimationSetPtr still =
      loadAnimation(R"(<ANIMATION><POSE><NODE NAME="hand" ANGLES="0 0 90"/></POSE></ANIMATION>)");
  const AnimTrackPtr hand = still->tracks.front();
  Pose pose;
  for (const unsigned type : {NORMAL, CYCLIC, PINGPONG_REVERSE}) {
    EXPECT_TRUE(AnimTrackEvaluator(clock, hand).getValue(7, type, pose.request));
    EXPECT_THAT(pose.rot, SameRotation(Quaternion3D().setFromAxisAngle(0, 0, 1, std::acos(0))));
  }
  hand->eval(7, pose.request);
  EXPECT_THAT(pose.pos, Near(0, 5, 0));
}

TEST_F(AnimationTest, vertexAnimationBlendsTheCurrentAndNextFrame) {
  const auto flag = loadModel(model);
  const auto waving = [&](int frames) {
    return loadAnimation(R"(<ANIMATION><WAVES NODE="flag" FRAMES=")" + std::to_string(frames) +
                         R"(" DURATION="3" HEIGHT="0.5"/></ANIMATION>)");
  };
  TriMesh3D& mesh = *flag->mesh("flag");
  flag->allNodes.bindAnimation(*waving(4));
  EXPECT_EQ(mesh.vertexDeclaration().vertexSizeInBytes(), VertexAnimation3D::VERTEX_SIZE);
  const auto show = [&](double time, unsigned type, std::size_t frame, double share) {
    flag->allNodes.startPlayback(type, 10);
    flag->update(10 + time);
    EXPECT_EQ(mesh.applied_vanim->frame_offset_index, frame * 24) << "at " << time;
    EXPECT_NEAR(mesh.applied_vanim->src_factor, share, 1e-6) << "at " << time;
    EXPECT_NEAR(mesh.applied_vanim->src_factor + mesh.applied_vanim->dest_factor, 1, 1e-9);
  };
  show(0, CYCLIC, 0, 1);
  show(1.6875, CYCLIC, 2, 0.75);
  show(2.8125, CYCLIC, 3, 0.25);
  // When played backwards, the frame that comes next is drawn, since its vertices also contain the positions
  // of the current frame.
  show(0.1875, CYCLIC_REVERSE, 2, 0.25);

  const auto other = loadModel(model);
  other->allNodes.bindAnimation(*waving(4));
  other->update(0);
  show(1.6875, CYCLIC, 2, 0.75);
  EXPECT_EQ(other->mesh("flag")->applied_vanim->frame_offset_index, 0u) << "each model has its own time";

  flag->allNodes.bindAnimation(*waving(1));
  show(5, CYCLIC, 0, 1);
  flag->allNodes.bindAnimation(*loadAnimation(swing));
  EXPECT_FALSE(mesh.applied_vanim);
  EXPECT_EQ(mesh.vertexDeclaration().vertexSizeInBytes(), 32u);

  VertexAnimation3D wrong = *waving(1)->tracks.front()->vanim;
  wrong.num_indices_per_frame = 3;
  EXPECT_THROW(mesh.setVertexAnim(&wrong), runtime::AssertionError);
}

TEST_F(AnimationTest, brokenAnimationsAreRejected) {
  const std::string good = *packAnimation(swing, model),
                    waves = *packAnimation(R"(<ANIMATION><WAVES NODE="flag"/></ANIMATION>)", model);
  for (const std::string& file : {good, waves}) {
    for (std::size_t size = 0; size < file.size(); size += 3)
      EXPECT_NE(errorOfLoading(file.substr(0, size)), "no error") << size;
  }
  EXPECT_EQ(errorOfLoading(good + "and more"), "no error");
  const auto change = [&](std::size_t place, const std::string& bytes) {
    return errorOfLoading(std::string(good).replace(place, bytes.size(), bytes));
  };
  const std::size_t headers = 24 + 2 * 4 + 4, header = 1 + 4 + 8, channels = headers + 2 * header;
  EXPECT_THAT(change(0, "x"), HasSubstr("ASSERT"));
  EXPECT_THAT(change(16, std::string(4, '\0')), HasSubstr("no distance"));
  EXPECT_THAT(change(28, good.substr(24, 4)), HasSubstr("ASSERT")) << "two tracks of one node";
  EXPECT_THAT(change(headers + 9, "\2"), HasSubstr("spline knot animation loading not implemented"));
  EXPECT_THAT(change(channels, "\4"), HasSubstr("unknown animation channel found: 4"));
  EXPECT_THAT(change(channels + 2, "\3"), HasSubstr("beyond its track"));
  std::string lost = waves;
  lost[24] = static_cast<char>(lost[24] + 1);
  EXPECT_THAT(errorOfLoading(lost), HasSubstr("cannot find node flag"));
  EXPECT_EQ(context.numResources(), 0u);
}

}  // namespace
}  // namespace models
