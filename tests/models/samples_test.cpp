// Tests the models of the program show_model, without a window.
#include <cstring>

#include "files.h"
#include "runtime/file.h"

namespace models {
namespace {

struct SampleTest : FileTest {
  SampleTest() {
    clock.setGametime(0);
    samples.Require({"knight", "chest", "banner"}, [](bool loaded) { ASSERT_TRUE(loaded); });
  }
  template <class Kind>
  std::shared_ptr<Kind> loadSample(const std::string& name) {
    std::vector<std::string> texturePackages{name};
    if (name == "knight") texturePackages.push_back("armoury");
    const Model3DPtr model = sampleCache.ModelInstance(read(name + ".model"), texturePackages);
    return std::dynamic_pointer_cast<Kind>(model);
  }
  AnimationSetPtr loadAnimation(const std::string& name) {
    return sampleCache.AnimlInstance(read(name + ".animation"));
  }
  // Reads each file only once, since models of the same file share their buffers.
  File read(const std::string& name) {
    File& file = files[name];
    if (!file) file = fileWith(application.files.readText("models/" + name));
    return file;
  }
  static Vector3 positionOf(const Node3D* node) { return node->tm.extractTranslation(); }

  static PackageManager::Package textures(const std::string& name, std::vector<std::string> others = {}) {
    return {PackageManager::File{"models/" + name + ".zip"}, std::move(others)};
  }
  PackageManager samples{application,
                         {{"knight", textures("knight", {"armoury"})},
                          {"armoury", textures("armoury")},
                          {"chest", textures("chest")},
                          {"banner", textures("banner")}}};
  AssetCache sampleCache{clock, context, samples, application.log};
  std::map<std::string, File> files;
};

struct KnightTest : SampleTest {
  std::shared_ptr<SkinnedModel3D> knight = loadSample<SkinnedModel3D>("knight");
  Vector3 bonePosition(const std::string& name) const { return positionOf(knight->bone(name)); }

  // Plays an animation on a channel. Bones that it doesn't move keep their other animations.
  void play(SkinnedModel3D& model, const std::string& animation, unsigned playbackType, int channel) {
    model.allNodes.bindAnimation(*loadAnimation(animation), AnimationQuality::MAX,
                                 AnimationController::AUTOCROSSFADE, /*reset_unaffected=*/false, channel);
    model.allNodes.startPlayback(playbackType, /*start_time=*/{}, channel);
  }

  // A vertex of the skin, as the model's buffer contains it. Two bones move it. `weight` is that of the first
  // one, from 0 to 1. Bones are given by their places in the `bonegroup` of the vertex's chunk.
  struct SkinVertex {
    float position[3], normal[3], uv[2], weight;
    std::uint8_t bones[4];  // only the first two are used
  };
  static_assert(sizeof(SkinVertex) == 40);

  // Returns where the two bones have moved the vertex.
  Vector3 movedPosition(const SkinVertex& vertex, const TrianglesChunk& chunk) const {
    const Vector3 original{vertex.position[0], vertex.position[1], vertex.position[2]};
    const Bone3D& firstBone = knight->bones[chunk.bonegroup[vertex.bones[0]]];
    const Bone3D& secondBone = knight->bones[chunk.bonegroup[vertex.bones[1]]];
    const Vector3 movedByFirst = Matrix4::TransformPoint(firstBone.skin_tm, original);
    const Vector3 movedBySecond = Matrix4::TransformPoint(secondBone.skin_tm, original);
    return core::Lerp(movedBySecond, movedByFirst, vertex.weight);
  }

