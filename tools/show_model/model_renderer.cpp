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
constexpr std::size_t TO_SCREEN = 0, TO_WORLD = 4, NORMALS_TO_WORLD = 7, TEXTURE = 10, FRAME_WEIGHTS = 12,
                      BONES = 14;
constexpr std::size_t numVertexConstants = 128;
constexpr std::uint32_t shaderEntry = 1;  // the number that both shaders have in their sources
// What is drawn. ModelRenderer stores it in `user_params`, where effects can read it.
enum Subject : std::uint32_t { SOLID, GROUND_OR_SHADOW };
bool isGroundOrShadow(const RenderContext& drawn) { return drawn.user_params == GROUND_OR_SHADOW; }

Register registerOf(Vector3 v, double w = 0) {
  return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z), static_cast<float>(w)};
}

void sendToVertexShader(gpu::ManagedContext3D& context, std::size_t firstConstant,
                        std::initializer_list<Register> registers) {
  context.SetShaderConstants(gpu::vertex_shader, firstConstant, {registers.begin(), registers.size()});
}

// Sets the first constants of the pixel shader.
void sendToPixelShader(gpu::ManagedContext3D& context, std::initializer_list<Register> registers) {
  context.SetShaderConstants(gpu::pixel_shader, 0, {registers.begin(), registers.size()});
}

// Returns a colour as 0xRRGGBB.
std::uint32_t packed(Vector3 color) {
  const auto byteOf = [](double value) { return static_cast<std::uint32_t>(std::lround(value * 255)); };
  const std::uint32_t red = byteOf(color.x);
  const std::uint32_t green = byteOf(color.y);
  const std::uint32_t blue = byteOf(color.z);
  return red << 16 | green << 8 | blue;
}

// Returns the matrix that projects a model onto the ground, as its shadow.
Matrix4 shadowMatrix() {
  // The shadow of a point at the height 1 is shifted by this from the place below the point.
  const Vector3 shiftByHeight{-sun.x / sun.y, 0, -sun.z / sun.y};
  constexpr int heightRow = 1;
  Matrix4 flat = Matrix4().setIdentity();
  Matrix4::SetRow3(flat, shiftByHeight, heightRow);  // replaces each point's height by this shift
  return flat;
}

}  // namespace

// Shaders and the effect

Shaders::Shaders(const std::filesystem::path& folder)
    : vertex_(runtime::readFile(folder / "model.vs")), pixel_(runtime::readFile(folder / "model.ps")) {}

gpu::ShaderSourcePtr Shaders::vertex(bool skinned, bool morphed) {
  const std::uint32_t variant = skinned | morphed << 1;  // a bit for each switch of model.vert
  return vertex_.queryShaderSource({shaderEntry, gpu::PreShader3D::PROFILE_VP, variant});
}

gpu::ShaderSourcePtr Shaders::pixel(bool textured, bool ground) {
  const std::uint32_t variant = textured | ground << 1;  // a bit for each switch of model.frag
  return pixel_.queryShaderSource({shaderEntry, gpu::PreShader3D::PROFILE_FP, variant});
}

const StandartMaterial& LitEffect::material() const {
  return dynamic_cast<const StandartMaterial&>(*material_);
}

// Called first for each draw. Sets the render state.
void LitEffect::updateSelector(const RenderContext& drawn) {
  gpu::RenderState& state = context_.state;
  state = gpu::GeomStateShader;
  const bool isFlat = isGroundOrShadow(drawn);
  const bool showsBothSides = isFlat || material().twosided;
  state.cullMode = showsBothSides ? gpu::CullMode3D::NONE : gpu::CullMode3D::CW;
  // The ground and shadows are drawn first, one over the other, and hide nothing.
  if (isFlat) state.depth = {.write = false, .func = gpu::CompFunc::ALWAYS};

  const Sampler& albedo = material().albedo;
  const bool isRepeated = albedo.u_wrap || albedo.v_wrap;
  state.samplers[0].wrap = isRepeated ? gpu::SamplerWrapMode::REPEAT : gpu::SamplerWrapMode::CLAMP;
}

