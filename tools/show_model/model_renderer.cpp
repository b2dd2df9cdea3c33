#include "model_renderer.h"

#include <cmath>
#include <sstream>

#include "core/numbers.h"
#include "runtime/file.h"
#include "runtime/log.h"

namespace viewer {

namespace {

using namespace models;
using gpu::Register;

// The direction from which the light comes, in world space
const Vector3 sun = Vector3{0.45, 0.8, 0.55}.normalized();
constexpr Vector3 groundColor{0.47, 0.54, 0.42}, distance{0.2, 0.27, 0.36}, shadowColor{0.28, 0.35, 0.33};
constexpr int firstBone = 14;

Register registerOf(Vector3 v, double w = 0) {
  return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z), static_cast<float>(w)};
}

void send(gpu::ManagedContext3D& context, gpu::ShaderStage shader, std::size_t first,
          std::initializer_list<Register> registers) {
  context.SetShaderConstants(shader, first, {registers.begin(), registers.size()});
}

std::uint32_t packed(Vector3 color) {
  const auto byte = [](double value) { return static_cast<std::uint32_t>(std::lround(value * 255)); };
  return byte(color.x) << 16 | byte(color.y) << 8 | byte(color.z);
}

// Returns the matrix that projects a model onto the ground, as its shadow.
Matrix4 shadowMatrix() {
  Matrix4 flat = Matrix4().setIdentity();
  Matrix4::SetRow3(flat, {-sun.x / sun.y, 0, -sun.z / sun.y}, 1);
  return flat;
}

}  // namespace

// Shaders and the effect

Shaders::Shaders(const std::filesystem::path& folder)
    : vertex_(runtime::readFile(folder / "model.vs")), pixel_(runtime::readFile(folder / "model.ps")) {}

gpu::ShaderSourcePtr Shaders::vertex(bool skinned, bool morphed) {
  return vertex_.queryShaderSource(1, gpu::PreShader3D::PROFILE_VP, skinned | morphed << 1, {});
}

gpu::ShaderSourcePtr Shaders::pixel(bool textured, bool ground) {
  return pixel_.queryShaderSource(1, gpu::PreShader3D::PROFILE_FP, textured | ground << 1, {});
}

const StandartMaterial& LitEffect::material() const {
  return dynamic_cast<const StandartMaterial&>(*material_);
}

void LitEffect::updateSelector(const RenderContext& context) {
  const bool shadow = context.shader_query;
  context_.state = gpu::GeomStateShader;
  context_.state.cullMode = shadow || material().twosided ? gpu::CullMode3D::NONE : gpu::CullMode3D::CW;
  if (shadow) context_.state.depth = {false, gpu::CompFunc::ALWAYS};
  const Sampler& albedo = material().albedo;
  context_.state.samplers[0].wrap =
      albedo.u_wrap || albedo.v_wrap ? gpu::SamplerWrapMode::REPEAT : gpu::SamplerWrapMode::CLAMP;
}

int LitEffect::setupVertexShader(const RenderContext& context) {
  vertexShader_ = shaders_.vertex(context.skinned, context.vertexAnimMode());
  context_.SetVertexShader(vertexShader_);
  context_.SetShaderMatrixConstant(gpu::vertex_shader, 0, context.mworldviewproj.column_major,
                                   gpu::ManagedContext3D::all_columns);
  context_.SetShaderMatrixConstant(gpu::vertex_shader, 4, context.mworld.column_major,
                                   gpu::ManagedContext3D::only_3_columns);
  context_.SetShaderMatrixConstant(gpu::vertex_shader, 7, context.w4normal.column_major,
                                   gpu::ManagedContext3D::only_3_columns);
  const Sampler& albedo = material().albedo;
  send(context_, gpu::vertex_shader, 10, {registerOf(albedo.uvtrans_col1), registerOf(albedo.uvtrans_col2)});
  if (context.vertexAnimMode()) {
    const VertexAnimation3D& shown = *context.mesh->applied_vanim;
    send(context_, gpu::vertex_shader, 12, {registerOf({shown.src_factor, shown.dest_factor, 0})});
  }
  context_.SetShaderConstants(gpu::vertex_shader, firstBone, context.local_bone_group);
  return 0;
}

