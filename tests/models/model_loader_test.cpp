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
  bytes({1, 2}), text(1, "today"), text(4, "");  // MODEL with DATE and SCENEFILENAME
  bytes({2, 1}), text(3, "leaf");                // RIGIDMODEL with FILENAME
  // MESH with NAME, HASH, ID, OFFSET, PARENT, NUMVERTICES, VERTEXSIZE, VERTEXFORMAT and CACHE
  bytes({4, 9}), text(2, "leaf"), integer(43, 77), integer(21, 0), integer(22, 2), text(16, "");
  integer(5, 3), integer(6, 16), text(7, "XYZ_DIFFUSE"), integer(31, -1);
  bytes({5, 9}), integer(38, 0), integer(8, 0), integer(9, 3), integer(22, 50), text(10, "");  // FACECHUNK
  integer(11, 0), integer(5, 3), integer(39, 0), integer(31, -1), bytes({255});
  bytes({6, 1, 99}), floats({1, 2, 3, 0, 0, 0, 1, 2, 0, 0, 0, 1, 0, 0, 0, 1, -1}), bytes({255});  // INITTM
  bytes({7, 2, 23}), floats({0, 0, 5}), bytes({24}), floats({4}), bytes({255});            // BOUNDINGSPHERE
  bytes({8, 2, 29}), floats({-1, 0, 0}), bytes({30}), floats({1, 0, 0}), bytes({255});     // AABB
  bytes({255, 255, 22, 1}), integer(13, 1);                                                // MATERIALLIST
  bytes({23, 4}), integer(37, 0), text(2, "green"), text(38, "Standart"), integer(36, 1);  // MATERIAL
  bytes({25, 2}), integer(43, 0x546E2A3D), bytes({17}), floats({0, 1, 0}), bytes({255});   // DIFFUSE
  bytes({25, 2}), integer(43, 0x464DEA0B), bytes({18}), floats({40}), bytes({255});        // GLOSSINESSLEVEL
  bytes({255, 255, 255});
  const auto region = static_cast<std::uint32_t>(file.size());
  bytes({0, 0});
  for (const float x : {0.f, 1.f, 2.f}) floats({x, 0, 0}), number(~0u);
  for (const std::uint16_t index : {0, 2, 1}) number(index);
  number(region);

  const auto model = loadModel(fileWith(file));
  ASSERT_TRUE(model);
  const TriMesh3D& mesh = *model->mesh("leaf");
  EXPECT_EQ(mesh.name_hash, 77u);
  EXPECT_EQ(mesh.default_xform.pos, (Vector3{1, 2, 3}));
  EXPECT_THAT(Matrix4::TransformPoint(mesh.default_local_tm, {1, 1, 0}), Near(-1, 1, 3));
  EXPECT_EQ(mesh.bs_os, (BoundingSphere3D{4, {0, 0, 5}}));
  EXPECT_EQ(mesh.aabb_os.maxs, (Vector3{1, 0, 0}));
  EXPECT_EQ(mesh.vbuff->lock(0, 48)[16 + 3], std::byte(0x3F)) << "the second vertex is at 1";
  ASSERT_EQ(mesh.chunks->size(), 1u);
  EXPECT_EQ(mesh.chunks->front()->ibuffer_block->buffer().lock(0, 6)[2], std::byte(2));
  const auto& material = dynamic_cast<const StandartMaterial&>(*model->materials->front());
  EXPECT_EQ(material.name, "green");
  EXPECT_TRUE(material.twosided);
  EXPECT_EQ(material.params.diffuse, (Vector3{0, 1, 0}));
  EXPECT_EQ(material.params.specular_power, 40);
}

// A cube of 24 vertices and 36 indices
const std::string cube = R"(<FACECHUNK><box/></FACECHUNK>)";
std::string rigid(const std::string& content) {
  return "<MODEL><RIGIDMODEL>" + content + "</RIGIDMODEL></MODEL>";
}

