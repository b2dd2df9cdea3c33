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
std::string text(int attribute, const std::string& value) {
  return byte(attribute) + byte(static_cast<int>(value.size())) + value;
}
std::string element(int code, const std::vector<std::string>& attributes, const std::string& content = "") {
  std::string bytes = byte(code) + byte(static_cast<int>(attributes.size()));
  for (const std::string& attribute : attributes) bytes += attribute;
  return bytes + content + byte(END);
}

// A single triangle, the mesh "leaf", whose material is "green"
std::string leafModel() {
  constexpr std::uint32_t noEarlierMesh = -1;  // otherwise, the mesh could show an earlier one's triangles
  constexpr std::uint32_t vertexSize = 16, unusedBytes = 2;

  const std::string triangles = element(
      FACECHUNK, {integer(TYPE, 0), integer(MATERIALINDEX, 0), integer(NUMINDICES, 3),
                  integer(OFFSET, unusedBytes + 3 * vertexSize), text(BONEGROUP, ""), integer(FIRSTVERTEX, 0),
                  integer(NUMVERTICES, 3), integer(IS32BIT, 0), integer(CACHE, noEarlierMesh)});
  constexpr int anyCode = 99;  // the loader doesn't check the code of this attribute
  const std::string pose = element(INITTM, {decimals(anyCode, {1, 2, 3,                    // position
                                                               0, 0, 0, 1,                 // not rotated
                                                               2, 0, 0, 0, 1, 0, 0, 0, 1,  // double width
                                                               -1})});                     // mirrored
  const std::string sphere = element(BOUNDINGSPHERE, {decimals(CENTER, {0, 0, 5}), decimals(RADIUS, {4})});
  const std::string box = element(AABB, {decimals(AABBMINS, {-1, 0, 0}), decimals(AABBMAXS, {1, 0, 0})});
  const std::string mesh =
      element(MESH,
              {text(NAME, "leaf"), integer(HASH, 77), integer(ID, 0), integer(OFFSET, unusedBytes),
               text(PARENT, ""), integer(NUMVERTICES, 3), integer(VERTEXSIZE, vertexSize),
               text(VERTEXFORMAT, "XYZ_DIFFUSE"), integer(CACHE, noEarlierMesh)},
              triangles + pose + sphere + box);

  constexpr std::uint32_t diffuse = 0x546E2A3D, glossiness = 0x464DEA0B;
  const std::string colour =
      element(MATERIALPROPERTY, {integer(HASH, diffuse), decimals(VEC3VALUE, {0, 1, 0})});
  const std::string shine =
      element(MATERIALPROPERTY, {integer(HASH, glossiness), decimals(FLOATVALUE, {40})});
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
// go unnoticed in the other tests.
TEST_F(ModelLoaderTest, modelFileWrittenByteByByteIsRead) {
  const auto model = loadModel(fileWith(file::leafModel()));

  ASSERT_TRUE(model);
  const TriMesh3D& mesh = *model->mesh("leaf");
  EXPECT_EQ(mesh.name_hash, 77u);
  EXPECT_EQ(mesh.default_xform.pos, (Vector3{1, 2, 3}));
  EXPECT_THAT(Matrix4::TransformPoint(mesh.default_local_tm, {1, 1, 0}), Near(1 - 2 * 1, 2 - 1, 3))
      << "the mesh should be stretched, mirrored and then moved";
  EXPECT_EQ(mesh.bs_os, (BoundingSphere3D{/*radius=*/4, /*center=*/{0, 0, 5}}));
  EXPECT_EQ(mesh.aabb_os.maxs, (Vector3{1, 0, 0})) << "a corner of the bounding box";

  const std::size_t vertexSize = 16, indexSize = 2;
  const auto xOfSecondVertex = readValue<float>(*mesh.vbuff, /*offset=*/vertexSize);
  EXPECT_EQ(xOfSecondVertex, 1);
  ASSERT_EQ(mesh.chunks->size(), 1u);
  gpu::ManagedBuffer& indices = mesh.chunks->front()->ibuffer_block->buffer();
  const auto secondIndex = readValue<std::uint16_t>(indices, /*offset=*/indexSize);
  EXPECT_EQ(secondIndex, 2);

  const auto& material = dynamic_cast<const StandartMaterial&>(*model->materials->front());
  EXPECT_EQ(material.name, "green");
  EXPECT_TRUE(material.twosided);
  EXPECT_EQ(material.params.diffuse, (Vector3{0, 1, 0})) << "red, green, blue";
  EXPECT_EQ(material.params.specular_power, 40);
}

// A cube of 24 vertices and 36 indices, whose edges have a length of 1
const std::string cube = R"(<FACECHUNK><box/></FACECHUNK>)";
std::string rigidModel(const std::string& content) {
  return "<MODEL><RIGIDMODEL>" + content + "</RIGIDMODEL></MODEL>";
}

// Mesh "a" is a cube around (1, 0, 0). Mesh "b" consists of two cubes, and is placed 1 above "a". The third
// mesh shows the triangles of "b" again (CACHE="1"), and has the place of "b".
struct CubesTest : ModelLoaderTest {
  const std::string a = R"(<MESH NAME="a">)" + cube + R"(<INITTM POS="1 0 0"/></MESH>)";
  const std::string b = R"(<MESH NAME="b" PARENT="a">)" + cube + cube + R"(<INITTM POS="0 1 0"/></MESH>)";
  const std::string copyOfB = R"(<MESH NAME="copy" PARENT="b" CACHE="1"></MESH>)";
  const std::shared_ptr<RigidModel3D> model = loadModel(rigidModel(a + b + copyOfB));
  const TriMesh3D& meshA = *model->mesh("a");
  const TriMesh3D& meshB = *model->mesh("b");
  const TriMesh3D& copy = *model->mesh("copy");
};

TEST_F(CubesTest, meshesOfAModelShareTheirBuffers) {
  EXPECT_EQ(meshA.vbuff, meshB.vbuff);
  EXPECT_EQ(meshA.vbuff->elementsNumber(), 3 * 24u) << "the vertices of three cubes";
  EXPECT_TRUE(copy.shares_earlier_mesh);

  // The triangles of each cube are a chunk. Its indices are a block of a buffer, and begin at `first()`.
  const gpu::BufferBlock* cubeOfA = (*meshA.chunks)[0]->indices();
  const gpu::BufferBlock* secondCubeOfB = (*meshB.chunks)[1]->indices();
  const gpu::BufferBlock* secondCubeOfCopy = (*copy.chunks)[1]->indices();
  EXPECT_EQ(secondCubeOfCopy, secondCubeOfB);
  EXPECT_EQ(secondCubeOfB->first(), 2 * 36u) << "after the indices of two other cubes";
  EXPECT_EQ(&secondCubeOfB->buffer(), &cubeOfA->buffer()) << "both meshes should use the same index buffer";
  EXPECT_EQ(context.numResources(), 2u) << "a buffer for all vertices, and one for all indices";
}

TEST_F(CubesTest, meshesArePlacedRelativeToTheirParents) {
  model->update(0);

  EXPECT_THAT(copy.tm.extractTranslation(), Near(1, 1, 0)) << "the copy is where its parent b is";
  EXPECT_EQ(meshB.aabb_ws().maxs, (Vector3{1 + 0.5, 1 + 0.5, 0.5}))
      << "a corner of the cube around (1, 1, 0)";
}

// Mesh "a" has 10 x 10 vertices, and "b" has 10 x 5, of which the first is at x = 7.
TEST_F(ModelLoaderTest, verticesOfAMeshFollowThoseOfThePreviousMesh) {
  const auto sheets = loadModel(rigidModel(R"(
    <MESH NAME="a"><FACECHUNK><sheet across="1 0 0" down="0 1 0" cells="9 9"/></FACECHUNK></MESH>
    <MESH NAME="b"><FACECHUNK><sheet corner="7 0 0" across="1 0 0" down="0 1 0" cells="9 4"/></FACECHUNK></MESH>)"));

  const auto vertices = sheets->mesh("b")->vbuff;
  ASSERT_EQ(vertices->elementsNumber(), 100u + 50u);
  const std::size_t vertexSize = 32;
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

// The worm's bones are one above the other, then its hat at y = 3. Its eye is in front of the hat, at z = 1,
// and the spline "gaze" leads 9 forward from there. Each of them is placed relative to the previous one.
TEST_F(WormTest, modelNodesFollowTheirBones) {
  for (const auto& model : {original, copy}) {
    model->update(0);

    const SplineCurve3D& gaze = *model->spline("gaze");
    EXPECT_THAT(gaze.evalPosition(/*end*/ 1, SplineCurve3D::world_space), Near(0, 3, 1 + 9));
    EXPECT_THAT(gaze.evalTangent(/*end*/ 1, SplineCurve3D::world_space), Near(0, 0, 1)) << "forward";
    const Matrix4 noMovement = Matrix4().setIdentity();
    EXPECT_THAT(model->bone("head")->skin_tm, SameMatrix(noMovement))
        << "the skin shouldn't move before the bones do";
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
// second one counts.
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

// A material "whole" with a part, and a second material
const std::string modelWithMaterials = R"(<MODEL><RIGIDMODEL><MESH NAME="a"/></RIGIDMODEL>
    <MATERIALLIST><MATERIAL NAME="whole"><SUBMATERIAL NAME="part">
          <MATERIALPROPERTY HASH="OPACITY" FLOATVALUE="0.5"/></SUBMATERIAL>
        <MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/><MATERIALPROPERTY HASH="SPECULARPOWER" FLOATVALUE="5"/>
        <SAMPLER TYPE="NORMAL" FILENAME="nowhere" MAPCHANNEL="-1"><UVTRANSFORM MATRIX="2 0 0 0.5  0 3 0 0  0 0 1 0"/></SAMPLER>
      </MATERIAL><MATERIAL><MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/>
        <MATERIALPROPERTY HASH="SPECULARPOWER" FLOATVALUE="0"/></MATERIAL></MATERIALLIST></MODEL>)";

// The package "empty" exists, but hasn't been loaded.
TEST_F(ModelLoaderTest, modelWithTexturesNeedsLoadedPackages) {
  const File file = packModel(modelWithMaterials);

  EXPECT_THAT(errorOf([&] { loadModel(file); }), HasSubstr("texture source packages are not specified"));
  EXPECT_THAT(errorOf([&] { loadModel(file, {"empty"}); }), HasSubstr("package was not loaded"));
}

// Both materials have a glossiness of 40. The first one also has a specular power of 5, a submaterial "part",
// and a normal map whose texture is in no package. The second one has a specular power of 0. The glossiness
// is used as the power, and the file's own power is ignored unless it is 0.
TEST_F(ModelLoaderTest, materialsOfAModelAreRead) {
  const std::string emptyArchive = "PK\5\6" + std::string(18, '\0');  // a ZIP file with only its final record
  PackageManager textures(application, {{"textures", {PackageManager::Bytes{emptyArchive}}}});
  bool isLoaded = false;
  textures.Require({"textures"}, [&](bool success) { isLoaded = success; });
  ASSERT_TRUE(isLoaded);
  AssetCache cacheWithTextures(clock, context, textures, application.log);

  const auto model = cacheWithTextures.ModelInstance(packModel(modelWithMaterials), {"textures"});

  ASSERT_EQ(model->materials->size(), 2u);
  const auto first = std::dynamic_pointer_cast<StandartMaterial>((*model->materials)[0]);
  const auto second = std::dynamic_pointer_cast<StandartMaterial>((*model->materials)[1]);
  EXPECT_EQ(first->params.specular_power, 40) << "the glossiness, not the file's power of 5";
  EXPECT_EQ(second->params.specular_power, 0) << "a power of 0 should replace the glossiness";

  const Sampler& normalMap = first->bump;
  EXPECT_FALSE(normalMap.valid()) << "its texture is missing";
  EXPECT_EQ(normalMap.channel, 1u) << "any channel except 0 is the second one";
  EXPECT_EQ(normalMap.uvtrans_col1, (Vector3{2, 0, 0.5})) << "u is doubled and moved by 0.5";

  const Material& part = *first->submaterials.at(0);
  EXPECT_EQ(part.name, "part");
  EXPECT_EQ(part.parent, first.get());
}

// Attributes that are given here replace the right ones: OFFSET is where a mesh's data begin in the file, and
// CACHE is the number of an earlier mesh whose triangles are shown. A cube has 24 vertices and 36 indices.
// "ASSERT" is the error of checks that have no text of their own.
TEST_F(ModelLoaderTest, brokenModelsAreRejected) {
  const auto mesh = [](const std::string& attributes, const std::string& content = cube) {
    return "<MESH " + attributes + ">" + content + "</MESH>";
  };
  // A skin whose group names the bones that move it, such as "1: 0": one bone, the first
  const auto skinWithBones = [](const std::string& group) {
    return R"(<MODEL><SKINNEDMODEL VERTEXFORMAT="XYZ_DIFFUSE"><FACECHUNK BONEGROUP=")" + group +
           R"("/><BONES><BONE NAME="a"/></BONES><LINKEDMESHES/></SKINNEDMODEL></MODEL>)";
  };
  const struct {
    const char* fault;
    std::string model;
    const char* error;
  } cases[] = {
      {"an empty file", "<MODEL/>", "no model"},
      {"a model in another one", rigidModel("<RIGIDMODEL/>"), "two models"},
      {"an unknown parent", rigidModel(mesh("NAME='a' PARENT='b'")), "cannot find parent node b for mesh a"},
      {"a dummy as the parent of another one", rigidModel("<DUMMY NAME='a'/><DUMMY NAME='b' PARENT='a'/>"),
       "cannot find parent node a for dummy b"},
      {"two meshes of the same name", rigidModel(mesh("NAME='a'") + mesh("NAME='a'")),
       "two meshes with the same name found: a"},
      {"a wrong size of vertices", rigidModel(mesh("VERTEXSIZE='31'")),
       "valid vertex size 31 while should be 32"},
      {"two vertex formats",
       rigidModel("<MESH VERTEXFORMAT='XYZ_NORMAL_TEX1'/><MESH VERTEXFORMAT='XYZ_DIFFUSE'/>"), "differ"},

      {"no earlier mesh", rigidModel(mesh("CACHE='0'")), "isn't there"},
      {"the earlier mesh has only one chunk",
       rigidModel(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK/><FACECHUNK/>")), "isn't there"},
      {"the earlier mesh has only 36 indices",
       rigidModel(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK NUMINDICES='39'/>")),
       "longer than"},

      {"vertices before the file", rigidModel(mesh("OFFSET='-1'")), "outside its file"},
      {"vertices after the end of the file", rigidModel(mesh("NUMVERTICES='100000000'")), "outside its file"},
      {"indices after the end of the file",
       rigidModel(mesh("NAME='a'") +
                  mesh("NAME='b' OFFSET='0' NUMVERTICES='24'", "<FACECHUNK OFFSET='0' NUMINDICES='1000'/>")),
       "outside its file"},
      {"a vertex too few", rigidModel(mesh("NUMVERTICES='23'")), "an index has no vertex"},

      {"knots in another place", rigidModel("<SPLINE KNOTS='0 0 0, 1 1 1' OFFSET='0'/>"), "don't follow"},
      {"a single knot", rigidModel("<SPLINE KNOTS='0 0 0'/>"), "ASSERT"},
      {"a bone outside a skinned model", rigidModel("<BONE/>"), "ASSERT"},
      {"triangles outside a mesh", rigidModel("<FACECHUNK/>"), "ASSERT"},
      {"an unknown material property", rigidModel("<MATERIAL><MATERIALPROPERTY HASH='7'/></MATERIAL>"),
       "unknown material property: 7"},
      {"an unknown kind of texture", rigidModel("<MATERIAL><SAMPLER TYPE='7'/></MATERIAL>"),
       "unknown sampler type: 7"},
      {"an unknown type of material", rigidModel("<MATERIAL TYPE='Other'/>"), "ASSERT"},
      {"a property that is defined twice",
       rigidModel("<MESH NAME='m'><CUSTOMPROPERTY NAME='a'/><CUSTOMPROPERTY NAME='a'/></MESH>"),
       "custom property a defined twice for node m"},
      {"the second bone of a model with only one", skinWithBones("1: 1"), "a bone that isn't there"},
      {"two bones, of which only one is named", skinWithBones("2: 0"), "a bone group is broken"},
  };
  for (const auto& [fault, model, error] : cases) {
    EXPECT_THAT(errorOfLoading(model), HasSubstr(error)) << fault << ": " << model;
  }
}

TEST_F(ModelLoaderTest, unknownElementOfAModelIsRejected) {
  std::string file = *packModel(worm);
  const char skinnedModel = 3, unknownElement = 30;
  const std::size_t place = file.find(skinnedModel, /*after the beginning of the first element*/ 4);

  file[place] = unknownElement;

  EXPECT_THAT(errorOf([&] { loadModel(fileWith(file)); }), HasSubstr("unknown tag encountered: 30"));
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
