#include "models/model_loader.h"

#include <algorithm>
#include <sstream>

#include "gpu/managed_context.h"
#include "runtime/bytes.h"
#include "runtime/log.h"

namespace models {

namespace {

using runtime::ByteReader;

// The value of ATTRIB_CACHE for a mesh or chunk that has its own data, instead of using that of an earlier
// mesh
constexpr int no_earlier_mesh = -1;

// Parses the indices of bones, after their number, such as "3: 0 4 7".
std::vector<std::uint32_t> parseBoneGroup(const std::string& text) {
  if (text.empty()) return {};
  std::istringstream words(text);
  std::size_t count = 0;
  char colon = 0;
  words >> count >> colon;
  std::vector<std::uint32_t> bones;
  std::uint32_t bone = 0;
  while (words >> bone) bones.push_back(bone);
  ASSERT(colon == ':' && bones.size() == count, "a bone group is broken");
  return bones;
}

const gpu::VertexDeclaration& findVertexFormat(const std::string& name) {
  const gpu::VertexDeclaration* declaration = gpu::KnownVertexDeclarations::find(name);
  ASSERT(declaration, ("unknown vertex format: " + name).c_str());
  return *declaration;
}

// Throws if a file's vertices don't have the size of their format.
void checkVertexSize(const gpu::VertexDeclaration& format, std::int32_t size_in_file) {
  const std::size_t expected_size = format.vertexSizeInBytes();
  if (static_cast<std::size_t>(size_in_file) == expected_size) return;
  const std::string message = "valid vertex size " + std::to_string(size_in_file) + " while should be " +
                              std::to_string(expected_size);
  ASSERT(false, message.c_str());
}

}  // namespace

// A file

ModelLoader::ModelLoader(const Services& services, std::string_view mesh_data,
                         const std::vector<std::string>& texture_packages)
    : services_(services),
      buffers_(services.context, services.blocks, mesh_data),
      materials_(*this, {.context = services.context,
                         .packages = services.packages,
                         .package_names = texture_packages,
                         .log = services.log}) {}

Model3DPtr ModelLoader::loadFromMemory(const Services& services, std::string_view file,
                                       const std::vector<std::string>& texture_packages) {
  // The file ends with the raw vertices and indices, and then their offset.
  constexpr std::size_t offset_size = 4;
  const std::size_t end = file.size() - std::min(file.size(), offset_size);  // 0 if the file is too short
  const std::size_t mesh_data_offset = ByteReader(file.substr(end)).read<std::uint32_t>();
  ASSERT(mesh_data_offset <= end, "a model's vertices lie outside its file");
  const std::string_view elements = file.substr(0, mesh_data_offset);
  const std::string_view mesh_data = file.substr(mesh_data_offset, end - mesh_data_offset);

  ModelLoader loader(services, mesh_data, texture_packages);
  loader.parse(elements);  // calls `onScopeOpened` and `onScopeClosed` for each element
  ASSERT(loader.model_ && !loader.curr_model, "a file holds no model");
  loader.model_->materials = std::make_shared<const MaterialLoader::Materials>(loader.materials_.takeAll());
  return loader.model_;
}

// Called at the beginning of each element. Reads its attributes.
void ModelLoader::onScopeOpened(Tag tag, Tag) {
  switch (tag) {
    case TAG_MODEL:
      verifyAttributesNumber(2);
      skipString(ATTRIB_DATE);
      skipString(ATTRIB_SCENEFILENAME);
      return;
    case TAG_RIGIDMODEL:
      return openRigidModel();
    case TAG_SKINNEDMODEL:
      return openSkinnedModel();
    case TAG_MESH:
      return openMesh();
    case TAG_FACECHUNK:
      return openFaceChunk();
    case TAG_INITTM:
      verifyAttributesNumber(1);
      curr_xform = readXForm();  // the default pose of its node
      return;
    case TAG_BOUNDINGSPHERE:
    case TAG_AABB:
    case TAG_OBB:
      return readBounds(tag);
    case TAG_CUSTOMPROPERTY:
      return openCustomProperty();
    case TAG_OFFSETTM:
      ASSERT(dynamic_cast<Bone3D*>(curr_node));
      [[fallthrough]];
    case TAG_INITSKINTM:
    case TAG_TM:
    case TAG_UVTRANSFORM:
      verifyAttributesNumber(1);
      curr_tm = readRawMatrix();  // used at the end of its bone or sampler
      return;
    case TAG_BONE:
      return openBone();
    case TAG_LINKEDMESHES:
      verifyAttributesNumber(0);
      return buffers_.finalizeCommonIndexBlock();  // for the skin, which comes before all meshes
    case TAG_CUSTOMPROPERTIES:
    case TAG_DUMMIES:
    case TAG_SPLINES:
      return verifyAttributesNumber(0);
    case TAG_BONES:
    case TAG_MATERIALLIST:
      verifyAttributesNumber(1);
      skipInteger(ATTRIB_COUNT);
      return;
    case TAG_DUMMY:
      return openDummy();
    case TAG_SPLINE:
      return openSpline();
    case TAG_MATERIAL:
      return materials_.openMaterial();
    case TAG_SUBMATERIAL:
      return materials_.openSubmaterial();
    case TAG_MATERIALPROPERTY:
      return materials_.openMaterialProperty();
    case TAG_SAMPLER:
      return materials_.openSampler();
    case TAG_STATISTICS:
      verifyAttributesNumber(1);
      skipString(ATTRIB_UTF8VALUE);
      return;
    default:
      ASSERT(false, ("unknown tag encountered: " + std::to_string(tag)).c_str());
  }
}

// Called at the end of each element, after those that it contains.
void ModelLoader::onScopeClosed(Tag tag) {
  switch (tag) {
    case TAG_RIGIDMODEL:
    case TAG_SKINNEDMODEL:
      return closeModel();
    case TAG_MESH:
      return closeMesh();
    case TAG_BONE:
      return closeBone();
    case TAG_DUMMY:
      return addOpenedNode(model().dummies, /*kind=*/"dummies");
    case TAG_SPLINE:
      return addOpenedNode(model().splines, /*kind=*/"splines");
    case TAG_MATERIAL:
      return materials_.closeMaterial();
    case TAG_SUBMATERIAL:
      return materials_.closeSubmaterial();
    case TAG_SAMPLER:
      return materials_.closeSampler(curr_tm);  // the last matrix in the sampler's element
    default:
      return;
  }
}

// The model itself

Model3D& ModelLoader::model() const {
  ASSERT(curr_model, "a node lies outside the model");
  return *curr_model;
}

void ModelLoader::openRigidModel() {
  ASSERT(!model_, "a file holds two models");
  verifyAttributesNumber(1);
  skipString(ATTRIB_FILENAME);
  model_ = std::make_shared<RigidModel3D>(services_.clock);
  curr_model = model_.get();
}

// Called at the beginning of a skinned model's element. Its attributes describe the skin, and are read in the
// order in which the file contains them.
void ModelLoader::openSkinnedModel() {
  ASSERT(!model_, "a file holds two models");
  verifyAttributesNumber(7);
  skipString(ATTRIB_NAME);
  skipString(ATTRIB_FILENAME);
  const std::string parent = readString(ATTRIB_PARENT);
  ASSERT(parent.empty());  // the skin isn't attached to another node
  const auto num_vertices = static_cast<std::uint32_t>(readInteger(ATTRIB_NUMVERTICES));
  skipInteger(ATTRIB_VERTEXSIZE);  // follows from the vertex format
  const std::string format = readString(ATTRIB_VERTEXFORMAT);
  const gpu::VertexDeclaration& declaration = findVertexFormat(format);
  const std::int32_t earlier_mesh = readInteger(ATTRIB_CACHE);
  // A mesh can share the vertices of an earlier one, but the skin can't.
  ASSERT(earlier_mesh == no_earlier_mesh);

  auto skin = std::make_unique<TriMesh3D>(services_.clock);
  skin->vbuff = buffers_.createSkinBuffer(declaration, num_vertices);
  curr_node = skin.get();  // the next triangles belong to the skin, which the model keeps alive

  const auto skinned_model = std::make_shared<SkinnedModel3D>(services_.clock);
  skinned_model->mesh = std::move(skin);
  model_ = skinned_model;
  curr_model = skinned_model.get();
}

// Throws if the skin follows a bone that the model doesn't have.
static void checkBoneGroups(const SkinnedModel3D& model) {
  for (const auto& chunk : *model.mesh->chunks) {
    for (const std::uint32_t bone : chunk->bonegroup) {
      ASSERT(bone < model.bones.size(), "a bone group names a bone that isn't there");
    }
  }
}

// Called after all nodes of the model have been read.
void ModelLoader::closeModel() {
  const MeshBuffers::VertexBufferPtr vertices = buffers_.createVertexBuffer();
  for (const auto& mesh : model().meshes) mesh->vbuff = vertices;  // the skin isn't one of them
  buffers_.finalizeCommonIndexBlock();

  if (const SkinnedModel3D* skinned = skinnedModel()) checkBoneGroups(*skinned);
  model().fillNodeSets();
  model().allNodes.seal();  // accepts no more nodes, unlike that of the model's copies
  curr_model = nullptr;
  curr_node = nullptr;
}

// Nodes

// Begins to read a node. `more` is passed to its constructor.
template <class Node, class... More>
Node& ModelLoader::openNode(More&... more) {
  model();  // throws if the node isn't part of a model
  auto node = std::make_unique<Node>(more...);
  Node& opened = *node;
  opened.name = readString(ATTRIB_NAME);
  opened.name_hash = static_cast<std::uint32_t>(readInteger(ATTRIB_HASH));
  opened_node_ = std::move(node);
  curr_node = &opened;
  return opened;
}

// Called at the end of a node's element. Adds the node to one of the model's lists, such as `meshes`. `kind`
// is for the error message.
template <class Node>
void ModelLoader::addOpenedNode(NodeList<Node>& nodes, const char* kind) {
  auto* opened = dynamic_cast<Node*>(opened_node_.get());
  ASSERT(opened);  // null if a broken file nests nodes
  opened_node_.release();
  std::unique_ptr<Node> node(opened);  // owns the node now, with its own type
  curr_node = nullptr;                 // triangles and properties that follow don't belong to this node
  node->setDefault(curr_xform);
  const std::string name = node->name;
  const bool is_name_new = nodes.add(std::move(node));
  ASSERT(is_name_new, ("two " + std::string(kind) + " with the same name found: " + name).c_str());
}

// Returns null for an unknown name.
Node3D* ModelLoader::findBoneOrMesh(const std::string& name) const {
  if (const SkinnedModel3D* skinned = skinnedModel()) {
    if (Node3D* bone = skinned->bones.find(name)) return bone;
  }
  return model().meshes.find(name);
}

// Sets the parent of the current node. An empty name means that it has none. `parent` is the node of this
// name, or null if the model doesn't contain one, which is an error. `kind` is for the error message.
void ModelLoader::setParent(const std::string& parent_name, Node3D* parent, const char* kind) {
  if (parent_name.empty()) return;
  ASSERT(parent, ("cannot find parent node " + parent_name + " for " + kind + " " + curr_node->name).c_str());
  curr_node->parent = parent;
}

// Called at the beginning of each mesh's element. The skin isn't one of them, see `openSkinnedModel`.
void ModelLoader::openMesh() {
  verifyAttributesNumber(9);
  auto& mesh = openNode<TriMesh3D>(services_.clock);
  skipInteger(ATTRIB_ID);
  const std::int32_t offset = readInteger(ATTRIB_OFFSET);
  const std::string parent = readString(ATTRIB_PARENT);
  setParent(parent, findBoneOrMesh(parent), /*kind=*/"mesh");
  const auto num_vertices = static_cast<std::uint32_t>(readInteger(ATTRIB_NUMVERTICES));
  const std::int32_t vertex_size = readInteger(ATTRIB_VERTEXSIZE);
  const std::string format = readString(ATTRIB_VERTEXFORMAT);
  const std::int32_t earlier_mesh = readInteger(ATTRIB_CACHE);  // index of the mesh whose data it uses
  if (earlier_mesh == no_earlier_mesh) {
    const gpu::VertexDeclaration& declaration = findVertexFormat(format);
    checkVertexSize(declaration, vertex_size);
    buffers_.addVertices(declaration, num_vertices, offset);
  } else {
    const bool is_known = earlier_mesh >= 0 && static_cast<std::size_t>(earlier_mesh) < model().meshes.size();
    ASSERT(is_known, "a mesh uses one that isn't there");
    mesh.shares_earlier_mesh = true;  // its face chunks also name the earlier mesh, and use its indices
  }
}

// Called at the end of a mesh's element, after its bounds have been read.
void ModelLoader::closeMesh() {
  auto* mesh = dynamic_cast<TriMesh3D*>(curr_node);
  ASSERT(mesh);
  // The bounding sphere and boxes, in the mesh's own space ("os")
  mesh->bs_os = curr_bs;
  mesh->aabb_os = curr_aabb;
  mesh->obb_os = curr_obb;
  addOpenedNode(model().meshes, /*kind=*/"meshes");
}

// Reads triangles of one material, which belong to the current mesh.
void ModelLoader::openFaceChunk() {
  auto* mesh = dynamic_cast<TriMesh3D*>(curr_node);
  ASSERT(mesh);
  verifyAttributesNumber(9);
  const auto chunk = std::make_shared<TrianglesChunk>();
  skipInteger(ATTRIB_TYPE);
  chunk->mtl_idx = readInteger(ATTRIB_MATERIALINDEX);
  chunk->num_indices = static_cast<std::uint32_t>(readInteger(ATTRIB_NUMINDICES));
  chunk->num_tris = chunk->num_indices / 3;
  const std::int32_t offset = readInteger(ATTRIB_OFFSET);
  chunk->bonegroup = parseBoneGroup(readString(ATTRIB_BONEGROUP));
  skipInteger(ATTRIB_FIRSTVERTEX);
  skipInteger(ATTRIB_NUMVERTICES);
  const bool has32_bit_indices = readInteger(ATTRIB_IS32BIT) != 0;
  ASSERT(!has32_bit_indices);
  const std::int32_t earlier_mesh = readInteger(ATTRIB_CACHE);

  if (earlier_mesh == no_earlier_mesh) {
    const bool belongs_to_skin = skinnedModel() && mesh == skinnedModel()->mesh.get();
    buffers_.addIndices(chunk, offset, belongs_to_skin);
  } else {
    // Uses the indices of the earlier mesh's chunk at the same position.
    const std::size_t chunk_index = mesh->chunks->size();
    chunk->cache = findSharedChunk(earlier_mesh, chunk_index);
    ASSERT(chunk->num_indices <= chunk->cache->num_indices,
           "a face chunk is longer than the one that it uses");
  }
  mesh->chunks->push_back(chunk);
}

// Returns a chunk of an earlier mesh. If this one has no indices of its own, returns the chunk that it uses.
std::shared_ptr<const TrianglesChunk> ModelLoader::findSharedChunk(std::int32_t mesh_index,
                                                                   std::size_t chunk_index) const {
  const auto& meshes = model().meshes;
  const bool is_mesh_known = mesh_index >= 0 && static_cast<std::size_t>(mesh_index) < meshes.size();
  ASSERT(is_mesh_known, "a face chunk uses one that isn't there");
  const TrianglesChunks& chunks = *meshes[mesh_index].chunks;
  ASSERT(chunk_index < chunks.size(), "a face chunk uses one that isn't there");

  const std::shared_ptr<const TrianglesChunk>& found = chunks[chunk_index];
  return found->sharesIndices() ? found->cache : found;
}

// Called at the beginning of a bone's element.
void ModelLoader::openBone() {
  verifyAttributesNumber(3);
  ASSERT(skinnedModel());
  openNode<Bone3D>();
  const std::string parent = readString(ATTRIB_PARENT);
  setParent(parent, skinnedModel()->bones.find(parent), /*kind=*/"bone");
}

// Called at the end of a bone's element.
void ModelLoader::closeBone() {
  auto* bone = dynamic_cast<Bone3D*>(curr_node);
  ASSERT(bone && skinnedModel());
  bone->offset_tm = curr_tm;  // the last matrix in the bone's element
  addOpenedNode(skinnedModel()->bones, /*kind=*/"bones");
}

// Called at the beginning of a dummy's element. A dummy marks a place in the model.
void ModelLoader::openDummy() {
  verifyAttributesNumber(4);
  openNode<Dummy3D>();
  skipInteger(ATTRIB_ID);
  const std::string parent = readString(ATTRIB_PARENT);
  setParent(parent, findBoneOrMesh(parent), /*kind=*/"dummy");
}

// Called at the beginning of a spline's element. The points through which it runs follow the attributes.
void ModelLoader::openSpline() {
  verifyAttributesNumber(7);
  auto& spline = openNode<SplineCurve3D>();
  skipInteger(ATTRIB_ID);
  const std::string parent_name = readString(ATTRIB_PARENT);
  Node3D* parent = findBoneOrMesh(parent_name);
  if (!parent) parent = model().dummies.find(parent_name);
  setParent(parent_name, parent, /*kind=*/"spline");
  const auto num_knots = static_cast<std::uint32_t>(readInteger(ATTRIB_KNOTCOUNT));
  skipInteger(ATTRIB_MATERIALINDEX);
  const auto offset = static_cast<std::uint32_t>(readInteger(ATTRIB_OFFSET));
  ASSERT(offset == position(), "a spline's knots don't follow it");

  constexpr std::size_t knot_size = 3 * sizeof(float);
  ByteReader reader(take(knot_size * num_knots));
  std::vector<Vector3> knots;
  while (reader.left() > 0) {
    const double x = reader.read<float>();
    const double y = reader.read<float>();
    const double z = reader.read<float>();
    knots.push_back({x, y, z});
  }
  spline.setWithKnots(knots);
}

// Reads a bounding sphere or box of the current mesh. `closeMesh` passes it to the mesh.
void ModelLoader::readBounds(Tag tag) {
  if (tag == TAG_BOUNDINGSPHERE) {
    verifyAttributesNumber(2);
    curr_bs.center = readVector3(ATTRIB_CENTER);
    curr_bs.radius = readFloat(ATTRIB_RADIUS);
  } else if (tag == TAG_AABB) {
    verifyAttributesNumber(2);
    curr_aabb.mins = readVector3(ATTRIB_AABBMINS);
    curr_aabb.maxs = readVector3(ATTRIB_AABBMAXS);
  } else {  // TAG_OBB
    verifyAttributesNumber(5);
    curr_obb.center = readVector3(ATTRIB_CENTER);
    curr_obb.axes[0] = readVector3(ATTRIB_AXISX);
    curr_obb.axes[1] = readVector3(ATTRIB_AXISY);
    curr_obb.axes[2] = readVector3(ATTRIB_AXISZ);
    curr_obb.extents = readVector3(ATTRIB_EXTENTS);
  }
}

// Reads a property of the current node. The property "shader" names a mesh's rendering technique.
void ModelLoader::openCustomProperty() {
  verifyAttributesNumber(2);
  const std::string name = readString(ATTRIB_NAME);
  const std::string value = readString(ATTRIB_UTF8VALUE);
  if (!curr_node) return;  // a property outside of nodes is ignored

  auto& properties = curr_node->defined_props;
  if (!properties) properties = std::make_shared<std::map<std::string, std::string>>();
  const bool is_new = properties->emplace(name, value).second;
  ASSERT(is_new, ("custom property " + name + " defined twice for node " + curr_node->name).c_str());

  auto* mesh = dynamic_cast<TriMesh3D*>(curr_node);
  if (!mesh) return;
  if (name == "shader") mesh->custom_shader = services_.techniques.Find(value);
  // Parameters are ignored unless they follow a known shader.
  if (name == "shader_params" && mesh->custom_shader) mesh->custom_shader_params = {value};
}

}  // namespace models
