#include "models/model_loader.h"

#include "files.h"

namespace models {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::Pair;

struct ModelLoaderTest : FileTest {};

// Returns the value that begins at this byte of a buffer.
template <class Value>
Value readValue(gpu::ManagedBuffer& buffer, std::size_t offset) {
  Value value{};
  std::memcpy(&value, buffer.lock(offset, sizeof value).data(), sizeof value);
  return value;
}

// These write parts of a model file. It consists of elements, which have attributes and may contain others.
// Elements and attributes begin with their codes.
namespace file {

enum { MODEL = 1, RIGIDMODEL = 2, MESH = 4, FACECHUNK = 5, INITTM = 6, BOUNDINGSPHERE = 7, AABB = 8 };
enum { MATERIALLIST = 22, MATERIAL = 23, MATERIALPROPERTY = 25, END = 255 };

// Attributes
enum { DATE = 1, NAME = 2, FILENAME = 3, SCENEFILENAME = 4, NUMVERTICES = 5, VERTEXSIZE = 6 };
enum { VERTEXFORMAT = 7, MATERIALINDEX = 8, NUMINDICES = 9, BONEGROUP = 10, FIRSTVERTEX = 11, COUNT = 13 };
enum { PARENT = 16, VEC3VALUE = 17, FLOATVALUE = 18, ID = 21, OFFSET = 22, CENTER = 23, RADIUS = 24 };
enum { AABBMINS = 29, AABBMAXS = 30, CACHE = 31, TWOSIDED = 36 };
enum { INDEX = 37, TYPE = 38, IS32BIT = 39, HASH = 43 };

std::string byte(int value) { return {static_cast<char>(value)}; }
template <class Number>
std::string number(Number value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
std::string floats(std::initializer_list<float> values) {
  std::string bytes;
  for (const float value : values) bytes += number(value);
  return bytes;
}

std::string integer(int attribute, std::uint32_t value) { return byte(attribute) + number(value); }
std::string decimals(int attribute, std::initializer_list<float> values) {
  return byte(attribute) + floats(values);
}
std::string vector(int attribute, Vector3 value) {
  return decimals(attribute,
                  {static_cast<float>(value.x), static_cast<float>(value.y), static_cast<float>(value.z)});
}
std::string text(int attribute, const std::string& value) {
  return byte(attribute) + byte(static_cast<int>(value.size())) + value;
}
std::string element(int code, const std::vector<std::string>& attributes, const std::string& content = "") {
  std::string bytes = byte(code) + byte(static_cast<int>(attributes.size()));
  for (const std::string& attribute : attributes) bytes += attribute;
  return bytes + content + byte(END);
}

// What the tests compare with the loaded model
struct Leaf {
  std::uint32_t hash;
  Vector3 position;
  BoundingSphere3D sphere;
  float glossiness;
};

// A single triangle, the mesh "leaf", whose material is "green". Its width is doubled, and then it is
// mirrored along all axes.
std::string leafModel(const Leaf& leaf) {
  constexpr std::uint32_t noEarlierMesh = -1;  // otherwise, the mesh could show an earlier one's triangles
  constexpr std::uint32_t vertexSize = 3 * 4 + 4;  // three coordinates and a colour
  constexpr std::uint32_t unusedBytes = 2;

  const std::string triangles = element(
      FACECHUNK, {integer(TYPE, 0), integer(MATERIALINDEX, 0), integer(NUMINDICES, 3),
                  integer(OFFSET, unusedBytes + 3 * vertexSize), text(BONEGROUP, ""), integer(FIRSTVERTEX, 0),
                  integer(NUMVERTICES, 3), integer(IS32BIT, 0), integer(CACHE, noEarlierMesh)});
  constexpr int anyCode = 99;  // the loader doesn't check the code of this attribute
  const std::string pose =
      element(INITTM, {vector(anyCode, leaf.position) + floats({0, 0, 0, 1,                 // not rotated
                                                                2, 0, 0, 0, 1, 0, 0, 0, 1,  // double width
                                                                -1})});                     // mirrored
  const auto radius = static_cast<float>(leaf.sphere.radius);
  const std::string sphere =
      element(BOUNDINGSPHERE, {vector(CENTER, leaf.sphere.center), decimals(RADIUS, {radius})});
  const std::string box = element(AABB, {decimals(AABBMINS, {0, 0, 0}), decimals(AABBMAXS, {2, 0, 0})});
  const std::string mesh =
      element(MESH,
              {text(NAME, "leaf"), integer(HASH, leaf.hash), integer(ID, 0), integer(OFFSET, unusedBytes),
               text(PARENT, ""), integer(NUMVERTICES, 3), integer(VERTEXSIZE, vertexSize),
               text(VERTEXFORMAT, "XYZ_DIFFUSE"), integer(CACHE, noEarlierMesh)},
              triangles + pose + sphere + box);

  constexpr std::uint32_t diffuse = 0x546E2A3D, glossiness = 0x464DEA0B;
  const std::string colour =
      element(MATERIALPROPERTY, {integer(HASH, diffuse), decimals(VEC3VALUE, {0, 1, 0})});
  const std::string shine =
      element(MATERIALPROPERTY, {integer(HASH, glossiness), decimals(FLOATVALUE, {leaf.glossiness})});
  const std::string material = element(
      MATERIAL, {integer(INDEX, 0), text(NAME, "green"), text(TYPE, "Standart"), integer(TWOSIDED, 1)},
      colour + shine);

  const std::string model = element(MODEL, {text(DATE, "today"), text(SCENEFILENAME, "")},
                                    element(RIGIDMODEL, {text(FILENAME, "leaf")}, mesh) +
                                        element(MATERIALLIST, {integer(COUNT, 1)}, material));

  // The vertices and indices follow, and at last their place in the file.
  constexpr std::uint32_t white = ~0u;
  const std::string vertices = floats({0, 0, 0}) + number(white) +  //
                               floats({1, 0, 0}) + number(white) +  //
                               floats({2, 0, 0}) + number(white);
  std::string indices;
  for (const std::uint16_t index : {0, 2, 1}) indices += number(index);
  return model + std::string(unusedBytes, '\0') + vertices + indices +
         number(static_cast<std::uint32_t>(model.size()));
}

}  // namespace file

// This file is written byte by byte: the loader and pack_model share their tables, so a mistake there would
// go unnoticed in the other tests. The mesh "leaf" is a single triangle, with the corners x = 0, 1 and 2.
// When it is placed, its width is doubled, and it is mirrored along all axes. Its material is green.
TEST_F(ModelLoaderTest, modelFileWrittenByteByByteIsRead) {
  const file::Leaf leaf{
      .hash = 77, .position = {1, 2, 3}, .sphere = {.radius = 4, .center = {0, 0, 5}}, .glossiness = 40};

  const auto model = loadModel(fileWith(file::leafModel(leaf)));

  ASSERT_TRUE(model);
  const TriMesh3D& mesh = *model->mesh("leaf");
  EXPECT_EQ(mesh.name_hash, leaf.hash);
  EXPECT_EQ(mesh.bs_os, leaf.sphere);
  EXPECT_EQ(mesh.aabb_os.maxs, (Vector3{2, 0, 0})) << "a corner of the bounding box";

  EXPECT_EQ(mesh.default_xform.pos, leaf.position);
  const Vector3 point{1, 1, 0};
  const Vector3 withDoubleWidthAndMirrored{-2, -1, 0};
  EXPECT_THAT(Matrix4::TransformPoint(mesh.default_local_tm, point),
              NearTo(leaf.position + withDoubleWidthAndMirrored, 1e-6));

  const std::size_t vertexSize = 3 * 4 + 4;  // three coordinates and a colour
  EXPECT_EQ(mesh.vbuff->elementsNumber(), 3u);
  const auto xOfSecondVertex = readValue<float>(*mesh.vbuff, /*offset=*/vertexSize);
  EXPECT_EQ(xOfSecondVertex, 1);
  ASSERT_EQ(mesh.chunks->size(), 1u);
  gpu::ManagedBuffer& indices = mesh.chunks->front()->ibuffer_block->buffer();
  const auto triangle = readValue<std::array<std::uint16_t, 3>>(indices, /*offset=*/0);
  EXPECT_THAT(triangle, ElementsAre(0, 2, 1));

  const auto& material = dynamic_cast<const StandartMaterial&>(*model->materials->front());
  EXPECT_EQ(material.name, "green");
  EXPECT_TRUE(material.twosided);
  EXPECT_EQ(material.params.diffuse, (Vector3{0, 1, 0})) << "red, green, blue";
  EXPECT_EQ(material.params.specular_power, leaf.glossiness);
}

// A cube of 24 vertices and 36 indices, whose edges have a length of 1
const std::string cube = R"(<FACECHUNK><box/></FACECHUNK>)";
std::string rigidModel(const std::string& content) {
  return "<MODEL><RIGIDMODEL>" + content + "</RIGIDMODEL></MODEL>";
}

// Mesh "one" is a cube around (1, 0, 0). Mesh "two" consists of two cubes in the same place, 1 above "one".
// The third mesh shows the triangles of "two" again: CACHE="1" is the index of this mesh.
struct CubesTest : ModelLoaderTest {
  const std::string one = R"(<MESH NAME="one">)" + cube + R"(<INITTM POS="1 0 0"/></MESH>)";
  const std::string two =
      R"(<MESH NAME="two" PARENT="one">)" + cube + cube + R"(<INITTM POS="0 1 0"/></MESH>)";
  const std::string copyOfTwo = R"(<MESH NAME="copy" PARENT="two" CACHE="1"></MESH>)";
  const std::shared_ptr<RigidModel3D> model = loadModel(rigidModel(one + two + copyOfTwo));
  const TriMesh3D& oneCube = *model->mesh("one");
  const TriMesh3D& twoCubes = *model->mesh("two");
  const TriMesh3D& copyOfTwoCubes = *model->mesh("copy");
};

// A cube has 24 vertices, and 36 indices for its triangles.
TEST_F(CubesTest, meshesOfAModelShareTheirBuffers) {
  EXPECT_EQ(context.numResources(), 2u) << "a buffer for all vertices, and one for all indices";
  EXPECT_EQ(oneCube.vbuff, twoCubes.vbuff);
  EXPECT_EQ(oneCube.vbuff->elementsNumber(), (1 + 2) * 24u) << "the copy should have no vertices of its own";
  EXPECT_TRUE(copyOfTwoCubes.shares_earlier_mesh);

  const auto indicesOf = [](const TriMesh3D& mesh, int cubeNumber) {
    return (*mesh.chunks)[cubeNumber]->indices();
  };
  const gpu::BufferBlock* firstIndices = indicesOf(oneCube, 0);
  const gpu::BufferBlock* lastIndices = indicesOf(twoCubes, 1);
  EXPECT_EQ(&lastIndices->buffer(), &firstIndices->buffer());
  EXPECT_EQ(lastIndices->first(), 2 * 36u) << "they should follow those of the two other cubes";
  EXPECT_EQ(indicesOf(copyOfTwoCubes, 1), lastIndices);
}

// A cube is at (1, 0, 0). Its child, two more cubes in the same place, is 1 above it. The copy is a child of
// these two, without an offset. All edges have a length of 1.
TEST_F(CubesTest, meshesArePlacedRelativeToTheirParents) {
  model->update(0);

  EXPECT_EQ(twoCubes.aabb_ws().maxs, (Vector3{1 + 0.5, 1 + 0.5, 0.5}))
      << "half an edge from (1, 1, 0), the center of both cubes";
  EXPECT_THAT(copyOfTwoCubes.tm.extractTranslation(), Near(1, 1, 0));
}

// Mesh "a" has 10 x 10 vertices, and "b" has 10 x 5, of which the first is at x = 7.
TEST_F(ModelLoaderTest, verticesOfAMeshFollowThoseOfThePreviousMesh) {
  const auto sheets = loadModel(rigidModel(R"(
    <MESH NAME="a"><FACECHUNK><sheet across="1 0 0" down="0 1 0" cells="9 9"/></FACECHUNK></MESH>
    <MESH NAME="b"><FACECHUNK><sheet corner="7 0 0" across="1 0 0" down="0 1 0" cells="9 4"/></FACECHUNK></MESH>)"));

  const auto vertices = sheets->mesh("b")->vbuff;
  ASSERT_EQ(vertices->elementsNumber(), 100u + 50u);
  const std::size_t vertexSize = 4 * (3 + 3 + 2);  // position, normal and texture coordinates
  const auto xOfFirstVertexOfB = readValue<float>(*vertices, /*offset=*/100 * vertexSize);
  EXPECT_EQ(xOfFirstVertexOfB, 7);
}

// A worm that stands upright: its bones are at y = 0, 1 and 2, its hat at y = 3. Its eye is in front of the
// hat, at z = 1, and the spline "gaze" leads 9 forward from there. The middle bone is turned by 90 degrees.
const std::string worm = R"(<MODEL>
  <SKINNEDMODEL VERTEXFORMAT="XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0">
    <FACECHUNK><rings bones="tail middle" tip="0 1 0" radii="0:1 2:1" sides="4"/></FACECHUNK>
    <BONES><BONE NAME="tail"/><BONE NAME="middle" PARENT="tail"><INITTM POS="0 1 0" ANGLES="0 0 90"/></BONE>
      <BONE NAME="head" PARENT="middle"><INITTM POS="1 0 0"/></BONE></BONES>
    <LINKEDMESHES><MESH NAME="hat" PARENT="head"><FACECHUNK><box/></FACECHUNK><INITTM POS="1 0 0"/></MESH></LINKEDMESHES>
    <DUMMIES><DUMMY NAME="eye" PARENT="hat"><INITTM POS="0 0 1"/></DUMMY></DUMMIES>
    <SPLINES><SPLINE NAME="gaze" PARENT="eye" KNOTS="0 0 0, 0 0 9"/></SPLINES>
  </SKINNEDMODEL></MODEL>)";

struct WormTest : ModelLoaderTest {
  const File file = packModel(worm);
  // Loading the same file again returns a copy of the first model.
  const std::shared_ptr<SkinnedModel3D> original = loadModel<SkinnedModel3D>(file),
                                        copy = loadModel<SkinnedModel3D>(file);
};

// The file contains a skin and the mesh "hat".
TEST_F(WormTest, modelsOfTheSameFileShareTheirBuffers) {
  const std::size_t buffersOfSkin = 2, buffersOfHat = 2;  // for vertices and for indices
  EXPECT_EQ(context.numResources(), buffersOfSkin + buffersOfHat)
      << "the copy should have no buffers of its own";
  EXPECT_EQ(copy->mesh->vbuff, original->mesh->vbuff);
}

// The worm is upright, with its hat at y = 3. Its eye is in front of the hat, at z = 1. The spline "gaze"
// leads forward from there, and has a length of 9.
TEST_F(WormTest, nodesOfAModelArePlacedRelativeToTheirParents) {
  const Vector3 eye{0, 3, 1};
  const Vector3 forward{0, 0, 1};

  for (const auto& model : {original, copy}) {
    model->update(0);

    const SplineCurve3D& gaze = *model->spline("gaze");
    const double end = 1;  // 0 is the start of a spline
    EXPECT_THAT(gaze.evalPosition(end, SplineCurve3D::world_space), NearTo(eye + forward * 9, 1e-6));
    EXPECT_THAT(gaze.evalTangent(end, SplineCurve3D::world_space), NearTo(forward, 1e-6));
  }
}

TEST_F(WormTest, skinStaysInPlaceUntilItsBonesMove) {
  const Matrix4 noMovement = Matrix4().setIdentity();

  for (const auto& model : {original, copy}) {
    model->update(0);
    EXPECT_THAT(model->bone("head")->skin_tm, SameMatrix(noMovement));
  }
}

// The worm has three bones, the mesh "hat", the dummy "eye" and the spline "gaze". Its skin only follows the
// first two bones.
TEST_F(WormTest, nodesOfAModelAreListedWithTheBonesFirst) {
  for (const auto& model : {original, copy}) {
    std::vector<std::string> names;
    for (const Node3D* node : model->allNodes.nodeList()) names.push_back(node->name);
    EXPECT_THAT(names, ElementsAre("tail", "middle", "head", "hat", "eye", "gaze"));
    EXPECT_EQ(model->skinnedBones.nodeList().size(), 2u) << "the tail and the middle";
    EXPECT_EQ(model->bone("hat"), nullptr) << "the hat is a mesh";
  }
  EXPECT_THROW(original->allNodes.push(*original->bone("tail")), runtime::AssertionError)
      << "the list of a loaded model accepts no more nodes";
}

// The tail carries the whole worm, whose eye is at (0, 3, 1).
TEST_F(WormTest, movingABoneOfOneModelDoesNotMoveItsCopy) {
  const Matrix4 fiveUp = Matrix4().setIdentity().setTranslation(0, 5, 0);
  original->bone("tail")->default_local_tm = fiveUp;

  original->update(0);
  copy->update(0);

  EXPECT_THAT(original->dummy("eye")->tm.extractTranslation(), Near(0, 3 + 5, 1));
  EXPECT_THAT(copy->dummy("eye")->tm.extractTranslation(), Near(0, 3, 1));
}

TEST_F(WormTest, copiesOfNodesAreOnlyAttachedWithinTheirModel) {
  Node3D& hat = *original->meshes.find("hat");
  hat.parent = original->dummy("eye");
  const auto secondCopy = loadModel<SkinnedModel3D>(file);
  EXPECT_EQ(secondCopy->meshes.find("hat")->parent, secondCopy->dummy("eye"));

  hat.parent = copy->bone("head");
  const auto thirdCopy = loadModel<SkinnedModel3D>(file);
  EXPECT_EQ(thirdCopy->meshes.find("hat")->parent, nullptr)
      << "the original's hat is attached to another worm";
}

// Shaders get three rows of four numbers for each bone. The last number of a row is the bone's movement along
// x, y or z. The tail is the first bone.
TEST_F(WormTest, boneTransformsAreWrittenForShaders) {
  const Matrix4 fiveUp = Matrix4().setIdentity().setTranslation(0, 5, 0);
  original->bone("tail")->default_local_tm = fiveUp;
  original->update(0);

  const std::size_t start = 8;  // the caller chooses where the first bone is written
  const std::size_t numBones = 3, numbersOfABone = 3 * 4;
  std::vector<float> transforms(start + numBones * numbersOfABone);
  original->extractBoneTransforms(transforms, start);

  const std::span secondRowOfTail = std::span(transforms).subspan(start + 4, 4);
  EXPECT_THAT(secondRowOfTail, ElementsAre(0, 1, 0, 5)) << "y doesn't change, except that 5 is added";
}

// A rendering technique that draws nothing
struct Technique : IRenderEffectSelector {
  IRenderEffect& select(const Material&) override { throw std::logic_error("nothing is drawn"); }
  std::uint32_t flags() const override { return 0; }
  void init() override {}
  void dispose() override {}
};

// The property "shader" names a rendering technique. Here, the technique "gold" is registered twice, and the
// second one counts. Loading the same file again returns a copy of the first model.
TEST_F(ModelLoaderTest, propertiesOfAMeshChooseItsTechnique) {
  const auto newTechnique = std::make_shared<Technique>();
  cache.techniques.Register("gold", std::make_shared<Technique>());
  cache.techniques.Register("gold", newTechnique);

  const File file = packModel(rigidModel(R"(<MESH NAME="a"><CUSTOMPROPERTIES>
      <CUSTOMPROPERTY NAME="shader" UTF8VALUE="gold"/><CUSTOMPROPERTY NAME="shader_params" UTF8VALUE="1 2"/>
    </CUSTOMPROPERTIES></MESH>)"));
  const auto loaded = loadModel(file);
  const auto copy = loadModel(file);

  for (const auto& model : {loaded, copy}) {
    const TriMesh3D& mesh = model->meshes[0];
    EXPECT_EQ(mesh.custom_shader, newTechnique);
    EXPECT_EQ(mesh.custom_shader_params->raw, "1 2");
    EXPECT_THAT(*mesh.defined_props, ElementsAre(Pair("shader", "gold"), Pair("shader_params", "1 2")));
  }
}

struct MaterialsTest : ModelLoaderTest {
  static File modelWithMaterials(const std::string& materials) {
    return packModel("<MODEL><RIGIDMODEL><MESH NAME='a'/></RIGIDMODEL><MATERIALLIST>" + materials +
                     "</MATERIALLIST></MODEL>");
  }

  // Loads a model with these materials, and returns them. Their textures are looked up in a package without
  // files.
  std::vector<std::shared_ptr<StandartMaterial>> loadMaterials(const std::string& materials) {
    const std::string emptyArchive = "PK\5\6" + std::string(18, '\0');  // the final record of a ZIP file
    PackageManager textures(application, {{"textures", {PackageManager::Bytes{emptyArchive}}}});
    bool isLoaded = false;
    textures.Require({"textures"}, [&](bool success) { isLoaded = success; });
    EXPECT_TRUE(isLoaded);
    AssetCache cacheWithTextures(clock, context, textures, application.log);

    const auto model = cacheWithTextures.ModelInstance(modelWithMaterials(materials), {"textures"});
    std::vector<std::shared_ptr<StandartMaterial>> loaded;
    for (const auto& material : *model->materials) {
      loaded.push_back(std::dynamic_pointer_cast<StandartMaterial>(material));
    }
    return loaded;
  }
};

// The package "empty" exists, but hasn't been loaded.
TEST_F(MaterialsTest, modelWithTexturesNeedsLoadedPackages) {
  const File file =
      modelWithMaterials("<MATERIAL><SAMPLER TYPE='NORMAL' FILENAME='bumps.texture'/></MATERIAL>");

  EXPECT_THAT(errorOf([&] { loadModel(file); }), HasSubstr("texture source packages are not specified"));
  EXPECT_THAT(errorOf([&] { loadModel(file, {"empty"}); }), HasSubstr("package was not loaded"));
}

// Files contain both a glossiness and a specular power.
TEST_F(MaterialsTest, glossinessIsUsedUnlessTheSpecularPowerIsZero) {
  const auto materials = loadMaterials(R"(
    <MATERIAL>
      <MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/>
      <MATERIALPROPERTY HASH="SPECULARPOWER" FLOATVALUE="5"/>
    </MATERIAL>
    <MATERIAL>
      <MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/>
      <MATERIALPROPERTY HASH="SPECULARPOWER" FLOATVALUE="0"/>
    </MATERIAL>)");

  ASSERT_EQ(materials.size(), 2u);
  EXPECT_EQ(materials[0]->params.specular_power, 40);
  EXPECT_EQ(materials[1]->params.specular_power, 0);
}

// The matrix transforms the texture's coordinates u and v. The file lists it column by column. The first one
// computes u: 2u + 0v + 0.5. Its third number isn't needed, since there is no third coordinate.
TEST_F(MaterialsTest, materialIsLoadedWithoutItsMissingTexture) {
  const auto materials = loadMaterials(R"(<MATERIAL>
      <SAMPLER TYPE="NORMAL" FILENAME="missing.texture" MAPCHANNEL="-1">
        <UVTRANSFORM MATRIX="2 0 0 0.5  0 3 0 0  0 0 1 0"/>
      </SAMPLER>
    </MATERIAL>)");

  const Sampler& normalMap = materials.at(0)->bump;
  EXPECT_FALSE(normalMap.valid()) << "its texture is missing";
  EXPECT_EQ(normalMap.channel, 1u) << "vertices only have the channels 0 and 1, so all except 0 count as 1";
  EXPECT_EQ(normalMap.uvtrans_col1, (Vector3{2, 0, 0.5})) << "the factors of u and v, and what is added";
}

TEST_F(MaterialsTest, submaterialBelongsToItsMaterial) {
  const auto materials = loadMaterials(R"(
    <MATERIAL NAME="whole">
      <SUBMATERIAL NAME="part"><MATERIALPROPERTY HASH="OPACITY" FLOATVALUE="0.5"/></SUBMATERIAL>
      <MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/>
      <SAMPLER TYPE="NORMAL" FILENAME="missing.texture" MAPCHANNEL="1"/>
    </MATERIAL>)");

  ASSERT_EQ(materials.size(), 1u) << "the part isn't a material of its own";
  const Material& part = *materials[0]->submaterials.at(0);
  EXPECT_EQ(part.name, "part");
  EXPECT_EQ(part.parent, materials[0].get());
  EXPECT_EQ(materials[0]->params.specular_power, 40) << "what follows the part belongs to the whole again";
  EXPECT_EQ(materials[0]->bump.channel, 1u);
}

struct BrokenModelsTest : ModelLoaderTest {
  struct Case {
    const char* fault;
    std::string model;
    const char* error;
  };
  void expectErrors(const std::vector<Case>& cases) {
    for (const auto& [fault, model, error] : cases) {
      EXPECT_THAT(errorOfLoading(model), HasSubstr(error)) << fault << ": " << model;
    }
  }
  // Returns a mesh with these attributes. All others get the right values.
  static std::string mesh(const std::string& attributes, const std::string& content = cube) {
    return "<MESH " + attributes + ">" + content + "</MESH>";
  }
};

// OFFSET is where the knots of a spline begin in the file.
TEST_F(BrokenModelsTest, modelWithWrongNodesIsRejected) {
  expectErrors({
      {"an empty file", "<MODEL/>", "no model"},
      {"a model in another one", rigidModel("<RIGIDMODEL/>"), "two models"},
      {"an unknown parent", rigidModel(mesh("NAME='a' PARENT='b'")), "cannot find parent node b for mesh a"},
      {"a parent that is neither a bone nor a mesh",
       rigidModel("<DUMMY NAME='a'/><DUMMY NAME='b' PARENT='a'/>"), "cannot find parent node a for dummy b"},
      {"two meshes of the same name", rigidModel(mesh("NAME='a'") + mesh("NAME='a'")),
       "two meshes with the same name found: a"},
      {"a bone outside a skinned model", rigidModel("<BONE/>"), assertionWithoutText},
      {"triangles outside a mesh", rigidModel("<FACECHUNK/>"), assertionWithoutText},
      {"a single knot", rigidModel("<SPLINE KNOTS='0 0 0'/>"), assertionWithoutText},
      {"a spline whose knots don't follow it in the file",
       rigidModel("<SPLINE KNOTS='0 0 0, 1 1 1' OFFSET='0'/>"), "a spline's knots don't follow it"},
      {"a property that is defined twice",
       rigidModel("<MESH NAME='m'><CUSTOMPROPERTY NAME='a'/><CUSTOMPROPERTY NAME='a'/></MESH>"),
       "custom property a defined twice for node m"},
  });
}

// A mesh is a cube of 24 vertices and 36 indices. OFFSET is where its vertices or indices begin, after the
// elements of the file. All meshes together can't take more bytes than the file contains.
TEST_F(BrokenModelsTest, modelWithWrongVerticesOrIndicesIsRejected) {
  expectErrors({
      {"a wrong size of vertices", rigidModel(mesh("VERTEXSIZE='31'")),
       "valid vertex size 31 while should be 32"},
      {"two vertex formats",
       rigidModel(mesh("NAME='a' VERTEXFORMAT='XYZ_NORMAL_TEX1'") +
                  mesh("NAME='b' VERTEXFORMAT='XYZ_DIFFUSE'")),
       "two meshes differ in their vertex formats"},
      {"a vertex too few", rigidModel(mesh("NUMVERTICES='23'")), "an index has no vertex"},
      {"vertices before the file", rigidModel(mesh("OFFSET='-1'")), "outside its file"},
      {"vertices after the end of the file", rigidModel(mesh("NUMVERTICES='100000000'")), "outside its file"},
      {"indices after the end of the file", rigidModel(mesh("", "<FACECHUNK OFFSET='0' NUMINDICES='1000'/>")),
       "outside its file"},
      {"two meshes that take the same vertices, and so too many bytes",
       rigidModel(mesh("NAME='a'") + mesh("NAME='b' OFFSET='0' NUMVERTICES='24'", "")), "outside its file"},
  });
}

// CACHE is the index of an earlier mesh, whose triangles are shown again. A cube is a chunk of 36 indices.
TEST_F(BrokenModelsTest, meshWithoutAMatchingEarlierMeshIsRejected) {
  expectErrors({
      {"no earlier mesh", rigidModel(mesh("CACHE='0'")), "isn't there"},
      {"the earlier mesh has only one chunk",
       rigidModel(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK/><FACECHUNK/>")), "isn't there"},
      {"the earlier mesh has only 36 indices",
       rigidModel(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK NUMINDICES='39'/>")),
       "longer than"},
  });
}

TEST_F(BrokenModelsTest, unknownMaterialsAreRejected) {
  expectErrors({
      {"an unknown property", rigidModel("<MATERIAL><MATERIALPROPERTY HASH='7'/></MATERIAL>"),
       "unknown material property: 7"},
      {"an unknown kind of texture", rigidModel("<MATERIAL><SAMPLER TYPE='7'/></MATERIAL>"),
       "unknown sampler type: 7"},
      {"an unknown type of material", rigidModel("<MATERIAL TYPE='Other'/>"), assertionWithoutText},
  });
}

// The triangles of a skin name the bones that move them: their number, and then their indices. This model has
// a single bone, with the index 0.
TEST_F(BrokenModelsTest, skinWithWrongBonesIsRejected) {
  const auto skinWithBones = [](const std::string& bones) {
    return R"(<MODEL><SKINNEDMODEL VERTEXFORMAT="XYZ_DIFFUSE"><FACECHUNK BONEGROUP=")" + bones +
           R"("/><BONES><BONE NAME="a"/></BONES><LINKEDMESHES/></SKINNEDMODEL></MODEL>)";
  };

  expectErrors({
      {"one bone, with the index 1", skinWithBones("1: 1"), "a bone that isn't there"},
      {"two bones, of which only one is named", skinWithBones("2: 0"), "a bone group is broken"},
  });
}

TEST_F(ModelLoaderTest, unknownElementOfAModelIsRejected) {
  const int unknownCode = 30;
  const std::string unknownElement = file::element(unknownCode, {});
  const std::string model = file::element(
      file::MODEL, {file::text(file::DATE, ""), file::text(file::SCENEFILENAME, "")}, unknownElement);
  // The file ends with the place of its vertices. There are none.
  const std::string placeOfVertices = file::number(static_cast<std::uint32_t>(model.size()));

  EXPECT_THAT(errorOf([&] { loadModel(fileWith(model + placeOfVertices)); }),
              HasSubstr("unknown tag encountered: 30"));
}

TEST_F(ModelLoaderTest, truncatedModelsAreRejected) {
  const File good = packModel(worm);

  for (std::size_t size = 0; size < good->size(); size += 3) {
    const File truncated = fileWith(good->substr(0, size));
    EXPECT_THROW(loadModel(truncated), std::exception) << "only " << size << " bytes";
  }
}

}  // namespace
}  // namespace models
