#include <gmock/gmock.h>

#include <algorithm>

#include "gpu/buffer_blocks.h"
#include "gpu/dynamic_quad_batch.h"
#include "runtime/bytes.h"
#include "runtime/window.h"
#include "tests/folders.h"

namespace gpu {
namespace {

using runtime::Application, testing::ElementsAre, testing::Pair;
using enum VertexAttributeSemantic;

TEST(VertexDeclaration, vertexAttributesArePackedWithoutGaps) {
  constexpr VertexDeclaration colored = VertexDeclaration().FLOAT3(POSITION).BYTES4(DIFFUSE);
  static_assert(colored == KnownVertexDeclarations::XYZ_DIFFUSE);
  static_assert(colored.vertexSizeInBytes() == 16 && colored.hasVertexColor() && !colored.hasTangentSpace());
  EXPECT_EQ(colored.toString(), "VertexDeclaration: float3 POSITION (0); bytes4 DIFFUSE (3)");
  using namespace KnownVertexDeclarations;
  EXPECT_EQ(KnownVertexDeclarations::find("XYZ_NORMALQ_XYZ2_NORMALQ2"), &XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0);
  EXPECT_EQ(KnownVertexDeclarations::find("XYZRHW_DIFFUSE_SPECULAR_TEX2"), nullptr);
  EXPECT_EQ(XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0_TANGENTH.vertexSizeInBytes(), 44u);
}

// Shaders, textures and buffers of a graphics device that draws into memory
struct Device : testing::Test {
  explicit Device(Application::Display display = Application::Display::offscreen)
      : application({.display = display, .width = 64, .height = 32, .folder = applicationFolder()}) {}

  ShaderSourcePtr shader(const std::string& file, PreShader3D::Profile profile, std::uint32_t variant = 1) {
    std::vector<UniformBinding> none;
    return PreShader3D(application.readText("assets/worldmap/" + file))
        .queryShaderSource(3584231070, profile, variant, none);
  }
  // Draws a quad over the left half of the stage.
  void draw(const TexturePtr& texture, std::uint32_t diffuse = ~0u) {
    batch.clear();
    batch.appendQuad({{0, 0, 32, 32}, {0, 0, 1, 1}}, {}, diffuse);
    context.Clear(ManagedContext3D::ALL, 0x102030);
    context.SetVertexShader(vertex);
    context.SetPixelShader(pixel);
    context.state = DefaultStateShader;
    context.SetShaderConstants(vertex_shader, 0,
                               std::array<Register, 2>{{{2 / 64.f, 0, -1}, {0, -2 / 32.f, 1}}});
    context.SetTextureAt(0, texture);
    batch.drawTriangles();
    context.Present();
  }
  std::uint32_t at(int x, int y) { return application.snapshot()->pixel(x, y) & 0xFFFFFF; }

