#include "models/animation.h"

#include "files.h"

namespace models {
namespace {

using namespace core::Playback;
using testing::HasSubstr;

// What a track returns for its node
struct Pose {
  Vector3 position;
  Quaternion3D rotation;
  Matrix4 scale;
  double scaleSign = 0;  // -1 if the scale mirrors the node, otherwise 1

  EvaluatedControllerData requestAllParts() { return {&position, &rotation, &scale, &scaleSign}; }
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
  // Returns null if the animation doesn't move the node.
  static AnimTrackPtr trackOf(const std::string& node, const AnimationSetPtr& animation) {
    return animation->getTrack(packing::nameHash(node));
  }
  // Returns the pose at a time between the first key, at 0 s, and the last one. Before and after them, the
  // pose stays the same.
  static Pose poseAt(const AnimTrackPtr& track, double time) {
    Pose pose;
    EvaluatedControllerData request = pose.requestAllParts();
    track->eval(time, request);
    return pose;
  }
  // Returns the pose after `time` seconds of playing the track, as models do: after its last key, it returns
  // to the first one. `playbackType` is such as CYCLIC.
  Pose playedPose(const AnimTrackPtr& track, double time, unsigned playbackType) const {
    Pose pose;
    EvaluatedControllerData request = pose.requestAllParts();
    const bool hasPose = AnimTrackEvaluator(clock, track).getValue(time, playbackType, request);
    EXPECT_TRUE(hasPose);
    return pose;
  }
  // Returns an animation of 3 s that moves the flag's vertices.
  AnimationSetPtr waves(int frames) {
    return loadAnimation(R"(<ANIMATION><WAVES NODE="flag" FRAMES=")" + std::to_string(frames) +
                         R"(" DURATION="3" HEIGHT="0.5"/></ANIMATION>)");
  }
  std::string errorOfLoading(const std::string& file) {
    return errorOf([&] { cache.AnimlInstance(fileWith(file)); });
  }
};

// The hand's four keys are 1 s apart: it is at x = 0, 3, 6 and 3, always at y = 5.
TEST_F(AnimationTest, animationTracksAreInterpolatedBetweenTheirKeys) {
  const AnimationSetPtr swinging = loadAnimation(swing);
  const AnimTrackPtr hand = trackOf("hand", swinging);
  const struct {
    double time, x;
    const char* reason;
  } cases[] = {{-1, 0, "before the first key"},
               {0.5, 0.5 * 3, "half of the way from 0 to 3"},
               {1.5, 3 + 0.5 * 3, "half of the way from 3 to 6"},
               {2.25, 6 - 0.25 * 3, "a quarter of the way from 6 to 3"},
               {9, 3, "after the last key"}};

  EXPECT_EQ(swinging->duration, 3);
  for (const auto& [time, x, reason] : cases) {
    EXPECT_THAT(poseAt(hand, time).position, Near(x, 5, 0, 1e-4)) << reason;
  }
}

// The hand has four keys: x = 0, 3, 6 and 3, always at y = 5. While the animation is played, the hand also
// moves from the last key back to the first one. So each of these four ways takes 3 s / 4 = 0.75 s.
TEST_F(AnimationTest, playedAnimationEndsOnItsFirstKey) {
  const AnimTrackPtr hand = trackOf("hand", loadAnimation(swing));
  const struct {
    double time, x;
    const char* reason;
  } cases[] = {{-1, 0, "before the start"},
               {0.5, 2, "two thirds of the way from 0 to 3"},
               {1.5, 6, "at the third key"},
               {2.25, 3, "at the last key"},
               {9, 0, "after the end: at the first key again"}};

  for (const auto& [time, x, reason] : cases) {
    EXPECT_THAT(playedPose(hand, time, NORMAL).position, Near(x, 5, 0, 1e-4)) << reason;
  }
}

// The animation of 3 s has four keys, one at the beginning of each quarter. The last one doubles the hand's
// width.
TEST_F(AnimationTest, repeatedAnimationReturnsTheScaleOfItsKeys) {
  const AnimTrackPtr hand = trackOf("hand", loadAnimation(swing));
  const double firstCycle = 3;
  const double timeOfLastKey = 3 * 0.75;

  const Pose pose = playedPose(hand, firstCycle + timeOfLastKey, CYCLIC);

  const double width = pose.scale.element(0, 0);
  EXPECT_EQ(width, 2);
  EXPECT_EQ(pose.scaleSign, 1) << "the scale doesn't mirror the hand";
}

// The hand begins at x = 0 and is at x = 6 after half a cycle. The foot makes the same movement, mirrored and
// half a cycle later. The animation is repeated, so this is also true at its start.
TEST_F(AnimationTest, footMirrorsTheHandHalfACycleLater) {
  const AnimTrackPtr foot = trackOf("foot", loadAnimation(swing));

  const Pose pose = playedPose(foot, /*time=*/0, CYCLIC);

  EXPECT_THAT(pose.position, Near(-6, 0, 0)) << "half a cycle ago, the hand was at x = 6";
}

TEST_F(AnimationTest, animationTracksAreFoundByTheHashOfTheirNode) {
  const AnimationSetPtr swinging = loadAnimation(swing);

  const AnimTrackPtr hand = swinging->getTrack(packing::nameHash("hand"));
  EXPECT_EQ(hand->node_name, "hand");

  const std::uint32_t unknownHash = 1;
  EXPECT_EQ(swinging->getTrack(unknownHash), nullptr);
}

TEST_F(AnimationTest, animationKeyBeyondTheLastOneThrows) {
  const AnimTrackPtr hand = trackOf("hand", loadAnimation(swing));
  const int lastKey = 3;            // the first of the four keys is 0
  EvaluatedControllerData nothing;  // requests no part of the pose

  hand->getKey(lastKey, nothing);
  EXPECT_THROW(hand->getKey(lastKey + 1, nothing), runtime::AssertionError);
}

// The only key turns the hand by 90 degrees. It contains no position, so the hand stays at y = 5, its place
// in the model.
TEST_F(AnimationTest, animationWithASingleKeyNeverChanges) {
  const AnimationSetPtr still =
      loadAnimation(R"(<ANIMATION><POSE><NODE NAME="hand" ANGLES="0 0 90"/></POSE></ANIMATION>)");
  const AnimTrackPtr hand = still->tracks.front();
  const double quarterTurn = std::acos(0);
  const Quaternion3D turned = Quaternion3D().setFromAxisAngle(0, 0, 1, quarterTurn);
  const double anyTime = 7;

  for (const unsigned playbackType : {NORMAL, CYCLIC, PINGPONG_REVERSE}) {
    const Pose pose = playedPose(hand, anyTime, playbackType);
    EXPECT_THAT(pose.rotation, SameRotation(turned));
    EXPECT_THAT(pose.position, Near(0, 5, 0));
  }
  EXPECT_THAT(poseAt(hand, anyTime).position, Near(0, 5, 0)) << "the same without playing the animation";
}

// A flag that waves in four frames, which are 0.75 s apart. Each vertex of a frame also contains its position
// in the next frame, and is drawn between the two.
struct WavingFlagTest : AnimationTest {
  WavingFlagTest() { flag->allNodes.bindAnimation(*waves(/*frames=*/4)); }

