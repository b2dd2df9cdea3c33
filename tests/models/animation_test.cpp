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
  // An animation of 3 s that moves the flag's vertices
  AnimationSetPtr waves(int frames) {
    return loadAnimation(R"(<ANIMATION><WAVES NODE="flag" FRAMES=")" + std::to_string(frames) +
                         R"(" DURATION="3" HEIGHT="0.5"/></ANIMATION>)");
  }
  std::string errorOfLoading(const std::string& file) {
    return errorOf([&] { cache.AnimlInstance(fileWith(file)); });
  }
};

// At its four keys, the hand is at x = 0, 3, 6 and 3, always at y = 5. The animation takes 3 s.
TEST_F(AnimationTest, animationTracksAreInterpolatedBetweenTheirKeys) {
  const AnimationSetPtr swinging = loadAnimation(swing);
  EXPECT_EQ(swinging->duration, 3);
  const AnimTrackPtr hand = swinging->getTrack(packing::nameHash("hand"));
  struct Case {
    double time, evaluatedX, playedX;
  };
  // `eval` stops at the last key, so the keys are 1 s apart. Played on a channel, the track continues from
  // its last key to its first one, so the keys are 0.75 s apart.
  const Case cases[] = {{-1, 0, 0},               // before the start
                        {0.5, 0.5 * 3, 2},        // played: two thirds of the way from 0 to 3
                        {1.5, 3 + 0.5 * 3, 6},    // played: at the third key
                        {2.25, 6 - 0.25 * 3, 3},  // played: at the last key
                        {9, 3, 0}};               // after the end: at the last key; played: at the first one
  for (const auto& [time, evaluatedX, playedX] : cases) {
    Pose pose;
    hand->eval(time, pose.request);
    EXPECT_THAT(pose.pos, Near(evaluatedX, 5, 0, 1e-4)) << "at " << time;
    EXPECT_TRUE(AnimTrackEvaluator(clock, hand).getValue(time, NORMAL, pose.request));
    EXPECT_THAT(pose.pos, Near(playedX, 5, 0, 1e-4)) << "at " << time;
  }
}

// The fourth key, which is reached after 2.25 s, doubles the hand's width. The animation takes 3 s.
TEST_F(AnimationTest, repeatedAnimationReturnsTheScaleOfItsKeys) {
  const AnimTrackPtr hand = loadAnimation(swing)->getTrack(packing::nameHash("hand"));
  Pose pose;
  AnimTrackEvaluator(clock, hand).getValue(/*second cycle*/ 3 + 2.25, CYCLIC, pose.request);
  EXPECT_EQ(pose.scale.element(0, 0), 2);
  EXPECT_EQ(pose.dsign, 1) << "the scale doesn't mirror the hand";
}

// The hand begins at x = 0 and is at x = 6 after half a cycle.
TEST_F(AnimationTest, footMirrorsTheHandHalfACycleLater) {
  const AnimTrackPtr foot = loadAnimation(swing)->getTrack(packing::nameHash("foot"));
  Pose pose;
  AnimTrackEvaluator(clock, foot).getValue(0, CYCLIC, pose.request);
  EXPECT_THAT(pose.pos, Near(-6, 0, 0));
}

TEST_F(AnimationTest, animationTracksAreFoundByTheHashOfTheirNode) {
  const AnimationSetPtr swinging = loadAnimation(swing);
  const AnimTrackPtr hand = swinging->getTrack(packing::nameHash("hand"));
  EXPECT_EQ(hand->node_name, "hand");
  const std::uint32_t unknownHash = 1;
  EXPECT_EQ(swinging->getTrack(unknownHash), nullptr);
}

TEST_F(AnimationTest, animationKeyBeyondTheLastOneThrows) {
  const AnimTrackPtr hand = loadAnimation(swing)->getTrack(packing::nameHash("hand"));
  const int numKeys = 4;
  EvaluatedControllerData nothing;
  hand->getKey(numKeys - 1, nothing);
  EXPECT_THROW(hand->getKey(numKeys, nothing), runtime::AssertionError);
}

