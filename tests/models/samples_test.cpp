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
    return std::dynamic_pointer_cast<Kind>(shown.ModelInstance(read(name + ".model"), textures));
  }
  AnimationSetPtr animation(const std::string& name) {
    return shown.AnimlInstance(read(name + ".animation"));
  }
  File read(const std::string& name) {
    File& file = files[name];
    if (!file) file = fileWith(application.readText("models/" + name));
    return file;
  }
  static Vector3 placeOf(const Node3D* node) { return node->tm.extractTranslation(); }

  static PackageManager::Package textures(const std::string& name, std::vector<std::string> others = {}) {
    return {PackageManager::File{"models/" + name + ".zip"}, std::move(others)};
  }
  PackageManager samples{application,
                         {{"knight", textures("knight", {"armoury"})},
                          {"armoury", textures("armoury")},
                          {"chest", textures("chest")},
                          {"banner", textures("banner")}}};
  AssetCache shown{clock, context, samples, application.log};
  std::map<std::string, File> files;
};

struct KnightTest : SampleTest {
  std::shared_ptr<SkinnedModel3D> knight = loadSample<SkinnedModel3D>("knight");
  Vector3 bone(const std::string& name) const { return placeOf(knight->bone(name)); }

  // The positions to which the bones have moved the skin's vertices, triangle by triangle
  std::vector<Vector3> skin() const {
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
        const auto carried = [&](int i) {
          return Matrix4::TransformPoint(knight->bones[chunk->bonegroup[vertex.bones[i]]].skin_tm,
                                         {vertex.pos[0], vertex.pos[1], vertex.pos[2]});
        };
        corners.push_back(core::Lerp(carried(1), carried(0), vertex.weight));
      }
    }
    return corners;
  }
};

TEST_F(KnightTest, knightModelWalksOnTheGroundWithoutTearing) {
  knight->update(0);
  const std::vector<Vector3> still = skin();
  knight->allNodes.bindAnimation(*animation("knight_walk"));
  knight->allNodes.startPlayback(core::Playback::CYCLIC);
  for (int frame = 0; frame < 22; ++frame) {
    const double time = frame * 0.05;
    knight->update(time);
    const std::vector<Vector3> moved = skin();
    double lowest = 1, longest = 0;
    for (std::size_t i = 0; i < moved.size(); ++i) {
      lowest = std::min(lowest, moved[i].y);
      const std::size_t next = i % 3 == 2 ? i - 2 : i + 1;
      longest = std::max(longest, Distance(moved[i], moved[next]) - Distance(still[i], still[next]));
    }
    EXPECT_NEAR(lowest, 0, 0.05) << "at " << time;
    EXPECT_LT(longest, 0.08) << "an edge is stretched at " << time;
  }
  knight->update(0);
  EXPECT_GT(bone("foot_l").z, 0.1);
  EXPECT_LT(bone("foot_r").z, -0.1);
  knight->update(0.55);
  EXPECT_LT(bone("foot_l").z, -0.1) << "half a cycle later";
}

TEST_F(KnightTest, knightModelGreetsWhileItWalks) {
  const auto alone = loadSample<SkinnedModel3D>("knight");
  for (const auto& model : {knight, alone}) {
    model->allNodes.bindAnimation(*animation("knight_walk"), AnimationQuality::MAX,
                                  AnimationController::AUTOCROSSFADE);
    model->allNodes.startPlayback(core::Playback::CYCLIC);
  }
  knight->allNodes.bindAnimation(*animation("knight+greet"), AnimationQuality::MAX,
                                 AnimationController::AUTOCROSSFADE, false, 2);
  knight->allNodes.startPlayback(core::Playback::NORMAL, {}, 2);
  const auto update = [&](double time) {
    knight->update(time);
    alone->update(time);
  };
  update(0.7);
  const Vector3 tip = placeOf(knight->dummy("sword_tip"));
  EXPECT_GT(bone("hand_l").y, 1.4);
  EXPECT_GT(tip.y, bone("hand_l").y + 0.6);
  EXPECT_NEAR(Distance(tip, bone("hand_l")), 0.95, 0.1);
  EXPECT_LT(placeOf(alone->bone("hand_l")).y, 1);
  EXPECT_THAT(bone("foot_l"), NearTo(placeOf(alone->bone("foot_l")), 1e-9));
  update(2.5);
  EXPECT_THAT(bone("hand_l"), NearTo(placeOf(alone->bone("hand_l")), 1e-6)) << "the greeting has ended";

  const auto& material = dynamic_cast<const StandartMaterial&>(*knight->materials->back());
  EXPECT_TRUE(material.albedo.valid()) << "from a package that the knight's own depends on";
}

TEST_F(SampleTest, chestModelOpensItsLids) {
  struct Technique : IRenderEffectSelector {
    IRenderEffect& select(const Material&) override { throw std::logic_error("nothing is drawn"); }
    std::uint32_t flags() const override { return 0; }
    void init() override {}
    void dispose() override {}
  };
  shown.techniques.Register("glow", std::make_shared<Technique>());
  const auto chest = loadSample<RigidModel3D>("chest");
  chest->allNodes.bindAnimation(*animation("chest_open"));
  chest->allNodes.startPlayback();
  const auto front = [&](const char* lid) {
    return Matrix4::TransformPoint(chest->mesh(lid)->tm, {0, 0, 0.6});
  };
  chest->update(0);
  EXPECT_THAT(front("lid"), Near(0, 0.47, 0.29, 0.01));
  EXPECT_GT(front("small_lid").y, 0.5);
  chest->update(1.5);
  EXPECT_GT(front("lid").y, 1);
  EXPECT_EQ(chest->mesh("small_lid")->vbuff, chest->mesh("lid")->vbuff);
  EXPECT_TRUE(chest->mesh("coin")->custom_shader);
  EXPECT_THAT(chest->spline("coin_way")->evalPosition(1, SplineCurve3D::world_space), Near(0, 0.5, 0));
}

TEST_F(SampleTest, bannerModelWaves) {
  const auto banner = loadSample<RigidModel3D>("banner");
  TriMesh3D& mesh = *banner->mesh("banner");
  banner->allNodes.bindAnimation(*animation("banner_wave"));
  banner->allNodes.startPlayback(core::Playback::CYCLIC);
  banner->update(0.8);
  EXPECT_EQ(mesh.applied_vanim->frame_offset_index,
            12 * std::size_t{mesh.applied_vanim->num_indices_per_frame});
}

}  // namespace
}  // namespace models
