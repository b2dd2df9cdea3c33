#include <gmock/gmock.h>

#include <algorithm>
#include <random>

#include "gpu/buffer_blocks.h"
#include "gpu/dynamic_quad_batch.h"
#include "runtime/window.h"
#include "tests/folders.h"

namespace gpu {
namespace {

using runtime::Application, testing::ElementsAre, testing::Pair;
using enum VertexAttributeSemantic;

TEST(VertexDeclaration, vertexAttributesArePackedWithoutGaps) {
  constexpr VertexDeclaration colored = VertexDeclaration().FLOAT3(POSITION).BYTES4(DIFFUSE);
  static_assert(colored == KnownVertexDeclarations::XYZ_DIFFUSE);
  static_assert(colored.vertexSizeInBytes() == 16);
  static_assert(colored.hasVertexColor());
  static_assert(!colored.hasTangentSpace());
  EXPECT_EQ(colored.toString(), "VertexDeclaration: float3 POSITION (0); bytes4 DIFFUSE (3)")
      << "the numbers should be offsets in words of 32 bits";

  const VertexDeclaration& skin = KnownVertexDeclarations::XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0_TANGENTH;
  constexpr unsigned floats = 3 + 3 + 2 + 1;  // position, normal, texture coordinates and weight
  constexpr unsigned packed = 1 + 1;          // indices and tangent take four bytes each, like a float
  EXPECT_EQ(skin.vertexSizeInBytes(), 4 * (floats + packed));
}

TEST(VertexDeclaration, onlyDeclarationsOfModelFilesAreFoundByName) {
  EXPECT_EQ(KnownVertexDeclarations::find("XYZ_NORMALQ_XYZ2_NORMALQ2"),
            &KnownVertexDeclarations::XYZ_NORMALQ_XYZ2_NORMALQ2_TEXCOORD0)
      << "model files use a shorter name for this declaration";
  EXPECT_EQ(KnownVertexDeclarations::find("XYZRHW_DIFFUSE_SPECULAR_TEX2"), nullptr)
      << "only the program itself uses this declaration";
}

// The number by which programs request the shader of a package
constexpr std::uint32_t shaderEntry = 3584231070;

// Shaders, textures and buffers of a graphics device that draws into memory
struct Device : testing::Test {
  explicit Device(Application::Display display = Application::Display::offscreen)
      : application({.display = display, .width = 64, .height = 32, .folder = applicationFolder()}) {}

  ShaderSourcePtr shader(const std::string& file, PreShader3D::Profile profile) {
    PreShader3D package(application.files.readText("assets/worldmap/" + file));
    return package.queryShaderSource({shaderEntry, profile, /*variantHash=*/1});
  }
  // Returns a texture of 4 x 4 pixels. The colour is 0xAARRGGBB.
  TexturePtr textureOfColor(std::uint32_t color) {
    const auto picture = std::make_shared<runtime::Picture>(4, 4, color);
    return context.textures.TextureInstanceFromBitmapData(picture);
  }
  // Fills the left half of the stage with the texture, multiplied by the tint, and the right half with the
  // background's colour.
  static constexpr std::uint32_t background = 0x102030;
  void drawLeftHalf(const TexturePtr& texture, std::uint32_t tint = DynamicQuadBatch::white) {
    const BakedAtlasElement leftHalf{{0, 0, 32, 32}, /*whole texture*/ {0, 0, 1, 1}};
    batch.clear();
    batch.appendQuad(leftHalf, /*place=*/{}, tint);

    context.Clear(ManagedContext3D::ALL, background);
    context.SetVertexShader(vertex);
    context.SetPixelShader(pixel);
    context.state = DefaultStateShader;
    // The device's coordinates run from -1 to 1, and y upwards: x = 2 * left / 64 - 1, y = 1 - 2 * top / 32.
    const std::array<Register, 2> projection{{{2 / 64.f, 0, -1}, {0, -2 / 32.f, 1}}};
    context.SetShaderConstants(vertex_shader, 0, projection);
    context.SetTextureAt(0, texture);
    batch.drawTriangles();
    context.Present();
  }
  std::uint32_t colorAt(int x, int y) {  // what the stage shows, as 0xRRGGBB
    return application.snapshot()->pixel(x, y) & 0xFFFFFF;
  }