  // Starts the animation, and shows the flag after this time.
  void play(double seconds, unsigned playbackType) const {
    const double startTime = 10;
    flag->allNodes.startPlayback(playbackType, startTime);
    flag->update(startTime + seconds);
  }
  // Checks which frame's vertices are drawn, and how far they have moved to their positions in the next
  // frame: 0.25 is a quarter of the way.
  void expectDrawn(std::size_t frame, double wayToNextFrame) const {
    const std::size_t indicesPerFrame = 4 * 2 * 3;  // the flag has four cells of two triangles
    const VertexAnimation3D& drawn = *mesh.applied_vanim;
    EXPECT_EQ(drawn.frame_offset_index, frame * indicesPerFrame);
    EXPECT_NEAR(drawn.dest_factor, wayToNextFrame, 1e-6);
    EXPECT_NEAR(drawn.src_factor + drawn.dest_factor, 1, 1e-9);
  }
  std::size_t bytesPerVertex() const { return mesh.vertexDeclaration().vertexSizeInBytes(); }

  static constexpr double secondsPerFrame = 0.75;
  const std::shared_ptr<RigidModel3D> flag = loadModel(model);
  TriMesh3D& mesh = *flag->mesh("flag");
};

// The flag waves in the frames 0, 1, 2 and 3. After the last one, it returns to frame 0.
TEST_F(WavingFlagTest, vertexAnimationBlendsTheCurrentAndNextFrame) {
  play(/*seconds=*/0, CYCLIC);
  expectDrawn(/*frame=*/0, /*wayToNextFrame=*/0);

  play(2.25 * secondsPerFrame, CYCLIC);
  expectDrawn(/*frame=*/2, /*wayToNextFrame=*/0.25);

  play(3.75 * secondsPerFrame, CYCLIC);
  expectDrawn(/*frame=*/3, /*wayToNextFrame=*/0.75);
}

// The flag begins with frame 3, its last one, and has moved by a quarter towards frame 2. This is the same as
// three quarters of the way from frame 2 to 3. Only the vertices of frame 2 contain both positions.
TEST_F(WavingFlagTest, reversedVertexAnimationDrawsTheSameFrames) {
  play(0.25 * secondsPerFrame, CYCLIC_REVERSE);

  expectDrawn(/*frame=*/2, /*wayToNextFrame=*/1 - 0.25);
}

TEST_F(WavingFlagTest, vertexAnimationsOfTwoModelsAreIndependent) {
  const auto otherFlag = loadModel(model);
  otherFlag->allNodes.bindAnimation(*waves(/*frames=*/4));
  otherFlag->update(0);

  play(2.25 * secondsPerFrame, CYCLIC);

  expectDrawn(/*frame=*/2, /*wayToNextFrame=*/0.25);
  EXPECT_EQ(otherFlag->mesh("flag")->applied_vanim->frame_offset_index, 0u)
      << "the other flag should stay at its first frame";
}

TEST_F(WavingFlagTest, vertexAnimationWithASingleFrameNeverChanges) {
  flag->allNodes.bindAnimation(*waves(/*frames=*/1));

  const double anyTime = 5;
  play(anyTime, CYCLIC);

  expectDrawn(/*frame=*/0, /*wayToNextFrame=*/0);
}

// While the flag waves, each vertex contains its position and normal twice: in the current and the next
// frame. These normals are packed into four bytes.
TEST_F(WavingFlagTest, animationThatDoesNotMoveTheFlagRemovesItsWaves) {
  const AnimationSetPtr onlyMovesHandAndFoot = loadAnimation(swing);
  const std::size_t position = 12, normal = 12, packedNormal = 4, textureCoordinates = 8;  // in bytes
  const std::size_t vertexOfModel = position + normal + textureCoordinates;
  const std::size_t wavingVertex = 2 * (position + packedNormal) + textureCoordinates;
  EXPECT_EQ(bytesPerVertex(), wavingVertex);

  flag->allNodes.bindAnimation(*onlyMovesHandAndFoot);

  EXPECT_FALSE(mesh.applied_vanim) << "the waves should be removed";
  EXPECT_EQ(bytesPerVertex(), vertexOfModel) << "the model's own vertices should be drawn again";
}

TEST_F(AnimationTest, vertexAnimationWithAnotherNumberOfIndicesThanItsMeshIsRejected) {
  const auto flag = loadModel(model);
  VertexAnimation3D wrong = *waves(/*frames=*/1)->tracks.front()->vanim;
  wrong.num_indices_per_frame = 3;  // a single triangle, but the flag has eight

  EXPECT_THROW(flag->mesh("flag")->setVertexAnim(&wrong), runtime::AssertionError);
}

TEST_F(AnimationTest, truncatedAnimationsAreRejected) {
  const std::string poses = *packAnimation(swing, model);
  const std::string vertices = *packAnimation(R"(<ANIMATION><WAVES NODE="flag"/></ANIMATION>)", model);

  for (const std::string& file : {poses, vertices}) {
    for (std::size_t size = 0; size < file.size(); size += 3) {
      const std::string truncated = file.substr(0, size);
      EXPECT_NE(errorOfLoading(truncated), "no error") << "only " << size << " bytes";
    }
  }
  EXPECT_EQ(errorOfLoading(poses + "and more"), "no error") << "bytes after the end are ignored";
  EXPECT_EQ(context.numResources(), 0u) << "rejected files should leave nothing in memory";
}

// Single values of a valid file are overwritten. It has the tracks "hand" and "foot".
TEST_F(AnimationTest, brokenAnimationsAreRejected) {
  const std::string good = *packAnimation(swing, model);
  const auto errorAfterChange = [&](std::size_t offset, const std::string& newBytes) {
    std::string changed = good;
    changed.replace(offset, newBytes.size(), newBytes);
    return errorOfLoading(changed);
  };

  // The file begins with numbers of four bytes each: its mark, a reserved number, the number of tracks, the
  // number of keys, the seconds between keys, the duration, and the hashes of both nodes.
  const std::size_t fileMark = 0;
  const std::size_t secondsBetweenKeys = 4 * 4;
  const std::size_t handHash = 6 * 4;
  const std::size_t footHash = 7 * 4;
  EXPECT_THAT(errorAfterChange(fileMark, "x"), HasSubstr(assertionWithoutText)) << "the file's mark is wrong";
  EXPECT_THAT(errorAfterChange(secondsBetweenKeys, std::string(4, '\0')), HasSubstr("no distance"))
      << "all keys are at the same time";
  EXPECT_THAT(errorAfterChange(footHash, good.substr(handHash, 4)), HasSubstr(assertionWithoutText))
      << "two tracks of one node";

  // Each node's name is followed by a reserved number and its flags. All three have four bytes.
  const std::size_t handFlags = good.find("hand") + 2 * 4;
  const std::size_t endOfNames = good.find("foot") + 3 * 4;
  const std::string splineKnots = "\2";  // the flag for keys that are the knots of a spline
  EXPECT_THAT(errorAfterChange(handFlags, splineKnots),
              HasSubstr("spline knot animation loading not implemented"));

  // Then follow the positions of the hand: one byte for their type, and one that says that they change. The
  // file lists the three different positions, and each key is the index of one of them.
  const std::size_t typeOfPositions = endOfNames;
  const std::size_t firstKey = typeOfPositions + 2;
  EXPECT_THAT(errorAfterChange(typeOfPositions, "\4"), HasSubstr("unknown animation channel found: 4"));
  EXPECT_THAT(errorAfterChange(firstKey, "\3"), HasSubstr("beyond its track"))
      << "the three positions have the indices 0 to 2";
  EXPECT_EQ(context.numResources(), 0u) << "rejected files should leave nothing in memory";
}

// The file contains the hash of the mesh "flag" twice: first for its track, and then for the waves, which are
// added to the track with the same hash. Here, the track gets another one.
TEST_F(AnimationTest, vertexAnimationWithoutATrackIsRejected) {
  std::string file = *packAnimation(R"(<ANIMATION><WAVES NODE="flag"/></ANIMATION>)", model);
  std::string hashOfFlag;
  packing::put(hashOfFlag, packing::nameHash("flag"));

  const std::size_t hashOfTrack = file.find(hashOfFlag);  // the first of the two
  file[hashOfTrack] = static_cast<char>(file[hashOfTrack] + 1);

  EXPECT_THAT(errorOfLoading(file), HasSubstr("cannot find node flag"));
  EXPECT_EQ(context.numResources(), 0u) << "a rejected file should leave nothing in memory";
}

}  // namespace
}  // namespace models