// Called for each draw. Selects the variant of the shader for this mesh, and sends its constants.
int LitEffect::setupVertexShader(const RenderContext& drawn) {
  vertexShader_ = shaders_.vertex(/*skinned=*/drawn.skinned, /*morphed=*/drawn.vertexAnimMode());
  context_.SetVertexShader(vertexShader_);

  const auto sendMatrix = [&](std::size_t firstConstant, const Matrix4& matrix, auto columns) {
    context_.SetShaderMatrixConstant(gpu::vertex_shader, firstConstant, matrix.column_major, columns);
  };
  sendMatrix(TO_SCREEN, drawn.mworldviewproj, gpu::ManagedContext3D::all_columns);
  sendMatrix(TO_WORLD, drawn.mworld, gpu::ManagedContext3D::only_3_columns);
  sendMatrix(NORMALS_TO_WORLD, drawn.w4normal, gpu::ManagedContext3D::only_3_columns);

  const Sampler& albedo = material().albedo;
  sendToVertexShader(context_, TEXTURE, {registerOf(albedo.uvtrans_col1), registerOf(albedo.uvtrans_col2)});
  if (drawn.vertexAnimMode()) {
    const VertexAnimation3D& animation = *drawn.mesh->applied_vanim;
    const Vector3 weights{animation.src_factor, animation.dest_factor, 0};
    sendToVertexShader(context_, FRAME_WEIGHTS, {registerOf(weights)});
  }
  context_.SetShaderConstants(gpu::vertex_shader, BONES, drawn.local_bone_group);
  return 0;  // IRenderEffect declares a result, but nobody reads it
}

// Called for each draw. Selects the variant of the shader for this material, and sends its constants.
int LitEffect::setupPixelShader(const RenderContext& drawn) {
  const Sampler& albedo = material().albedo;
  pixelShader_ = shaders_.pixel(/*textured=*/albedo.valid(), /*ground=*/isGroundOrShadow(drawn));
  context_.SetPixelShader(pixelShader_);
  context_.SetTextureAt(/*stage=*/0, albedo.tex);
  // The ground and shadows only need colours, which ModelRenderer has already sent.
  if (!isGroundOrShadow(drawn)) sendLightAndMaterial(drawn);
  return 0;  // IRenderEffect declares a result, but nobody reads it
}

// Sends what the pixel shader needs to compute the light on the mesh.
void LitEffect::sendLightAndMaterial(const RenderContext& drawn) {
  Vector3 edgeColor{0.06, 0.08, 0.12};
  if (glows_) edgeColor = {1, 0.8, 0.3};
  if (glows_ && drawn.render_params) {
    std::istringstream chosenColor(drawn.render_params->raw);  // of the model, such as "1 0.8 0.3"
    chosenColor >> edgeColor.x >> edgeColor.y >> edgeColor.z;
  }

  constexpr Vector3 sunlight{0.78, 0.72, 0.62}, skyLight{0.5, 0.56, 0.68}, groundLight{0.26, 0.25, 0.26};
  const Vector3 eye = drawn.inv_mview.extractTranslation();
  const auto& [shininess, diffuse, ambient, specular, emissive] = material().params;

  // In the order in which model.frag reads them. A register has room for a vector and one more number.
  sendToPixelShader(context_,
                    {registerOf(sun), registerOf(sunlight), registerOf(skyLight), registerOf(groundLight),
                     registerOf(diffuse), registerOf(specular, shininess), registerOf(emissive),
                     registerOf(eye, material().twosided), registerOf(edgeColor)});
}

// Drawing

ModelRenderer::ModelRenderer(gpu::ManagedContext3D& context, const std::filesystem::path& shaders)
    : context_(context),
      shaders_(shaders),
      plainTechnique_(std::make_shared<LitTechnique>(context, shaders_)),
      glow_(std::make_shared<LitTechnique>(context, shaders_, LitTechnique::GLOWS)),
      shape_(context, gpu::KnownVertexDeclarations::XYZ_NORMAL_TEX1, /*num_verts=*/10),
      triangles_(context, /*num_indices=*/30) {
  whiteMaterial_.params.diffuse = {0.8, 0.8, 0.8};

  // The first 4 corners and 6 indices are a square, the others an octahedron.
  constexpr float corners[10][3]{{-1, 0, -1}, {1, 0, -1}, {1, 0, 1},  {-1, 0, 1}, {1, 0, 0},
                                 {-1, 0, 0},  {0, 1, 0},  {0, -1, 0}, {0, 0, 1},  {0, 0, -1}};
  std::vector<float> vertices;
  for (const auto& [x, y, z] : corners) {
    vertices.insert(vertices.end(), {x, y, z});  // the position
    vertices.insert(vertices.end(), {x, y, z});  // the normal, which points away from the middle
    vertices.insert(vertices.end(), {0, 0});     // the texture coordinates
  }
  shape_.fillup(/*offset_bytes=*/0, std::as_bytes(std::span(vertices)));
  constexpr std::uint16_t indices[30]{0, 2, 1, 0, 3, 2, 4, 6, 8, 4, 8, 7, 4, 7, 9,
                                      4, 9, 6, 5, 8, 6, 5, 7, 8, 5, 9, 7, 5, 6, 9};
  triangles_.fillup(/*offset_bytes=*/0, std::as_bytes(std::span(indices)));
}