// The only key turns the hand by 90 degrees. It contains no position, so the hand stays at y = 5, its place
// in the model.
TEST_F(AnimationTest, animationWithASingleKeyNeverChanges) {
  const AnimationSetPtr still =
      loadAnimation(R"(<ANIMATION><POSE><NODE NAME="hand" ANGLES="0 0 90"/></POSE></ANIMATION>)");
  const AnimTrackPtr hand = still->tracks.front();
  const double quarterTurn = std::acos(0);
  const double anyTime = 7;
  Pose pose;
  for (const unsigned type : {NORMAL, CYCLIC, PINGPONG_REVERSE}) {
    EXPECT_TRUE(AnimTrackEvaluator(clock, hand).getValue(anyTime, type, pose.request));
    EXPECT_THAT(pose.rot, SameRotation(Quaternion3D().setFromAxisAngle(0, 0, 1, quarterTurn)));
  }
  hand->eval(anyTime, pose.request);
  EXPECT_THAT(pose.pos, Near(0, 5, 0));
}

// A flag waves in four frames, which are 0.75 s apart. Each vertex of a frame also contains its position in
// the next frame, and is drawn between the two: after 2.25 frames, a quarter of the way from frame 2 to 3.
TEST_F(AnimationTest, vertexAnimationBlendsTheCurrentAndNextFrame) {
  const auto flag = loadModel(model);
  TriMesh3D& mesh = *flag->mesh("flag");
  flag->allNodes.bindAnimation(*waves(/*frames=*/4));
  EXPECT_EQ(mesh.vertexDeclaration().vertexSizeInBytes(), VertexAnimation3D::VERTEX_SIZE);
  constexpr double secondsPerFrame = 0.75;
  // Checks which frame is drawn, and the weight of this frame's own positions.
  const auto expectFrame = [&](std::size_t frame, double weight, double time, unsigned playbackType) {
    const std::size_t indicesPerFrame = 4 * 2 * 3;  // the flag has four cells of two triangles
    flag->allNodes.startPlayback(playbackType, /*start_time=*/10);
    flag->update(10 + time);
    EXPECT_EQ(mesh.applied_vanim->frame_offset_index, frame * indicesPerFrame) << "at " << time;
    EXPECT_NEAR(mesh.applied_vanim->src_factor, weight, 1e-6) << "at " << time;
    EXPECT_NEAR(mesh.applied_vanim->src_factor + mesh.applied_vanim->dest_factor, 1, 1e-9);
  };
  expectFrame(0, /*weight=*/1, /*time=*/0, CYCLIC);
  expectFrame(2, /*weight=*/1 - 0.25, /*time=*/2.25 * secondsPerFrame, CYCLIC);
  expectFrame(3, /*weight=*/1 - 0.75, /*time=*/3.75 * secondsPerFrame, CYCLIC);
  // Played backwards, the flag has moved by a quarter from frame 3 to frame 2. Frame 2 is drawn, since its
  // vertices also contain the positions of frame 3.
  expectFrame(2, /*weight=*/0.25, /*time=*/0.25 * secondsPerFrame, CYCLIC_REVERSE);

  const auto otherFlag = loadModel(model);
  otherFlag->allNodes.bindAnimation(*waves(/*frames=*/4));
  otherFlag->update(0);
  expectFrame(2, /*weight=*/1 - 0.25, /*time=*/2.25 * secondsPerFrame, CYCLIC);
  EXPECT_EQ(otherFlag->mesh("flag")->applied_vanim->frame_offset_index, 0u)
      << "the other flag should stay at its first frame";

  flag->allNodes.bindAnimation(*waves(/*frames=*/1));
  expectFrame(0, /*weight=*/1, /*time=*/5, CYCLIC);

  flag->allNodes.bindAnimation(*loadAnimation(swing));
  EXPECT_FALSE(mesh.applied_vanim) << "an animation that doesn't move the flag should remove its waves";
  const std::size_t floatsPerVertex = 3 + 3 + 2;  // position, normal and texture coordinates
  EXPECT_EQ(mesh.vertexDeclaration().vertexSizeInBytes(), floatsPerVertex * 4);
}

