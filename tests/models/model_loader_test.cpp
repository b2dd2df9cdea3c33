#include "models/model_loader.h"

#include "files.h"

namespace models {
namespace {

using testing::ElementsAre, testing::HasSubstr, testing::Pair;

struct ModelLoaderTest : FileTest {};

// This file is written byte by byte: the loader and pack_model share their tables, so a mistake there would
// go unnoticed in the other tests.
TEST_F(ModelLoaderTest, modelFileWrittenByteByByteIsRead) {
  std::string file;
  const auto bytes = [&file](std::initializer_list<int> values) {
    for (const int value : values) file += static_cast<char>(value);
  };
  const auto number = [&file](auto value) {
    file.append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  const auto floats = [&](std::initializer_list<float> values) {
    for (const float value : values) number(value);
  };
  const auto integer = [&](int attribute, std::uint32_t value) {
    bytes({attribute});
    number(value);
  };
  const auto text = [&](int attribute, const std::string& value) {
    bytes({attribute, static_cast<int>(value.size())});
    file += value;
  };
  // An element begins with its code and the number of its attributes, and ends with END.
  enum { MODEL = 1, RIGIDMODEL = 2, MESH = 4, FACECHUNK = 5, INITTM = 6, BOUNDINGSPHERE = 7, AABB = 8 };
  enum { MATERIALLIST = 22, MATERIAL = 23, MATERIALPROPERTY = 25, END = 255 };
  // An attribute begins with its code.
  enum { DATE = 1, NAME = 2, FILENAME = 3, SCENEFILENAME = 4, NUMVERTICES = 5, VERTEXSIZE = 6 };
  enum { VERTEXFORMAT = 7, MATERIALINDEX = 8, NUMINDICES = 9, BONEGROUP = 10, FIRSTVERTEX = 11, COUNT = 13 };
  enum { PARENT = 16, VEC3VALUE = 17, FLOATVALUE = 18, ID = 21, OFFSET = 22, CENTER = 23, RADIUS = 24 };
  enum { AABBMINS = 29, AABBMAXS = 30, CACHE = 31, TWOSIDED = 36 };
  enum { INDEX = 37, TYPE = 38, IS32BIT = 39, HASH = 43 };
  bytes({MODEL, 2}), text(DATE, "today"), text(SCENEFILENAME, "");
  bytes({RIGIDMODEL, 1}), text(FILENAME, "leaf");
  bytes({MESH, 9}), text(NAME, "leaf"), integer(HASH, 77), integer(ID, 0), integer(OFFSET, 2);
  text(PARENT, ""), integer(NUMVERTICES, 3), integer(VERTEXSIZE, 16), text(VERTEXFORMAT, "XYZ_DIFFUSE");
  integer(CACHE, -1);
  bytes({FACECHUNK, 9}), integer(TYPE, 0), integer(MATERIALINDEX, 0), integer(NUMINDICES, 3);
  integer(OFFSET, 50), text(BONEGROUP, ""), integer(FIRSTVERTEX, 0), integer(NUMVERTICES, 3);
  integer(IS32BIT, 0), integer(CACHE, -1), bytes({END});
  // At (1, 2, 3), not rotated, with double width, and mirrored. The loader skips the attribute's code, 99.
  bytes({INITTM, 1, 99}), floats({1, 2, 3, 0, 0, 0, 1, 2, 0, 0, 0, 1, 0, 0, 0, 1, -1}), bytes({END});
  bytes({BOUNDINGSPHERE, 2, CENTER}), floats({0, 0, 5}), bytes({RADIUS}), floats({4}), bytes({END});
  bytes({AABB, 2, AABBMINS}), floats({-1, 0, 0}), bytes({AABBMAXS}), floats({1, 0, 0}), bytes({END});
  bytes({END, END});  // of MESH and RIGIDMODEL
  bytes({MATERIALLIST, 1}), integer(COUNT, 1);
  bytes({MATERIAL, 4}), integer(INDEX, 0), text(NAME, "green"), text(TYPE, "Standart"), integer(TWOSIDED, 1);
  constexpr std::uint32_t diffuse = 0x546E2A3D, glossiness = 0x464DEA0B;
  bytes({MATERIALPROPERTY, 2}), integer(HASH, diffuse), bytes({VEC3VALUE}), floats({0, 1, 0}), bytes({END});
  bytes({MATERIALPROPERTY, 2}), integer(HASH, glossiness), bytes({FLOATVALUE}), floats({40}), bytes({END});
  bytes({END, END, END});  // of MATERIAL, MATERIALLIST and MODEL
  const auto meshData = static_cast<std::uint32_t>(file.size());
  bytes({0, 0});  // not used: the mesh's OFFSET is 2
  for (const float x : {0.f, 1.f, 2.f}) floats({x, 0, 0}), number(/*white*/ ~0u);
  for (const std::uint16_t index : {0, 2, 1}) number(index);
  number(meshData);

  const auto model = loadModel(fileWith(file));
  ASSERT_TRUE(model);
  const TriMesh3D& mesh = *model->mesh("leaf");
  EXPECT_EQ(mesh.name_hash, 77u);
  EXPECT_EQ(mesh.default_xform.pos, (Vector3{1, 2, 3}));
  EXPECT_THAT(Matrix4::TransformPoint(mesh.default_local_tm, {1, 1, 0}), Near(1 - 2 * 1, 2 - 1, 3))
      << "the mesh should be stretched, mirrored and then moved";
  EXPECT_EQ(mesh.bs_os, (BoundingSphere3D{4, {0, 0, 5}}));
  EXPECT_EQ(mesh.aabb_os.maxs, (Vector3{1, 0, 0}));
  const std::size_t vertexSize = 16, indexSize = 2;
  EXPECT_EQ(mesh.vbuff->lock(0, 3 * vertexSize)[vertexSize + 3], std::byte(0x3F))
      << "the second vertex is at x = 1, a float with the bytes 00 00 80 3F";
  ASSERT_EQ(mesh.chunks->size(), 1u);
  EXPECT_EQ(mesh.chunks->front()->ibuffer_block->buffer().lock(0, 3 * indexSize)[indexSize], std::byte(2))
      << "the second index";
  const auto& material = dynamic_cast<const StandartMaterial&>(*model->materials->front());
  EXPECT_EQ(material.name, "green");
  EXPECT_TRUE(material.twosided);
  EXPECT_EQ(material.params.diffuse, (Vector3{0, 1, 0}));
  EXPECT_EQ(material.params.specular_power, 40);
}

// A cube of 24 vertices and 36 indices, whose edges have a length of 1
const std::string cube = R"(<FACECHUNK><box/></FACECHUNK>)";
std::string rigidModel(const std::string& content) {
  return "<MODEL><RIGIDMODEL>" + content + "</RIGIDMODEL></MODEL>";
}

// Mesh "a" is a cube of 24 vertices and 36 indices, and "b" consists of two. The third mesh shows the
// triangles of "b" (CACHE="1") at another place. Each mesh is placed relative to its parent. The triangles of
// a cube are a chunk, whose indices begin at `first()` in a buffer for all meshes.
TEST_F(ModelLoaderTest, meshesOfAModelShareTheirBuffers) {
  const auto model = loadModel(rigidModel(R"(
    <MESH NAME="a">)" + cube + R"(<INITTM POS="1 0 0"/></MESH>
    <MESH NAME="b" PARENT="a">)" + cube + cube +
                                          R"(<INITTM POS="0 1 0"/></MESH>
    <MESH NAME="copy" PARENT="b" CACHE="1"></MESH>)"));
  const auto &a = *model->mesh("a"), &b = *model->mesh("b"), &copy = *model->mesh("copy");
  EXPECT_EQ(a.vbuff, b.vbuff);
  EXPECT_EQ(a.vbuff->elementsNumber(), 3 * 24u);
  EXPECT_TRUE(copy.shares_earlier_mesh);
  const auto &secondCubeOfB = *(*b.chunks)[1], &secondCubeOfCopy = *(*copy.chunks)[1];
  EXPECT_EQ(secondCubeOfCopy.indices(), secondCubeOfB.indices());
  EXPECT_EQ(secondCubeOfB.indices()->first(), 2 * 36u) << "after the indices of two other cubes";
  EXPECT_EQ(&secondCubeOfB.indices()->buffer(), &a.chunks->front()->indices()->buffer())
      << "both meshes should use the same index buffer";

  model->update(0);
  EXPECT_THAT(copy.tm.extractTranslation(), Near(1, 1, 0)) << "the copy is where its parent b is";
  EXPECT_EQ(b.aabb_ws().maxs, (Vector3{1 + 0.5, 1 + 0.5, 0.5})) << "a corner of the cube around (1, 1, 0)";
  EXPECT_EQ(context.numResources(), 2u) << "a buffer for all vertices, and one for all indices";
}

// Mesh "a" has 10 x 10 vertices, and "b" has 10 x 5, of which the first is at x = 7.
TEST_F(ModelLoaderTest, verticesOfAMeshFollowThoseOfThePreviousMesh) {
  const auto sheets = loadModel(rigidModel(R"(
    <MESH NAME="a"><FACECHUNK><sheet across="1 0 0" down="0 1 0" cells="9 9"/></FACECHUNK></MESH>
    <MESH NAME="b"><FACECHUNK><sheet corner="7 0 0" across="1 0 0" down="0 1 0" cells="9 4"/></FACECHUNK></MESH>)"));
  const auto vertices = sheets->mesh("b")->vbuff;
  ASSERT_EQ(vertices->elementsNumber(), 100u + 50u);
  const std::size_t vertexSize = 32;
  float x = 0;
  std::memcpy(&x, vertices->lock(100 * vertexSize, sizeof x).data(), sizeof x);
  EXPECT_EQ(x, 7);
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

// The file contains a skin and the mesh "hat". Both have a buffer for vertices and one for indices.
TEST_F(WormTest, modelsOfTheSameFileShareTheirBuffers) {
  EXPECT_EQ(context.numResources(), 2 * 2u) << "the copy should have no buffers of its own";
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
    EXPECT_THAT(model->bone("head")->skin_tm, SameMatrix(Matrix4().setIdentity()))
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
    EXPECT_EQ(model->skinnedBones.nodeList().size(), 2u);
    EXPECT_EQ(model->bone("hat"), nullptr) << "the hat is a mesh";
  }
  EXPECT_THROW(original->allNodes.push(*original->bone("tail")), runtime::AssertionError)
      << "the list of a loaded model accepts no more nodes";
}

// The tail carries the whole worm. Its eye is at (0, 3, 1).
TEST_F(WormTest, movingABoneOfOneModelDoesNotMoveItsCopy) {
  original->bone("tail")->default_local_tm = Matrix4().setIdentity().setTranslation(0, 5, 0);
  original->update(0);
  copy->update(0);
  EXPECT_THAT(original->dummy("eye")->tm.extractTranslation(), Near(0, 3 + 5, 1));
  EXPECT_THAT(copy->dummy("eye")->tm.extractTranslation(), Near(0, 3, 1));
}

// Shaders get three rows of four numbers for each bone. The last number of a row is the bone's movement along
// x, y or z. The tail is the first bone.
TEST_F(WormTest, boneTransformsAreWrittenForShaders) {
  original->bone("tail")->default_local_tm = Matrix4().setIdentity().setTranslation(0, 5, 0);
  original->update(0);
  const std::size_t start = 8;  // the caller chooses where the first bone is written
  const std::size_t numbersOfABone = 3 * 4;
  std::vector<float> transforms(start + 3 * numbersOfABone);
  original->extractBoneTransforms(transforms, start);
  const std::size_t secondRowOfTail = start + 4;
  EXPECT_THAT(std::span(transforms).subspan(secondRowOfTail, 4), ElementsAre(0, 1, 0, 5)) << "y + 5";
}

struct Technique : IRenderEffectSelector {
  IRenderEffect& select(const Material&) override { throw std::logic_error("nothing is drawn"); }
  std::uint32_t flags() const override { return 0; }
  void init() override {}
  void dispose() override {}
};

// The property "shader" names a rendering technique. Here, the technique "gold" is registered twice.
TEST_F(ModelLoaderTest, propertiesOfAMeshChooseItsTechnique) {
  const auto newTechnique = std::make_shared<Technique>();
  cache.techniques.Register("gold", std::make_shared<Technique>());
  cache.techniques.Register("gold", newTechnique);
  const File file = packModel(rigidModel(R"(<MESH NAME="a"><CUSTOMPROPERTIES>
      <CUSTOMPROPERTY NAME="shader" UTF8VALUE="gold"/><CUSTOMPROPERTY NAME="shader_params" UTF8VALUE="1 2"/>
    </CUSTOMPROPERTIES></MESH>)"));
  const auto loaded = loadModel(file), copy = loadModel(file);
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
  const std::string emptyArchive = "PK\5\6" + std::string(18, '\0');
  PackageManager textures(application, {{"textures", {PackageManager::Bytes{emptyArchive}}}});
  bool isLoaded = false;
  textures.Require({"textures"}, [&](bool success) { isLoaded = success; });
  ASSERT_TRUE(isLoaded);
  AssetCache cacheWithTextures(clock, context, textures, application.log);
  const auto model = cacheWithTextures.ModelInstance(packModel(modelWithMaterials), {"textures"});

  ASSERT_EQ(model->materials->size(), 2u);
  const auto first = std::dynamic_pointer_cast<StandartMaterial>((*model->materials)[0]),
             second = std::dynamic_pointer_cast<StandartMaterial>((*model->materials)[1]);
  EXPECT_EQ(first->params.specular_power, 40) << "the glossiness, not the file's power of 5";
  EXPECT_EQ(second->params.specular_power, 0) << "a power of 0 should replace the glossiness";
  const Sampler& normalMap = first->bump;
  EXPECT_FALSE(normalMap.valid()) << "its texture is missing";
  EXPECT_EQ(normalMap.channel, 1u) << "any channel except 0 is the second one";
  EXPECT_EQ(normalMap.uvtrans_col1, (Vector3{2, 0, 0.5})) << "u is doubled and moved by 0.5";
  EXPECT_EQ(first->submaterials.at(0)->name, "part");
  EXPECT_EQ(first->submaterials.at(0)->parent, first.get());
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
  const std::pair<std::string, const char*> cases[] = {
      {"<MODEL/>", "no model"},
      {rigidModel("<RIGIDMODEL/>"), "two models"},
      {rigidModel(mesh("NAME='a' PARENT='b'")), "cannot find parent node b for mesh a"},
      {rigidModel("<DUMMY NAME='a'/><DUMMY NAME='b' PARENT='a'/>"), "cannot find parent node a for dummy b"},
      {rigidModel(mesh("NAME='a'") + mesh("NAME='a'")), "two meshes with the same name found: a"},
      {rigidModel(mesh("VERTEXSIZE='31'")), "valid vertex size 31 while should be 32"},
      {rigidModel("<MESH VERTEXFORMAT='XYZ_NORMAL_TEX1'/><MESH VERTEXFORMAT='XYZ_DIFFUSE'/>"), "differ"},
      {rigidModel(mesh("CACHE='0'")), "isn't there"},  // there is no earlier mesh
      // The earlier mesh has only one chunk, and 36 indices.
      {rigidModel(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK/><FACECHUNK/>")), "isn't there"},
      {rigidModel(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK NUMINDICES='39'/>")),
       "longer than"},
      // The data of a mesh begin before the file, or end after it.
      {rigidModel(mesh("OFFSET='-1'")), "outside its file"},
      {rigidModel(mesh("NUMVERTICES='100000000'")), "outside its file"},
      {rigidModel(mesh("NAME='a'") +
                  mesh("NAME='b' OFFSET='0' NUMVERTICES='24'", "<FACECHUNK OFFSET='0' NUMINDICES='1000'/>")),
       "outside its file"},
      {rigidModel(mesh("NUMVERTICES='23'")), "an index has no vertex"},
      {rigidModel("<SPLINE KNOTS='0 0 0, 1 1 1' OFFSET='0'/>"), "don't follow"},  // knots elsewhere
      {rigidModel("<SPLINE KNOTS='0 0 0'/>"), "ASSERT"},                          // a single knot
      {rigidModel("<BONE/>"), "ASSERT"},                                          // outside a skinned model
      {rigidModel("<FACECHUNK/>"), "ASSERT"},                                     // outside a mesh
      {rigidModel("<MATERIAL><MATERIALPROPERTY HASH='7'/></MATERIAL>"), "unknown material property: 7"},
      {rigidModel("<MATERIAL><SAMPLER TYPE='7'/></MATERIAL>"), "unknown sampler type: 7"},
      {rigidModel("<MATERIAL TYPE='Other'/>"), "ASSERT"},  // an unknown type
      {rigidModel("<MESH NAME='m'><CUSTOMPROPERTY NAME='a'/><CUSTOMPROPERTY NAME='a'/></MESH>"),
       "custom property a defined twice for node m"},
      {skinWithBones("1: 1"), "a bone that isn't there"},  // there is only one bone
      {skinWithBones("2: 0"), "a bone group is broken"},   // two bones, but only one is named
  };
  for (const auto& [text, error] : cases) EXPECT_THAT(errorOfLoading(text), HasSubstr(error)) << text;

  std::string unknownTag = *packModel(worm);
  const char skinnedModelTag = 3;
  unknownTag[unknownTag.find(skinnedModelTag, 4)] = 30;
  EXPECT_THAT(errorOf([&] { loadModel(fileWith(unknownTag)); }), HasSubstr("unknown tag encountered: 30"));
}

TEST_F(ModelLoaderTest, truncatedModelsAreRejected) {
  const File good = packModel(worm);
  for (std::size_t size = 0; size < good->size(); size += 3)
    EXPECT_THROW(loadModel(fileWith(good->substr(0, size))), std::exception) << "only " << size << " bytes";
}

}  // namespace
}  // namespace models