  Application application;
  ManagedContext3D context{application};
  DynamicQuadBatch batch{context};
  ShaderSourcePtr vertex = shader("screenspace.vs", PreShader3D::PROFILE_VP),
                  pixel = shader("screenspace.ps", PreShader3D::PROFILE_FP);
};

// The texture is blue in its upper half and orange in its lower half.
struct TwoColours : Device {
  static constexpr std::uint32_t orange = 0xFF8040, blue = 0x4080FF, opaque = 0xFF000000;

  static runtime::PicturePtr createPicture() {
    const auto picture = std::make_shared<runtime::Picture>(/*width=*/4, /*height=*/4, opaque | orange);
    picture->fill(/*x=*/0, /*y=*/0, /*width=*/4, /*height=*/2, opaque | blue);
    return picture;
  }
  const runtime::PicturePtr picture = createPicture();
  const TexturePtr texture = context.textures.TextureInstanceFromBitmapData(picture, /*mipmaps=*/true);
};

TEST_F(TwoColours, drawingContinuesAfterTheGraphicsDeviceWasLost) {
  bool wasRecreated = false;
  context.onRecreated = [&] { wasRecreated = true; };
  for (const bool isDeviceLost : {false, true}) {
    if (isDeviceLost) application.window()->loseDevice();

    drawLeftHalf(texture);

    EXPECT_EQ(wasRecreated, isDeviceLost);
    EXPECT_EQ(colorAt(5, 2), blue) << "the picture's first row should be at the top";
    EXPECT_EQ(colorAt(5, 30), orange);
    EXPECT_EQ(colorAt(60, 2), background) << "nothing is drawn in the right half";
  }
}

TEST_F(TwoColours, texturesAreMultipliedByTheirTint) {
  constexpr std::uint32_t redTint = 0xFF0000FF;  // the lowest byte of a tint is red, the highest alpha

  drawLeftHalf(texture, redTint);

  EXPECT_EQ(colorAt(5, 30), orange & 0xFF0000) << "only the red of the texture should be left";
}

TEST_F(TwoColours, texturesAreSharedByTheUsersOfAPicture) {
  EXPECT_EQ(context.textures.TextureInstanceFromBitmapData(picture), texture);
  EXPECT_NE(context.textures.defaultWhiteTexture(), texture);
}

// Creating a texture binds it, which must not replace the one that is being drawn.
TEST_F(Device, textureIsStillDrawnAfterAnotherWasCreated) {
  const TexturePtr blue = textureOfColor(0xFF4080FF);
  drawLeftHalf(blue);  // its quad stays in `batch`

  context.Clear();        // begins the next frame
  batch.drawTriangles();  // binds the blue texture
  const TexturePtr orange = textureOfColor(0xFFFF8040);
  batch.drawTriangles();  // has to bind the blue texture again
  context.Present();

  EXPECT_EQ(colorAt(5, 5), 0x4080FFu) << "the quad should still be blue";
}

TEST_F(Device, antialiasedFramesAreShown) {
  ManagedContext3D smooth{application, {.antialiasing = true}};

  smooth.Clear(ManagedContext3D::ALL, background);
  smooth.Present();

  EXPECT_EQ(colorAt(5, 5), background);
}

TEST_F(Device, texturesWithFewerColoursAreShownCorrectly) {
  // Values of a colour range from 0 to 255. With 4 bits, they are 16 apart, and with 5 bits 8.
  const struct {
    TextureFormat format;
    int distance;
  } cases[] = {{TextureFormat::BGRA4444, 16}, {TextureFormat::BGR565, 8}};
  for (const auto& [format, distance] : cases) {
    const auto picture = std::make_shared<runtime::Picture>(3, 3, 0xFF4488CC);  // with rows of odd length
    drawLeftHalf(context.textures.TextureInstanceFromBitmapData(picture, /*mipmaps=*/false, format));

    const runtime::Color shown(colorAt(5, 5));
    const runtime::Color original(0x4488CC);
    const double tolerance = distance / 255.;
    EXPECT_NEAR(shown.red, original.red, tolerance);
    EXPECT_NEAR(shown.green, original.green, tolerance);
    EXPECT_NEAR(shown.blue, original.blue, tolerance);
  }
}

TEST_F(Device, textureThatNoShaderUsesIsReleased) {
  TexturePtr texture = textureOfColor(0xFF4080FF);
  const std::weak_ptr watchedTexture(texture);
  constexpr std::size_t unusedStage = 5;  // the shader only samples stage 0
  context.SetTextureAt(unusedStage, std::move(texture));

  drawLeftHalf(context.textures.defaultWhiteTexture());

  EXPECT_TRUE(watchedTexture.expired());
}

// Each stream contains half a megabyte of pixels, and this texture has 2 MB.
TEST(Texture, largeTextureIsPackedAndUnpackedInSeveralStreams) {
  std::vector<std::uint32_t> pixels(1024 * 512);
  constexpr std::uint32_t randomBits = 0xFF0300FF;  // the others are 0, so the pixels can be compressed
  std::minstd_rand random;                          // draws the same numbers in each run
  for (std::uint32_t& pixel : pixels) pixel = random() & randomBits;

  const std::string unpacked = unpackTexture(packTexture(pixels, /*width=*/1024, /*height=*/512));

  const bool isSame =
      std::ranges::equal(std::as_bytes(std::span(pixels)), std::as_bytes(std::span(unpacked)));
  EXPECT_TRUE(isSame);
}

TEST(Texture, onlySidesThatArePowersOfTwoCanBePacked) {
  const std::vector<std::uint32_t> pixels(8 * 2);  // enough for 5 by 3
  EXPECT_THROW(packTexture(pixels, /*width=*/5, /*height=*/3), std::runtime_error);
}

TEST_F(Device, packedTexturesAreDrawn) {
  const std::uint32_t color = 0xFF332211;  // alpha, blue, green, red
  const std::vector<std::uint32_t> pixels(8 * 2, color);
  const std::string packed = packTexture(pixels, /*width=*/8, /*height=*/2);

  const TexturePtr texture = context.textures.TextureInstance(std::make_shared<const std::string>(packed));
  drawLeftHalf(texture);

  EXPECT_EQ(texture->width, 8);
  EXPECT_EQ(texture->height, 2);
  EXPECT_EQ(colorAt(5, 5), 0x112233u) << "the same colour, as red, green and blue";
}

TEST_F(Device, brokenPackedTexturesAreRejected) {
  const std::vector<std::uint32_t> pixels(8 * 2, 0xFF332211);
  const std::string good = packTexture(pixels, /*width=*/8, /*height=*/2);
  const std::size_t resourcesBefore = context.numResources();
  const auto expectRejected = [&](const std::string& broken, const std::string& fault) {
    EXPECT_THROW(context.textures.TextureInstance(std::make_shared<const std::string>(broken)),
                 std::runtime_error)
        << fault;
  };
  for (std::size_t length = 0; length < good.size(); ++length) {
    expectRejected(good.substr(0, length), "truncated to " + std::to_string(length) + " bytes");
  }

  // Offsets in the file. The width is stored as a power of two: 3 stands for 8 pixels.
  constexpr int version = 6, format = 12, width = 13, packedPixels = 20;
  constexpr char unknownFormat = 6, compressedFormat = 2, cubeMap = '\x80';
  const struct {
    int offset;
    char value;
    const char* fault;
  } changes[] = {{version, 0, "unknown version"},
                 {format, unknownFormat, "unknown format"},
                 {width, 4, "more pixels than the file contains"},
                 {width, 2, "fewer pixels than the file contains"},
                 {width, 60, "too large"},
                 {format, compressedFormat, "pixels that aren't compressed as the format says"},
                 {format, cubeMap, "a cube map with only one side"},
                 {packedPixels, 9, "damaged pixels"}};
  for (const auto& [offset, value, fault] : changes) {
    std::string altered = good;
    altered[offset] = value;
    expectRejected(altered, fault);
  }
  EXPECT_EQ(context.numResources(), resourcesBefore) << "rejected textures should leave nothing behind";
}

// Parameters of shaders are found by the hashes of their names.
constexpr UniformBinding projection{/*hash=*/3697949316, UniformBindingType::MAT2X3};
constexpr UniformBinding unknownParameter{/*hash=*/1, UniformBindingType::VEC4};

constexpr PreShader3D::Profile vertexShader = PreShader3D::PROFILE_VP, pixelShader = PreShader3D::PROFILE_FP;

TEST_F(Device, parametersOfAShaderAreFoundInItsPackage) {
  const PreShader3D package(application.files.readText("assets/worldmap/screenspace.vs"));

  UniformBinding parameters[]{projection, unknownParameter};
  package.bindParameters({shaderEntry, vertexShader, /*variantHash=*/1}, parameters);

  const auto& [foundProjection, notFound] = parameters;
  EXPECT_TRUE(foundProjection.active);
  EXPECT_EQ(foundProjection.count, 2u) << "a projection of 2 x 3 numbers should take two registers";
  EXPECT_FALSE(notFound.active);
}

// The package contains several variants of one vertex shader, with the numbers 0 to 3.
TEST_F(Device, variantsOfAShaderAreFoundInItsPackage) {
  PreShader3D package(application.files.readText("assets/worldmap/screenspace.vs"));
  const auto find = [&](PreShader3D::Profile profile, std::uint32_t variant) {
    return package.queryShaderSource({shaderEntry, profile, variant});
  };

  const ShaderSourcePtr variant1 = find(vertexShader, 1);
  ASSERT_TRUE(variant1);
  EXPECT_EQ(find(vertexShader, 1), variant1) << "the same variant should be read only once";
  EXPECT_EQ(find(vertexShader, 9), nullptr);
  EXPECT_EQ(find(pixelShader, 1), nullptr);
}

TEST_F(Device, brokenShaderPackagesAreRejected) {
  const std::string package = application.files.readText("assets/worldmap/screenspace.vs");
  const auto isRejected = [&](const std::string& broken) {
    constexpr std::uint32_t lastVariant = 3;  // at the end of the file, so each truncation damages it
    PreShader3D shaders(broken);
    UniformBinding parameters[]{projection, unknownParameter};
    try {
      shaders.queryShaderSource({shaderEntry, vertexShader, lastVariant});
      shaders.bindParameters({shaderEntry, vertexShader, lastVariant}, parameters);
      return false;
    } catch (const std::exception&) {
      return true;
    }
  };

  for (std::size_t length = 0; length < package.size(); length += 7) {
    const std::string truncated = package.substr(0, length);
    EXPECT_TRUE(isRejected(truncated)) << "truncated to " << length << " bytes";
  }

  // A changed byte may have any result, but the sanitizer fails if it leads to reading out of bounds.
  for (std::size_t i = 0; i < package.size(); ++i) {
    std::string altered = package;
    altered[i] = static_cast<char>(~altered[i]);
    isRejected(altered);
  }
}

// The shader needs vertices with texture coordinates, and a texture.
TEST_F(Device, drawingWithMissingDataFailsAnAssertion) {
  drawLeftHalf(context.textures.defaultWhiteTexture());  // sets the shader and the texture
  ManagedVertexBuffer complete(context, KnownVertexDeclarations::XYZRHW_DIFFUSE_SPECULAR_TEX2,
                               /*num_verts=*/3);
  ManagedVertexBuffer onlyColoured(context, KnownVertexDeclarations::XYZ_DIFFUSE, /*num_verts=*/3);
  ManagedIndexBuffer indices(context, /*num_indices=*/3);
  const auto draw = [&](ManagedVertexBuffer& vertices, std::size_t numTriangles) {
    context.DrawTriangles(vertices, indices, /*first_index=*/0, numTriangles);
  };

  draw(complete, 1);
  EXPECT_THROW(draw(onlyColoured, 1), runtime::AssertionError);
  EXPECT_THROW(draw(complete, 2), runtime::AssertionError) << "two triangles need six indices";

  context.SetTextureAt(0, nullptr);
  EXPECT_THROW(draw(complete, 1), runtime::AssertionError);
}

struct NoDevice : Device {
  NoDevice() : Device(Application::Display::none) {}
};

TEST_F(NoDevice, vertexBuffersHaveAtMost65535Vertices) {
  EXPECT_THROW(ManagedVertexBuffer(context, KnownVertexDeclarations::XYZ_DIFFUSE, /*num_verts=*/65536),
               runtime::AssertionError);
}

// The sprite has 20 x 40 pixels, and its origin is in the centre.
TEST_F(NoDevice, quadBatchesWorkWithoutAGraphicsDevice) {
  const BakedAtlasElement sprite{{-10, -20, 20, 40}, /*whole texture*/ {0, 0, 1, 1}};
  constexpr int x = 100, y = 50;
  constexpr double scale = 0.7;

  batch.appendQuad(sprite, {x, y});
  batch.appendTransformedQuad(sprite, {scale, 0, 0, scale, x, y});

  std::vector<std::pair<float, float>> corners;
  for (const auto& vertex : batch.vertices()) corners.emplace_back(vertex.x, vertex.y);
  EXPECT_THAT(
      corners,
      ElementsAre(Pair(x - 10, y - 20), Pair(x - 10, y + 20), Pair(x + 10, y + 20), Pair(x + 10, y - 20),
                  // 0.7 times as large
                  Pair(x - 7, y - 14), Pair(x - 7, y + 14), Pair(x + 7, y + 14), Pair(x + 7, y - 14)));

  drawLeftHalf(context.textures.defaultWhiteTexture());  // draws nothing, but must not fail
}

TEST_F(NoDevice, bufferRemembersItsChangedRanges) {
  ManagedIndexBuffer buffer(context, /*num_indices=*/100, /*is_dynamic=*/true);  // has 200 bytes

  buffer.lock(/*offset_bytes=*/0, /*size_bytes=*/100);
  buffer.lock(100, 50);  // continues the first range
  buffer.lock(20, 10);   // stays separate, since no range ends where it begins

  EXPECT_THAT(buffer.dirtyRanges(), ElementsAre(Pair(0, 100 + 50), Pair(20, 20 + 10)));
  EXPECT_THROW(buffer.lock(190, 11), runtime::AssertionError) << "the range ends after the buffer";
}

struct BufferBlocks : NoDevice {
  HardwareBufferBlockManager manager{context};