  Application application;
  ManagedContext3D context{application};
  DynamicQuadBatch batch{context};
  ShaderSourcePtr vertex = shader("screenspace.vs", PreShader3D::PROFILE_VP),
                  pixel = shader("screenspace.ps", PreShader3D::PROFILE_FP);
};

TEST_F(Device, drawingContinuesAfterTheGraphicsDeviceWasLost) {
  const auto picture = std::make_shared<runtime::Picture>(4, 4, 0xFFFF8040);
  picture->fill(0, 0, 4, 2, 0xFF4080FF);
  const TexturePtr texture = context.TextureInstanceFromBitmapData(picture, true);
  EXPECT_EQ(context.TextureInstanceFromBitmapData(picture), texture) << "both calls return the same texture";
  EXPECT_NE(context.defaultWhiteTexture(), texture);
  bool recreated = false;
  context.onRecreated = [&] { recreated = true; };
  for (const bool lost : {false, true}) {
    if (lost) application.window()->loseDevice();
    draw(texture);
    EXPECT_EQ(recreated, lost);
    EXPECT_EQ(at(5, 2), 0x4080FFu) << "the first row is the top";
    EXPECT_EQ(at(5, 30), 0xFF8040u);
    EXPECT_EQ(at(60, 2), 0x102030u);
  }
  draw(texture, 0xFF0000FF);
  EXPECT_EQ(at(5, 30), 0xFF0000u) << "red is the first byte of a colour";
}

TEST_F(Device, textureIsStillDrawnAfterAnotherWasCreated) {
  const auto filled = [this](std::uint32_t color) {
    return context.TextureInstanceFromBitmapData(std::make_shared<runtime::Picture>(4, 4, color));
  };
  const TexturePtr texture = filled(0xFF4080FF);
  draw(texture);
  context.Clear();
  batch.drawTriangles();
  const TexturePtr other = filled(0xFFFF8040);  // created in the middle of a frame
  batch.drawTriangles();
  context.Present();
  EXPECT_EQ(at(5, 5), 0x4080FFu);
}

TEST_F(Device, antialiasedFramesAreShown) {
  ManagedContext3D smooth{application, {.antialiasing = true}};
  smooth.Clear(ManagedContext3D::ALL, 0x102030);
  smooth.Present();
  EXPECT_EQ(at(5, 5), 0x102030u);
}

TEST_F(Device, texturesWithFewerColoursAreShownCorrectly) {
  // The picture's rows have an odd length.
  const auto picture = std::make_shared<runtime::Picture>(3, 3, 0xFF4488CC);
  const std::pair<TextureFormat, int> formats[] = {{TextureFormat::BGRA4444, 16}, {TextureFormat::BGR565, 8}};
  for (const auto& [format, step] : formats) {
    const auto copy = std::make_shared<runtime::Picture>(*picture);
    draw(context.TextureInstanceFromBitmapData(copy, false, format));
    const runtime::Color shown(at(5, 5)), wanted(0x4488CC);
    for (const auto part : {&runtime::Color::red, &runtime::Color::green, &runtime::Color::blue}) {
      EXPECT_NEAR(shown.*part, wanted.*part, step / 255.) << step;
    }
  }
}

TEST_F(Device, textureThatNoShaderUsesIsReleased) {
  TexturePtr texture =
      context.TextureInstanceFromBitmapData(std::make_shared<runtime::Picture>(4, 4, 0xFF4080FF));
  const std::weak_ptr watched(texture);
  context.SetTextureAt(5, std::move(texture));
  draw(context.defaultWhiteTexture());
  EXPECT_TRUE(watched.expired());
}

TEST(Texture, largeTextureIsPackedAndUnpackedInSeveralStreams) {
  std::vector<std::uint32_t> pixels(1024 * 512);
  std::ranges::generate(pixels,
                        [next = 1u]() mutable { return (next = next * 1664525 + 1013904223) & 0xFF0300FF; });
  const std::string unpacked = unpackTexture(packTexture(pixels, 1024, 512));
  EXPECT_TRUE(std::ranges::equal(std::as_bytes(std::span(pixels)), std::as_bytes(std::span(unpacked))));
}

TEST_F(Device, packedTexturesAreReadAndBrokenOnesRejected) {
  const std::vector<std::uint32_t> pixels(8 * 2, 0xFF332211);
  const std::string good = packTexture(pixels, 8, 2);
  const TexturePtr texture = context.TextureInstance(std::make_shared<const std::string>(good));
  EXPECT_EQ(texture->width, 8);
  EXPECT_EQ(texture->height, 2);
  draw(texture);
  EXPECT_EQ(at(5, 5), 0x112233u);

  const std::size_t resources = context.numResources();
  const auto refuse = [&](const std::string& container, const std::string& what) {
    EXPECT_THROW(context.TextureInstance(std::make_shared<const std::string>(container)), std::runtime_error)
        << what;
  };
  for (std::size_t length = 0; length < good.size() - 4; ++length) refuse(good.substr(0, length), "cut");
  const std::pair<int, char> changes[]{{6, 0},   {12, 6}, {13, 4},      {13, 2},
                                       {13, 60}, {12, 2}, {12, '\x80'}, {20, 9}};
  for (const auto& [place, value] : changes) {
    std::string altered = good;
    altered[place] = value;
    refuse(altered, std::to_string(place) + " is " + std::to_string(value));
  }
  EXPECT_EQ(context.numResources(), resources);
  EXPECT_THROW(packTexture(pixels, 5, 3), std::runtime_error);
}

TEST_F(Device, shadersAreFoundAndBrokenPackagesRejected) {
  const std::string package = application.readText("assets/worldmap/screenspace.vs");
  UniformBinding bindings[]{{3697949316, UniformBindingType::MAT2X3}, {1, UniformBindingType::VEC4}};
  PreShader3D shaders(package);
  const auto source = shaders.queryShaderSource(3584231070, PreShader3D::PROFILE_VP, 1, bindings);
  EXPECT_TRUE(bindings[0].active);
  EXPECT_EQ(bindings[0].count, 2u);
  EXPECT_FALSE(bindings[1].active);
  EXPECT_EQ(shaders.queryShaderSource(3584231070, PreShader3D::PROFILE_VP, 1, {}), source);
  EXPECT_EQ(shaders.queryShaderSource(3584231070, PreShader3D::PROFILE_FP, 1, {}), nullptr);
  EXPECT_EQ(shaders.queryShaderSource(3584231070, PreShader3D::PROFILE_VP, 9, {}), nullptr);

  const auto ask = [&](std::string altered) {
    try {
      PreShader3D(std::move(altered)).queryShaderSource(3584231070, PreShader3D::PROFILE_VP, 3, bindings);
    } catch (const std::exception&) {
      return true;
    }
    return false;
  };
  for (std::size_t length = 0; length < package.size(); length += 7)
    EXPECT_TRUE(ask(package.substr(0, length)));
  for (std::size_t i = 0; i < package.size(); ++i) {  // any result is fine, but it mustn't read out of bounds
    std::string altered = package;
    altered[i] = static_cast<char>(altered[i] ^ 0xFF);
    ask(altered);
  }
}

TEST_F(Device, drawingWithMissingDataFailsAnAssertion) {
  draw(context.defaultWhiteTexture());
  ManagedIndexBuffer indices(context, 3, false);
  ManagedVertexBuffer plain(context, KnownVertexDeclarations::XYZ_DIFFUSE, 3, false);
  EXPECT_THROW(context.DrawTriangles(plain, indices, 0, 1), runtime::AssertionError)
      << "the vertices lack an attribute";
  EXPECT_THROW(context.DrawTriangles(plain, indices, 0, 2), runtime::AssertionError);
  context.SetTextureAt(0, nullptr);
  EXPECT_THROW(batch.drawTriangles(), runtime::AssertionError);
  EXPECT_THROW(ManagedVertexBuffer(context, KnownVertexDeclarations::XYZ_DIFFUSE, 65536, false),
               runtime::AssertionError);
}

struct NoDevice : Device {
  NoDevice() : Device(Application::Display::none) {}
};

TEST_F(NoDevice, quadBatchesWorkWithoutAGraphicsDevice) {
  const BakedAtlasElement sprite{{-10, -20, 20, 40}, {0, 0, 1, 1}};
  batch.appendQuad(sprite, {100, 50});
  batch.appendTransformedQuad(sprite, {0.7, 0, 0, 0.7, 100, 50});
  std::vector<std::pair<float, float>> corners;
  for (const auto& vertex : batch.vertices()) corners.emplace_back(vertex.x, vertex.y);
  EXPECT_THAT(corners, ElementsAre(Pair(90, 30), Pair(90, 70), Pair(110, 70), Pair(110, 30), Pair(93, 36),
                                   Pair(93, 64), Pair(107, 64), Pair(107, 36)));
  draw(context.defaultWhiteTexture());
}

TEST_F(NoDevice, bufferRemembersItsChangedRanges) {
  ManagedIndexBuffer buffer(context, 100, true);
  buffer.lock(0, 100);
  buffer.lock(100, 50);
  buffer.lock(20, 10);
  EXPECT_THAT(buffer.dirtyRanges(), ElementsAre(Pair(0, 150), Pair(20, 30)));
  EXPECT_THROW(buffer.lock(190, 11), runtime::AssertionError);
}

TEST_F(NoDevice, largeBuffersAreDividedIntoBlocks) {
  HardwareBufferBlockManager manager(context);
  const auto take = [&](std::size_t count) {
    return manager.AcquireVertexBufferBlock(KnownVertexDeclarations::XYZ_DIFFUSE, count, true);
  };
  BufferBlockPtr a = take(100), b = take(100), c = take(100);
  EXPECT_EQ(a->buffer().elementsNumber(), 4096u);
  EXPECT_EQ(c->first(), 200u);
  b.reset();
  const BufferBlockPtr small = take(50), large = take(60);
  EXPECT_EQ(small->first(), 100u);
  EXPECT_EQ(large->first(), 300u) << "the gap is too short";
  const BufferBlockPtr huge = take(10000);
  EXPECT_EQ(huge->buffer().elementsNumber(), 12500u);

  BufferBlockPtr first = manager.AllocateStaticIndexBufferBlock(100, nullptr, 300);
  const BufferBlockPtr second = manager.AllocateStaticIndexBufferBlock(200, first.get(), 0);
  EXPECT_EQ(&second->buffer(), &first->buffer());
  EXPECT_EQ(second->first(), 100u);
  EXPECT_THROW(manager.AllocateStaticIndexBufferBlock(1, first.get(), 0), runtime::AssertionError);

  BufferBlockPtr group = manager.AllocateStaticIndexBufferBlock(0, nullptr, 300);
  const BufferBlockPtr next = manager.AllocateStaticIndexBufferBlock(100, group.get(), 0),
                       last = manager.AllocateStaticIndexBufferBlock(200, group.get(), 0);
  EXPECT_NE(next->first(), last->first()) << "the first block of the group is empty";
  group.reset();
  EXPECT_THROW(manager.AllocateStaticIndexBufferBlock(1, next.get(), 0), runtime::AssertionError);

  BufferBlockPtr triangles = manager.AcquireDynamicIndexBufferBlock(3);
  triangles->writeTriangle(100, 0, 1, 2);
  triangles->writeTriangles(200, std::array<std::uint16_t, 9>{9, 9, 9, 0, 1, 2, 9, 9, 9}, 1, 1);
  EXPECT_THROW(triangles->writeTriangles(0, std::array<std::uint16_t, 6>{}), runtime::AssertionError);
  EXPECT_EQ(dynamic_cast<ManagedIndexBuffer&>(triangles->buffer()).traceBackingContent(0, 2),
            "tri 0: 100, 101, 102\ntri 1: 200, 201, 202\n");
  ManagedBuffer& buffer = triangles->buffer();
  triangles.reset();
  EXPECT_EQ(buffer.lock(4, 1)[0], std::byte(0));
}

}  // namespace
}  // namespace gpu
