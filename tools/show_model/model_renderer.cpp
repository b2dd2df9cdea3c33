#include "model_renderer.h"

#include <algorithm>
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
constexpr Vector3 groundColor{0.47, 0.54, 0.42}, horizonColor{0.2, 0.27, 0.36}, shadowColor{0.28, 0.35, 0.33};

// The first constant of each value in model.vert
enum VertexConstant : std::size_t {
  TO_SCREEN = 0,
  TO_WORLD = 4,
  NORMALS = 7,
  TEXTURE = 10,
  FRAME_WEIGHTS = 12,
  BONES = 14
};
constexpr std::size_t numVertexConstants = 128;
constexpr int unusedResult = 0;           // of functions that IRenderEffect declares
constexpr std::uint32_t shaderEntry = 1;  // the number that both shaders have in their sources
// What is drawn, as `user_params` of the render context. Only solid things have light and depth.
enum Subject : std::uint32_t { SOLID, GROUND_OR_SHADOW };

Register registerOf(Vector3 v, double w = 0) {
  return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z), static_cast<float>(w)};
}

void sendToVertexShader(gpu::ManagedContext3D& context, VertexConstant first,
                        std::initializer_list<Register> registers) {
  context.SetShaderConstants(gpu::vertex_shader, first, {registers.begin(), registers.size()});
}

// Sets the first constants of the pixel shader.
void sendToPixelShader(gpu::ManagedContext3D& context, std::initializer_list<Register> registers) {
  context.SetShaderConstants(gpu::pixel_shader, 0, {registers.begin(), registers.size()});
}

// Returns a colour as 0xRRGGBB.
std::uint32_t packed(Vector3 color) {
  const auto byte = [](double value) { return static_cast<std::uint32_t>(std::lround(value * 255)); };
  return byte(color.x) << 16 | byte(color.y) << 8 | byte(color.z);
}

// Returns the matrix that projects a model onto the ground, as its shadow.
Matrix4 shadowMatrix() {
  const Vector3 shiftByHeight{-sun.x / sun.y, 0, -sun.z / sun.y};  // along the light, down to the height 0
  constexpr int heightRow = 1;
  Matrix4 flat = Matrix4().setIdentity();
  Matrix4::SetRow3(flat, shiftByHeight, heightRow);
  return flat;
}

}  // namespace

// Shaders and the effect

Shaders::Shaders(const std::filesystem::path& folder)
    : vertex_(runtime::readFile(folder / "model.vs")), pixel_(runtime::readFile(folder / "model.ps")) {}

gpu::ShaderSourcePtr Shaders::vertex(bool skinned, bool morphed) {
  const std::uint32_t variant = skinned | morphed << 1;  // a bit for each switch of model.vert
  return vertex_.queryShaderSource(shaderEntry, gpu::PreShader3D::PROFILE_VP, variant, /*bindtab=*/{});
}

gpu::ShaderSourcePtr Shaders::pixel(bool textured, bool ground) {
  const std::uint32_t variant = textured | ground << 1;  // a bit for each switch of model.frag
  return pixel_.queryShaderSource(shaderEntry, gpu::PreShader3D::PROFILE_FP, variant, /*bindtab=*/{});
}

const StandartMaterial& LitEffect::material() const {
  return dynamic_cast<const StandartMaterial&>(*material_);
}

void LitEffect::updateSelector(const RenderContext& frame) {
  const bool isFlat = frame.user_params == GROUND_OR_SHADOW;
  const bool showsBothSides = isFlat || material().twosided;
  context_.state = gpu::GeomStateShader;
  context_.state.cullMode = showsBothSides ? gpu::CullMode3D::NONE : gpu::CullMode3D::CW;
  if (isFlat) context_.state.depth = {.write = false, .func = gpu::CompFunc::ALWAYS};
  const Sampler& albedo = material().albedo;
  const bool isRepeated = albedo.u_wrap || albedo.v_wrap;
  context_.state.samplers[0].wrap = isRepeated ? gpu::SamplerWrapMode::REPEAT : gpu::SamplerWrapMode::CLAMP;
}

int LitEffect::setupVertexShader(const RenderContext& frame) {
  vertexShader_ = shaders_.vertex(frame.skinned, frame.vertexAnimMode());
  context_.SetVertexShader(vertexShader_);
  context_.SetShaderMatrixConstant(gpu::vertex_shader, TO_SCREEN, frame.mworldviewproj.column_major,
                                   gpu::ManagedContext3D::all_columns);
  context_.SetShaderMatrixConstant(gpu::vertex_shader, TO_WORLD, frame.mworld.column_major,
                                   gpu::ManagedContext3D::only_3_columns);
  context_.SetShaderMatrixConstant(gpu::vertex_shader, NORMALS, frame.w4normal.column_major,
                                   gpu::ManagedContext3D::only_3_columns);
  const Sampler& albedo = material().albedo;
  sendToVertexShader(context_, TEXTURE, {registerOf(albedo.uvtrans_col1), registerOf(albedo.uvtrans_col2)});
  if (frame.vertexAnimMode()) {
    const VertexAnimation3D& animation = *frame.mesh->applied_vanim;
    sendToVertexShader(context_, FRAME_WEIGHTS,
                       {registerOf({animation.src_factor, animation.dest_factor, 0})});
  }
  context_.SetShaderConstants(gpu::vertex_shader, BONES, frame.local_bone_group);
  return unusedResult;
}