int LitEffect::setupPixelShader(const RenderContext& context) {
  const auto& [power, diffuse, ambient, specular, emissive] = material().params;
  const Sampler& albedo = material().albedo;
  pixelShader_ = shaders_.pixel(albedo.valid(), context.shader_query);
  context_.SetPixelShader(pixelShader_);
  context_.SetTextureAt(0, albedo.tex);
  if (context.shader_query) return 0;  // for ground and shadows, drawGround has already set the colours
  Vector3 glow{0.06, 0.08, 0.12};
  if (glows_) glow = {1, 0.8, 0.3};
  if (glows_ && context.render_params)
    std::istringstream(context.render_params->raw) >> glow.x >> glow.y >> glow.z;
  send(
      context_, gpu::pixel_shader, 0,
      {registerOf(sun), registerOf({0.78, 0.72, 0.62}), registerOf({0.5, 0.56, 0.68}),
       registerOf({0.26, 0.25, 0.26}), registerOf(diffuse), registerOf(specular, power), registerOf(emissive),
       registerOf(context.inv_mview.extractTranslation(), material().twosided), registerOf(glow)});
  return 0;
}

// Drawing

ModelRenderer::ModelRenderer(gpu::ManagedContext3D& context, const std::filesystem::path& shaders)
    : context_(context),
      shaders_(shaders),
      plain_(std::make_shared<LitTechnique>(context, shaders_, 0)),
      glow_(std::make_shared<LitTechnique>(context, shaders_, LitTechnique::GLOWS)),
      shape_(context, gpu::KnownVertexDeclarations::XYZ_NORMAL_TEX1, 10, false),
      triangles_(context, 30, false) {
  white_.params.diffuse = {0.8, 0.8, 0.8};
  constexpr float corners[10][3]{{-1, 0, -1}, {1, 0, -1}, {1, 0, 1},  {-1, 0, 1}, {1, 0, 0},
                                 {-1, 0, 0},  {0, 1, 0},  {0, -1, 0}, {0, 0, 1},  {0, 0, -1}};
  std::vector<float> vertices;
  for (const auto& [x, y, z] : corners) vertices.insert(vertices.end(), {x, y, z, x, y, z, 0, 0});
  shape_.fillup(0, std::as_bytes(std::span(vertices)));
  constexpr std::uint16_t indices[30]{0, 2, 1, 0, 3, 2, 4, 6, 8, 4, 8, 7, 4, 7, 9,
                                      4, 9, 6, 5, 8, 6, 5, 7, 8, 5, 9, 7, 5, 6, 9};
  triangles_.fillup(0, std::as_bytes(std::span(indices)));
}

void ModelRenderer::draw(const Camera& camera, std::span<const Placed> placed, bool marks) {
  context_.Clear(gpu::ManagedContext3D::ALL, packed(distance));
  const double away = Distance(camera.eye, camera.target), tangent = 0.36;
  frame_.setViewProj(Matrix4::MakeLookAtMatrix(camera.eye, camera.target, {0, 1, 0}),
                     Matrix4::MakePerspectiveProjection(away / 50, away * 20, 2 * std::atan(tangent),
                                                        2 * std::atan(tangent * camera.aspect)));
  drawGround(camera.size);
  for (const bool shadow : {true, false}) {
    for (const Placed& model : placed) draw(model, shadow);
  }
  for (const Placed& model : placed) {
    if (marks) drawMarks(model, camera.size / 60);
  }
  context_.Present();
}

void ModelRenderer::drawGround(double size) {
  send(context_, gpu::pixel_shader, 0, {registerOf(groundColor), registerOf(distance, 3 * size)});
  frame_.mesh = nullptr;
  frame_.skinned = false;
  frame_.shader_query = true;
  frame_.local_bone_group.clear();
  frame_.setWorld(Matrix4().setIdentity().appendScale(20 * size, 1, 20 * size));
  IRenderEffect& effect = plain_->select(white_);
  effect.updateSelector(frame_);
  effect.setupVertexShader(frame_);
  effect.setupPixelShader(frame_);
  context_.DrawTriangles(shape_, triangles_, 0, 2);
  send(context_, gpu::pixel_shader, 0, {registerOf(shadowColor)});
}

