// Materials, and the interfaces between models and the code that draws them. This library draws nothing.
#pragma once

#include <any>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "gpu/managed_texture.h"
#include "gpu/shader_package.h"
#include "models/matrix4.h"

namespace models {

class Model3D;
class TriMesh3D;
struct TrianglesChunk;
struct RenderContext;

struct Material {
  virtual ~Material() = default;

  std::string name;
  bool twosided = false, wireframe = false;
  Material* parent = nullptr;  // the material that contains this submaterial; null for other materials
  // All submaterials, including those of submaterials. Only set in the outermost material.
  std::vector<std::shared_ptr<Material>> submaterials;
};

struct Sampler {
  gpu::TexturePtr tex;   // null if the texture's file wasn't found
  unsigned channel = 0;  // index of the vertices' texture coordinates, 0 or 1
  bool u_wrap = false, v_wrap = false;
  double amount = 0;
  // The transformed texture coordinates are the dot products of these vectors with (u, v, 1).
  Vector3 uvtrans_col1{1, 0, 0}, uvtrans_col2{0, 1, 0};

  bool valid() const { return tex != nullptr; }
};

struct BasicMaterialParams {
  double specular_power = 0;
  Vector3 diffuse, ambient, specular, emissive;  // red, green, blue
};

struct StandartMaterial final : Material {
  double opacity_factor = 0;
  Sampler albedo, bump, specular, opacity, reflection;
  BasicMaterialParams params;
};

class IRenderEffect {
 public:
  virtual ~IRenderEffect() = default;
  virtual int setupVertexShader(const RenderContext& context) = 0;
  virtual int setupPixelShader(const RenderContext& context) = 0;
  virtual gpu::ShaderSourcePtr vertexShader() const = 0;
  virtual gpu::ShaderSourcePtr pixelShader() const = 0;
  virtual void bind(const Material& material) = 0;
  virtual void updateSelector(const RenderContext& context) = 0;
};

// A rendering technique, which provides an effect for each material.
class IRenderEffectSelector {
 public:
  virtual ~IRenderEffectSelector() = default;
  virtual IRenderEffect& select(const Material& material) = 0;
  virtual std::uint32_t flags() const = 0;
  virtual void init() = 0;
  virtual void dispose() = 0;
};

struct ShaderParams {
  std::string raw;  // the parameters as they are written in the file
};

// Techniques by the names that model files use. Register them before you load such a file.
class RenderingTechniques {
 public:
  void Register(const std::string& id, std::shared_ptr<IRenderEffectSelector> selector) {
    selectors_[id] = std::move(selector);
  }
  std::shared_ptr<IRenderEffectSelector> Find(const std::string& id) const {
    const auto selector = selectors_.find(id);
    return selector == selectors_.end() ? nullptr : selector->second;
  }

 private:
  std::map<std::string, std::shared_ptr<IRenderEffectSelector>> selectors_;
};

// Everything that effects can use to set up a draw call
struct RenderContext {
  bool shader_query = false, per_shader = false, per_chunk = false, instance_pass = false;
  int num_passes = 1, pass_idx = 0;
  bool translucent = false, skinned = false;
  const Model3D* model = nullptr;
  std::any user_data;
  std::uint32_t user_params = 0;
  IRenderEffectSelector* render_type = nullptr;
  const ShaderParams* render_params = nullptr;
  const TriMesh3D* mesh = nullptr;
  const gpu::VertexDeclaration* vdecl = nullptr;
  const TrianglesChunk* chunk = nullptr;
  std::vector<gpu::Register> local_bone_group;  // three registers for each bone of the chunk

  Matrix4 mview, mproj, mworld, mviewproj, mworldviewproj, inv_mview, inv_mworld;
  Matrix4 w4normal;  // transforms normals into world space

  bool vertexAnimMode() const;
  void setViewProj(const Matrix4& view, const Matrix4& proj);  // has to be called first in each frame
  void setWorld(const Matrix4& mat);
};

}  // namespace models
