// Creates a model from a file. A broken file throws, and nothing of it stays in memory.
#pragma once

#include "models/binary_xml_parser.h"
#include "models/material_loader.h"
#include "models/mesh_buffers.h"
#include "models/model3d.h"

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
  // Textures are loaded from the first of the packages that contains them.
  static Model3DPtr loadFromMemory(const Services& services, std::string_view file,
                                   const std::vector<std::string>& texture_packages);

 private:
  ModelLoader(const Services& services, std::string_view mesh_data,
              const std::vector<std::string>& texture_packages);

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
  void readBounds(Tag tag);

  void closeModel();
  void closeMesh();
  void closeBone();

  template <class Node, class... More>
  Node& openNode(More&... more);
  template <class Node>
  void addOpenedNode(NodeList<Node>& nodes, const char* kind);
  Node3D* findBoneOrMesh(const std::string& name) const;
  void setParent(const std::string& parent_name, Node3D* parent, const char* kind);
  std::shared_ptr<const TrianglesChunk> findSharedChunk(std::int32_t mesh_index,
                                                        std::size_t chunk_index) const;
  Model3D& model() const;
  SkinnedModel3D* skinnedModel() const { return dynamic_cast<SkinnedModel3D*>(curr_model); }

  const Services services_;
  MeshBuffers buffers_;
  MaterialLoader materials_;

  Model3DPtr model_;
  Model3D* curr_model = nullptr;         // the model that is being read; null after its end
  std::unique_ptr<Node3D> opened_node_;  // the node that is being read; the model gets it at its end
  // The node that receives triangles and properties: `opened_node_` or the skin
  Node3D* curr_node = nullptr;

  // The last values read, for the node that is closed next
  Matrix4 curr_tm = Matrix4().setIdentity();
  XForm3D curr_xform;
  BoundingSphere3D curr_bs;
  AABB3D curr_aabb;
  OBB3D curr_obb;
};

}  // namespace models
