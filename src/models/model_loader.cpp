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

// `indices` are bytes from the file, two for each index.
void checkIndices(std::string_view indices, std::uint64_t num_vertices) {
  for (ByteReader reader(indices); reader.left() > 0;) {
    const auto index = reader.read<std::uint16_t>();
    ASSERT(index < num_vertices, "an index has no vertex");
  }
}

}  // namespace

// A file

Model3DPtr ModelLoader::loadFromMemory(std::string_view file,
                                       const std::vector<std::string>& texture_packages) {
  texture_packages_ = &texture_packages;
  // The file ends with the raw vertices and indices, and then their offset.
  constexpr std::size_t offset_size = 4;
  const std::size_t end = file.size() - std::min(file.size(), offset_size);  // 0 if the file is too short
  const std::size_t mesh_data_offset = ByteReader(file.substr(end)).read<std::uint32_t>();
  ASSERT(mesh_data_offset <= end, "a model's vertices lie outside its file");
  mesh_data_ = file.substr(mesh_data_offset, end - mesh_data_offset);
  mesh_data_left_ = mesh_data_.size();

  parse(file.substr(0, mesh_data_offset));  // calls `onScopeOpened` and `onScopeClosed` for each element
  ASSERT(model_ && !curr_model, "a file holds no model");
  model_->materials = std::make_shared<const std::vector<std::shared_ptr<Material>>>(std::move(materials_));
  return model_;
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
      return finalizeCommonIndexBlock();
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
    case TAG_SUBMATERIAL:
      return openMaterial(tag == TAG_SUBMATERIAL);
    case TAG_MATERIALPROPERTY:
      return openMaterialProperty();
    case TAG_SAMPLER:
      return openSampler();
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
      return closeMaterial();
    case TAG_SUBMATERIAL:
      ASSERT(curr_mtl);
      curr_mtl = static_cast<StandartMaterial*>(curr_mtl->parent);  // the parent's element continues now
      return;
    case TAG_SAMPLER:
      return closeSampler();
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
  const gpu::VertexDeclaration& declaration = findVertexFormat(readString(ATTRIB_VERTEXFORMAT));
  const std::int32_t earlier_mesh = readInteger(ATTRIB_CACHE);
  ASSERT(earlier_mesh ==
         no_earlier_mesh);  // a mesh can share the vertices of an earlier one, but not the skin

  const std::uint64_t vertex_size = declaration.vertexSizeInBytes();
  constexpr int offset = 0;  // the skin's vertices come before those of all meshes
  const std::string_view vertices = takeMeshData(offset, num_vertices * vertex_size);
  auto skin = std::make_unique<TriMesh3D>(services_.clock);
  skin->vbuff = std::make_shared<gpu::ManagedVertexBuffer>(services_.context, declaration, num_vertices);
  skin->vbuff->fillup(/*offset_bytes=*/0, std::as_bytes(std::span(vertices)));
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
  const bool has_rigid_meshes = rigid_vblock_vdecl != nullptr;  // set by `openMesh`, so not for a skin
  if (has_rigid_meshes) createRigidVertexBuffer();
  finalizeCommonIndexBlock();

  // Animations can be bound to `allNodes`, or only to a skin's bones. Sealed lists accept no more nodes.
  if (SkinnedModel3D* skinned = skinnedModel()) {
    checkBoneGroups(*skinned);
    skinned->allNodes.pushSkinnedModel(*skinned, AnimatableNodeSet::all_nodes);
    skinned->skinnedBones.pushSkinnedModel(*skinned, AnimatableNodeSet::only_skin_bones);
    skinned->skinnedBones.seal();
  } else {
    model().allNodes.pushRigidModel(model());
  }
  model().allNodes.seal();
  curr_model = nullptr;
  curr_node = nullptr;
}

// Puts the vertices of all meshes except the skin into one buffer. `rigid_vblock_verts` is their number.
void ModelLoader::createRigidVertexBuffer() {
  const auto vbuff =
      std::make_shared<gpu::ManagedVertexBuffer>(services_.context, *rigid_vblock_vdecl, rigid_vblock_verts);
  std::size_t offset_in_bytes = 0;
  for (const std::string_view vertices_of_mesh : rigid_vblock_ranges) {  // raw bytes from the file
    vbuff->fillup(offset_in_bytes, std::as_bytes(std::span(vertices_of_mesh)));
    offset_in_bytes += vertices_of_mesh.size();
  }
  for (const auto& mesh : model().meshes) mesh->vbuff = vbuff;
}