int LitEffect::setupPixelShader(const RenderContext& frame) {
  const Sampler& albedo = material().albedo;
  const bool isFlat = frame.user_params == GROUND_OR_SHADOW;
  pixelShader_ = shaders_.pixel(albedo.valid(), isFlat);
  context_.SetPixelShader(pixelShader_);
  context_.SetTextureAt(0, albedo.tex);
  if (isFlat) return unusedResult;  // drawGround has already set the colours

  Vector3 edgeColor = glows_ ? Vector3{1, 0.8, 0.3} : Vector3{0.06, 0.08, 0.12};
  if (glows_ && frame.render_params)  // a colour that the model chooses, such as "1 0.8 0.3"
    std::istringstream(frame.render_params->raw) >> edgeColor.x >> edgeColor.y >> edgeColor.z;
  constexpr Vector3 sunlight{0.78, 0.72, 0.62}, skyLight{0.5, 0.56, 0.68}, groundLight{0.26, 0.25, 0.26};
  const Vector3 eye = frame.inv_mview.extractTranslation();
  const auto& [shininess, diffuse, ambient, specular, emissive] = material().params;
  // In the order in which model.frag reads them, from pixelConstants[0] on
  sendToPixelShader(context_,
                    {registerOf(sun), registerOf(sunlight), registerOf(skyLight), registerOf(groundLight),
                     registerOf(diffuse), registerOf(specular, shininess), registerOf(emissive),
                     registerOf(eye, material().twosided), registerOf(edgeColor)});
  return unusedResult;
}

// Drawing

ModelRenderer::ModelRenderer(gpu::ManagedContext3D& context, const std::filesystem::path& shaders)
    : context_(context),
      shaders_(shaders),
      plain_(std::make_shared<LitTechnique>(context, shaders_)),
      glow_(std::make_shared<LitTechnique>(context, shaders_, LitTechnique::GLOWS)),
      shape_(context, gpu::KnownVertexDeclarations::XYZ_NORMAL_TEX1, /*num_verts=*/10),
      triangles_(context, /*num_indices=*/30) {
  white_.params.diffuse = {0.8, 0.8, 0.8};
  // The first 4 corners and 6 indices are a square, the others an octahedron.
  constexpr float corners[10][3]{{-1, 0, -1}, {1, 0, -1}, {1, 0, 1},  {-1, 0, 1}, {1, 0, 0},
                                 {-1, 0, 0},  {0, 1, 0},  {0, -1, 0}, {0, 0, 1},  {0, 0, -1}};
  std::vector<float> vertices;
  // Each has a position, a normal and texture coordinates.
  for (const auto& [x, y, z] : corners) vertices.insert(vertices.end(), {x, y, z, x, y, z, 0, 0});
  shape_.fillup(0, std::as_bytes(std::span(vertices)));
  constexpr std::uint16_t indices[30]{0, 2, 1, 0, 3, 2, 4, 6, 8, 4, 8, 7, 4, 7, 9,
                                      4, 9, 6, 5, 8, 6, 5, 7, 8, 5, 9, 7, 5, 6, 9};
  triangles_.fillup(0, std::as_bytes(std::span(indices)));
}

void ModelRenderer::draw(const Camera& camera, std::span<const Placed> models, bool showsMarks) {
  context_.Clear(gpu::ManagedContext3D::ALL, packed(horizonColor));
  constexpr double tangent = 0.36;  // of half the vertical angle of view
  const double away = Distance(camera.eye, camera.target);
  frame_.setViewProj(Matrix4::MakeLookAtMatrix(camera.eye, camera.target, {0, 1, 0}),
                     Matrix4::MakePerspectiveProjection(away / 50, away * 20, 2 * std::atan(tangent),
                                                        2 * std::atan(tangent * camera.aspect)));
  drawGround(camera.size);
  for (const Placed& model : models) drawModel(model, Pass::shadows);
  for (const Placed& model : models) drawModel(model, Pass::models);
  if (showsMarks)
    for (const Placed& model : models) drawMarks(model, camera.size / 60);
  context_.Present();
}

void ModelRenderer::setUpEffect(IRenderEffect& effect) {
  effect.updateSelector(frame_);
  effect.setupVertexShader(frame_);
  effect.setupPixelShader(frame_);
}

// Also sets the colour of the shadows, which are drawn next.
void ModelRenderer::drawGround(double modelSize) {
  const double fadeRadius = 3 * modelSize;  // from there on, the ground has the colour of the horizon
  sendToPixelShader(context_, {registerOf(groundColor), registerOf(horizonColor, fadeRadius)});
  frame_.mesh = nullptr;
  frame_.skinned = false;
  frame_.user_params = GROUND_OR_SHADOW;
  frame_.local_bone_group.clear();
  frame_.setWorld(Matrix4().setIdentity().appendScale(20 * modelSize, 1, 20 * modelSize));
  setUpEffect(plain_->select(white_));
  context_.DrawTriangles(shape_, triangles_, /*first_index=*/0, /*num_tris=*/2);
  sendToPixelShader(context_, {registerOf(shadowColor)});
}

