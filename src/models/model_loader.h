// Creates a model from a file. A broken file throws, and nothing of it stays in memory.
#pragma once

#include "models/binary_xml_parser.h"
#include "models/model3d.h"
#include "models/package_manager.h"
#include "runtime/log.h"

namespace models {

class ModelLoader final : BinaryXMLParser {
 public:
  struct Services {
    runtime::Log& log;
    const core::GameClock& clock;
    gpu::ManagedContext3D& context;
    gpu::HardwareBufferBlockManager& blocks;
    const PackageManager& packages;
    const RenderingTechniques& techniques;
  };
  // A loader can only load one file.
  explicit ModelLoader(const Services& services) : services_(services) {}

  // Textures are loaded from the first of the packages that contains them.
  Model3DPtr loadFromMemory(std::string_view file, const std::vector<std::string>& texture_packages);

 private:
  struct WaitingChunk {  // a chunk that has no place in an index buffer yet
    std::shared_ptr<TrianglesChunk> chunk;
    std::string_view indices;
    bool belongs_to_skin;
  };

  void onScopeOpened(Tag tag, Tag parent_tag) override;
  void onScopeClosed(Tag tag) override;

  void openRigidModel();
  void openSkinnedModel();
  void openMesh();
  void openFaceChunk();
  void openBone();
  void openDummy();
  void openSpline();
  void openCustomProperty();
  void openMaterial(bool is_submaterial);
  void openMaterialProperty();
  void openSampler();
  void readBounds(Tag tag);

  void closeModel();
  void closeMesh();
  void closeBone();
  void closeMaterial();
  void closeSampler();

  template <class Node, class... More>
  Node& openNode(More&... more);
  template <class Node>
  void addOpenedNode(NodeList<Node>& nodes, const char* kind);
  Node3D* findBoneOrMesh(const std::string& name) const;
  void setParent(const std::string& parent_name, Node3D* parent, const char* kind);
  std::string_view takeMeshData(std::int64_t offset, std::uint64_t size);
  void createRigidVertexBuffer();
  std::shared_ptr<const TrianglesChunk> findSharedChunk(std::int32_t mesh_index,
                                                        std::size_t chunk_index) const;
  std::shared_ptr<const std::string> resolveTextureFile(const std::string& fname) const;
  void finalizeCommonIndexBlock();
  Model3D& model() const;
  SkinnedModel3D* skinnedModel() const { return dynamic_cast<SkinnedModel3D*>(curr_model); }

  const Services services_;
  const std::vector<std::string>* texture_packages_ = nullptr;
  std::string_view mesh_data_;        // the raw vertices and indices at the file's end
  std::uint64_t mesh_data_left_ = 0;  // bytes that the model may still take from `mesh_data_`

  Model3DPtr model_;
  Model3D* curr_model = nullptr;         // the model that is being read; null after its end
  std::unique_ptr<Node3D> opened_node_;  // the node that is being read; the model gets it at its end
  // The node that receives triangles and properties: `opened_node_` or the skin
  Node3D* curr_node = nullptr;
  std::vector<std::shared_ptr<Material>> materials_;
  std::shared_ptr<StandartMaterial> outermost_material_;
  StandartMaterial* curr_mtl = nullptr;  // `outermost_material_` or a submaterial
  Sampler* curr_sampler = nullptr;

  // The vertices of all meshes except the skin, which share one buffer
  const gpu::VertexDeclaration* rigid_vblock_vdecl = nullptr;
  std::vector<std::string_view> rigid_vblock_ranges;
  std::uint64_t rigid_vblock_verts = 0;
  std::vector<WaitingChunk> common_iblock_chunks;

  // The last values read, for the node that is closed next
  Matrix4 curr_tm = Matrix4().setIdentity();
  XForm3D curr_xform;
  BoundingSphere3D curr_bs;
  AABB3D curr_aabb;
  OBB3D curr_obb;
};

}  // namespace models