  // Returns the corners of the skin's triangles, three for each, where the bones have moved them.
  std::vector<Vector3> skinCorners() const {
    gpu::ManagedVertexBuffer& buffer = *knight->mesh->vbuff;
    std::vector<SkinVertex> vertices(buffer.elementsNumber());
    const std::size_t bytesOfVertices = sizeof(SkinVertex) * vertices.size();
    std::memcpy(vertices.data(), buffer.lock(0, bytesOfVertices).data(), bytesOfVertices);

    std::vector<Vector3> corners;
    for (const auto& chunk : *knight->mesh->chunks) {
      const gpu::BufferBlock& block = *chunk->indices();
      std::vector<std::uint16_t> indices(chunk->num_indices);
      const std::size_t begin = sizeof(std::uint16_t) * block.first();
      const std::size_t size = sizeof(std::uint16_t) * indices.size();
      std::memcpy(indices.data(), block.buffer().lock(begin, size).data(), size);
      for (const std::uint16_t index : indices) corners.push_back(movedPosition(vertices[index], *chunk));
    }
    return corners;
  }
};

// Returns the height of the lowest corner.
double lowestPointOf(const std::vector<Vector3>& corners) {
  double lowest = corners.front().y;
  for (const Vector3& corner : corners) lowest = std::min(lowest, corner.y);
  return lowest;
}

// Returns by how much the edge of a triangle is longer than before, at most. Three corners form a triangle.
double longestStretch(const std::vector<Vector3>& before, const std::vector<Vector3>& now) {
  double longest = 0;
  for (std::size_t i = 0; i < now.size(); ++i) {
    const bool isLastOfTriangle = i % 3 == 2;
    const std::size_t next = isLastOfTriangle ? i - 2 : i + 1;
    const double stretch = Distance(now[i], now[next]) - Distance(before[i], before[next]);
    longest = std::max(longest, stretch);
  }
  return longest;
}

// The knight is 2 high, and the ground is at y = 0. The animation takes 1.1 s.
TEST_F(KnightTest, knightModelWalksOnTheGroundWithoutTearing) {
  knight->update(0);
  const std::vector<Vector3> standing = skinCorners();

  knight->allNodes.bindAnimation(*loadAnimation("knight_walk"));
  knight->allNodes.startPlayback(core::Playback::CYCLIC);
  for (int frame = 0; frame < 22; ++frame) {
    const double time = frame * 0.05;
    knight->update(time);
    const std::vector<Vector3> walking = skinCorners();
    EXPECT_NEAR(lowestPointOf(walking), 0, 0.05) << "a foot should be on the ground at " << time;
    EXPECT_LT(longestStretch(standing, walking), 0.08) << "an edge of the skin is stretched at " << time;
  }
}

// The animation takes 1.1 s, and begins with the left foot in front. "In front" is along z.
TEST_F(KnightTest, knightModelWalksWithAlternatingFeet) {
  const double cycle = 1.1;
  knight->allNodes.bindAnimation(*loadAnimation("knight_walk"));
  knight->allNodes.startPlayback(core::Playback::CYCLIC);

  knight->update(0);
  EXPECT_GT(bonePosition("foot_l").z, 0.1) << "the left foot should be in front";
  EXPECT_LT(bonePosition("foot_r").z, -0.1) << "the right foot should be behind";

  knight->update(cycle / 2);
  EXPECT_LT(bonePosition("foot_l").z, -0.1) << "the left foot should be behind after half a cycle";
}

// Two knights walk. One of them also greets for 2 s, with the sword in its raised left hand: that animation
// is played on the third channel, which is added to the others. The knights are 2 high, and the sword's tip
// is 0.95 from the hand.
TEST_F(KnightTest, knightModelGreetsWhileItWalks) {
  const auto onlyWalking = loadSample<SkinnedModel3D>("knight");
  const int firstChannel = 0, addedChannel = 2;
  play(*knight, "knight_walk", core::Playback::CYCLIC, firstChannel);
  play(*onlyWalking, "knight_walk", core::Playback::CYCLIC, firstChannel);
  play(*knight, "knight+greet", core::Playback::NORMAL, addedChannel);
  const auto updateBoth = [&](double time) {
    knight->update(time);
    onlyWalking->update(time);
  };

  updateBoth(0.7);
  const Vector3 hand = bonePosition("hand_l");
  const Vector3 swordTip = positionOf(knight->dummy("sword_tip"));
  EXPECT_GT(hand.y, 1.4) << "the hand should be raised";
  EXPECT_GT(swordTip.y, hand.y + 0.6) << "the sword should point upwards";
  EXPECT_NEAR(Distance(swordTip, hand), 0.95, 0.1) << "the sword should stay in the hand";
  EXPECT_LT(positionOf(onlyWalking->bone("hand_l")).y, 1) << "the other knight's hand should hang down";
  EXPECT_THAT(bonePosition("foot_l"), NearTo(positionOf(onlyWalking->bone("foot_l")), 1e-9))
      << "the greeting shouldn't change the steps";

  updateBoth(2.5);
  EXPECT_THAT(bonePosition("hand_l"), NearTo(positionOf(onlyWalking->bone("hand_l")), 1e-6))
      << "the greeting has ended";
}

TEST_F(KnightTest, knightModelFindsTheTextureOfItsArmour) {
  const auto& armour = dynamic_cast<const StandartMaterial&>(*knight->materials->back());
  EXPECT_TRUE(armour.albedo.valid()) << "from a package that the knight's own depends on";
}

// A large chest and a small one beside it, with an animation of their lids
struct ChestTest : SampleTest {
  ChestTest() {
    chest->allNodes.bindAnimation(*loadAnimation("chest_open"));
    chest->allNodes.startPlayback();
  }