// Returns raw vertices or indices from the file. All meshes together mustn't take more bytes than the file
// contains, so that a small file can't produce a huge model. Meshes that share data name the earlier mesh.
std::string_view ModelLoader::takeMeshData(std::int64_t offset, std::uint64_t size) {
  const auto begin = static_cast<std::uint64_t>(offset);
  const bool begins_in_file = offset >= 0 && begin <= mesh_data_.size();
  const bool ends_in_file = begins_in_file && size <= mesh_data_.size() - begin;
  ASSERT(ends_in_file && size <= mesh_data_left_, "a model's vertices or indices lie outside its file");
  mesh_data_left_ -= size;
  return mesh_data_.substr(begin, size);
}

// Puts the indices of all waiting chunks into one buffer. Called after the skin, if there is one, and again
// after all meshes.
void ModelLoader::finalizeCommonIndexBlock() {
  std::size_t total_indices = 0;
  for (const WaitingChunk& waiting : common_iblock_chunks) total_indices += waiting.chunk->num_indices;

  const gpu::BufferBlock* first_block = nullptr;
  for (const auto& [chunk, indices, belongs_to_skin] : common_iblock_chunks) {
    std::uint64_t num_vertices = rigid_vblock_verts;  // of all meshes except the skin, which share a buffer
    if (belongs_to_skin) num_vertices = skinnedModel()->mesh->vbuff->elementsNumber();
    checkIndices(indices, num_vertices);
    if (indices.empty()) continue;

    // The first call passes null, which creates a buffer for all indices. Further blocks join the first one.
    chunk->ibuffer_block =
        services_.blocks.AllocateStaticIndexBufferBlock(chunk->num_indices, first_block, total_indices);
    std::ranges::copy(std::as_bytes(std::span(indices)), chunk->ibuffer_block->lock().begin());
    if (!first_block) first_block = chunk->ibuffer_block.get();
  }
  common_iblock_chunks.clear();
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
    // `closeModel` puts the vertices of all these meshes into one buffer, so they need the same format.
    if (!rigid_vblock_vdecl) rigid_vblock_vdecl = &declaration;
    ASSERT(*rigid_vblock_vdecl == declaration, "two meshes differ in their vertex formats");
    checkVertexSize(declaration, vertex_size);
    const std::uint64_t size = num_vertices * std::uint64_t{declaration.vertexSizeInBytes()};
    rigid_vblock_ranges.push_back(takeMeshData(offset, size));
    rigid_vblock_verts += num_vertices;  // their total number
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
    const std::uint64_t size = sizeof(std::uint16_t) * std::uint64_t{chunk->num_indices};
    const std::string_view indices = takeMeshData(offset, size);
    const bool belongs_to_skin = skinnedModel() && mesh == skinnedModel()->mesh.get();
    // `finalizeCommonIndexBlock` puts the indices into a buffer.
    common_iblock_chunks.push_back({chunk, indices, belongs_to_skin});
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

// Materials

// Called at the beginning of a material's element. Submaterials are elements within another material.
void ModelLoader::openMaterial(bool is_submaterial) {
  verifyAttributesNumber(4);
  skipInteger(ATTRIB_INDEX);  // attributes are read one after another, in the file's order
  const auto material = std::make_shared<StandartMaterial>();
  material->name = readString(ATTRIB_NAME);
  const std::string type = readString(ATTRIB_TYPE);
  ASSERT(type == "Standart");
  material->twosided = readInteger(ATTRIB_TWOSIDED) != 0;
  if (is_submaterial) {
    ASSERT(curr_mtl);
    material->parent = curr_mtl;  // may be a submaterial itself; the outermost material lists them all
    outermost_material_->submaterials.push_back(material);
  } else {
    outermost_material_ = material;
  }
  curr_mtl = material.get();
  curr_sampler = nullptr;
}

// Called after all submaterials, which `outermost_material_` contains.
void ModelLoader::closeMaterial() {
  ASSERT(outermost_material_);
  materials_.push_back(std::move(outermost_material_));
  curr_mtl = nullptr;
  curr_sampler = nullptr;
}

// Reads a property of the current material, such as its diffuse colour. A code says which one it is.
void ModelLoader::openMaterialProperty() {
  ASSERT(curr_mtl);
  verifyAttributesNumber(2);
  BasicMaterialParams& params = curr_mtl->params;
  const auto code = static_cast<std::uint32_t>(readInteger(ATTRIB_HASH));
  switch (code) {
    case MTLPROP_DIFFUSE:
      params.diffuse = readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_AMBIENT:
      params.ambient = readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_SPECULAR:
      params.specular = readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_EMISSIVE:
      params.emissive = readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_OPACITY:
      curr_mtl->opacity_factor = readFloat(ATTRIB_FLOATVALUE);
      return;
    case MTLPROP_GLOSSINESSLEVEL:
      params.specular_power = readFloat(ATTRIB_FLOATVALUE);
      return;
    case MTLPROP_SPECULARPOWER: {  // only resets the power, which is set by the glossiness level
      const float power = readFloat(ATTRIB_FLOATVALUE);
      if (power == 0) params.specular_power = 0;
      return;
    }
    default:
      ASSERT(false, ("unknown material property: " + std::to_string(code)).c_str());
  }
}

// `code` is a MaterialCode such as SAMPLERTYPE_DIFFUSE.
static Sampler& samplerOf(StandartMaterial& material, std::uint32_t code) {
  if (code == SAMPLERTYPE_DIFFUSE) return material.albedo;
  if (code == SAMPLERTYPE_NORMAL) return material.bump;
  if (code == SAMPLERTYPE_SPECULAR) return material.specular;
  if (code == SAMPLERTYPE_OPACITY) return material.opacity;
  ASSERT(code == SAMPLERTYPE_REFLECTION, ("unknown sampler type: " + std::to_string(code)).c_str());
  return material.reflection;
}

// Reads one of the current material's textures, and how it is used.
void ModelLoader::openSampler() {
  ASSERT(curr_mtl);
  verifyAttributesNumber(6);
  const auto code = static_cast<std::uint32_t>(readInteger(ATTRIB_TYPE));
  curr_sampler = &samplerOf(*curr_mtl, code);

  const std::string name = readString(ATTRIB_FILENAME);
  const auto file = resolveTextureFile(name);
  if (file) {
    curr_sampler->tex = services_.context.TextureInstance(file);
  } else {
    curr_sampler->tex = nullptr;
    services_.log.once("texture '" + name + "' not found");
  }
  curr_sampler->amount = readFloat(ATTRIB_AMOUNT);
  curr_sampler->u_wrap = readInteger(ATTRIB_UWRAP) != 0;
  curr_sampler->v_wrap = readInteger(ATTRIB_VWRAP) != 0;
  curr_sampler->channel = readInteger(ATTRIB_MAPCHANNEL) != 0 ? 1 : 0;
}

// Texture coordinates have no z, so the matrix's third row isn't needed.
static Vector3 columnWithoutZ(const Matrix4& tm, int column) {
  return {tm.element(0, column), tm.element(1, column), tm.element(3, column)};
}

// Sets how the texture's coordinates are transformed: by the last matrix that was read.
void ModelLoader::closeSampler() {
  if (!curr_sampler) return;
  curr_sampler->uvtrans_col1 = columnWithoutZ(curr_tm, 0);
  curr_sampler->uvtrans_col2 = columnWithoutZ(curr_tm, 1);
  curr_sampler = nullptr;
}

// Returns the file from the first texture package that contains it; null if there is none.
std::shared_ptr<const std::string> ModelLoader::resolveTextureFile(const std::string& fname) const {
  ASSERT(!texture_packages_->empty(), "texture source packages are not specified");
  for (const std::string& package : *texture_packages_) {
    const Files& files = services_.packages.BinaryFileList(package);
    const auto file = files.find(fname);
    if (file == files.end()) continue;
    const bool is_empty = file->second->empty();  // counts as missing
    ASSERT(!is_empty, ("binary asset '" + fname + "' was not found in package").c_str());
    return file->second;
  }
  return nullptr;
}

}  // namespace models
