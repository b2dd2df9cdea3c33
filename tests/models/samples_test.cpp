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
    const std::vector<std::string> textures =
        name == "knight" ? std::vector<std::string>{name, "armoury"} : std::vector{name};
    return std::dynamic_pointer_cast<Kind>(sampleCache.ModelInstance(read(name + ".model"), textures));
  }
  AnimationSetPtr loadAnimation(const std::string& name) {
    return sampleCache.AnimlInstance(read(name + ".animation"));
  }
  File read(const std::string& name) {
    File& file = files[name];
    if (!file) file = fileWith(application.readText("models/" + name));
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

  // The positions to which the bones have moved the skin's vertices, triangle by triangle
  std::vector<Vector3> skinCorners() const {
    std::vector<Vector3> corners;
    gpu::ManagedVertexBuffer& vertices = *knight->mesh->vbuff;
    const std::size_t size = vertices.elementSizeInBytes();
    const std::span<std::byte> all = vertices.lock(0, size * vertices.elementsNumber());
    for (const auto& chunk : *knight->mesh->chunks) {
      const std::span<std::byte> indices =
          chunk->indices()->buffer().lock(2 * chunk->indices()->first(), 2 * chunk->num_indices);
      for (std::size_t i = 0; i < indices.size(); i += 2) {
        std::uint16_t index = 0;
        std::memcpy(&index, &indices[i], 2);
        struct {
          float pos[3], normal[3], uv[2], weight;
          std::uint8_t bones[4];
        } vertex;
        static_assert(sizeof vertex == 40);
        std::memcpy(&vertex, &all[index * size], size);
        const auto movedByBone = [&](int i) {
          return Matrix4::TransformPoint(knight->bones[chunk->bonegroup[vertex.bones[i]]].skin_tm,
                                         {vertex.pos[0], vertex.pos[1], vertex.pos[2]});
        };
        corners.push_back(core::Lerp(movedByBone(1), movedByBone(0), vertex.weight));
      }
    }
    return corners;
  }
};

// The knight's left foot is in front at the beginning of the animation, which repeats every 1.1 s. "In front"
// is along z, and the ground is at y = 0.
TEST_F(KnightTest, knightModelWalksOnTheGroundWithoutTearing) {
  const double cycle = 1.1;
  knight->update(0);
  const std::vector<Vector3> standing = skinCorners();  // three for each triangle
  knight->allNodes.bindAnimation(*loadAnimation("knight_walk"));
  knight->allNodes.startPlayback(core::Playback::CYCLIC);
  for (int frame = 0; frame < 22; ++frame) {
    const double time = frame * 0.05;
    knight->update(time);
    const std::vector<Vector3> walking = skinCorners();
    double lowestPoint = 1, longestStretch = 0;
    for (std::size_t i = 0; i < walking.size(); ++i) {
      lowestPoint = std::min(lowestPoint, walking[i].y);
      const std::size_t nextCorner = i % 3 == 2 ? i - 2 : i + 1;
      const double edge = Distance(walking[i], walking[nextCorner]),
                   edgeWhenStanding = Distance(standing[i], standing[nextCorner]);
      longestStretch = std::max(longestStretch, edge - edgeWhenStanding);
    }
    EXPECT_NEAR(lowestPoint, 0, 0.05) << "a foot should be on the ground at " << time;
    EXPECT_LT(longestStretch, 0.08) << "an edge of the skin is stretched at " << time;
  }

  knight->update(0);
  EXPECT_GT(bonePosition("foot_l").z, 0.1) << "the left foot should be in front";
  EXPECT_LT(bonePosition("foot_r").z, -0.1) << "the right foot should be behind";
  knight->update(cycle / 2);
  EXPECT_LT(bonePosition("foot_l").z, -0.1) << "the left foot should be behind after half a cycle";
}

// Two knights walk. One of them also greets for 2 s, with the sword in its raised left hand: that animation
// is played on the third channel, which is added to the others.
TEST_F(KnightTest, knightModelGreetsWhileItWalks) {
  const auto onlyWalking = loadSample<SkinnedModel3D>("knight");
  for (const auto& model : {knight, onlyWalking}) {
    model->allNodes.bindAnimation(*loadAnimation("knight_walk"), AnimationQuality::MAX,
                                  AnimationController::AUTOCROSSFADE);
    model->allNodes.startPlayback(core::Playback::CYCLIC);
  }
  const int addedChannel = 2;
  knight->allNodes.bindAnimation(*loadAnimation("knight+greet"), AnimationQuality::MAX,
                                 AnimationController::AUTOCROSSFADE, /*reset_unaffected=*/false,
                                 addedChannel);
  knight->allNodes.startPlayback(core::Playback::NORMAL, {}, addedChannel);
  const auto updateBoth = [&](double time) {
    knight->update(time);
    onlyWalking->update(time);
  };

  updateBoth(0.7);
  const Vector3 hand = bonePosition("hand_l"), swordTip = positionOf(knight->dummy("sword_tip"));
  EXPECT_GT(hand.y, 1.4) << "the hand should be raised";
  EXPECT_GT(swordTip.y, hand.y + 0.6) << "the sword should point upwards";
  EXPECT_NEAR(Distance(swordTip, hand), 0.95, 0.1) << "the sword should stay in the hand";
  EXPECT_LT(positionOf(onlyWalking->bone("hand_l")).y, 1);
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

// The lid turns about its back edge, at the chest's upper edge (y = 0.47, z = -0.31). The small chest beside
// it shows the same meshes, and its lid is open at first. A coin flies into the chest, along the spline
// "coin_way".
TEST_F(SampleTest, chestModelOpensItsLids) {
  struct Technique : IRenderEffectSelector {
    IRenderEffect& select(const Material&) override { throw std::logic_error("nothing is drawn"); }
    std::uint32_t flags() const override { return 0; }
    void init() override {}
    void dispose() override {}
  };
  sampleCache.techniques.Register("glow", std::make_shared<Technique>());
  const auto chest = loadSample<RigidModel3D>("chest");
  chest->allNodes.bindAnimation(*loadAnimation("chest_open"));
  chest->allNodes.startPlayback();
  constexpr double lidDepth = 0.6;  // from its back edge to its front edge
  const auto frontEdge = [&](const char* lid) {
    return Matrix4::TransformPoint(chest->mesh(lid)->tm, {0, 0, lidDepth});
  };
  chest->update(0);
  EXPECT_THAT(frontEdge("lid"), Near(0, 0.47, -0.31 + lidDepth, 0.01)) << "the lid should be closed at first";
  EXPECT_GT(frontEdge("small_lid").y, 0.5) << "the small lid should be open at first";
  chest->update(1.5);
  EXPECT_GT(frontEdge("lid").y, 1) << "the lid should be open after 1.5 s";

  EXPECT_EQ(chest->mesh("small_lid")->vbuff, chest->mesh("lid")->vbuff) << "both lids share their vertices";
  EXPECT_TRUE(chest->mesh("coin")->custom_shader) << "the coin should use the technique \"glow\"";
  const Vector3 insideTheChest{0, 0.5, 0};
  EXPECT_THAT(chest->spline("coin_way")->evalPosition(/*end*/ 1, SplineCurve3D::world_space),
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