TEST_F(ModelLoaderTest, meshesOfAModelShareTheirBuffers) {
  const auto model = loadModel(rigid(R"(
    <MESH NAME="a">)" + cube + R"(<INITTM POS="1 0 0"/></MESH>
    <MESH NAME="b" PARENT="a">)" + cube +
                                     cube +
                                     R"(<INITTM POS="0 1 0"/></MESH>
    <MESH NAME="again" PARENT="b" CACHE="1"></MESH>)"));
  const auto &a = *model->mesh("a"), &b = *model->mesh("b"), &again = *model->mesh("again");
  EXPECT_EQ(a.vbuff, b.vbuff);
  EXPECT_EQ(a.vbuff->elementsNumber(), 72u);
  EXPECT_TRUE(again.shares_earlier_mesh);
  EXPECT_EQ((*again.chunks)[1]->indices(), (*b.chunks)[1]->indices());
  EXPECT_EQ((*b.chunks)[1]->indices()->first(), 72u);
  EXPECT_EQ(&(*b.chunks)[1]->indices()->buffer(), &a.chunks->front()->indices()->buffer());
  model->update(0);
  EXPECT_THAT(again.tm.extractTranslation(), Near(1, 1, 0));
  EXPECT_EQ(b.aabb_ws().maxs, (Vector3{1.5, 1.5, 0.5}));
  EXPECT_EQ(context.numResources(), 2u);

  // 150 vertices in two meshes, with 32 bytes each
  const auto sheets = loadModel(rigid(R"(
    <MESH NAME="a"><FACECHUNK><sheet across="1 0 0" down="0 1 0" cells="9 9"/></FACECHUNK></MESH>
    <MESH NAME="b"><FACECHUNK><sheet corner="7 0 0" across="1 0 0" down="0 1 0" cells="9 4"/></FACECHUNK></MESH>)"));
  const auto vertices = sheets->mesh("b")->vbuff;
  ASSERT_EQ(vertices->elementsNumber(), 150u);
  float x = 0;
  std::memcpy(&x, vertices->lock(3200, 4).data(), 4);
  EXPECT_EQ(x, 7);
}

const std::string worm = R"(<MODEL>
  <SKINNEDMODEL VERTEXFORMAT="XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0">
    <FACECHUNK><rings bones="tail middle" tip="0 1 0" radii="0:1 2:1" sides="4"/></FACECHUNK>
    <BONES><BONE NAME="tail"/><BONE NAME="middle" PARENT="tail"><INITTM POS="0 1 0" ANGLES="0 0 90"/></BONE>
      <BONE NAME="head" PARENT="middle"><INITTM POS="1 0 0"/></BONE></BONES>
    <LINKEDMESHES><MESH NAME="hat" PARENT="head"><FACECHUNK><box/></FACECHUNK><INITTM POS="1 0 0"/></MESH></LINKEDMESHES>
    <DUMMIES><DUMMY NAME="eye" PARENT="hat"><INITTM POS="0 0 1"/></DUMMY></DUMMIES>
    <SPLINES><SPLINE NAME="gaze" PARENT="eye" KNOTS="0 0 0, 0 0 9"/></SPLINES>
  </SKINNEDMODEL></MODEL>)";

TEST_F(ModelLoaderTest, modelNodesFollowTheirBones) {
  const File file = packModel(worm);
  const auto first = loadModel<SkinnedModel3D>(file), second = loadModel<SkinnedModel3D>(file);
  EXPECT_EQ(context.numResources(), 4u) << "vertices and indices, of the skin and of the others";
  EXPECT_EQ(second->mesh->vbuff, first->mesh->vbuff);
  for (const auto& model : {first, second}) {
    model->update(0);
    EXPECT_THAT(model->spline("gaze")->evalPosition(1, SplineCurve3D::world_space), Near(0, 3, 10))
        << "upwards, as the middle is turned";
    EXPECT_THAT(model->spline("gaze")->evalTangent(1, SplineCurve3D::world_space), Near(0, 0, 1));
    EXPECT_THAT(model->bone("head")->skin_tm, SameMatrix(Matrix4().setIdentity())) << "nothing has moved";
    std::vector<std::string> names;
    for (const Node3D* node : model->allNodes.nodeList()) names.push_back(node->name);
    EXPECT_THAT(names, ElementsAre("tail", "middle", "head", "hat", "eye", "gaze"));
    EXPECT_EQ(model->skinnedBones.nodeList().size(), 2u);
    EXPECT_EQ(model->bone("hat"), nullptr);
  }
  EXPECT_THROW(first->allNodes.push(*first->bone("tail")), runtime::AssertionError);

  const Matrix4 lifted = Matrix4().setIdentity().setTranslation(0, 5, 0);
  first->bone("tail")->default_local_tm = lifted;
  first->update(0);
  second->update(0);
  EXPECT_THAT(first->dummy("eye")->tm.extractTranslation(), Near(0, 8, 1));
  EXPECT_THAT(second->dummy("eye")->tm.extractTranslation(), Near(0, 3, 1));
  std::vector<float> transforms(8 + 36);
  first->extractBoneTransforms(transforms, 8);
  EXPECT_THAT(std::span(transforms).subspan(12, 4), ElementsAre(0, 1, 0, 5));
}

