// A model consists of the nodes of one file. All instances of a file share its buffers, triangles and
// materials, but are animated separately. A model has no position of its own: the drawing code provides it.
#pragma once

#include <span>
#include <unordered_map>

#include "models/animation.h"
#include "models/nodes.h"
#include "runtime/log.h"

namespace models {

class Model3D;
class SkinnedModel3D;

enum class AnimationQuality { MAX, HIGH, NORMAL, LOW };  // how often controllers are sampled

// Nodes that are animated together.
class AnimatableNodeSet {
 public:
  explicit AnimatableNodeSet(const core::GameClock& clock) : clock_(clock) {}

  void push(Node3D& node);
  // Adds the meshes, dummies and splines, which skinned models also have.
  void pushRigidModel(const Model3D& model);
  // Adds all nodes, the bones first, or only the bones up to the last one that moves the skin.
  enum SkinnedModelPart { all_nodes, only_skin_bones };
  void pushSkinnedModel(const SkinnedModel3D& model, SkinnedModelPart part);
  void seal() { sealed = true; }  // no nodes can be added after that
  std::span<Node3D* const> nodeList() const { return nodes; }

  // Creates a controller for each node that the animation moves. Removes the controllers of all other nodes,
  // unless `reset_unaffected` is false. The animation begins when `startPlayback` is called, or at the time
  // that is passed to it.
  void bindAnimation(const AnimationSet& anim, AnimationQuality quality = AnimationQuality::MAX,
                     AnimationController controller_class = AnimationController::BICHANNEL,
                     bool reset_unaffected = true, int channel_idx = 0);
  void startPlayback(unsigned playback_type = core::Playback::NORMAL, std::optional<double> start_time = {},
                     int channel_idx = 0);

 private:
  const core::GameClock& clock_;
  bool sealed = false;
  std::vector<Node3D*> nodes;
};

// Maps a model's nodes to their copies
using NodeMap = std::unordered_map<const Node3D*, Node3D*>;

// Nodes of one kind in the file's order
template <class Node>
class NodeList {
 public:
  auto begin() const { return nodes_.begin(); }
  auto end() const { return nodes_.end(); }
  std::size_t size() const { return nodes_.size(); }
  Node& operator[](std::size_t i) const { return *nodes_[i]; }

  Node* find(const std::string& name) const {  // null for an unknown name
    const auto entry = index_by_name_->find(name);
    return entry == index_by_name_->end() ? nullptr : nodes_[entry->second].get();
  }
  bool add(std::unique_ptr<Node> node) {  // returns false if the name is already used
    ASSERT(index_by_name_.use_count() == 1, "a model that has copies accepts no more nodes");
    const bool is_new = index_by_name_->emplace(node->name, nodes_.size()).second;
    if (is_new) nodes_.push_back(std::move(node));
    return is_new;
  }
  // Fills this list with copies of the source's nodes, and adds them to `related_nodes`.
  void initUsing(const NodeList& source, NodeMap& related_nodes) {
    index_by_name_ = source.index_by_name_;
    nodes_.reserve(source.size());
    for (const auto& node : source) {
      nodes_.push_back(std::make_unique<Node>(*node));
      related_nodes.emplace(node.get(), nodes_.back().get());
    }
  }
  // Attaches the copies to each other like their originals. `related_nodes` must contain the whole model.
  void copyParents(const NodeList& source, const NodeMap& related_nodes) {
    for (std::size_t i = 0; i < source.size(); ++i) {
      const auto parent = related_nodes.find(source[i].parent);
      // A node may have no parent, or the program may have attached it to another model.
      const bool is_in_model = parent != related_nodes.end();
      if (is_in_model) nodes_[i]->parent = parent->second;
    }
  }

 private:
  std::vector<std::unique_ptr<Node>> nodes_;
  // Copies share the index, since their nodes have the same names.
  std::shared_ptr<std::unordered_map<std::string, std::size_t>> index_by_name_ =
      std::make_shared<std::unordered_map<std::string, std::size_t>>();
};

class Model3D : public std::enable_shared_from_this<Model3D> {
 public:
  virtual ~Model3D() = default;
  Model3D(const Model3D&) = delete;

  NodeList<TriMesh3D> meshes;  // all meshes except a skinned model's skin
  NodeList<Dummy3D> dummies;
  NodeList<SplineCurve3D> splines;
  // TrianglesChunk::mtl_idx is an index in this list.
  std::shared_ptr<const std::vector<std::shared_ptr<Material>>> materials;
  AnimatableNodeSet allNodes;  // all nodes of the model, the bones first

  // Set by the program for each instance, and only used by the drawing code: the rendering technique of the
  // whole model, and whether it is hidden
  std::shared_ptr<IRenderEffectSelector> custom_shader;
  std::optional<ShaderParams> custom_shader_params;
  bool is_hidden = false;

  Dummy3D* dummy(const std::string& name) const { return dummies.find(name); }
  SplineCurve3D* spline(const std::string& name) const { return splines.find(name); }

  virtual void update(double t);  // updates all nodes, each after its parent

  // Creates another instance, which shares the buffers and materials, but not the animation.
  virtual std::shared_ptr<Model3D> instance() const = 0;
  // The model from which `instance` has created this one, and which is kept alive by it; otherwise null
  std::shared_ptr<const Model3D> instance_of;

  // Fills lists such as `allNodes`. Called once, when the model has all its nodes.
  virtual void fillNodeSets() = 0;

 protected:
  explicit Model3D(const core::GameClock& clock) : allNodes(clock), clock_(clock) {}
  // Copies all nodes except bones, which have to be in `related_nodes` already.
  void initUsing(const Model3D& source, NodeMap& related_nodes);

  const core::GameClock& clock_;
};
using Model3DPtr = std::shared_ptr<Model3D>;

class RigidModel3D final : public Model3D {
 public:
  explicit RigidModel3D(const core::GameClock& clock) : Model3D(clock) {}
  TriMesh3D* mesh(const std::string& name) const { return meshes.find(name); }
  Model3DPtr instance() const override;
  void fillNodeSets() override;
};

class SkinnedModel3D final : public Model3D {
 public:
  explicit SkinnedModel3D(const core::GameClock& clock) : Model3D(clock), skinnedBones(clock) {}

  // The skin. It has no pose of its own, since the bones move its vertices.
  std::unique_ptr<TriMesh3D> mesh;
  NodeList<Bone3D> bones;
  AnimatableNodeSet skinnedBones;  // all bones up to the last one that moves the skin
  Bone3D* bone(const std::string& name) const { return bones.find(name); }

  void update(double t) override;
  Model3DPtr instance() const override;
  void fillNodeSets() override;

  // Writes 12 numbers for each bone, for shaders: the first three columns of its skinning matrix.
  void extractBoneTransforms(std::span<float> storage, std::size_t start_offset = 0) const;
};

}  // namespace models