void ModelRenderer::draw(const Placed& placed, bool shadow) {
  if (placed.model.is_hidden) return;
  frame_.model = &placed.model;
  const Matrix4 world = shadow ? Matrix4::Multiply(placed.world, shadowMatrix()) : placed.world;
  if (const auto* skinned = dynamic_cast<const SkinnedModel3D*>(&placed.model)) {
    std::vector<Register> bones(3 * skinned->bones.size());
    skinned->extractBoneTransforms({bones.data()->data(), 4 * bones.size()});
    frame_.user_data = std::move(bones);
    frame_.skinned = true;
    draw(*skinned->mesh, world, shadow);
  }
  frame_.skinned = false;
  for (const auto& mesh : placed.model.meshes) {
    if (!mesh->is_hidden) draw(*mesh, Matrix4::Multiply(mesh->tm, world), shadow);
  }
}

void ModelRenderer::draw(const TriMesh3D& mesh, const Matrix4& world, bool shadow) {
  const auto& materials = *frame_.model->materials;
  frame_.mesh = &mesh;
  frame_.vdecl = &mesh.vertexDeclaration();
  frame_.render_type = mesh.custom_shader ? mesh.custom_shader.get() : plain_.get();
  frame_.render_params = mesh.custom_shader_params ? &*mesh.custom_shader_params : nullptr;
  frame_.shader_query = shadow;
  frame_.setWorld(world);
  std::size_t inFrame = mesh.applied_vanim ? mesh.applied_vanim->frame_offset_index : 0;
  for (const auto& chunk : *mesh.chunks) {
    // Vertex animations only include the mesh's own triangles, not those that it shares with another mesh.
    const bool missing = mesh.applied_vanim && chunk->cache;
    if (chunk->num_tris == 0 || missing) continue;
    frame_.chunk = chunk.get();
    frame_.local_bone_group.clear();
    if (frame_.skinned) {
      const auto& bones = std::any_cast<const std::vector<Register>&>(frame_.user_data);
      for (const std::uint32_t bone : chunk->bonegroup)
        frame_.local_bone_group.insert(frame_.local_bone_group.end(), &bones[3 * bone], &bones[3 * bone] + 3);
      if (frame_.local_bone_group.size() > 128 - firstBone) frame_.local_bone_group.resize(128 - firstBone);
    }
    const auto index = static_cast<std::size_t>(chunk->mtl_idx);
    IRenderEffect& effect = frame_.render_type->select(index < materials.size() ? *materials[index] : white_);
    effect.updateSelector(frame_);
    effect.setupVertexShader(frame_);
    effect.setupPixelShader(frame_);
    if (mesh.applied_vanim) {
      auto& indices = dynamic_cast<gpu::ManagedIndexBuffer&>(mesh.applied_vanim->iblock->buffer());
      context_.DrawTriangles(*mesh.applied_vanim->vbuff, indices, inFrame, chunk->num_tris);
      inFrame += chunk->num_indices;
    } else {
      auto& indices = dynamic_cast<gpu::ManagedIndexBuffer&>(chunk->indices()->buffer());
      context_.DrawTriangles(*mesh.vbuff, indices, chunk->indices()->first(), chunk->num_tris);
    }
  }
}

void ModelRenderer::drawMarks(const Placed& placed, double size) {
  frame_.mesh = nullptr;
  frame_.shader_query = false;
  frame_.render_params = nullptr;
  frame_.local_bone_group.clear();
  const auto mark = [&](Vector3 place, double share, Vector3 color) {
    drawMark(Matrix4::TransformPoint(placed.world, place), size * share, color);
  };
  for (const auto& dummy : placed.model.dummies) mark(dummy->tm.extractTranslation(), 1, {0.2, 0.9, 1});
  for (const auto& spline : placed.model.splines) {
    for (int i = 0; i <= 40; ++i)
      mark(spline->evalPosition(i / 40., SplineCurve3D::world_space), 0.4, {1, 0.75, 0.2});
  }
}

void ModelRenderer::drawMark(Vector3 place, double size, Vector3 color) {
  marked_.params.emissive = color;
  frame_.setWorld(
      Matrix4().setIdentity().appendScale(size, size, size).appendTranslation(place.x, place.y, place.z));
  IRenderEffect& effect = plain_->select(marked_);
  effect.updateSelector(frame_);
  context_.state.depth.func = gpu::CompFunc::ALWAYS;
  effect.setupVertexShader(frame_);
  effect.setupPixelShader(frame_);
  context_.DrawTriangles(shape_, triangles_, 6, 8);
}

}  // namespace viewer