TEST_F(AnimationTest, vertexAnimationWithAnotherNumberOfIndicesThanItsMeshIsRejected) {
  const auto flag = loadModel(model);
  VertexAnimation3D wrong = *waves(/*frames=*/1)->tracks.front()->vanim;
  wrong.num_indices_per_frame = 3;
  EXPECT_THROW(flag->mesh("flag")->setVertexAnim(&wrong), runtime::AssertionError);
}

TEST_F(AnimationTest, truncatedAnimationsAreRejected) {
  const std::string poses = *packAnimation(swing, model),
                    vertices = *packAnimation(R"(<ANIMATION><WAVES NODE="flag"/></ANIMATION>)", model);
  for (const std::string& file : {poses, vertices}) {
    for (std::size_t size = 0; size < file.size(); size += 3)
      EXPECT_NE(errorOfLoading(file.substr(0, size)), "no error") << "only " << size << " bytes";
  }
  EXPECT_EQ(errorOfLoading(poses + "and more"), "no error") << "bytes after the end are ignored";
  EXPECT_EQ(context.numResources(), 0u) << "parts of a broken file stay in memory";
}

// Single values of a valid file are overwritten. It has the tracks "hand" and "foot". "ASSERT" is the error
// of checks that have no text of their own.
TEST_F(AnimationTest, brokenAnimationsAreRejected) {
  const std::string good = *packAnimation(swing, model);
  const auto errorAfterChange = [&](std::size_t offset, const std::string& bytes) {
    return errorOfLoading(std::string(good).replace(offset, bytes.size(), bytes));
  };
  // The file's mark, a reserved number, the numbers of tracks and keys, the seconds between keys and the
  // duration have four bytes each. The hashes of both nodes, another reserved number and the headers follow.
  const std::size_t fileMark = 0, secondsBetweenKeys = 4 * 4, handHash = 6 * 4, footHash = handHash + 4,
                    headers = footHash + 4 + 4;
  const std::size_t nameSize = 1 + 4, reservedSize = 4, flagsSize = 4;  // the parts of a track's header
  const std::size_t flagsOfHand = headers + nameSize + reservedSize;
  const std::size_t channelOfHand = headers + 2 * (nameSize + reservedSize + flagsSize);
  const std::size_t firstKeyOfHand = channelOfHand + 2;  // after the channel's type and whether it has keys

  EXPECT_THAT(errorAfterChange(fileMark, "x"), HasSubstr("ASSERT")) << "the file's mark is wrong";
  EXPECT_THAT(errorAfterChange(secondsBetweenKeys, std::string(4, '\0')), HasSubstr("no distance"))
      << "all keys are at the same time";
  EXPECT_THAT(errorAfterChange(footHash, good.substr(handHash, 4)), HasSubstr("ASSERT"))
      << "two tracks of one node";
  EXPECT_THAT(errorAfterChange(flagsOfHand, "\2"),
              HasSubstr("spline knot animation loading not implemented"));
  EXPECT_THAT(errorAfterChange(channelOfHand, "\4"), HasSubstr("unknown animation channel found: 4"));
  EXPECT_THAT(errorAfterChange(firstKeyOfHand, "\3"), HasSubstr("beyond its track"))
      << "the hand has only three different positions, 0 to 2";

  std::string unknownMesh = *packAnimation(R"(<ANIMATION><WAVES NODE="flag"/></ANIMATION>)", model);
  unknownMesh[handHash] = static_cast<char>(unknownMesh[handHash] + 1);
  EXPECT_THAT(errorOfLoading(unknownMesh), HasSubstr("cannot find node flag"));
  EXPECT_EQ(context.numResources(), 0u) << "parts of a broken file stay in memory";
}

}  // namespace
}  // namespace models