struct Technique : IRenderEffectSelector {
  IRenderEffect& select(const Material&) override { throw std::logic_error("nothing is drawn"); }
  std::uint32_t flags() const override { return 0; }
  void init() override {}
  void dispose() override {}
};

TEST_F(ModelLoaderTest, modelPropertiesAndMaterialsAreRead) {
  const auto technique = std::make_shared<Technique>();
  cache.techniques.Register("gold", std::make_shared<Technique>());
  cache.techniques.Register("gold", technique);
  const File file = packModel(R"(<MODEL><RIGIDMODEL><MESH NAME="a"><CUSTOMPROPERTIES>
      <CUSTOMPROPERTY NAME="shader" UTF8VALUE="gold"/><CUSTOMPROPERTY NAME="shader_params" UTF8VALUE="1 2"/>
    </CUSTOMPROPERTIES></MESH></RIGIDMODEL>
    <MATERIALLIST><MATERIAL NAME="whole"><SUBMATERIAL NAME="part">
          <MATERIALPROPERTY HASH="OPACITY" FLOATVALUE="0.5"/></SUBMATERIAL>
        <MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/><MATERIALPROPERTY HASH="SPECULARPOWER" FLOATVALUE="5"/>
        <SAMPLER TYPE="NORMAL" FILENAME="nowhere" MAPCHANNEL="-1"><UVTRANSFORM MATRIX="2 0 0 0.5  0 3 0 0  0 0 1 0"/></SAMPLER>
      </MATERIAL><MATERIAL><MATERIALPROPERTY HASH="GLOSSINESSLEVEL" FLOATVALUE="40"/>
        <MATERIALPROPERTY HASH="SPECULARPOWER" FLOATVALUE="0"/></MATERIAL></MATERIALLIST></MODEL>)");
  EXPECT_THAT(errorOf([&] { loadModel(file); }), HasSubstr("texture source packages are not specified"));
  EXPECT_THAT(errorOf([&] { loadModel(file, {"empty"}); }), HasSubstr("package was not loaded"));
  bool loaded = false;
  const std::string archive = "PK\5\6" + std::string(18, '\0');
  PackageManager others(application, {{"none", {PackageManager::Bytes{archive}}}});
  others.Require({"none"}, [&](bool success) { loaded = success; });
  ASSERT_TRUE(loaded);
  AssetCache another(clock, context, others, application.log);
  another.techniques = cache.techniques;
  const auto first = another.ModelInstance(file, {"none"}), second = another.ModelInstance(file, {"none"});
  for (const auto& model : {first, second}) {
    const TriMesh3D& mesh = model->meshes[0];
    EXPECT_EQ(mesh.custom_shader, technique);
    EXPECT_EQ(mesh.custom_shader_params->raw, "1 2");
    EXPECT_THAT(*mesh.defined_props, ElementsAre(Pair("shader", "gold"), Pair("shader_params", "1 2")));
  }
  ASSERT_EQ(first->materials->size(), 2u);
  const auto material = [&](int i) {
    return std::dynamic_pointer_cast<StandartMaterial>((*first->materials)[i]);
  };
  EXPECT_EQ(material(0)->params.specular_power, 40);
  EXPECT_EQ(material(1)->params.specular_power, 0);
  EXPECT_FALSE(material(0)->bump.valid());
  EXPECT_EQ(material(0)->bump.channel, 1u);
  EXPECT_EQ(material(0)->bump.uvtrans_col1, (Vector3{2, 0, 0.5}));
  EXPECT_EQ(material(0)->submaterials.at(0)->name, "part");
  EXPECT_EQ(material(0)->submaterials.at(0)->parent, material(0).get());
}