void ModelRenderer::draw(const Camera& camera, std::span<const Placed> models, bool showsMarks) {
  context_.Clear(gpu::ManagedContext3D::ALL, packed(horizonColor));
  const Matrix4 view = Matrix4::MakeLookAtMatrix(camera.eye, camera.target, /*world_up=*/{0, 1, 0});
  drawn_.setViewProj(view, projectionFor(camera));

  drawGround(camera.size);
  sendToPixelShader(context_, {registerOf(shadowColor)});  // in place of the ground's colour
  for (const Placed& model : models) drawModel(model, Pass::shadows);
  for (const Placed& model : models) drawModel(model, Pass::models);
  if (showsMarks) {
    const double markSize = camera.size / 60;
    for (const Placed& model : models) drawMarks(model, markSize);
  }
  context_.Present();
}

Matrix4 ModelRenderer::projectionFor(const Camera& camera) {
  constexpr double tangent = 0.36;  // of half the vertical angle of view
  const double verticalAngle = 2 * std::atan(tangent);
  const double horizontalAngle = 2 * std::atan(tangent * camera.aspect);
  const double distance = Distance(camera.eye, camera.target);
  return Matrix4::MakePerspectiveProjection(/*near_plane=*/distance / 50, /*far_plane=*/distance * 20,
                                            verticalAngle, horizontalAngle);
}

// Prepares the next draw call for the things that `drawn_` describes.
void ModelRenderer::setUpEffect(IRenderEffectSelector& technique, const Material& material) {
  IRenderEffect& effect = technique.select(material);
  effect.updateSelector(drawn_);
  effect.setupVertexShader(drawn_);
  effect.setupPixelShader(drawn_);
}

// Draws the ground: a large square whose colour fades into that of the horizon.
void ModelRenderer::drawGround(double modelSize) {
  const double fadeRadius = 3 * modelSize;  // where the ground has faded into the horizon's colour
  sendToPixelShader(context_, {registerOf(groundColor), registerOf(horizonColor, fadeRadius)});
  drawn_.mesh = nullptr;
  drawn_.skinned = false;
  drawn_.user_params = GROUND_OR_SHADOW;  // so the effect uses no light and no depth
  drawn_.local_bone_group.clear();
  const double groundSize = 20 * modelSize;
  const Matrix4 world = Matrix4().setIdentity().appendScale(groundSize, 1, groundSize);
  drawn_.setWorld(world);
  setUpEffect(*plainTechnique_, whiteMaterial_);
  context_.DrawTriangles(shape_, triangles_, /*first_index=*/0, /*num_tris=*/2);
}

// Draws a model or its shadow.
void ModelRenderer::drawModel(const Placed& placed, Pass pass) {
  if (placed.model.is_hidden) return;
  drawn_.model = &placed.model;
  Matrix4 world = placed.world;
  if (pass == Pass::shadows) world.multiply(shadowMatrix());

  if (const auto* skinned = dynamic_cast<const SkinnedModel3D*>(&placed.model)) {
    bones_.resize(3 * skinned->bones.size());  // three registers for each bone
    const std::span<float> numbers(bones_.data()->data(), 4 * bones_.size());  // four in each register
    skinned->extractBoneTransforms(numbers);
    drawn_.skinned = true;
    drawMesh(*skinned->mesh, world, pass);
  }

  drawn_.skinned = false;
  for (const auto& mesh : placed.model.meshes) {
    if (mesh->is_hidden) continue;
    const Matrix4 worldOfMesh = Matrix4::Multiply(mesh->tm, world);
    drawMesh(*mesh, worldOfMesh, pass);
  }
}

