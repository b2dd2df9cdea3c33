// Draws models with one light, textures and shadows on the ground.
#pragma once

#include <filesystem>

#include "gpu/managed_context.h"
#include "models/model3d.h"

namespace viewer {

using models::Matrix4, models::Vector3;

struct Shaders {
  explicit Shaders(const std::filesystem::path& folder);
  gpu::ShaderSourcePtr vertex(bool skinned, bool morphed);
  gpu::ShaderSourcePtr pixel(bool textured, bool ground);

 private:
  gpu::PreShader3D vertex_, pixel_;
};

// The viewer's only effect, which lights a standard material. `glows` makes the edges shine, in a colour that
// the render parameters can set.
class LitEffect final : public models::IRenderEffect {
 public:
  LitEffect(gpu::ManagedContext3D& context, Shaders& shaders, bool glows)
      : context_(context), shaders_(shaders), glows_(glows) {}

  void bind(const models::Material& material) override { material_ = &material; }
  void updateSelector(const models::RenderContext& drawn) override;
  int setupVertexShader(const models::RenderContext& drawn) override;
  int setupPixelShader(const models::RenderContext& drawn) override;
  gpu::ShaderSourcePtr vertexShader() const override { return vertexShader_; }
  gpu::ShaderSourcePtr pixelShader() const override { return pixelShader_; }

 private:
  const models::StandartMaterial& material() const;
  void sendLightAndMaterial(const models::RenderContext& drawn);

  gpu::ManagedContext3D& context_;
  Shaders& shaders_;
  const bool glows_;
  const models::Material* material_ = nullptr;
  gpu::ShaderSourcePtr vertexShader_, pixelShader_;
};

class LitTechnique final : public models::IRenderEffectSelector {
 public:
  enum Flags : std::uint32_t { GLOWS = 1 };
  LitTechnique(gpu::ManagedContext3D& context, Shaders& shaders, std::uint32_t flags = 0)
      : flags_(flags), effect_(context, shaders, flags & GLOWS) {}

  models::IRenderEffect& select(const models::Material& material) override {
    effect_.bind(material);
    return effect_;
  }
  std::uint32_t flags() const override { return flags_; }
  void init() override {}
  void dispose() override {}

 private:
  const std::uint32_t flags_;
  LitEffect effect_;
};

struct Placed {
  const models::Model3D& model;
  Matrix4 world;
};

class ModelRenderer {
 public:
  ModelRenderer(gpu::ManagedContext3D& context, const std::filesystem::path& shaders);

  // Models can name the technique "glow".
  void registerAt(models::RenderingTechniques& techniques) const { techniques.Register("glow", glow_); }

  struct Camera {
    Vector3 eye, target;
    double size;    // diagonal of the model's bounds
    double aspect;  // the picture's width by its height
  };
  void draw(const Camera& camera, std::span<const Placed> models, bool showsMarks);  // of dummies and splines

 private:
  enum class Pass { shadows, models };
  static Matrix4 projectionFor(const Camera& camera);
  void drawGround(double modelSize);
  void drawModel(const Placed& placed, Pass pass);
  void drawMesh(const models::TriMesh3D& mesh, const Matrix4& world, Pass pass);
  const models::Material& materialOf(const models::TrianglesChunk& chunk) const;
  void selectBones(const models::TrianglesChunk& chunk);
  void setUpEffect(models::IRenderEffectSelector& technique, const models::Material& material);
  void drawMarks(const Placed& placed, double size);
  void drawMark(Vector3 place, double size, Vector3 color);

  gpu::ManagedContext3D& context_;
  Shaders shaders_;
  std::shared_ptr<LitTechnique> plainTechnique_, glow_;
  models::StandartMaterial whiteMaterial_, markMaterial_;
  gpu::ManagedVertexBuffer shape_;  // the vertices of a square, then those of an octahedron
  gpu::ManagedIndexBuffer triangles_;
  models::RenderContext drawn_;       // describes to the effects what is drawn next
  std::vector<gpu::Register> bones_;  // all bones of the current model, three registers for each
};

}  // namespace viewer