TEST_F(ModelLoaderTest, brokenModelsAreRejected) {
  const auto mesh = [](const std::string& attributes, const std::string& content = cube) {
    return "<MESH " + attributes + ">" + content + "</MESH>";
  };
  const auto skinned = [](const std::string& group) {
    return R"(<MODEL><SKINNEDMODEL VERTEXFORMAT="XYZ_DIFFUSE"><FACECHUNK BONEGROUP=")" + group +
           R"("/><BONES><BONE NAME="a"/></BONES><LINKEDMESHES/></SKINNEDMODEL></MODEL>)";
  };
  const std::pair<std::string, const char*> cases[] = {
      {"<MODEL/>", "no model"},
      {rigid("<RIGIDMODEL/>"), "two models"},
      {rigid(mesh("NAME='a' PARENT='b'")), "cannot find parent node b for mesh a"},
      {rigid("<DUMMY NAME='a'/><DUMMY NAME='b' PARENT='a'/>"), "cannot find parent node a for dummy b"},
      {rigid(mesh("NAME='a'") + mesh("NAME='a'")), "two meshes with the same name found: a"},
      {rigid(mesh("VERTEXSIZE='31'")), "valid vertex size 31 while should be 32"},
      {rigid("<MESH VERTEXFORMAT='XYZ_NORMAL_TEX1'/><MESH VERTEXFORMAT='XYZ_DIFFUSE'/>"), "differ"},
      {rigid(mesh("CACHE='0'")), "isn't there"},
      {rigid(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK/><FACECHUNK/>")), "isn't there"},
      {rigid(mesh("NAME='a'") + mesh("NAME='b' CACHE='0'", "<FACECHUNK NUMINDICES='39'/>")), "longer than"},
      {rigid(mesh("OFFSET='-1'")), "outside its file"},
      {rigid(mesh("NUMVERTICES='100000000'")), "outside its file"},
      {rigid(mesh("NAME='a'") +
             mesh("NAME='b' OFFSET='0' NUMVERTICES='24'", "<FACECHUNK OFFSET='0' NUMINDICES='1000'/>")),
       "outside its file"},
      {rigid(mesh("NUMVERTICES='23'")), "an index has no vertex"},
      {rigid("<SPLINE KNOTS='0 0 0, 1 1 1' OFFSET='0'/>"), "don't follow"},
      {rigid("<SPLINE KNOTS='0 0 0'/>"), "ASSERT"},
      {rigid("<BONE/>"), "ASSERT"},
      {rigid("<FACECHUNK/>"), "ASSERT"},
      {rigid("<MATERIAL><MATERIALPROPERTY HASH='7'/></MATERIAL>"), "unknown material property: 7"},
      {rigid("<MATERIAL><SAMPLER TYPE='7'/></MATERIAL>"), "unknown sampler type: 7"},
      {rigid("<MATERIAL TYPE='Other'/>"), "ASSERT"},
      {rigid("<MESH NAME='m'><CUSTOMPROPERTY NAME='a'/><CUSTOMPROPERTY NAME='a'/></MESH>"),
       "custom property a defined twice for node m"},
      {skinned("1: 1"), "a bone that isn't there"},
      {skinned("2: 0"), "a bone group is broken"},
  };
  for (const auto& [text, error] : cases) EXPECT_THAT(errorOfLoading(text), HasSubstr(error)) << text;

  const File good = packModel(worm);
  for (std::size_t size = 0; size < good->size(); size += 3)
    EXPECT_THROW(loadModel(fileWith(good->substr(0, size))), std::exception) << size;
  std::string strange = *good;
  strange[strange.find('\3', 4)] = 30;
  EXPECT_THAT(errorOf([&] { loadModel(fileWith(strange)); }), HasSubstr("unknown tag encountered: 30"));
}

}  // namespace
}  // namespace models