// Draws a mesh or its shadow. Each chunk has a material of its own.
void ModelRenderer::drawMesh(const TriMesh3D& mesh, const Matrix4& world, Pass pass) {
  IRenderEffectSelector& technique = mesh.custom_shader ? *mesh.custom_shader : *plainTechnique_;
  // The effects read from `drawn_` what is drawn.
  drawn_.mesh = &mesh;
  drawn_.vdecl = &mesh.vertexDeclaration();
  drawn_.render_type = &technique;
  drawn_.render_params = mesh.custom_shader_params ? &*mesh.custom_shader_params : nullptr;
  drawn_.user_params = pass == Pass::shadows ? GROUND_OR_SHADOW : SOLID;
  drawn_.setWorld(world);

  const VertexAnimation3D* animation = mesh.applied_vanim ? &*mesh.applied_vanim : nullptr;
  // An animation has indices of its own. In each frame, those of all chunks follow one another.
  std::size_t animatedIndex = animation ? animation->frame_offset_index : 0;
  for (const auto& chunk : *mesh.chunks) {
    const bool isLeftOut = animation && chunk->sharesIndices();  // those of an earlier mesh aren't animated
    if (chunk->num_tris == 0 || isLeftOut) continue;

    drawn_.chunk = chunk.get();
    selectBones(*chunk);
    setUpEffect(technique, materialOf(*chunk));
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

// Returns a white material if the model has none for the chunk.
const Material& ModelRenderer::materialOf(const TrianglesChunk& chunk) const {
  const auto& materials = *drawn_.model->materials;
  const auto index = static_cast<std::size_t>(chunk.mtl_idx);
  if (index >= materials.size()) return whiteMaterial_;
  return *materials[index];
}

// Selects those bones of a skinned model that the chunk follows, as far as the shader has constants for them.
void ModelRenderer::selectBones(const TrianglesChunk& chunk) {
  std::vector<Register>& selected = drawn_.local_bone_group;
  selected.clear();
  if (!drawn_.skinned) return;

  for (const std::uint32_t bone : chunk.bonegroup) {
    const Register* registers = &bones_[3 * bone];  // three for each bone
    selected.insert(selected.end(), registers, registers + 3);
  }
  constexpr std::size_t numConstantsForBones = numVertexConstants - BONES;  // BONES is the first of them
  selected.resize(std::min(selected.size(), numConstantsForBones));
}

// Marks the model's dummies in blue, and its splines by rows of yellow marks.
void ModelRenderer::drawMarks(const Placed& placed, double size) {
  // Marks belong to no mesh, so the settings of the last one are cleared.
  drawn_.mesh = nullptr;
  drawn_.user_params = SOLID;
  drawn_.render_params = nullptr;
  drawn_.local_bone_group.clear();

  constexpr Vector3 blue{0.2, 0.9, 1}, yellow{1, 0.75, 0.2};
  for (const auto& dummy : placed.model.dummies) {
    const Vector3 placeInModel = dummy->tm.extractTranslation();
    drawMark(Matrix4::TransformPoint(placed.world, placeInModel), size, blue);
  }
  constexpr int steps = 40;
  for (const auto& spline : placed.model.splines) {
    for (int i = 0; i <= steps; ++i) {
      const double placeOnSpline = double(i) / steps;  // 0 to 1
      const Vector3 placeInModel = spline->evalPosition(placeOnSpline, SplineCurve3D::world_space);
      drawMark(Matrix4::TransformPoint(placed.world, placeInModel), 0.4 * size, yellow);
    }
  }
}

// Draws a small octahedron.
void ModelRenderer::drawMark(Vector3 place, double size, Vector3 color) {
  markMaterial_.params.emissive = color;
  Matrix4 world = Matrix4().setIdentity();
  world.appendScale(size, size, size);
  world.appendTranslation(place.x, place.y, place.z);
  drawn_.setWorld(world);
  setUpEffect(*plainTechnique_, markMaterial_);
  // Models don't hide marks. This only applies to one draw, since setUpEffect resets the state.
  context_.state.depth.func = gpu::CompFunc::ALWAYS;
  context_.DrawTriangles(shape_, triangles_, /*first_index=*/6, /*num_tris=*/8);
}

}  // namespace viewer