  BufferBlockPtr takeVertices(std::size_t count) {
    return manager.AcquireVertexBufferBlock(KnownVertexDeclarations::XYZ_DIFFUSE, count, /*dynamic=*/true);
  }
  // The blocks of a group share one buffer of indices, which is created with the first block.
  BufferBlockPtr beginGroup(std::size_t sizeOfFirstBlock, std::size_t sizeOfGroup) {
    return manager.AllocateStaticIndexBufferBlock(sizeOfFirstBlock, nullptr, sizeOfGroup);
  }
  BufferBlockPtr addToGroupOf(const BufferBlockPtr& block, std::size_t size) {
    return manager.AllocateStaticIndexBufferBlock(size, block.get(), 0);
  }
};

TEST_F(BufferBlocks, blocksOfVerticesFillTheFirstGapThatIsLargeEnough) {
  const BufferBlockPtr first = takeVertices(100);
  BufferBlockPtr second = takeVertices(100);
  const BufferBlockPtr third = takeVertices(100);
  EXPECT_EQ(first->buffer().elementsNumber(), 4096u) << "a new buffer should have room for further blocks";
  EXPECT_EQ(third->first(), 100u + 100u) << "the position of its first vertex in the buffer";

  second.reset();  // leaves a gap of 100 vertices
  const BufferBlockPtr small = takeVertices(50);
  const BufferBlockPtr large = takeVertices(60);
  EXPECT_EQ(small->first(), 100u) << "the block should be in the gap";
  EXPECT_EQ(large->first(), 3 * 100u) << "the rest of the gap is too short";

  const BufferBlockPtr huge = takeVertices(10000);
  EXPECT_EQ(huge->buffer().elementsNumber(), 10000u + 10000u / 4)
      << "a large buffer should have a reserve of 25%";
}

TEST_F(BufferBlocks, blocksOfAGroupShareABufferOfTheAnnouncedSize) {
  const BufferBlockPtr first = beginGroup(100, /*sizeOfGroup=*/300);
  const BufferBlockPtr second = addToGroupOf(first, 200);

  EXPECT_EQ(&second->buffer(), &first->buffer());
  EXPECT_EQ(second->first(), 100u) << "the second block should follow the first one";
  EXPECT_THROW(addToGroupOf(first, 1), runtime::AssertionError) << "the group is full";
}

// The blocks of a group share one buffer, in which `first` is the position of a block.
TEST_F(BufferBlocks, groupMayBeginWithAnEmptyBlock) {
  BufferBlockPtr empty = beginGroup(0, /*sizeOfGroup=*/300);
  const BufferBlockPtr second = addToGroupOf(empty, 100);
  const BufferBlockPtr third = addToGroupOf(empty, 200);
  EXPECT_EQ(second->first(), 0u);
  EXPECT_EQ(third->first(), 100u) << "the blocks shouldn't overlap";

  empty.reset();
  EXPECT_THROW(addToGroupOf(second, 1), runtime::AssertionError) << "an empty block leaves no gap";
}

// Each triangle consists of three indices, to which the base vertex is added. The buffer is kept for other
// blocks when this one is destroyed.
TEST_F(BufferBlocks, trianglesAreWrittenOneAfterAnotherAndErasedWithTheirBlock) {
  auto block = manager.AcquireDynamicIndexBufferBlock(/*num_triangles=*/3);
  const auto& buffer = dynamic_cast<ManagedIndexBuffer&>(block->buffer());
  constexpr std::array<std::uint16_t, 9> threeTriangles{9, 9, 9, 0, 1, 2, 9, 9, 9};

  block->writeTriangle(/*base_vertex=*/100, 0, 1, 2);
  block->writeTriangles(/*base_vertex=*/200, threeTriangles, /*first_triangle=*/1, /*triangles=*/1);
  constexpr std::array<std::uint16_t, 6> twoTriangles{};
  EXPECT_THROW(block->writeTriangles(0, twoTriangles), runtime::AssertionError)
      << "the block has room for only one more triangle";

  EXPECT_EQ(buffer.traceBackingContent(/*first_index=*/0, /*num_tris=*/2),
            "tri 0: 100, 101, 102\n"
            "tri 1: 200, 201, 202\n");

  block.reset();
  EXPECT_EQ(buffer.traceBackingContent(/*first_index=*/0, /*num_tris=*/2),
            "tri 0: 0, 0, 0\n"
            "tri 1: 0, 0, 0\n");
}

TEST_F(BufferBlocks, triangleBlockCanBeFilledAgainInEachFrame) {
  const auto block = manager.AcquireDynamicIndexBufferBlock(/*num_triangles=*/1);
  const auto& buffer = dynamic_cast<ManagedIndexBuffer&>(block->buffer());
  for (const std::uint16_t frame : {1, 2}) {
    block->lock();
    block->writeTriangle(/*base_vertex=*/0, frame, frame, frame);
  }
  EXPECT_EQ(buffer.traceBackingContent(/*first_index=*/0, /*num_tris=*/1), "tri 0: 2, 2, 2\n");
}

}  // namespace
}  // namespace gpu