  // Returns where the middle of the lid's front edge is. The lid turns about its back edge.
  Vector3 frontEdge(const std::string& lid) const {
    return Matrix4::TransformPoint(chest->mesh(lid)->tm, {0, 0, lidDepth});
  }

  static constexpr double lidDepth = 0.6;  // from its back edge to its front edge
  const std::shared_ptr<RigidModel3D> chest = loadSample<RigidModel3D>("chest");
};

// The chest is 0.47 high without its lid, which is 0.6 deep. An upright lid has its front edge at y = 1.07.
// The animation opens the lid within 1 s.
TEST_F(ChestTest, chestModelOpensItsLid) {
  const Vector3 backEdge{0, 0.47, -0.31};  // the chest is 0.62 deep, with its middle at z = 0

  chest->update(0);
  const Vector3 closed = backEdge + Vector3{0, 0, lidDepth};
  EXPECT_THAT(frontEdge("lid"), NearTo(closed, 0.01));

  chest->update(1.5);
  EXPECT_GT(frontEdge("lid").y, 1) << "the lid should be almost upright";
}

TEST_F(ChestTest, smallChestModelSharesTheLidAndIsOpenAtFirst) {
  EXPECT_EQ(chest->mesh("small_lid")->vbuff, chest->mesh("lid")->vbuff);

  chest->update(0);
  EXPECT_GT(frontEdge("small_lid").y, 0.5) << "if the lid were closed, its front edge would be at y = 0.26";
}

// The coin's file names the rendering technique "glow". The spline "coin_way" is the coin's way into the
// chest.
TEST_F(SampleTest, coinOfTheChestModelGlowsAndFliesIntoTheChest) {
  struct Glow : IRenderEffectSelector {
    IRenderEffect& select(const Material&) override { throw std::logic_error("nothing is drawn"); }
    std::uint32_t flags() const override { return 0; }
    void init() override {}
    void dispose() override {}
  };
  const auto glow = std::make_shared<Glow>();
  sampleCache.techniques.Register("glow", glow);

  const auto chest = loadSample<RigidModel3D>("chest");

  EXPECT_EQ(chest->mesh("coin")->custom_shader, glow);
  chest->update(0);
  const double end = 1;  // 0 is the start of a spline
  const Vector3 insideTheChest{0, 0.5, 0};
  EXPECT_THAT(chest->spline("coin_way")->evalPosition(end, SplineCurve3D::world_space),
              NearTo(insideTheChest, 1e-6));
}

// The banner waves in 24 frames, which take 1.6 s.
TEST_F(SampleTest, bannerModelWaves) {
  const auto banner = loadSample<RigidModel3D>("banner");
  TriMesh3D& mesh = *banner->mesh("banner");
  banner->allNodes.bindAnimation(*loadAnimation("banner_wave"));
  banner->allNodes.startPlayback(core::Playback::CYCLIC);

  banner->update(1.6 / 2);

  const std::size_t indicesPerFrame = mesh.applied_vanim->num_indices_per_frame;
  EXPECT_EQ(mesh.applied_vanim->frame_offset_index, 24 / 2 * indicesPerFrame) << "half of the frames";
}

}  // namespace
}  // namespace models