void ModelRenderer::drawModel(const Placed& placed, Pass pass) {
  if (placed.model.is_hidden) return;
  frame_.model = &placed.model;
  const Matrix4 world =
      pass == Pass::shadows ? Matrix4::Multiply(placed.world, shadowMatrix()) : placed.world;
  if (const auto* skinned = dynamic_cast<const SkinnedModel3D*>(&placed.model)) {
    bones_.resize(3 * skinned->bones.size());  // three registers for each bone
    const std::span<float> numbers(bones_.data()->data(), 4 * bones_.size());  // four in each register
    skinned->extractBoneTransforms(numbers);
    frame_.skinned = true;
    drawMesh(*skinned->mesh, world, pass);
  }
  frame_.skinned = false;
  for (const auto& mesh : placed.model.meshes)
    if (!mesh->is_hidden) drawMesh(*mesh, Matrix4::Multiply(mesh->tm, world), pass);
}

void ModelRenderer::drawMesh(const TriMesh3D& mesh, const Matrix4& world, Pass pass) {
  // The effects read from `frame_` what they draw.
  const auto& materials = *frame_.model->materials;
  const VertexAnimation3D* animation = mesh.applied_vanim ? &*mesh.applied_vanim : nullptr;
  frame_.mesh = &mesh;
  frame_.vdecl = &mesh.vertexDeclaration();
  frame_.render_type = mesh.custom_shader ? mesh.custom_shader.get() : plain_.get();
  frame_.render_params = mesh.custom_shader_params ? &*mesh.custom_shader_params : nullptr;
  frame_.user_params = pass == Pass::shadows ? GROUND_OR_SHADOW : SOLID;
  frame_.setWorld(world);
  std::size_t animatedIndex = animation ? animation->frame_offset_index : 0;
  for (const auto& chunk : *mesh.chunks) {
    // A vertex animation has indices for all chunks in a row, but not for those shared with another mesh.
    const bool isShared = chunk->cache != nullptr;
    if (chunk->num_tris == 0 || (animation && isShared)) continue;
    frame_.chunk = chunk.get();
    selectBones(*chunk);
    const auto material = static_cast<std::size_t>(chunk->mtl_idx);
    setUpEffect(frame_.render_type->select(material < materials.size() ? *materials[material] : white_));
    if (animation) {
      auto& indices = dynamic_cast<gpu::ManagedIndexBuffer&>(animation->iblock->buffer());
      context_.DrawTriangles(*animation->vbuff, indices, animatedIndex, chunk->num_tris);
      animatedIndex += chunk->num_indices;
    } else {
      auto& indices = dynamic_cast<gpu::ManagedIndexBuffer&>(chunk->indices()->buffer());
      context_.DrawTriangles(*mesh.vbuff, indices, chunk->indices()->first(), chunk->num_tris);
    }
  }
}

// Selects those bones of a skinned model that the chunk follows, as far as the shader has constants for them.
void ModelRenderer::selectBones(const TrianglesChunk& chunk) {
  std::vector<Register>& selected = frame_.local_bone_group;
  selected.clear();
  if (!frame_.skinned) return;
  for (const std::uint32_t bone : chunk.bonegroup)  // three registers for each
    selected.insert(selected.end(), &bones_[3 * bone], &bones_[3 * bone] + 3);
  selected.resize(std::min(selected.size(), numVertexConstants - BONES));
}

void ModelRenderer::drawMarks(const Placed& placed, double size) {
  // Marks belong to no mesh, so the settings of the last one are cleared.
  frame_.mesh = nullptr;
  frame_.user_params = SOLID;
  frame_.render_params = nullptr;
  frame_.local_bone_group.clear();
  constexpr Vector3 blue{0.2, 0.9, 1}, yellow{1, 0.75, 0.2};
  for (const auto& dummy : placed.model.dummies)
    drawMark(Matrix4::TransformPoint(placed.world, dummy->tm.extractTranslation()), size, blue);
  constexpr int steps = 40;
  for (const auto& spline : placed.model.splines) {
    for (int i = 0; i <= steps; ++i) {
      const Vector3 point = spline->evalPosition(double(i) / steps, SplineCurve3D::world_space);
      drawMark(Matrix4::TransformPoint(placed.world, point), 0.4 * size, yellow);
    }
  }
}

void ModelRenderer::drawMark(Vector3 place, double size, Vector3 color) {
  marked_.params.emissive = color;
  frame_.setWorld(
      Matrix4().setIdentity().appendScale(size, size, size).appendTranslation(place.x, place.y, place.z));
  setUpEffect(plain_->select(marked_));
  // Models don't hide marks. This only applies to one draw, since setUpEffect resets the state.
  context_.state.depth.func = gpu::CompFunc::ALWAYS;
  context_.DrawTriangles(shape_, triangles_, /*first_index=*/6, /*num_tris=*/8);  // the octahedron
}

}  // namespace viewer
